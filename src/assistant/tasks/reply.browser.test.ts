/*
 * Drives generateChatReply in a real browser page against an answering service, and checks how a
 * reply streams, fails, resumes, stops and picks its files. A run is built by asking, handed to
 * generateChatReply, and then judged by the snapshot returned, the chat, the usage counts or the
 * ending that endOf derives from the failure. Where the network has to be slow or broken, fetch is
 * replaced for one request. Several tests keep using one run, so the order of their steps matters.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { type Account, ask, makeAccount } from '../../../tests/support/accounts.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { subscribe } from '../conversations/in-memory.ts'
import { beginConversation } from '../conversations/run.fixture.ts'
import type { TaskRun } from '../conversations/run.ts'
import { assistantOf } from '../tools/context.fixture.ts'
import { calendarDay } from '../tools/keys.ts'
import type { Attachment } from '../tools/tool.ts'
import { endOf } from './failures.ts'
import { addUserMessage, generateChatReply, replyAttachments } from './reply.ts'

let ann: Account
// A new account for each test keeps its rows in ai_usage apart, so a test can exhaust or delete an
// allowance without touching another's.
beforeEach(async () => {
  openTestPage()
  ann = await makeAccount()
  assistantOf(ann)
})

/**
 * With directReply set, the model may hand the request over to the tools instead of answering. The
 * changes come last, so they win over these defaults.
 */
const asking = (text: string, changes: Partial<TaskRun> = {}) =>
  beginConversation(text, { replyOperationId: crypto.randomUUID(), directReply: true, ...changes })

/** Gives the page the next answer line by line, each after a while: one that was held up would get all that has come at once. */
function slowDown() {
  const line = vi.spyOn(window, 'fetch').mockImplementationOnce(async (...request) => {
    // Restored before the nested call: the fetch below is the browser's own, and later requests
    // run at full speed.
    line.mockRestore()
    const { body, headers } = await fetch(...request)
    const byLine = new TransformStream<string, string>({
      async transform(text, lines) {
        // The lookbehind splits after each line break and keeps it, so "a\nb\n" gives "a\n" and
        // "b\n", and the pieces joined are the unchanged text.
        for (const piece of text.split(/(?<=\n)/)) {
          lines.enqueue(piece)
          // 50 ms is longer than the 45 ms for which reply.ts gathers pieces, so a preview can
          // appear between two lines.
          await new Promise(done => setTimeout(done, 50))
        }
      },
    })
    const lines = body!.pipeThrough(new TextDecoderStream()).pipeThrough(byLine)
    return new Response(lines.pipeThrough(new TextEncoderStream()), { headers })
  })
}

/** How the conversation stands after a reply that failed. */
async function failed(run: TaskRun) {
  // Both handlers go into one then: the error of expect.fail is not caught by the second, and an
  // unexpected answer fails the test.
  const failure = await generateChatReply(run).then(
    () => expect.fail('It was answered'),
    error => error,
  )
  return endOf(run, failure, false)
}

it('writes a reply before the eyes of the user, and counts it once', async () => {
  const run = asking('什么是定语从句？')
  const seen: string[] = []
  slowDown()
  const end = subscribe((snapshot, { streaming }) => streaming && seen.push(snapshot!.replyPreview))
  expect(await generateChatReply(run)).toMatchObject({ status: 'completed', replyPreview: '', completionVersion: 1 })
  end()
  expect(seen.length).toBeGreaterThan(5)
  expect(run.chat.at(-1)).toMatchObject({ role: 'assistant', contentReply: true, content: expect.stringContaining(seen.at(-1)!) })
  expect(run.usage.totalTokens).toBeGreaterThan(0)
  expect(run.quota).toMatchObject({ enabled: true })
  const needsApp = asking('打开设置')
  // Null means that the tools take over. The chat must still hold one message, the user's, with no
  // half-made answer beside it.
  expect(await generateChatReply(needsApp)).toBeNull()
  expect(needsApp).toMatchObject({ useAppTools: true, replyOperationId: null, chat: [{}] })
})

