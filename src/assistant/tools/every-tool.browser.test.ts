/*
 * Calls the assistant's tools by name against a real test backend, in the roles of student,
 * teacher and administrator. Each test signs an account in with assistantOf, and the calls that
 * follow act for it until the next assistantOf. Most steps are rows of a table that expectAll runs
 * in order, and later rows rely on what earlier ones have stored. Ids that only a call can give
 * are fetched before the table that uses them is built.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { ask, makeAccount } from '../../../tests/support/accounts.ts'
import { doors } from '../../app/rooms.ts'
import { features } from '../../core/features.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { COMPLETE_VOCABULARY_SCHEMA } from '../../engine/items.ts'
import { normalizeProgress } from '../../engine/progress.ts'
import { dailyRecord } from '../../learning/daily-record.ts'
import { setProgress } from '../../learning/progress.ts'
import { currentStudyDay } from '../../learning/study-day.ts'
import { confirm } from './confirm.ts'
import { assistantOf, newCall } from './context.fixture.ts'
import type { ToolResult } from './tool.ts'
import { tools } from './tools.ts'

// With spy the real module stays in place and its exports become mocks, which is what lets
// mockResolvedValue below answer for the user.
vi.mock('./confirm.ts', { spy: true })

// The tools as the model calls them, one after the other, each with what the former ones have told

beforeEach(() => {
  openTestPage()
  // Every sheet is answered with yes, so calls that need consent run through without anybody
  // pressing a button.
  vi.mocked(confirm).mockResolvedValue(true)
  features.doors = doors
})

type Args = Record<string, unknown>
/**
 * newCall runs anew each time: it takes the identity that is signed in at that moment and a fresh
 * operation id, so no call passes for a repetition of another. A name that no tool has fails right
 * here.
 */
const call = (name: string, args: Args = {}): Promise<ToolResult> => tools.find(tool => tool.name === name)!.execute(args, newCall())

/** Runs the calls in their order, and compares what each gives. */
async function expectAll(calls: readonly [name: string, args: Args, result: object][]) {
  // One after the other, since parallel calls would break rows that build on former ones. The
  // whole table exists before its first call, so no row can use a result of the same table.
  // toMatchObject looks only at the fields that a row names.
  for (const [name, args, result] of calls) expect(await call(name, args), `${name} ${JSON.stringify(args)}`).toMatchObject(result)
}
const refused = (code: string) => ({ ok: false, error: { code } })
/**
 * Arrays have to agree in length and order, so this means exactly these items, with any further
 * fields.
 */
const found = (...items: object[]) => ({ modelResult: { items } })

/**
 * For lists that may hold more than this test has made: the item can stand anywhere among others.
 */
const among = (item: object) => expect.arrayContaining([expect.objectContaining(item)])

it('takes no argument that a tool does not know, and lets nobody use the tools of others', async () => {
  assistantOf(await makeAccount('student'), 'student')
  // This goes through the tools a student may not use as well. They too have to answer
  // INVALID_ARGUMENTS and not ROLE_DENIED, so the arguments are checked before the role.
  for (const { name } of tools) expect(await call(name, { sql: 'drop' }), name).toMatchObject(refused('INVALID_ARGUMENTS'))
  // The ids here are made up, and still the role is what is refused: nobody learns from the answer
  // whether such a thing exists.
  await expectAll([
    ['get_teacher_dashboard', {}, refused('ROLE_DENIED')],
    ['word_coaching', { action: 'overview' }, refused('ROLE_DENIED')],
    ['assign_wordbook', { revisionId: 'x' }, refused('ROLE_DENIED')],
    ['cancel_wordbook_assignment', { wordbookId: 'x', studentIds: ['x'] }, refused('ROLE_DENIED')],
    ['create_wordbook', { title: '词书', instructions: '天气', assignment: {} }, refused('ROLE_DENIED')],
    ['admin_accounts', { action: 'list' }, refused('ROLE_DENIED')],
    ['admin_configuration', { action: 'ai_routes' }, refused('ROLE_DENIED')],
    ['find_accounts', { query: 'a', scope: 'all' }, refused('ROLE_DENIED')],
  ])
})

