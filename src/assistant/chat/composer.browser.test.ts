/*
 * Checks that text typed under the empty id moves to the conversation that arrives, behind its
 * kept draft, and leaves the empty one blank.
 */
import { expect, test } from 'vitest'
import { keepDraft } from '../../core/drafts.ts'
import { changeComposer, composer, expectConversation, showComposer } from './composer.ts'

test('what is typed while the last conversation is being brought back joins what was left there', () => {
  keepDraft('assistant-last', '帮我做一份词表')
  expectConversation()
  changeComposer({ text: '要二十个词' })
  showComposer('last')
  expect(composer().text).toBe('帮我做一份词表\n要二十个词')
  expect(composer('').text).toBe('')
})
