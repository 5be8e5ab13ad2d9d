/*
 * Runs the studying tools in a real page against test accounts, and checks both what they answer
 * and what they leave behind in the shared page state. Each test signs an account in through
 * enter, which takes up the zhongkao book, and most then call start or another tool and look at
 * the route, the session, the queue or the book in study. The recurring question is whether a
 * start leaves the learner's own session alone, asks first, or says what it replaced. Since state,
 * WORDS and the route are shared by the steps of a test, their order matters.
 */
import { expect, it, vi } from 'vitest'
import { type Account, ask, makeAccount } from '../../../../tests/support/accounts.ts'
import { doors } from '../../../app/rooms.ts'
import { getUserWordbooks } from '../../../cloud/wordbooks.ts'
import { quickSelection, studyRun } from '../../../core/borrowed.ts'
import { features } from '../../../core/features.ts'
import { navigateTo } from '../../../core/page/navigate.ts'
import { openTestPage } from '../../../core/page.fixture.ts'
import { openRoom } from '../../../core/rooms.ts'
import type { Role } from '../../../core/routes.ts'
import { state } from '../../../core/state.ts'
import { studyItemCacheKey } from '../../../engine/items.ts'
import { completeInitialLearning, normalizeProgress } from '../../../engine/progress.ts'
import { DAY_MS } from '../../../engine/study-day.ts'
import type { StudyItem } from '../../../engine/types.ts'
import { currentBookCode, WORD_ID_MAP, WORDS } from '../../../learning/current-book.ts'
import { studyItemCache } from '../../../learning/item-cache.ts'
import { progressStateKey, setProgress } from '../../../learning/progress.ts'
import { loadLibrary, takeUpBook } from '../../../library/book.ts'
import { spellingSubmits } from '../../../practice/audio/spelling-page.ts'
import { createPersonalWordbook } from '../../../private_library/books.ts'
import { addWordToPersonalWordbook } from '../../../private_library/memberships.ts'
import { beginStudySession } from '../../../study/begin.ts'
import { hydrateLocalLearningState } from '../../../study/local-state.ts'
import { planDay } from '../../../study/plan/today.ts'
import { openPage } from '../application/open-page.ts'
import { presentState } from '../application/present.ts'
import { assistantOf, newCall } from '../context.fixture.ts'
import { prepareWordbook } from '../wordbooks/drafts.ts'
import { reviseWordbook } from '../wordbooks/revise-wordbook.ts'
import { saveWordbook } from '../wordbooks/save-wordbook.ts'
import { getWordbook } from '../wordbooks/wordbooks.ts'
import { getStudyItems } from './day-history.ts'
import { openWordbook, startPractice } from './practice.ts'

vi.mock('../../../cloud/wordbooks.ts', { spy: true })

/**
 * The order counts: local learning state comes before the library, the library before the book,
 * and the rooms' pages are registered last, so that navigateTo finds them.
 */
async function enter(account: Account, role: Role = 'user') {
  openTestPage()
  features.doors = doors
  assistantOf(account, role)
  await hydrateLocalLearningState()
  state.ui.lastFullSyncAt = Date.now()
  await loadLibrary()
  await takeUpBook('word', 'zhongkao')
  for (const room of ['study', 'practice', 'courses'] as const) Object.assign(features.pages, (await openRoom(room)).pages)
}

/**
 * The default context is built anew for each call, so two starts are separate calls unless a test
 * passes a context. The cast lets tables and loops pass plain objects.
 */
const start = (args: object, context = newCall()) => startPractice.execute(args as never, context)
/**
 * Undefined while no session is open, which differs from an empty queue.
 */
const queue = () => state.study.session?.queue.map(({ contentId }) => contentId)

/** The learner has answered the first question of a session, and looks at the given page. */
async function studying(route = 'home') {
  // Moving the cursor to 1 stands for an answered first question without going through the page.
  // The session is returned so that a test can later compare it with what is open.
  await beginStudySession('new')
  const { session } = state.study
  session!.cursor = 1
  navigateTo(route)
  return session
}