it('serves a student', async () => {
  const student = await makeAccount('student')
  assistantOf(student, 'student')
  // The id comes straight from the backend, so that the search below is compared with something
  // other than a tool's own answer. The test needs abandon in the dictionary.
  const [{ id }] = await ask<{ id: string }[]>('service', '/rest/v1/words?select=id&normalized_lemma=eq.abandon')
  // Today's numbers, which get_learning_data has to give back under its own names in the last row
  // of the table.
  Object.assign(dailyRecord(), { newLearned: 3, newPhrases: 1, reviewActions: 7, correctAnswers: 8, wrongAnswers: 2 })
  const { draftId } = await call('prepare_wordbook', { title: '生词' })
  const entry = (lemma: string, meaning_zh: string) => ({ lemma, senses: [{ meaning_zh }] })
  // The draft is empty when it is first saved, hence the refusal. A second meaning for abandon
  // conflicts until replace is set, and replacing keeps the count at 2. A page of one entry then
  // points to offset 1 for the next.
  await expectAll([
    ['account_action', { action: 'display_name', value: '小雨' }, { verified: true }],
    ['get_context', {}, { account: { role: 'student' }, route: 'home' }],
    ['search_dictionary', { query: 'abandon', limit: 1 }, { results: [{ word_id: id }] }],
    ['read_dictionary', { wordIds: [id] }, found({ word: 'abandon' })],
    ['read_dictionary', { wordIds: ['abandon'] }, refused('INVALID_ARGUMENTS')],
    ['get_generation_prompts', {}, { schema: COMPLETE_VOCABULARY_SCHEMA }],
    ['save_wordbook', { draftId }, refused('EMPTY_DOCUMENT')],
    ['append_wordbook_entries', { draftId, entries: [entry('abandon', '放弃'), entry('ability', '能力')] }, { itemCount: 2 }],
    ['append_wordbook_entries', { draftId, entries: [entry('abandon', '抛弃')] }, refused('ENTRY_CONFLICT')],
    ['append_wordbook_entries', { draftId, entries: [entry('abandon', '抛弃')], replace: true }, { itemCount: 2 }],
    ['get_wordbook_draft', { draftId, limit: 1 }, { entries: [{ senses: [{ meaning_zh: '抛弃' }] }], nextOffset: 1 }],
    ['save_wordbook', { draftId }, { verified: true, itemCount: 2 }],
    ['get_learning_data', {}, { tasks: [], assessments: [], days: [{ newWords: 3, newPhrases: 1, reviewed: 7, correct: 8, wrong: 2 }] }],
  ])
  const { wordbooks } = await call('list_wordbooks')
  // An array pattern of one item also says that there is just one book: the refused save has left
  // none behind.
  expect(wordbooks).toMatchObject([{ title: '生词' }])
  const [{ id: wordbookId }] = wordbooks as { id: string }[]
  // Begun on one evening and finished on the next, a word counts on both days, and once in their month.
  const [firstStudied, day0FinishedAt] = ['2020-05-05T12:00', '2020-05-06T12:00'].map(time => Date.parse(time))
  setProgress(`id:${id}`, normalizeProgress({ contentType: 'word', contentId: id, firstStudied, day0FinishedAt }))
  // Each day has 5 new and 2 reviewed. Their month adds up to 10 new, less the one word that both
  // days have counted, which gives 9, and to 4 reviewed.
  for (const day of ['2020-05-05', '2020-05-06'] as const) Object.assign(dailyRecord(day), { newLearned: 5, reviewActions: 2 })
  // The empty object stands for the month before it in the list, of which only the presence
  // matters. Books are named by title from here on, where an id would do as well. The word rizz
  // needs no meaning when it is added, because the book created one row earlier has it; went has
  // none and is refused.
  await expectAll([
    ['get_learning_data', {}, { modelResult: { months: [{}, { month: '2020-05', studyDays: 2, new: 9, reviewed: 4 }] } }],
    [
      'get_wordbook',
      { wordbookId: '生词' },
      { modelResult: { wordbookId, items: [{ word: 'abandon', studied: true }, { word: 'ability' }] } },
    ],
    ['manage_favorite_wordbook', { action: 'create', name: '作文' }, { verified: true }],
    ['change_favorite', { action: 'add', items: [{ word: 'abandon' }], wordbookId: '作文' }, { summary: '“abandon”已加入“作文”' }],
    // Nobody has to say that it is a phrase, or below a word of their own.
    ['change_favorite', { action: 'add', items: [{ word: 'pay attention to' }] }, { verified: true }],
    // Without a meaning, nobody could be asked for it later.
    ['change_favorite', { action: 'add', items: [{ word: 'abandon' }, { word: 'went' }] }, refused('INVALID_ARGUMENTS')],
    ['change_favorite', { action: 'add', items: [{ word: 'skibidi', meaning: '离谱的' }] }, { verified: true }],
    ['save_note', { query: 'pay attention to', text: 'to 是介词', mode: 'append', contentType: 'word' }, { content_type: 'phrase' }],
    ['save_note', { query: 'no pain, no gain', text: '有劳有得', mode: 'append', contentType: 'phrase' }, { verified: true }],
    ['list_favorites', { wordbookId: '生词本' }, refused('CONTENT_NOT_FOUND')],
    ['list_favorites', { query: 'attention' }, found({ word: 'pay attention to', contentType: 'phrase', meaning: '注意；留心' })],
    ['list_builtin_content', { query: '雅思' }, { wordbooks: [{ code: 'ielts' }] }],
    ['archive_wordbook', { wordbookId: '生词', archived: true }, { verified: true }],
    ['list_wordbooks', {}, { wordbooks: [] }],
    ['archive_wordbook', { wordbookId: '生词', archived: false }, { verified: true, wordbookId }],
    [
      'create_wordbook',
      { title: '网络用语', pairs: 'rizz 魅力', activate: true },
      { verified: true, summary: expect.stringMatching(/共1个词条.*正在背的词书.*《网络用语》/) },
    ],
    ['change_favorite', { action: 'add', items: [{ word: 'rizz' }] }, { verified: true }],
    ['list_favorites', { query: 'rizz' }, found({ word: 'rizz', contentType: 'unmatched', meaning: '魅力' })],
  ])
  // Read past the tools, to see that the name from the first table has reached the backend.
  expect(await ask('service', `/rest/v1/profiles?id=eq.${student.id}`)).toMatchObject([{ display_name: '小雨' }])
})

