/*
 * Checks how a conversation is shortened for the planner and what must survive it. Messages and
 * receipts are made by hand and tied together by call ids, then the messages told are searched for
 * a detail that a summary would drop, such as the last entry of a long list. The numbers of
 * messages and characters are chosen to fall on either side of the limits in the tested code, so
 * changing a limit there means working out these cases anew.
 */
import { expect, it } from 'vitest'
import type { CallReceipt, ModelMessage } from '../conversations/parts.ts'
import { plannerMessages } from './planner-messages.ts'

const instruction = (content: string): ModelMessage => ({ role: 'user', content })
const result = (value: object): ModelMessage => ({ role: 'user', receipt: true, content: JSON.stringify({ toolResult: value }) })

it('keeps what the user was shown last, however much came after it', () => {
  // Over 1600 characters and more than six entries, so a summary would keep two samples and lose
  // went24, the last answer.
  const exercises = Array.from({ length: 25 }, (_, i) => ({ number: i + 1, question: 'He ______ home yesterday.', answer: `went${i}` }))
  const shown = { status: 'completed', presentationMessageId: 'm' } as CallReceipt
  const receipts = new Map([
    ['0:1:1', shown],
    ['1:2:1', { status: 'completed' } as CallReceipt],
  ])
  const call = (id: string): ModelMessage => ({ role: 'assistant', callIds: [id], content: '{"message":"","toolCalls":[]}' })
  const messages = [call('0:1:1'), result({ id: '0:1:1', result: { exercises } }), call('1:2:1'), result({ id: '1:2:1', result: {} })]
  expect(plannerMessages({ messages, receipts, userTurn: 2 })[1].content).toContain('went24')
  // Now 34 messages: the first 15 are left out, the exercises among them, and must reappear whole
  // in the opening message that sums up what came earlier.
  const long = [...messages, ...Array.from({ length: 30 }, (_, i) => instruction(`第${i}句`))]
  expect(plannerMessages({ messages: long, receipts, userTurn: 2 })[0].content).toContain('went24')
})

it('sends what was written once, and of a long conversation only its end', () => {
  const entries = Array.from({ length: 900 }, (_, i) => ({ word: `word${i}` }))
  const done = { status: 'completed', operationId: 'op' } as CallReceipt
  const open = { status: 'pending' } as CallReceipt
  const receipts = new Map([
    ['0:1:1', done],
    ['0:2:1', open],
  ])
  // The receipt is found through callIds by position, not through the id 1 inside the content. The
  // usage is there to be dropped.
  const call = (callId: string): ModelMessage => ({
    role: 'assistant',
    callIds: [callId],
    content: JSON.stringify({ message: '', usage: { input_tokens: 1 }, toolCalls: [{ id: '1', name: 'append', arguments: { entries } }] }),
  })
  const long = result({ name: 'append', result: { entries } })
  // The first result lies before the last proposal and is shortened; the second follows it, so the
  // planner hasn't answered it yet and gets it whole. The pending call likewise keeps its 900
  // entries, while the completed one is summed up.
  const messages = [instruction('做一本词书'), call('0:1:1'), long, call('0:2:1'), long]
  const told = plannerMessages({ messages, receipts, userTurn: 0 })
  expect(JSON.parse(told[1].content)).toEqual({
    message: '',
    toolCalls: [
      {
        id: '1',
        name: 'append',
        completed: true,
        operationId: 'op',
        argumentsSummary: { entries: { count: 900, sample: entries.slice(0, 2) } },
      },
    ],
  })
  expect(told[2].content.length).toBeLessThan(200)
  expect(JSON.parse(told[3].content).toolCalls[0].arguments.entries).toHaveLength(900)
  expect(told[4].content).toBe(long.content)

  const thirty = [...messages, ...Array.from({ length: 25 }, (_, i) => instruction(`第${i}句`))]
  expect(plannerMessages({ messages: thirty, receipts, userTurn: 0 })).toHaveLength(30)
  // One message over the limit of 30 removes 15 at once and leaves 16.
  const long31 = [...thirty, instruction('最后一句')]
  const [earlier, ...rest] = plannerMessages({ messages: long31, receipts, userTurn: 0 })
  expect(rest).toHaveLength(16)
  // What was told stays as it is for as long as it can.
  const later = [...long31, ...Array.from({ length: 14 }, () => instruction('还有'))]
  // With 45 messages still 15 are left out, as (45 - 16) / 15 rounds down to 1, so the first 17
  // messages told are unchanged. A 46th would move the cut to 30.
  expect(plannerMessages({ messages: later, receipts, userTurn: 0 }).slice(0, 17)).toEqual([earlier, ...rest])
  expect(JSON.parse(earlier.content)).toMatchObject({
    previousUserInstructions: ['做一本词书', ...thirty.slice(5, 15).map(({ content }) => content)],
  })
})

