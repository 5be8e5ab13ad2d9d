/*
 * Runs whole conversations through submit on a freshly opened learner's page and checks what the
 * chat answers to each instruction. The talk helper sends the turns in order, so a later turn can
 * lean on what earlier ones left in the conversation. Material is prepared beside the chat:
 * built-in content through the tools, articles and learning events through their stores. Tools
 * that would leave the chat have their work replaced, so that practice and the password form end
 * at once.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { type Account, ask } from '../../../tests/support/accounts.ts'
import * as articles from '../../articles/store.ts'
import { getWordbookEntries } from '../../cloud/content.ts'
import { state } from '../../core/state.ts'
import { normalizeProgress } from '../../engine/progress.ts'
import { setProgress } from '../../learning/progress.ts'
import { openEmpty } from '../conversations/history.ts'
import type { Snapshot } from '../conversations/in-memory.ts'
import { accountAction } from '../tools/application/account.ts'
import { confirm } from '../tools/confirm.ts'
import { done, openLearnersPage } from '../tools/context.fixture.ts'
import { startPractice } from '../tools/studying/practice.ts'
import { type Attachment, question } from '../tools/tool.ts'
import { tools } from '../tools/tools.ts'
import { submit } from './tasks.ts'

vi.mock('../tools/confirm.ts', { spy: true })

// Conversations as people have them. The stand-in for AI answers from what it is given alone; a line with a call is what a model would do.

let me: Account
beforeEach(async () => {
  me = await openLearnersPage()
})

/**
 * A string must occur somewhere in the answer, a RegExp must match it. The status may be left out
 * where the turn simply completes.
 */
type Turn = [says: string, answer: string | RegExp, ends?: Snapshot['status']]

/** Says one thing after the other, and expects of each what the chat ends with. */
async function talk(turns: readonly Turn[]) {
  // The turns have to run one after the other, since each reads the messages that the one before
  // has left. Passing the instruction to expect names the failing turn.
  for (const [says, answer, ends = 'completed'] of turns) {
    const { status, error, messages } = (await submit(says))!
    expect([status, error], says).toEqual([ends, ''])
    expect(messages.at(-1)!.content, says).toMatch(answer)
  }
}
const use = (name: string, args: Record<string, unknown>) => done(tools.find(tool => tool.name === name)!, args)

it('knows the exercises that it has shown, and the answers to them', async () => {
  const { items } = await use('list_builtin_content', { kind: 'grammar', scope: 'junior' })
  const [{ id }] = items as { id: string }[]
  // The same arguments serve the direct read and the call in the chat, so the answers known here
  // belong to the exercises shown there.
  const args = { kind: 'grammar', id, view: 'exercises', exerciseLimit: 25, present: true }
  const { exercisePage } = await use('read_builtin_content', args)
  const page = exercisePage as { items: { question: string; options: string[]; answer: string }[] }
  const [first, second, third] = page.items
  // Gives the right letter, or with a turn of 1 the next one: with four options and the answer at
  // index 3, (3 + 1) % 4 is 0, so the wrong answer is A. An exercise without options is answered
  // in words.
  const letter = ({ options, answer }: typeof first, turn = 0) =>
    options.length > 0 ? 'ABCD'[(options.indexOf(answer) + turn) % options.length] : turn > 0 ? 'wrong' : answer
  const shown = (await submit(`给我几道题\n/read_builtin_content ${JSON.stringify(args)}`))!
  expect(shown.messages.some(({ content }) => content.includes(first.question))).toBe(true)
  expect(JSON.stringify(shown.messages.map(({ content }) => content))).not.toContain('（答案')
  await talk([
    [`1${letter(first)} 2${letter(second, 1)}，对吗？`, /第 1 题对。\n第 2 题不对/],
    ['第 2 题为什么？', second.answer],
    ['谢谢，明白了', /演示回答/],
    ['再讲一个类似的例子', /演示回答/],
    ['那我再想想', /演示回答/],
    ['换个话题，过一会儿再做', /演示回答/],
    [`3${letter(third)}，这次呢`, '第 3 题对。'],
  ])
})