it('serves a teacher, whose student keeps the revision that was given', async () => {
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { displayName: '小雨', teacher })
  assistantOf(teacher, 'teacher')
  // What pairs holds is the id of the draft, not the pairs.
  const pairs = (await call('prepare_wordbook', { title: '第一课', pairs: 'zebra 斑马' })).draftId
  const { wordbookId, revisionId } = await call('save_wordbook', { draftId: pairs })
  // This has to come before the revision: the student is given the book while it has one word. The
  // due date returns further down.
  await call('assign_wordbook', { revisionId, studentIds: ['全班'], dueDate: '2099-05-05' })
  const { draftId } = await call('revise_wordbook', { wordbookId, pairs: 'accept 接受' })
  // Any book of the dictionary will do, as long as it has two entries for the paper.
  const [{ id: bookId }] = await ask<{ id: string }[]>('service', '/rest/v1/wordbooks?select=id&limit=1')
  const entries = await ask<{ word_id: string }[]>('service', `/rest/v1/wordbook_entries?wordbook_id=eq.${bookId}&select=word_id&limit=2`)
  const wordIds = entries.map(({ word_id }) => word_id)
  const place = { studentId: student.id, bookId }
  // 3 words and 1 phrase make the 4 new ones expected below, and target_new comes back as planned.
  const day = { user_id: student.id, study_date: currentStudyDay(), target_new: 20, new_words: 3, new_phrases: 1, reviewed_words: 7 }
  await ask('service', '/rest/v1/study_daily', { body: day })
  const thisWeek = { newWords: 4, reviewed: 7 }
  const days = [{ newWords: 4, planned: 20 }]
  // The student still has 0 of 1, not of 2, although the second word is saved by then. The paper
  // makes both words studied, and mastering the first puts only that one among the mastered.
  await expectAll([
    ['save_wordbook', { draftId }, { wordbookId, summary: expect.stringContaining('学生那里还是原来的版本') }],
    [
      'get_teacher_dashboard',
      {},
      {
        modelResult: {
          students: { items: [{ name: '小雨', thisWeek, days }] },
          wordbooks: { items: [{ given: [{ learned: ['小雨 0/1'] }] }] },
        },
      },
    ],
    ['word_coaching', { action: 'overview' }, { students: [{ id: student.id }] }],
    ['word_coaching', { action: 'paper', ...place, wordIds }, { verified: true }],
    ['word_coaching', { action: 'master', ...place, wordId: wordIds[0], mastered: true }, { verified: true }],
    ['word_coaching', { action: 'book', ...place }, { modelResult: { studiedCount: 2, masteredWordIds: [wordIds[0]] } }],
    ['get_learning_data', { studentId: '小雨' }, { modelResult: { words: { studied: 2 } } }],
    ['get_learning_data', { studentId: '小雨', studyDay: currentStudyDay() }, { learned: { totalCount: 2 }, wrong: { totalCount: 0 } }],
  ])
  // Signing in as the student shows the book from the other side: one item, so accept hasn't
  // arrived.
  assistantOf(student, 'student')
  await expectAll([['get_wordbook', { wordbookId }, found({ word: 'zebra' })]])
  assistantOf(teacher, 'teacher')
  // The newer version takes the place of the one that was given.
  const newer = { wordbookId: '第一课', assignment: { studentIds: ['小雨'], dailyNewWords: 6 } }
  const told = { summary: expect.stringMatching(/每天6个，2099-05-05截止$/) }
  // The tasks are listed before they are cancelled, since the list expects one of 小雨.
  await expectAll([
    ['assign_existing_wordbook', newer, told],
    ['manage_learning_task', { action: 'create', studentIds: ['全班'], bookId: '雅思', dueDate: '2099-01-31' }, { verified: true }],
    ['open_page', { route: 'student-detail', params: { studentId: '小雨' } }, { verified: true }],
    ['manage_learning_task', { action: 'list' }, { tasks: [{ student: '小雨' }], wordbooks: among({ title: '第一课', student: '小雨' }) }],
    ['manage_learning_task', { action: 'cancel', studentIds: ['全班'] }, { summary: '已取消小雨的学习任务' }],
  ])
  assistantOf(student, 'student')
  const given = among({ title: '第一课', status: 'active', dueDate: '2099-05-05' })
  // The paper and its assignment are written straight into the backend, because this test is about
  // reading them. The representation is asked for to get the new id.
  const paper = { owner_id: teacher.id, title: '周五默写', direction: 'en_to_zh', answer_policy: 'manual', item_count: 2 }
  const [{ id: paper_id }] = await ask<{ id: string }[]>('service', '/rest/v1/dictation_papers', {
    body: paper,
    prefer: 'return=representation',
  })
  await ask('service', '/rest/v1/dictation_assignments', { body: { paper_id, teacher_id: teacher.id, student_id: student.id } })
  const dictations = [{ title: '周五默写', items: 2, status: 'assigned' }]
  // Now that the newer version was assigned, the same wordbook id gives the student both words.
  await expectAll([
    ['get_wordbook', { wordbookId }, { modelResult: { items: [{ word: 'zebra' }, { word: 'accept' }] } }],
    ['manage_learning_task', { action: 'list' }, { wordbooks: given, dictations }],
    ['get_learning_data', {}, { modelResult: { assignedWordbooks: given, dictations } }],
  ])
  // Who has learnt all of the book doesn't get what is added to it, either.
  await ask('service', `/rest/v1/user_wordbook_assignments?student_id=eq.${student.id}&status=eq.active`, {
    method: 'PATCH',
    body: { status: 'completed' },
  })
  assistantOf(teacher, 'teacher')
  // The third revision meets an assignment that is completed and no longer active, and the summary
  // has to say again that students keep what they had.
  const { draftId: more } = await call('revise_wordbook', { wordbookId, pairs: 'collapse 倒塌' })
  await expectAll([['save_wordbook', { draftId: more }, { summary: expect.stringContaining('学生那里还是原来的版本') }]])
})

it('serves an administrator', async () => {
  // These two don't depend on each other and can be made at once. The student has to wait for the
  // teacher it belongs to.
  const [admin, teacher] = await Promise.all([makeAccount('admin'), makeAccount('teacher')])
  const student = await makeAccount('student', { teacher })
  const other = await makeAccount('teacher')
  assistantOf(admin, 'admin')
  // The relationship to the first teacher is looked up before assign_student moves the student to
  // the other one; in the opposite order that row would fail. Both people are named by email
  // there, not by id.
  await expectAll([
    ['find_accounts', { query: student.email, scope: 'all' }, { accounts: [{ id: student.id, role: 'student' }], exact: true }],
    ['admin_accounts', { action: 'list' }, { accounts: among({ id: teacher.id }) }],
    ['admin_accounts', { action: 'relationships' }, { relationships: among({ teacher_id: teacher.id, student_id: student.id }) }],
    ['admin_accounts', { action: 'assign_student', userId: student.email, teacherId: other.email }, { verified: true }],
    ['admin_configuration', { action: 'ai_routes' }, { routes: among({ provider: 'demonstration' }) }],
    ['admin_configuration', { action: 'ai_budget' }, { modelResult: { configs: among({ scope: 'total' }) } }],
  ])
})