it('plays, practises and lists the favourites of a book themselves, beside the own study', async () => {
  await enter(await makeAccount())
  const session = await studying()
  // Who hears another book studies the own one tomorrow.
  expect(await start({ mode: 'listening', wordbookId: 'cet4' })).toMatchObject({ started: true })
  // Listening to cet4 didn't make it the book in study.
  expect(currentBookCode()).toBe('zhongkao')
  const { id } = await createPersonalWordbook('难词')
  const items = WORDS.slice(40, 43)
  for (const item of items) await addWordToPersonalWordbook(item, id)
  // An unfinished listening run doesn't hold up the dictation that follows, because unfinished
  // training is looked up by kind.
  for (const mode of ['listening', 'audio-dictation']) {
    expect(await start({ mode, wordbookId: '难词' })).toMatchObject({ started: true, route: mode, itemCount: 3 })
  }
  // Submits one spelling, so the dictation has an answer to lose; the question expected below
  // counts exactly this one.
  spellingSubmits[0].run(document.body, new SubmitEvent('submit'))
  navigateTo('home')
  const other = { mode: 'audio-dictation', scope: 'book' }
  expect(await start(other)).toMatchObject({ requiresInput: true, question: expect.stringContaining('难词，已答 1 项') })
  // With no book, scope or words given, the unfinished dictation is resumed: its 3 items come back
  // and not the whole book.
  expect(await start({ mode: 'audio-dictation' })).toMatchObject({ started: true, itemCount: 3 })
  // The same request in a later user turn goes through, since the learner has been told of the
  // unfinished run by then.
  expect(await start(other, newCall({ userTurn: 1 }))).toMatchObject({ itemCount: WORDS.length })
  expect(await start({ mode: 'new', wordbookId: id })).toMatchObject({ started: true, itemCount: 3 })
  expect([studyRun()?.source, queue()?.sort()]).toEqual(['难词', items.map(({ contentId }) => contentId).sort()])
  // A favourites book has no quick page, so the request ends on its own page.
  expect(await start({ mode: 'quick', wordbookId: id })).toMatchObject({ route: 'favorite-wordbook' })
  // After all these runs the learner's own book and session are as they were at the start.
  expect([currentBookCode(), state.study.session]).toEqual(['zhongkao', session])
})

it('takes no session away from a learner who is answering, and says what became of another', async () => {
  await enter(await makeAccount())
  const session = await studying('study')
  // The learner is on the study page with a question open, so another book, a wordbook page and
  // the home page each have to ask first.
  for (const asked of [
    await start({ mode: 'new', wordbookId: 'cet4' }),
    await openWordbook.execute({ wordbookId: 'cet4' }, newCall()),
    await openPage.execute({ route: 'home' }, newCall()),
  ]) {
    expect(asked).toMatchObject({ requiresInput: true })
  }
  // Opening the study page takes nothing away from someone who is already there, so no question is
  // asked.
  expect(await openPage.execute({ route: 'study' }, newCall())).toMatchObject({ opened: true })
  // The same mode without a book or words counts as going on, hence the same session id below.
  expect(await start({ mode: 'new' })).toMatchObject({ started: true })
  expect(state.study.session?.sessionId).toBe(session?.sessionId)
  // Nothing is begun: what is on the screen isn't taken for it.
  navigateTo('home')
  // From the home page no question stands in the way. A start with nothing due must not report the
  // open session as its own.
  expect(await start({ mode: 'review' })).toMatchObject({ started: false, itemCount: 0 })
  // Errors thrown inside a tool arrive as an error field here, because execute is called and not
  // work.
  expect(await start({ mode: 'book-review' })).toMatchObject({ error: { message: '请先完成当前词书的新学' } })
  // The last word of the book isn't in today's queue of new words, so naming it is a mismatch and
  // not a reason to widen the queue.
  expect(await start({ mode: 'new', itemIds: [WORDS.at(-1)!.contentId] })).toMatchObject({
    error: { code: 'ASSISTANT_ITEM_SCOPE_MISMATCH' },
  })
  expect(state.study.session?.sessionId).toBe(session?.sessionId)
  const { summary } = await start({ mode: 'new', wordbookId: 'cet4' })
  // The summary names both books, and then the session of new words that was left unfinished.
  expect([currentBookCode(), summary]).toEqual([
    'cet4',
    expect.stringMatching(/正在背的词书由《中考核心词汇》换成了《四级核心词汇》。之前的新学没有学完/),
  ])
  // Who begins while the book is on its way isn't interrupted either.
  vi.mocked(getUserWordbooks).mockImplementationOnce(async () => {
    // The learner starts answering while the tool is still waiting for the wordbooks. The switch
    // has to be given up at that point, although the check at the beginning found nobody
    // answering.
    await studying('study')
    return []
  })
  expect(await start({ mode: 'new', wordbookId: 'zhongkao' })).toMatchObject({ error: { message: '你已经开始学习，词书没有更换' } })
  // The book is still cet4, and the cursor is where the session begun in the meantime put it.
  expect([currentBookCode(), state.study.session?.cursor]).toEqual(['cet4', 1])
})

