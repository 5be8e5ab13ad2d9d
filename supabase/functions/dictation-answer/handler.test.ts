/*
 * Makes a paper as a new member, then follows its token without signing in. The `Accept` header
 * decides the reply: a browser is redirected, a request for JSON gets the answers.
 */
import { expect, inject, test } from 'vitest'
import { ask, makeAccount } from '../../../tests/support/accounts.ts'

/**
 * `manual` keeps `fetch` from following the redirect, whose `location` is what the test looks at.
 */
const call = (token: string, accept: string) =>
  fetch(`${inject('backendUrl')}/functions/v1/dictation-answer?token=${token}`, { headers: { Accept: accept }, redirect: 'manual' })

test('the code on a paper leads a browser to the answers, which nobody needs an account for', async () => {
  const [word] = await ask<{ id: string }[]>('service', '/rest/v1/words?select=id&limit=1')
  const p_items = [{ word_id: word!.id, prompt_text: '<b>', answer_text: '粗体' }]
  const paper = await ask<{ access_token: string }>(await makeAccount(), '/rest/v1/rpc/create_dictation_package', {
    body: { p_title: '试卷', p_direction: 'en_to_zh', p_answer_policy: 'immediate', p_items },
  })
  const sent = await call(paper.access_token, 'text/html,*/*')
  expect([sent.status, sent.headers.get('location')]).toEqual([302, `/answers.html#${paper.access_token}`])
  // What isn't a token is dropped, so it can't become part of the address.
  expect((await call('https://evil.example', '*/*')).headers.get('location')).toBe('/answers.html#')

  const answer = await call(paper.access_token, 'application/json')
  expect(answer.headers.get('cache-control')).toBe('no-store')
  expect(await answer.json()).toMatchObject({ status: 'open', title: '试卷', items: [{ prompt_text: '<b>', answer_text: '粗体' }] })
  // Well formed but unknown: this is a normal reply with its own status, not an error.
  expect(await (await call('f'.repeat(64), 'application/json')).json()).toEqual({ status: 'invalid' })
})
