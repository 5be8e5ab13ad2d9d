import { expect, it } from 'vitest'
import type { CallReceipt, ChatMessage } from '../conversations/parts.ts'
import {
  agrees,
  asksForChange,
  asksForLanguage,
  asksForWordErrors,
  directCommand,
  harderGrammarCommand,
  ordersNothing,
  promises,
  saysDone,
  saysItDid,
  shouldReplyDirectly,
} from './patterns.ts'

const said = (content: string, more: Partial<ChatMessage> = {}): ChatMessage => ({ id: '1', role: 'user', content, at: 0, ...more })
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
  const cases: [string, object | null][] = [
    ['打开词书', page('books', '词书')],
    ['请帮我打开“我的笔记”页面吧。', page('my-notes', '我的笔记')],
    ['开始随身听', { name: 'start_practice', arguments: { mode: 'listening' }, completionMessage: '已启动随身听' }],
    ['开始词书', null],
    ['打开词书和笔记', null],
    ['打开constructor', null],
    ['最近7天的错词', errors(7)],
    ['请帮我看看最近常错的单词有哪些？', errors(30)],
    ['我最近答错最多的词', errors(30)],
    ['过去365天常错的词', errors(365)],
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
    ['把收藏的单词做成词书', false],
    ['词汇量测试怎么做', false],
    ['delete this wordbook', false],
    ['打开词书', false],
    ['我的作文里哪些单词拼错了', true],
    ['保存成功了吗', true],
  ]
  for (const [text, reply] of cases) expect(shouldReplyDirectly(conversation(text)), text).toBe(reply)
  expect(shouldReplyDirectly(conversation('保存成功了吗', [{ name: 'save_note' }]))).toBe(false)
  expect(shouldReplyDirectly(conversation('保存成功了吗', [{ name: 'inspect_ui' }]))).toBe(true)
  expect(asksForWordErrors(said('我最近拼错了哪些单词'))).toBe(true)
  expect(asksForWordErrors(said('我最近拼错了哪些单词', { attachmentIds: ['photo'] }))).toBe(false)
})

it('takes for a yes only what is one', () => {
  for (const yes of ['好的', '可以，没问题', '对，没错', 'OK']) expect(agrees(yes), yes).toBe(true)
  for (const no of ['好吧，先留着', '可以吗？', '好，不用了', '是没有办法']) expect(agrees(no), no).toBe(false)
})

it('knows who wants something changed in the application, and who says that it was', () => {
  const wishes: [string, boolean][] = [
    ['把我的收藏做成词书', true],
    ['帮我创建一本旅行词书', true],
    ['讲讲 affect 和 effect', false],
  ]
  for (const [text, asked] of wishes) expect(asksForChange(text), text).toBe(asked)
  const answers: [string, boolean][] = [
    ['已为你保存并创建词书', true],
    ['《旅行》词书已经创建好了，共 20 个词。', true],
    ['我已经成功把这些单词加入收藏。', true],
    ['已帮你记下 kindle', true],
    ['好的，已经改回每天 30 个新词，提醒也关掉了。', true],
    ['好的！这12个单词我已经发给小雨了，每天10个。', true],
    ['没问题～ 词书做好了！', true],
    ['你已布置的词书有 1 本：《旅行》', false],
    ['没有找到这个账号，请让他先注册。', false],
    ['抱歉，没能保存成功。', false],
    ['《旅行》已经不在了，可能在别的设备上删掉了。', false],
    ['already 表示“已经”，yet 用在否定句里。', false],
    ['过去完成时表示已经完成的动作：He had saved the file. 他已经保存了文件。', false],
    ['还没有收藏任何单词，没法做成词书。', false],
    ['今天还剩 12 个新词，已经学了 8 个。', false],
    ['你今天的任务已经全部完成了！', false],
    ['现在已经是美式发音了。', false],
    ['慢慢来，你已经坚持 5 天了。', false],
    ['你的提醒已经关掉了。', true],
    ['已调整为 20 个。', true],
    ['已完成。', true],
    ['已关闭学习提醒。', true],
    ['每日新词已改为 15 个，复习不变。', true],
  ]
  for (const [text, claimed] of answers) expect(saysDone(text), text).toBe(claimed)
  const wordsOnly: [string, boolean][] = [
    ['谢谢啦', true],
    ['太好了谢谢老师！', true],
    ['存好了吗', true],
    ['好的，谢谢', false],
    ['谢谢 顺便把 academic 也收藏了', false],
    ['谢谢 改成20个', false],
    ['再加5个谢谢', false],
    ['太辛苦了 少背点', false],
  ]
  for (const [text, nothing] of wordsOnly) expect(ordersNothing(text), text).toBe(nothing)
  const announcements: [string, boolean][] = [
    ['好的，我来帮你收藏 humble。', true],
    ['没问题！马上把提醒改到九点～', true],
    ['我来讲讲这句话。', false],
    ['马上就考试了，先把到期的复习做完。', false],
    ['我来帮你改：He has gone home.', false],
  ]
  for (const [text, promised] of announcements) expect(promises(text), text).toBe(promised)
  const sentences: [string, boolean][] = [
    ['翻译 he has already left', true],
    ['I have finished my homework 啥意思', true],
    ['把这句改对 He have go home', true],
    ['换成英音', false],
    ['把 pay attention to 收藏一下', false],
  ]
  for (const [text, language] of sentences) expect(asksForLanguage(text), text).toBe(language)
  const told: [string, boolean][] = [
    ['已经发给小雨了', true],
    ['好的，已经提醒没交的同学了。', true],
    ['好的，已取消小雨的任务。', true],
    ['布置好了，全班都能看到。', true],
    ['小雨的任务已取消，其他人还在背。', false],
    ['已取消的任务有 2 个。', false],
    ['已交的有 3 人，没交的有小雨。', false],
    ['好嘞！提醒已改为九点。', true],
    ['你今天已经学了 14 个词', false],
    ['小雨已经把 12 个词都背完了。', false],
  ]
  for (const [text, claimed] of told) expect(saysItDid(text), text).toBe(claimed)
})

it('goes on with harder grammar where the last exercises were easy', () => {
  const practice = (fields: object) => ({
    name: 'start_practice',
    result: { route: 'grammar-learning-practice', verified: true, ...fields },
  })
  const junior = practice({ title: '定语从句基础', courseId: 'J_12' })
  const harder = { name: 'start_practice', arguments: { mode: 'grammar', courseQuery: '高中定语从句' } }
  expect(harderGrammarCommand(conversation('这些题太简单了，来点更难的！', [junior]))).toEqual(harder)
  const tense = practice({ title: '一般现在时', stage: 'junior', category: '时态' })
  expect(harderGrammarCommand(conversation('太简单了', [tense]))).toMatchObject({ arguments: { courseQuery: '高中时态' } })
  expect(harderGrammarCommand(conversation('太简单了', [practice({ title: '定语从句', stage: 'senior' })]))).toBeNull()
  expect(harderGrammarCommand(conversation('太简单了', [junior, { modelId: 'direct', userTurn: 1 }]))).toBeNull()
  const read = {
    name: 'read_builtin_content',
    arguments: { kind: 'grammar', view: 'exercises' },
    presentationMessageId: '2',
    result: { items: [{ title: '一般现在时入门', stage: 'junior' }] },
  }
  expect(harderGrammarCommand(conversation('换高中题', [read]))).toMatchObject({ arguments: { query: '一般现在时', scope: 'senior' } })
})