it('has more learnt on the day only when its words are done, and says how otherwise', async () => {
  await enter(await makeAccount())
  // With words of the day still open, a request for 5 more starts the ordinary queue and says when
  // the 5 can be had.
  const unfinished = { itemCount: state.settings.dailyNew, summary: expect.stringContaining('背完后才能再学 5 个') }
  expect(await start({ mode: 'new', more: 5 })).toMatchObject(unfinished)
  navigateTo('home')
  state.study.session = null
  // Cuts the day down to a single word, so that finishing the word below finishes the day.
  planDay(1, currentBookCode())
  const [{ contentId: wordId }] = WORDS
  setProgress(`id:${wordId}`, completeInitialLearning(normalizeProgress({ wordId, firstStudied: Date.now() }), Date.now()))
  // The 10 in the summary comes from the extraBatch setting, as the last check of this test shows.
  expect(await start({ mode: 'new' })).toMatchObject({ started: false, summary: expect.stringContaining('再学 10 个') })
  // The day's target goes from 1 to 1 + 5 = 6; one word is learnt, which leaves 5 in the queue.
  expect(await start({ mode: 'new', more: 5 })).toMatchObject({ started: true, itemCount: 5 })
  // Asking for more raises only the target of the day and leaves the lasting settings alone.
  expect(state.settings).toMatchObject({ dailyNew: 30, extraBatch: 10 })
})

it('goes on with the new version of the book in study', async () => {
  await enter(await makeAccount())
  const { draftId } = await prepareWordbook.execute({ title: '周测', pairs: 'rapid 迅速的\nsolid 固体的' }, newCall())
  const { wordbookId } = await saveWordbook.execute({ draftId }, newCall())
  // Activating makes this the book in study, which is what the later revision has to replace.
  await openWordbook.execute({ wordbookId, activate: true }, newCall())
  const changes = { wordbookId: String(wordbookId), removeLemmas: ['solid'], pairs: 'humid 潮湿的' }
  const revised = await reviseWordbook.work(changes, newCall())
  await saveWordbook.work({ draftId: String(revised.draftId) }, newCall())
  // WORDS is a live import: it shows the revised book though nobody opened it again after saving.
  expect(WORDS.map(({ word }) => word)).toEqual(['rapid', 'humid'])
})

it('tells the model with every question what home tells, and which words the learner has before them', async () => {
  await enter(await makeAccount())
  const session = await studying()
  // With the cursor at 1, the first entry of the queue is the word already answered and the second
  // is the one on the screen.
  const [before, now] = session!.queue.map(({ contentId }) => ({ word: WORD_ID_MAP.get(contentId)?.word }))
  const { dailyNew } = state.settings
  expect(presentState()).toMatchObject({
    book: '中考核心词汇',
    wholeBook: { total: WORDS.length, learned: 0 },
    todaysTask: { new: { total: dailyNew, done: 0 }, left: dailyNew },
    studying: now,
    studiedBefore: before,
  })
  // The label is empty and meaningLabel differs from the word's own meaning, so the check shows
  // that the meaning the learner saw is the one reported.
  const option = { ...WORDS[20], label: '', meaningLabel: '错的' }
  // A wrong answer is told by its key in viewed, which has to match one of the question's options.
  Object.assign(state.study, { question: { options: [option] }, feedback: { correct: false, viewed: [studyItemCacheKey(option)] } })
  expect(presentState()).toMatchObject({ choseWrongly: { word: option.word, meaning: '错的' } })
})