it('says why a reply ended early, and goes on with it', async () => {
  expect(await failed(asking('#filter'))).toEqual({ status: 'paused', error: '内容未通过 AI 服务的安全审核，请修改后重试' })
  expect(await failed(asking('#cut'))).toEqual({ status: 'paused', error: 'AI 回复中断，请稍后继续' })
  const long = asking('#long')
  expect(await generateChatReply(long)).toMatchObject({ status: 'completed' })
  expect(long.chat.at(-1)!.content).toMatch(/#long.*没有写完/s)

  const spent = { user_id: ann.id, day: calendarDay(), allowance: 'tokens', used: 10 ** 9 }
  // The three columns name the row, so the count is written over whatever the replies above have
  // already used today.
  await ask('service', '/rest/v1/ai_usage?on_conflict=user_id,day,allowance', { body: spent, prefer: 'resolution=merge-duplicates' })
  const run = asking('继续讲')
  expect(await failed(run)).toEqual({ status: 'error', error: '今日剩余 AI 点数不足，请明天再试' })
  await ask('service', `/rest/v1/ai_usage?user_id=eq.${ann.id}`, { method: 'DELETE' })

  // The line breaks in the middle: the reply was written all the same, and is paid once.
  const line = vi.spyOn(window, 'fetch').mockImplementationOnce(async (...request) => {
    line.mockRestore()
    const answer = await fetch(...request)
    // The whole body is read before all but its first line is dropped, so the service has finished
    // its answer although the page sees it break off.
    const [first] = (await answer.text()).split('\n')
    return new Response(`${first}\n`, { headers: answer.headers })
  })
  expect(await failed(run)).toEqual({ status: 'paused', error: 'AI 回复中断，请稍后继续' })
  const used = () => ask<{ used: number }[]>('service', `/rest/v1/ai_usage?user_id=eq.${ann.id}&select=used`)
  const before = await used()
  expect(await generateChatReply(run)).toMatchObject({ status: 'completed' })
  // Equal counts show that asking again with the same run was not charged a second time.
  expect(await used()).toEqual(before)
})

it('stops in the middle of a word, and what comes later changes nothing', async () => {
  const run = asking('讲一讲')
  const end = subscribe(() => run.replyPreview && run.controller.abort())
  expect(await failed(run)).toEqual({ status: 'cancelled', error: '' })
  end()
  const { replyPreview } = run
  // 200 ms outlasts a preview timer still pending at the abort, so a late change would show in the
  // comparison below.
  await new Promise(done => setTimeout(done, 200))
  expect([run.replyPreview, run.chat.length]).toEqual([replyPreview, 1])
})

it('takes along the files that an instruction speaks of, and reads pictures that are too many to send', async () => {
  const picture = (id: string, size = 10): Attachment => ({
    id,
    name: `${id}.jpg`,
    kind: 'image',
    type: 'image/jpeg',
    dataUrl: `data:image/jpeg;base64,${'A'.repeat(size)}`,
  })
  const run = asking('看这张图片', { attachments: [picture('a'), picture('b')] })
  const chosen = () => replyAttachments(run, run.chat.at(-1)).map(({ id }) => id)
  expect(chosen()).toEqual(['a', 'b'])
  // The order counts, since every case adds to the same chat: "这张呢" gets b from the case before
  // it, and "翻译成中文" gets a. The refusal leaves an empty list on its message, which still counts as
  // the latest choice, so "谢谢" brings no files back.
  const cases: [text: string, ids: string[] | undefined, expected: string[]][] = [
    ['批改', ['b'], ['b']],
    ['这张呢', undefined, ['b']],
    ['a.jpg 呢', undefined, ['a']],
    ['翻译成中文', undefined, ['a']],
    ['不要读取图片', undefined, []],
    ['谢谢', undefined, []],
  ]
  for (const [text, ids, expected] of cases) {
    addUserMessage(run, text, ids)
    expect(chosen(), text).toEqual(expected)
  }

  // Four pictures of 200,000 characters make 800,000, above the limit of 700,000 bytes for one
  // request; three would still fit.
  const many = asking('批改图片', { attachments: ['1', '2', '3', '4'].map(id => picture(id, 200_000)) })
  expect(await generateChatReply(many)).toMatchObject({ status: 'completed' })
  expect(many.attachments.every(({ content }) => content?.includes('图片中的文字'))).toBe(true)
  // Four readings, each under an id of its own, and the reply itself.
  expect(many.usageOperations.size).toBe(5)
})