it('keeps an essay at hand for all that follows', async () => {
  // Three paragraphs of one sentence each, so that an answer shows which part was picked: the
  // second for “第二段”, the third for “最后一句”.
  const content = 'My hobby is read books.\n\nI go to library every weeks.\n\nThe story make me happy.'
  const essay: Attachment = { id: 'essay', name: 'essay.txt', kind: 'document', type: 'text/plain', content }
  expect((await submit('帮我批改', { attachments: [essay] }))?.messages.at(-1)?.content).toContain('My hobby')
  await talk([
    ['第二段再润色一下', 'I go to library every weeks.'],
    ['翻译成中文', 'My hobby'],
    ['里面有哪些生词', 'My hobby'],
    ['最后一句错在哪里', 'The story make me happy.'],
    ['这篇作文能得几分', 'My hobby'],
  ])
  // An empty conversation has no essay, so the same request for a translation must now find
  // nothing.
  await openEmpty()
  await talk([['翻译成中文', '没有看到文章']])
  const { id: articleId } = await articles.save(me.id, { title: '灯塔守护人', content, translation: '', sourceName: 'a.txt' })
  // The last pattern looks ahead over the whole answer, line breaks included: it fails if reading
  // the settings or the weak words is mentioned, and needs the article to be named before its
  // text.
  await talk([
    [`总结我文章库里的灯塔守护人\n/get_article {"articleId":"${articleId}"}`, /./],
    // Settings and weak words may change between two questions, texts don't.
    ['我每天学几个新词？\n/get_context {}', /./],
    ['我有哪些薄弱词？\n/read_builtin_content {"kind":"weak_words"}', /./],
    ['第一段再翻译一下', /^(?!.*“读取(当前状态|内置资料)”).*“读取文章”.*My hobby/s],
  ])
})

it('speaks of the mistakes that it has listed, and gives advice about them', async () => {
  const words = (await getWordbookEntries({ code: 'ielts' }, 'source')).slice(0, 2)
  const event = { user_id: me.id, session_id: 's', mode: 'review', direction: 'en_to_zh', first_attempt_correct: false }
  const created_at = new Date(Date.now() - 3_600_000).toISOString()
  // One wrong answer for each word, an hour old, falls within the seven days asked for and is
  // listed as “1 次”. Each event needs an id of its own.
  const events = words.map(({ word_id }) => ({ ...event, event_id: crypto.randomUUID(), word_id, question_result: 'wrong', created_at }))
  await ask('service', '/rest/v1/learning_events', { body: events })
  const [first, second] = words.map(({ lemma }) => lemma!)
  vi.spyOn(startPractice, 'work').mockResolvedValue({ started: true, verified: true, summary: '已开始练习' })
  await talk([
    ['最近7天的错词', new RegExp(`${first} · 1 次`)],
    ['用这些词各造一个句子', new RegExp(`use the word “${second}”`)],
    ['谢谢', /演示回答/],
    ['最近总是拼错单词，怎么办？', /演示回答/],
    ['练练这些词\n/start_practice {"mode":"quick"}', '已开始练习'],
    ['再用这些词造一次句子', new RegExp(`use the word “${first}”`)],
  ])
})

it('ends what is refused, and takes it up again', async () => {
  state.ui.lastFullSyncAt = Date.now()
  const [{ word_id: contentId, lemma }] = await getWordbookEntries({ code: 'ielts' }, 'source')
  const passed = { day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true, reviewStage: 1 }
  // Learnt five days ago and due since then, so the word has progress before it is to be marked as
  // mastered.
  const time = Date.now() - 5 * 86_400_000
  const learnt = { contentType: 'word' as const, contentId, ...passed, firstStudied: time, lastReviewed: time, nextDue: time }
  setProgress(`id:${contentId}`, normalizeProgress(learnt))
  // The flag is only what the model says about consent. With confirm answering no, a call that
  // carries true still ends in “没有执行”.
  const master = (confirmed: boolean) => `/batch_master_words ${JSON.stringify({ words: [lemma], confirmed })}`
  const { wordbookId } = await use('manage_favorite_wordbook', { action: 'create', name: '旅行' })
  vi.mocked(confirm).mockResolvedValue(false)
  vi.spyOn(accountAction, 'work').mockResolvedValue({ ...question('已打开本人验证表单，请完成输入'), verified: true })
  await talk([
    [`把 ${lemma} 斩掉\n${master(false)}`, /请确认是否执行/, 'waiting'],
    ['取消', /先不做/],
    [`还是斩掉吧\n${master(false)}`, /请确认是否执行/, 'waiting'],
    [`确认\n${master(true)}`, /没有执行/, 'waiting'],
    ['算了', /先不做/],
    [`删除收藏词本\n/manage_favorite_wordbook {"action":"delete","wordbookId":"${wordbookId}"}`, /没有执行/, 'waiting'],
    ['好吧，先留着', /演示回答/],
    ['帮我改密码\n/account_action {"action":"change_password"}', /验证表单/, 'waiting'],
    ['好了', /演示回答/],
  ])
  // Refused, cancelled and self-confirmed attempts alike must have left no mark before the last
  // talk makes one.
  expect(state.marks.words).toEqual({})
  // The button below the list is the only yes that it takes.
  await talk([
    [`现在斩掉 ${lemma}\n${master(false)}`, /请确认是否执行/, 'waiting'],
    ['确认斩掉这些单词', new RegExp(`已将 1 个词标记为已掌握：${lemma}`)],
  ])
})