it('asks words again that are named, though none is due or weak', async () => {
  await enter(await makeAccount())
  // Takes the words at positions 9 and 10; the first gets progress below, the second stays
  // unlearnt.
  const [item, other] = WORDS.slice(9)
  // Initial learning is completed just now, so the word is begun but neither due nor weak.
  setProgress(progressStateKey(item), completeInitialLearning(normalizeProgress({ wordId: item.contentId, firstStudied: 1 }), Date.now()))
  expect(await getWordbook.execute({ wordbookId: 'zhongkao', limit: 1 }, newCall())).toMatchObject({ studiedCount: 1 })
  expect(await start({ mode: 'weak' })).toMatchObject({ started: false })
  // Also when another book is in study.
  expect(await start({ mode: 'audio-dictation', wordbookId: '《雅思核心词汇》', itemIds: [item.word] })).toMatchObject({ itemCount: 1 })
  for (const mode of ['review', 'weak']) {
    expect(await start({ mode, itemIds: [item.word] })).toMatchObject({ started: true, mode: 'weak' })
    // The set drops repeats, as a queue may ask the same word more than once.
    expect([...new Set(queue())]).toEqual([item.contentId])
  }
  navigateTo('home')
  // This word was never studied, so naming it can't turn it into a weak one.
  expect(await start({ mode: 'weak', itemIds: [other.word] })).toMatchObject({ error: { code: 'ASSISTANT_ITEM_SCOPE_MISMATCH' } })

  // What is due of another book, the page may not have read yet.
  await takeUpBook('word', 'ielts')
  const [{ contentId, word }] = WORDS.filter(({ word }) => word === 'venture')
  // A word learnt a day ago is due today.
  const yesterday = Date.now() - DAY_MS
  setProgress(`id:${contentId}`, completeInitialLearning(normalizeProgress({ wordId: contentId, firstStudied: yesterday }), yesterday))
  await takeUpBook('word', 'zhongkao')
  // Without the cached content the start has to load the word itself, since the book in study no
  // longer contains it.
  studyItemCache.clear()
  expect(await start({ mode: 'review', itemIds: [word] })).toMatchObject({ started: true, itemCount: 1 })
})

it('narrows the quick page until it is left', async () => {
  await enter(await makeAccount())
  const [item, other] = WORDS.slice(9)
  // Names one word by its prefixed id and the other by its spelling in capitals; both forms must
  // resolve.
  const itemIds = [`word:${item.contentId}`, other.word.toUpperCase()]
  expect(await start({ mode: 'quick', itemIds })).toMatchObject({ selectedItemIds: [item.contentId, other.contentId] })
  const shown = () => [...document.querySelectorAll('.quick-row b')].map(word => word.textContent)
  expect(shown()).toEqual([item.word, other.word])
  navigateTo('home')
  navigateTo('quick')
  // Leaving the page clears the selection, so the second visit shows more than the chosen rows.
  expect([shown().length > 1, quickSelection]).toEqual([true, null])
})

// Each row pairs the arguments with the part of the answer that matters. A topic found at two
// school stages asks for a choice, a stage alone opens the catalogue, and ids in itemIds are
// refused with a hint the model can act on.
it.each([
  [
    { mode: 'grammar', courseId: 'infinitive' },
    { route: 'grammar-learning-practice', courseId: 'infinitive', stage: 'junior' },
  ],
  [
    { mode: 'grammar', courseQuery: '高中 定语从句' },
    { started: true, stage: 'senior' },
  ],
  [{ mode: 'grammar', courseQuery: '定语从句' }, { requiresInput: true }],
  [
    { mode: 'grammar', courseQuery: '高中语法' },
    { started: false, route: 'grammar-learning' },
  ],
  [
    { mode: 'grammar', itemIds: ['infinitive'] },
    { recoverable: true, error: { code: 'COURSE_SELECTION_REQUIRED' } },
  ],
  [
    { mode: 'knowledge', courseQuery: '-er / -or' },
    { started: true, route: 'knowledge-class-quiz' },
  ],
  [{ mode: 'knowledge' }, { opened: true, route: 'knowledge-class' }],
])('opens the course of %o', async (args, result) => {
  await enter(await makeAccount())
  expect(await start(args)).toMatchObject(result)
})

