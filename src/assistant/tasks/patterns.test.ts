/*
 * Runs sample messages through the wording rules and compares the outcome with the command, or the
 * yes or no, that each should give. The tables are walked in loops that hand the text to the
 * assertion as its message, so a failing sentence names itself. Rules that look at a whole
 * conversation get one from a small builder, which sets the message in turn 1 and its receipts in
 * the turn before.
 */
import { expect, it } from 'vitest'
import { getCurrentStudyDay } from '../../engine/study-day.ts'
import type { CallReceipt, ChatMessage } from '../conversations/parts.ts'
import { agrees, asksForWordErrors, directCommand, harderGrammarCommand, shouldReplyDirectly } from './patterns.ts'

const said = (content: string, more: Partial<ChatMessage> = {}): ChatMessage => ({ id: '1', role: 'user', content, at: 0, ...more })
/**
 * Receipts default to completed calls of turn 0 while the present turn is 1, because harder
 * grammar looks for exercises in exactly the preceding turn. Fields given by a test win over these
 * defaults.
 */
const conversation = (content: string, receipts: Partial<CallReceipt>[] = []) => ({
  chat: [said(content)],
  receipts: new Map(
    receipts.map((receipt, i) => [String(i), { userTurn: 0, status: 'completed', arguments: {}, ...receipt } as CallReceipt]),
  ),
  userTurn: 1,
  useAppTools: false,
})

it('runs plain commands without asking the model', () => {
  const errors = (days: number) => ({ name: 'get_word_error_history', arguments: { days, limit: 10, present: true } })
  const page = (route: string, title: string) => ({ name: 'open_page', arguments: { route }, completionMessage: `已打开${title}` })
  // Null stands for text that is no direct command: 打开词书和笔记 fits no single title, constructor must
  // not be found as an inherited property, and the 10,000 blanks exceed the length limit.
  const cases: [string, object | null][] = [
    ['打开词书', page('books', '词书')],
    ['请帮我打开“我的笔记”页面吧。', page('my-notes', '我的笔记')],
    ['开始随身听', { name: 'start_practice', arguments: { mode: 'listening' }, completionMessage: '已启动随身听' }],
    ['开始复习', { name: 'start_practice', arguments: { mode: 'review' } }],
    ['我想背单词', { name: 'start_practice', arguments: { mode: 'new' } }],
    ['复习一下', null],
    ['开始词书', null],
    ['打开词书和笔记', null],
    ['打开constructor', null],
    ['最近7天的错词', errors(7)],
    ['请帮我看看最近常错的单词有哪些？', errors(30)],
    ['我最近答错最多的词', errors(30)],
    ['过去365天常错的词', errors(365)],
    ['今天错了哪些词？', { name: 'get_word_error_history', arguments: { studyDay: getCurrentStudyDay(Date.now()), present: true } }],
    ['近0天错词', null],
    ['最近错词怎么这么多', null],
    [`打开${' '.repeat(10_000)}词书`, null],
  ]
  for (const [text, command] of cases) expect(directCommand(text), text).toEqual(command)
})

it('knows conversation from what the application has to do', () => {
  const cases: [string, boolean][] = [
    ['虚拟语气和陈述语气有什么区别？', true],
    ['帮我批改这篇作文', true],
    ['帮我批改这篇作文然后保存到词书', false],
    ['我的错词有哪些', false],
    ['今天背了哪些单词', false],
    ['今天还剩多少没背', true],
    ['把收藏的单词做成词书', false],
    ['词汇量测试怎么做', false],
    ['delete this wordbook', false],
    ['打开词书', false],
    ['我的作文里哪些单词拼错了', true],
    ['保存成功了吗', true],
  ]
  for (const [text, reply] of cases) expect(shouldReplyDirectly(conversation(text)), text).toBe(reply)
  // The same question changes sides with the receipts: a completed save_note is an operation to
  // report on, while inspect_ui only prepares others and doesn't count.
  expect(shouldReplyDirectly(conversation('保存成功了吗', [{ name: 'save_note' }]))).toBe(false)
  expect(shouldReplyDirectly(conversation('保存成功了吗', [{ name: 'inspect_ui' }]))).toBe(true)
  expect(asksForWordErrors(said('我最近拼错了哪些单词'))).toBe(true)
  expect(asksForWordErrors(said('我最近拼错了哪些单词', { attachmentIds: ['photo'] }))).toBe(false)
})

it('takes for a yes only what is one', () => {
  for (const yes of ['好的', '可以，没问题', '对，没错', 'OK']) expect(agrees(yes), yes).toBe(true)
  // 可以吗？ fails for being a question, the others for a refusing word after the yes: 先, 不, or a 没
  // followed by neither 问题 nor 错.
  for (const no of ['好吧，先留着', '可以吗？', '好，不用了', '是没有办法']) expect(agrees(no), no).toBe(false)
})

it('goes on with harder grammar where the last exercises were easy', () => {
  const practice = (fields: object) => ({
    name: 'start_practice',
    result: { route: 'grammar-learning-practice', verified: true, ...fields },
  })
  // Without a stage, the J_ of the course id tells the level; 基础 is cut from the title before 高中
  // goes in front.
  const junior = practice({ title: '定语从句基础', courseId: 'J_12' })
  const harder = { name: 'start_practice', arguments: { mode: 'grammar', courseQuery: '高中定语从句' } }
  expect(harderGrammarCommand(conversation('这些题太简单了，来点更难的！', [junior]))).toEqual(harder)
  const tense = practice({ title: '一般现在时', stage: 'junior', category: '时态' })
  expect(harderGrammarCommand(conversation('太简单了', [tense]))).toMatchObject({ arguments: { courseQuery: '高中时态' } })
  expect(harderGrammarCommand(conversation('太简单了', [practice({ title: '定语从句', stage: 'senior' })]))).toBeNull()
  // A direct call already made in turn 1 stops a second one for the same message.
  expect(harderGrammarCommand(conversation('太简单了', [junior, { modelId: 'direct', userTurn: 1 }]))).toBeNull()
  const read = {
    name: 'read_builtin_content',
    arguments: { kind: 'grammar', view: 'exercises' },
    presentationMessageId: '2',
    result: { items: [{ title: '一般现在时入门', stage: 'junior' }] },
  }
  expect(harderGrammarCommand(conversation('换高中题', [read]))).toMatchObject({ arguments: { query: '一般现在时', scope: 'senior' } })
})