it('tells of a month in one conversation no more than of some days', () => {
  // Every fifth instruction has over 1600 characters, so a limit on their number alone wouldn't
  // hold the size down. The cut falls at 570, which makes 第569句 the newest instruction left out.
  const messages = Array.from({ length: 600 }, (_, i) => instruction(i % 5 ? `第${i}句` : `改作文${i}：${'I go to school. '.repeat(100)}`))
  const [{ content }] = plannerMessages({ messages, receipts: new Map(), userTurn: 600 })
  expect(content.length).toBeLessThan(12_000)
  expect(content).toContain('第569句')
})

it('tells of everything that was made for the present instruction, however long it takes', () => {
  const ids = Array.from({ length: 60 }, (_, i) => `1:${i}:1`)
  const receipts = new Map(ids.map(id => [id, { status: 'completed', userTurn: 1 } as CallReceipt]))
  // The long texts use up the 40,000 characters for whole results, so older ones are summed up;
  // 300 characters stay below the 320 at which a summary cuts a string. The 22 odd results left
  // out pass the 6000 for earlier matters, which must not apply to the present turn.
  const made = ids.map((id, i) =>
    result({ id, result: i % 2 ? { saved: `第${i}本`, about: '词'.repeat(300) } : { text: '文'.repeat(4000) } }),
  )
  const told = JSON.stringify(plannerMessages({ messages: [instruction('每篇文章做一本词书'), ...made], receipts, userTurn: 1 }))
  for (let i = 1; i < 60; i += 2) expect(told).toContain(`第${i}本`)
})

it('keeps all that was read for the present instruction, the newest first, and shortens what was read before', () => {
  const words = Array.from({ length: 100 }, (_, i) => ({ word: `word${i}`, meaning: '一个词的释义' }))
  const pages = [0, 1, 1, 1].map((userTurn, i) => ({ id: `${userTurn}:${i}:1`, userTurn }))
  const receipts = new Map(pages.map(({ id, userTurn }) => [id, { status: 'completed', userTurn } as CallReceipt]))
  const read = (items: object[]) =>
    pages.flatMap(({ id }) => [
      { role: 'assistant' as const, callIds: [id], content: '{"message":"","toolCalls":[]}' },
      result({ id, result: { items } }),
    ])
  // Gives one boolean for each result, as the empty array drops the proposals. word99 comes last
  // in the list, so a summary never shows it.
  const whole = (items: object[]) =>
    plannerMessages({ messages: read(items), receipts, userTurn: 1 }).flatMap(({ role, content }) =>
      role === 'user' ? content.includes('"word99"') : [],
    )
  expect(whole(words)).toEqual([false, true, true, true])
  // Each page now has about 14,800 characters: two fit into 40,000, a third doesn't, and the
  // oldest of the present turn gives way.
  expect(whole(Array.from({ length: 4 }, () => words).flat())).toEqual([false, false, true, true])
})