it('coaches a student beside the own study, and ends no run of theirs unasked', async () => {
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { displayName: '小雨', teacher })
  await enter(teacher, 'teacher')
  const session = await studying('study')
  const itemIds = WORDS.slice(60, 64).map(({ contentId }) => contentId)
  // The coaching start wants the id of the book's row, which the test reads with service rights
  // instead of using the code.
  const [{ id: wordbookId }] = await ask<{ id: string }[]>('service', '/rest/v1/wordbooks?select=id&code=eq.zhongkao')
  const place = { mode: 'coaching', studentId: student.id, wordbookId }
  expect(await start({ ...place, itemIds })).toMatchObject({ started: true, itemCount: 4 })
  // Both sides are sorted because the order of the queue isn't part of the promise.
  expect([studyRun()?.coaches, queue()?.sort()]).toEqual([student.id, [...itemIds].sort()])
  navigateTo('home')
  // Leaving the coaching page gives the teacher's own book and session back.
  expect([currentBookCode(), state.study.session]).toEqual(['zhongkao', session])

  const other = { ...place, itemIds: itemIds.slice(2) }
  // Other words would end the unfinished run with the student, so this asks first. The next start
  // names no words and resumes the 4 that are open.
  expect(await start(other)).toMatchObject({ requiresInput: true })
  expect(await start(place)).toMatchObject({ started: true, itemCount: 4 })
  expect(await start(other, newCall({ userTurn: 1 }))).toMatchObject({ started: true, itemCount: 2 })
  const stranger = await makeAccount('student')
  // This student was made without a teacher, so the teacher may not coach them.
  expect(await start({ ...place, studentId: stranger.id })).toMatchObject({ error: { code: 'ASSISTANT_STUDENT_SCOPE_DENIED' } })
})

it('tells a teacher what a student has learnt on a day, entries that no official word matches as well', async () => {
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { teacher })
  await enter(teacher, 'teacher')
  const { draftId } = await prepareWordbook.execute({ title: '班级用语', pairs: 'zorbify 佐比化' }, newCall())
  await saveWordbook.execute({ draftId }, newCall())
  const [{ id }] = await ask<{ id: string }[]>('service', `/rest/v1/user_vocabulary_entries?owner_id=eq.${teacher.id}&select=id`)
  // The alias renames the column in the answer, so the row can be spread into the assignment below
  // as it is.
  const [book] = await ask<object[]>('service', `/rest/v1/user_wordbooks?owner_id=eq.${teacher.id}&select=revision_id:current_revision_id`)
  const given = { ...book, teacher_id: teacher.id, student_id: student.id, start_date: '2026-01-01', daily_new_words: 9 }
  await ask('service', '/rest/v1/user_wordbook_assignments', { body: given })
  const learnt = { user_id: student.id, first_studied_at: new Date() }
  // The official word and the teacher's own entry have their progress in two different tables; the
  // day's list must join them.
  await ask('service', '/rest/v1/user_word_progress', { body: { ...learnt, word_id: WORDS[0].contentId } })
  await ask('service', '/rest/v1/user_unmatched_word_progress', { body: { ...learnt, user_entry_id: id } })

  const read = (args: object) => getStudyItems({ scope: 'today-new', ...args }, newCall())
  const { items } = await read({ studentId: student.id })
  expect((items as StudyItem[]).map(({ word, meaning }) => [word, meaning]).sort()).toEqual(
    [
      [WORDS[0].word, expect.any(String)],
      ['zorbify', '佐比化'],
    ].sort(),
  )
  // Without a student the teacher's own day is read, and the teacher has learnt nothing.
  await expect(read({})).rejects.toMatchObject({ code: 'CONTENT_NOT_FOUND' })
  await expect(read({ studyDay: '2999-01-01' })).rejects.toThrow('请选择今天或之前的学习日期')
})
