/*
 * Checks how word books, a learner's own and those a teacher assigns, come into study, change
 * under way and go again. The tests write to the cloud through `books`, then let loadLibrary,
 * updateLibrary or refreshTaskContext bring the local state up to date, and read the result from
 * WORDS, state.library and state.study.session. signIn starts an account with its local state
 * emptied, while signInAs alone changes who speaks to the cloud, so that a teacher can act between
 * two steps of a learner.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { type Account, ask, makeAccount, teach } from '../../tests/support/accounts.ts'
import { doors } from '../app/rooms.ts'
import { signInAs } from '../cloud/cloud.fixture.ts'
import { cloud } from '../cloud/cloud.ts'
import { getOwnSettings, upsertSettings } from '../cloud/settings.ts'
import * as books from '../cloud/wordbooks.ts'
import { takeLearningCommit } from '../core/answer-lock.ts'
import { features } from '../core/features.ts'
import { closeDialog } from '../core/page/dialogs.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { openTestPage } from '../core/page.fixture.ts'
import type { Route } from '../core/routes.ts'
import { SETTING_NAMES } from '../core/settings/table.ts'
import { type AppStudySession, type CloudProfile, clearAccountState, state } from '../core/state.ts'
import { completeInitialLearning, normalizeProgress } from '../engine/progress.ts'
import { createSession } from '../engine/session.ts'
import type { StudyItem, StudyQueueItem } from '../engine/types.ts'
import { wordbookAssignmentState } from '../learning/assignment.ts'
import { currentBookCode, currentBookTitle, hasActiveUserWordbookStudy, libraryStatus, WORDS } from '../learning/current-book.ts'
import { studyItemCache } from '../learning/item-cache.ts'
import { progressStateKey, setProgress } from '../learning/progress.ts'
import { followBook, loadLibrary, selectStudyBook, updateLibrary } from '../library/book.ts'
import { hydrateLibraryFromCache } from '../library/official/device-copy.ts'
import { activateUserWordbookStudy } from '../library/own/opened-wordbook.ts'
import { renderUserWordbookDetail } from '../library/own/user-wordbook-pages.ts'
import { loadUserWordbookCatalog, selectUserWordbook, userWordbookById, userWordbookCatalog } from '../library/own/user-wordbooks.ts'
import { correctRevisionCopy, forgetRevision, loadUserWordbookDetails, openedWordbook } from '../library/own/wordbook-items.ts'
import { reconcileCloudLearningHistoryReset } from '../sync/history-reset.ts'
import { mergeRemoteSettings, settingsRow } from '../sync/settings.ts'
import { quickPage } from './browse/quick-page.ts'
import { warmCandidates } from './content/candidates.ts'
import { refreshTaskContext } from './learning-task.ts'
import { hydrateLocalLearningState } from './local-state.ts'
import { newToday, setGlobalDailyTarget, setTodayTarget, todayTarget } from './plan/today.ts'
import { leaveStudyPreview, openQuickStudy } from './preview.ts'
import { generateStudyQuestion, prepareCurrentQuestion } from './question.ts'
import { entryCorrectionSubmits, showUserWordbookCorrectionEditor } from './reports/correction.ts'
import { studyPage } from './screen/screen.ts'
import { ensureStudySession } from './session.ts'
import { requestUserWordbookStudy } from './user-wordbook.ts'

let learner: Account
let teacher: Account
// Both accounts serve the whole run, so books and tasks pile up from test to test. Later tests
// therefore look for a task by its id and not by its place in the list.
beforeAll(async () => {
  ;[learner, teacher] = await Promise.all([makeAccount('student'), makeAccount('teacher')])
  await teach(teacher, learner)
})

/**
 * The account is set first, then the state of the one before is cleared, and only then are the new
 * profile and owner written, since clearing afterwards would wipe them. The route starts at
 * 'books', so a test that depends on another page sets it itself.
 */
function signIn(account: Account, role: 'student' | 'teacher' = 'student') {
  signInAs(account)
  clearAccountState()
  openTestPage()
  features.doors = doors
  Object.assign(state, { cloudProfile: { id: account.id, role } as CloudProfile, cloudOwnerId: account.id, route: 'books' })
}
// A test may end with cloud.request still failing, so the spies have to go before the learner
// signs in anew.
beforeEach(() => {
  vi.restoreAllMocks()
  signIn(learner)
})

/**
 * Builds what the calls that create or publish a book take. Each call has a fresh requestId, so
 * two books with the same title and texts are still two requests. The text 'zyx' gets the meaning
 * 'z、y、x的意思'.
 */
const request = (title: string, ...texts: string[]) => ({
  requestId: crypto.randomUUID(),
  title,
  // Said as it is written, the word would be hidden there.
  items: texts.map(input_text => ({ input_text, meaning_zh: `${[...input_text].join('、')}的意思` })),
})
/**
 * Reads WORDS at each call, so it shows the book that is in study at that moment.
 */
const words = () => WORDS.map(({ word }) => word)
/**
 * The tests create books straight in the cloud, past the catalog, so the catalog has to be loaded
 * anew before the id can be found in it.
 */
const bookOf = async (id: string) => {
  await loadUserWordbookCatalog(true)
  return userWordbookById(id)!
}

test('an own book is studied, corrected and there again without a network, until an official one is chosen', async () => {
  const saved = await books.createPersonalWordbook(request('周五要背', 'zyx', 'wvu'))
  const book = await bookOf(saved.wordbook_id)
  await loadUserWordbookDetails(book)
  expect(openedWordbook).toMatchObject({ status: 'ready', error: '', items: [{ word: 'zyx', contentType: 'unmatched' }, { word: 'wvu' }] })
  await selectStudyBook('word', 'cet4')
  // Notes the library status at each drawing of the books page. A 'loading' in this list would
  // mean that the page had flashed while the book was being opened.
  const drawn: string[] = []
  features.pages.books = { draw: () => drawn.push(libraryStatus) }
  // Without the stored copy of this revision the book can't be there at once, so the check right
  // after the call sees the official book still in study.
  await forgetRevision(saved.revision_id)
  const opening = activateUserWordbookStudy(book)
  expect(hasActiveUserWordbookStudy()).toBe(false)
  await opening
  expect(drawn).not.toContain('loading')
  expect([words(), libraryStatus, currentBookTitle()]).toEqual([['zyx', 'wvu'], 'ready', '周五要背'])

  const { revisionItemId } = WORDS[0]
  // The cloud's answer to the correction is passed on to the device's copy. The copy has to hold
  // 'xyz' from here on, as the steps below read it without a network.
  await correctRevisionCopy(saved.revision_id, revisionItemId!, await books.correctUserWordbookItem(revisionItemId!, 'xyz', '改'))
  // signIn empties the account's state, so the library is held here and put back, as if the same
  // device had been started again with its choice of book remembered.
  const { library } = state
  signIn(learner)
  Object.assign(state, { library })
  vi.spyOn(cloud, 'request').mockRejectedValue(new TypeError('Failed to fetch'))
  expect([await hydrateLibraryFromCache(), words(), WORDS[0].correctionCount]).toEqual([true, ['xyz', 'wvu'], 1])
  await loadLibrary(true, { waitForRefresh: true })
  expect([words(), libraryStatus]).toEqual([['xyz', 'wvu'], 'ready'])
  // The entries are shown from the device, so the status is 'ready' although a notice stands in
  // `error`. The two don't exclude each other.
  await loadUserWordbookDetails(book)
  expect(openedWordbook).toMatchObject({ status: 'ready', error: '当前显示本机缓存' })

  vi.restoreAllMocks()
  await selectStudyBook('word', 'cet4')
  expect([hasActiveUserWordbookStudy(), WORDS[0].bookCode]).toEqual([false, 'cet4'])

  // This time the library isn't put back: the learner arrives with no book chosen and no network,
  // and has to open the book from what the device stored, correction included.
  signIn(learner)
  vi.spyOn(cloud, 'request').mockRejectedValue(new TypeError('Failed to fetch'))
  await loadUserWordbookCatalog()
  await activateUserWordbookStudy(userWordbookById(saved.wordbook_id)!)
  expect(words(), 'opened without a network, by whoever has studied something else since').toEqual(['xyz', 'wvu'])
})

test('an own book that was saved anew elsewhere is taken over, and the session of the day goes on with it', async () => {
  const before = request('论文', 'zyx', 'wvu', 'tsr')
  const { wordbook_id: wordbookId, revision_id: expectedRevisionId } = await books.createPersonalWordbook(before)
  await activateUserWordbookStudy(await bookOf(wordbookId))
  await hydrateLocalLearningState()
  state.ui.lastFullSyncAt = Date.now()
  state.settings.dailyNew = 3
  // The session is moved on to its second entry, so that the new revision arrives in the middle of
  // the day's work and not at its start.
  const session = ensureStudySession('new')!
  session.cursor = 1
  prepareCurrentQuestion()
  // Queue entries hold only content ids, so the text is looked up in the current WORDS. An entry
  // whose word had gone from the book would show up as undefined.
  const texts = () => state.study.session!.queue.map(({ contentId }) => WORDS.find(word => word.contentId === contentId)?.word)
  expect(texts().slice(0, 3)).toEqual(['zyx', 'wvu', 'tsr'])

  // Two changes at once: 'tsr' gives way to 'qpo', and 'wvu' keeps its text but gets another
  // meaning. The first tests the queue, the second the content behind it.
  const after = request('论文', 'zyx', 'wvu', 'qpo')
  after.items[1].meaning_zh = '改过'
  await books.publishPersonalWordbookRevision({ ...after, wordbookId, expectedRevisionId })
  await loadLibrary(true, { waitForRefresh: true })
  const now = ensureStudySession('new')!
  // The session stays the same one at the same cursor. Only the third place changes, from 'tsr' to
  // 'qpo', so nothing already done is asked again.
  expect([now.sessionId, now.cursor, texts().slice(0, 3)]).toEqual([session.sessionId, 1, ['zyx', 'wvu', 'qpo']])
  expect(now.contentPool![0]).toMatchObject({ word: 'zyx', revisionId: state.library.activeUserRevisionId })
  // The cursor stands on 'wvu', so its option has to carry the new meaning. The old one would show
  // that the question was built from the former revision.
  expect(prepareCurrentQuestion()!.options.map(({ word, meaningLabel }) => [word, meaningLabel])).toContainEqual(['wvu', '改过'])
  expect(state.library.activeUserRevisionId).not.toBe(expectedRevisionId)
})

test('what is due of an own book is asked beside all of it, and official words beside official ones, whichever book is in study', async () => {
  // Builds one question for an item in a review session whose pool holds only `due`. The cache is
  // emptied first, so the options can come only from what warmCandidates fetches and from the book
  // in study, not from an earlier call.
  async function optionsFor({ contentType, contentId }: StudyItem, due: StudyItem[]) {
    studyItemCache.clear()
    const session = createSession({ sessionId: 's', mode: 'review', now: Date.now() }) as AppStudySession
    session.contentPool = due
    state.study.session = session
    await warmCandidates(due)
    const entry = { contentType, contentId, itemId: 'i', direction: 'zh_to_en' } as StudyQueueItem
    return generateStudyQuestion(entry, session)!.options.map(({ word }) => word ?? '')
  }
  await selectStudyBook('word', 'cet4')
  // One official word to ask for and five others. The five are also put into the own book under
  // their official ids, so that the two kinds of book overlap.
  const [official, ...others] = WORDS.slice(0, 6)
  const phrases = ['zyx w', 'vut s', 'rqp o', 'nml k']
  const own = request('第一单元', ...phrases, ...[...'abcdefghijklmnopqrstuvwxyz'].map(letter => `zy${letter}`))
  const linked = others.map(({ word, contentId }) => ({
    input_text: word,
    meaning_zh: '短',
    word_id: contentId,
    match_status: 'exact' as const,
  }))
  const saved = await books.createPersonalWordbook({ ...own, items: [...own.items, ...linked] })
  await activateUserWordbookStudy(await bookOf(saved.wordbook_id))
  // Takes the first phrase, passes over the other three and keeps the rest as due. The three
  // missing phrases can then turn up as options only if the whole book is searched, not just what
  // is due.
  const [phrase, , , , ...due] = WORDS
  const beside = await optionsFor(official, [official])
  // Four options, and none of their words is in the own book that is in study now, not even one of
  // the five linked official words.
  expect([beside.length, beside.filter(word => WORDS.some(item => item.word === word))]).toEqual([4, []])
  await selectStudyBook('word', 'cet4')
  // The order of options isn't fixed, so both sides are sorted. Exactly the four phrases are
  // expected: the single words in the own book are no match for a phrase.
  expect((await optionsFor(phrase, [phrase, ...due])).sort()).toEqual(phrases.sort())
})

test('the page of an own book shows it as it was saved last, also where it was opened from an older list', async () => {
  const { wordbook_id: wordbookId, revision_id: before } = await books.createPersonalWordbook(request('两台设备', 'zyx'))
  const opened = await bookOf(wordbookId)
  // The page is opened with the first revision selected. After the book is published again and the
  // catalog reloaded, drawing the page has to notice the newer revision and load it, which takes a
  // while, hence the poll.
  selectUserWordbook('personal', wordbookId, before)
  state.route = 'user-wordbook'
  await loadUserWordbookDetails(opened)
  await books.publishPersonalWordbookRevision({ ...request('两台设备', 'zyx', 'wvu'), wordbookId, expectedRevisionId: before })
  await loadUserWordbookCatalog(true)
  renderUserWordbookDetail()
  await expect.poll(() => openedWordbook.items.map(({ word }) => word)).toEqual(['zyx', 'wvu'])
  expect(openedWordbook.revisionId).not.toBe(before)
})

test('who leaves the page while its book is loading goes on with what they study meanwhile', async () => {
  await selectStudyBook('word', 'cet4')
  const saved = await books.createPersonalWordbook(request('慢慢来', 'zyx', 'wvu'))
  await loadUserWordbookDetails(await bookOf(saved.wordbook_id))
  state.route = 'user-wordbook'
  // Not awaited yet: the learner goes home and gets another session while the book is still on its
  // way. Once the request ends, it must neither switch the book nor replace that session.
  const starting = requestUserWordbookStudy(openedWordbook.book!)
  navigateTo('home')
  const session = createSession({ sessionId: 's', now: Date.now() }) as AppStudySession
  state.study.session = session
  await starting
  expect([state.route, hasActiveUserWordbookStudy(), state.study.session]).toEqual(['home', false, session])
})

/** The sheet that corrects the only entry of a new book. */
async function openCorrection(word: string, meanwhile?: [text: string, meaning: string]) {
  const saved = await books.createPersonalWordbook(request('手误', word))
  await loadUserWordbookDetails(await bookOf(saved.wordbook_id))
  if (meanwhile) await books.correctUserWordbookItem(openedWordbook.items[0].revisionItemId!, ...meanwhile)
  void showUserWordbookCorrectionEditor(openedWordbook.items[0])
  return document.querySelector<HTMLFormElement>('#userWordbookCorrectionForm')!
}

test('a correction counts though its sheet is closed before the answer', async () => {
  const form = await openCorrection('zyx')
  form.querySelector<HTMLInputElement>('[name="displayText"]')!.value = 'xyz'
  const saving = entryCorrectionSubmits[0].run(form, new SubmitEvent('submit'))
  closeDialog(form)
  // Holds the lock that is taken while an answer is stored. The cloud has accepted the correction
  // by then, as the toast tells, but the local entry may change only once the lock is released.
  const release = takeLearningCommit()
  await vi.waitFor(() => expect(document.getElementById('toast')?.textContent).toContain('词条已纠正'))
  expect(openedWordbook.items[0].word, 'while an answer is being stored').toBe('zyx')
  release?.()
  await saving
  expect(openedWordbook.items[0].word).toBe('xyz')
})

test('the meaning of an entry is corrected also where its text is one that nobody would type', async () => {
  const form = await openCorrection('grow by 5% annually')
  // Only the meaning is changed. The text with its digit and percent sign goes back as it was and
  // must not keep the correction from being saved.
  form.querySelector<HTMLTextAreaElement>('[name="meaningZh"]')!.value = '每年增长5%'
  await entryCorrectionSubmits[0].run(form, new SubmitEvent('submit'))
  expect(openedWordbook.items[0].meaning).toBe('每年增长5%')
})

test('who corrects an entry takes back nothing that another device has corrected', async () => {
  const form = await openCorrection('zyx', ['xyz', '别处改的意思'])
  const [text, meaning] = form.querySelectorAll<HTMLInputElement>('.field')
  // Typed before the newer entry has arrived from the cloud. The touched field keeps what was
  // typed, while the untouched meaning takes over the other device's correction.
  text.value = 'xxyz'
  await expect.poll(() => [text.value, meaning.value]).toEqual(['xxyz', '别处改的意思'])
})

test('an assigned book decides the day while its task runs, and goes when the teacher takes it back', async () => {
  signIn(teacher, 'teacher')
  const saved = await books.createTeacherWordbook(request('第一单元', 'zyx', 'wvu'))
  // The start lies long in the past, so the task is already running. One student gives one
  // assignment, which is why only the first result is taken.
  const task = { revisionId: saved.revision_id, studentIds: [learner.id], startDate: '2020-01-01', dailyNewWords: 2 }
  const [assignment] = await books.assignTeacherWordbook(task)

  signIn(learner)
  await loadUserWordbookCatalog()
  // Expects this to be the learner's only assigned book, and books[0] below relies on it. A test
  // placed earlier that left the learner another task would break both.
  await expect.poll(() => userWordbookCatalog.assigned.books.map(({ title }) => title)).toEqual(['第一单元'])
  // A word from outside the book, first studied today. newToday() still gives 0 entries, so it
  // takes nothing away from the task's two words.
  setProgress('id:elsewhere', { contentType: 'word', contentId: 'elsewhere', firstStudied: Date.now() } as never)
  await activateUserWordbookStudy(userWordbookCatalog.assigned.books[0])
  // The learner's general target of 50 doesn't reach the running task, which keeps its 2 and
  // leaves no plan for the day behind. A target set for today does count: 12.
  setGlobalDailyTarget(50)
  expect([words(), todayTarget(), newToday().length, state.dailyPlans]).toEqual([['zyx', 'wvu'], 2, 0, {}])
  setTodayTarget(12)
  expect(todayTarget()).toBe(12)

  // An expired login says nothing about the book.
  const refused = vi.spyOn(cloud, 'rest').mockRejectedValue(Object.assign(new Error('JWT expired'), { status: 401 }))
  await loadLibrary(true, { waitForRefresh: true })
  expect([words().length, hasActiveUserWordbookStudy()]).toEqual([2, true])
  refused.mockRestore()

  const drawn: number[] = []
  features.pages.books = { draw: () => drawn.push(todayTarget()) }
  signInAs(teacher)
  // The task is given out again with 13 words, more than the 12 the learner had planned. The id
  // from the first call still serves to cancel it below.
  await books.assignTeacherWordbook({ ...task, dailyNewWords: 13 })
  signInAs(learner)
  await updateLibrary()
  expect(drawn, 'what the teacher asks for now').toContain(13)

  signInAs(teacher)
  await books.cancelTeacherWordbookAssignment(assignment.id)
  signInAs(learner)
  state.route = 'study'
  // Not awaited at once, because the toast has to be caught while the update is still running.
  const updating = updateLibrary()
  // The notice goes again while the next book is being loaded.
  await vi.waitFor(() => expect(document.getElementById('toast')?.textContent).toBe('任务已取消'))
  await updating
  expect([hasActiveUserWordbookStudy(), WORDS[0].bookCode, libraryStatus]).toEqual([false, 'ielts', 'ready'])
  expect(todayTarget(), 'more was planned for the other book alone').toBe(50)
  // The learner was on the study page with new words of the cancelled book. Going on there would
  // put words of another book before them, so they are sent home without a session.
  expect([state.route, state.study.session], 'new words of another book were not asked for').toEqual(['home', null])
  expect(state.progress).toHaveProperty('id:elsewhere')
})

test('whoever looks a word up, or is done, while the teacher takes the book back is not asked other words either', async () => {
  signIn(teacher, 'teacher')
  const { revision_id: revisionId } = await books.createTeacherWordbook(request('第二单元', 'zyx', 'wvu'))
  const task = { revisionId, studentIds: [learner.id], startDate: '2020-01-01' }
  // Two ways to be on the study page without new words of the book in progress: a word looked up
  // in a preview, and a session for weak words with nothing to ask.
  const lookUp = () => openQuickStudy(WORDS[0])
  const finish = () => {
    const session = createSession({ sessionId: 's', now: Date.now() }) as AppStudySession
    Object.assign(state.study, { filter: 'weak', session })
  }
  for (const meanwhile of [lookUp, finish]) {
    signInAs(teacher)
    const [assignment] = await books.assignTeacherWordbook(task)
    signIn(learner)
    await activateUserWordbookStudy((await books.getUserWordbooks('assigned')).find(book => book.assignment?.id === assignment.id)!)
    state.route = 'study'
    meanwhile()
    // Sent with the teacher's own access, so the page stays signed in as the learner, whose update
    // has to find out about the cancellation by itself.
    await ask(teacher, '/rest/v1/rpc/cancel_teacher_wordbook_assignment', { body: { p_assignment_id: assignment.id } })
    await updateLibrary()
    expect(hasActiveUserWordbookStudy()).toBe(false)
    // The preview may stay while the book goes. Only leaving it shows where the learner ends up:
    // at home, and not in a session with words of the next book.
    if (meanwhile === lookUp) leaveStudyPreview()
    expect([state.route, state.study.session]).toEqual(['home', null])
  }
})

test('a word that is looked at before a word book is there stays on the screen', async () => {
  const saved = await books.createPersonalWordbook(request('周六要背', 'zyx', 'wvu'))
  const book = await bookOf(saved.wordbook_id)
  await selectStudyBook('word', 'cet4')
  const [word] = WORDS
  // The callback answers true first, and the preview opens one microtask later. The look-up thus
  // falls after that answer but before the opening of the book has been waited for.
  const lookUp = () => {
    queueMicrotask(() => openQuickStudy(word))
    return true
  }
  await activateUserWordbookStudy(book, lookUp)
  expect([currentBookTitle(), state.study.session?.mode]).toEqual(['周六要背', 'quick-preview'])
  leaveStudyPreview()
})

test('a student goes on with the version of a word book that the teacher gives in place of another one', async () => {
  signIn(teacher, 'teacher')
  const first = await books.createTeacherWordbook(request('第三单元', 'zyx', 'wvu'))
  const task = { studentIds: [learner.id], startDate: '2020-01-01', dueDate: '2098-01-01' }
  const [before] = await books.assignTeacherWordbook({ ...task, revisionId: first.revision_id })
  signIn(learner)
  await hydrateLocalLearningState()
  state.ui.lastFullSyncAt = Date.now()
  await activateUserWordbookStudy((await books.getUserWordbooks('assigned')).find(({ assignment }) => assignment?.id === before.id)!)
  const { sessionId } = ensureStudySession('new')!
  // Prepared before the teacher acts. It has to be equal after the change of version, since the
  // learner may have it on the screen and be about to answer.
  const question = prepareCurrentQuestion()
  signInAs(teacher)
  const next = { ...request('第三单元', 'zyx', 'tsr'), wordbookId: first.wordbook_id, expectedRevisionId: first.revision_id }
  const { revision_id: revisionId } = await books.publishTeacherWordbookRevision(next)
  const [given] = await books.assignTeacherWordbook({ ...task, revisionId })
  signInAs(learner)
  await updateLibrary()
  expect([words(), state.library.activeUserAssignment?.id]).toEqual([['zyx', 'tsr'], given.id])
  expect(ensureStudySession('new')!.sessionId).toBe(sessionId)
  expect(prepareCurrentQuestion(), 'which may be about to be answered').toEqual(question)
  // Nobody is late with the words that only the first one had.
  const found = (await books.getUserWordbooks('assigned')).find(({ assignment }) => assignment?.id === before.id)
  // The day asked for lies a year after the due date of 2098-01-01. The replaced task still counts
  // as ended and not as overdue.
  expect(wordbookAssignmentState(found?.assignment, '2099-01-01').label).toBe('已结束')
  // Who knows all of it already sees what the teacher has corrected.
  const update = (id: string, body: object) => ask('service', `/rest/v1/user_wordbook_assignments?id=eq.${id}`, { method: 'PATCH', body })
  // Marks the newer task as finished and then opens the first one again. The update has to lead to
  // the newer words all the same, so a finished task still counts as the replacement.
  await update(given.id, { status: 'completed' })
  await activateUserWordbookStudy(found!)
  await updateLibrary()
  expect(words()).toEqual(['zyx', 'tsr'])
  await ask(teacher, '/rest/v1/rpc/cancel_teacher_wordbook_assignment', { body: { p_assignment_id: given.id } })
  await updateLibrary()
  expect(hasActiveUserWordbookStudy(), 'in place of what is taken back, the first one').toBe(false)
})

test('every device goes on with the book that was opened last, and a student who has never chosen one gets what the teacher gives', async () => {
  // A student of its own, because the test depends on an account that has never chosen a book and
  // has no tasks left from other tests.
  const student = await makeAccount('student')
  await teach(teacher, student)
  // Ends signed in as the teacher with the local state emptied. Whoever calls it has to turn back
  // to the student before going on.
  const give = async (title: string, dueDate?: string) => {
    signIn(teacher, 'teacher')
    const { revision_id: revisionId } = await books.createTeacherWordbook(request(title, 'zyx', 'wvu'))
    const [{ id }] = await books.assignTeacherWordbook({ revisionId, studentIds: [student.id], startDate: '2020-01-01', dueDate })
    return id
  }
  const first = await give('第一课')
  await give('第二课', '2098-01-02')
  // A device is a pair of library and settings objects. The two stay apart only as long as signing
  // in puts new objects into the state. Progress isn't part of the pair, so what is learnt on one
  // is known on the other at once.
  const devices = [0, 1].map(() => {
    signIn(student)
    const { library, settings } = state
    return { library, settings }
  })
  /** Goes to a device, which hears what the others have done. */
  const turnTo = async (device: object, route: Route = 'home') => {
    // First hears which book the others have opened, then follows it, then looks at the tasks, and
    // sends its own settings last. A choice made on one device therefore reaches the other only
    // after turnTo has run on the first and then on the second.
    Object.assign(state, device, { route })
    mergeRemoteSettings((await getOwnSettings()) ?? {})
    await followBook()
    await refreshTaskContext(null)
    await upsertSettings(settingsRow(SETTING_NAMES))
    return currentBookTitle()
  }
  const [phone, computer] = devices
  // Who has begun to look words through before the task was known comes to it afterwards.
  expect(await turnTo(phone, 'quick')).not.toBe('第二课')
  quickPage.leave?.()
  state.route = 'home'
  await expect.poll(currentBookTitle).toBe('第二课')
  // So does who begins to study while it is on its way.
  await turnTo(computer, 'study')
  state.route = 'home'
  const update = refreshTaskContext(null)
  // Lets the refresh get under way before the route changes. The learner is at home when it starts
  // and studying when it arrives, so the switch has to wait until the study page is left.
  await new Promise(resolve => setTimeout(resolve))
  state.route = 'study'
  await update
  expect(currentBookTitle()).not.toBe('第二课')
  studyPage.leave?.()
  state.route = 'home'
  await expect.poll(currentBookTitle).toBe('第二课')
  expect([await turnTo(phone), await turnTo(computer)]).toEqual(['第二课', '第二课'])
  const next = await give('第三课', '2098-01-01')
  signIn(student)
  // The third task is due a day earlier than the second, yet the book that has been begun stays
  // until it is finished.
  expect(await turnTo(phone)).toBe('第二课')
  // Completes the words of the book in study with a time of 1, which is in 1970, so that they
  // don't count as learnt today.
  for (const item of WORDS) setProgress(progressStateKey(item), completeInitialLearning(normalizeProgress({ ...item, firstStudied: 1 }), 1))
  expect([await turnTo(phone), await turnTo(computer)], 'after the last one is finished').toEqual(['第三课', '第三课'])
  const given = (await books.getUserWordbooks('assigned')).find(({ assignment }) => assignment?.id === first)!
  await activateUserWordbookStudy(given)
  phone.library.selectedUserWordbookId = 'looked at'
  // The three calls run in order. The computer sends its choice, the phone holds on to its book
  // while it is studying, and follows once it is at home.
  expect([await turnTo(computer), await turnTo(phone, 'study'), await turnTo(phone)]).toEqual(['第一课', '第三课', '第一课'])
  expect(state.library.selectedUserWordbookId, 'another book whose page is open').toBe('looked at')

  // A phrase book is for one device alone.
  await selectStudyBook('phrase', 'phrase_cet4_core')
  await turnTo(phone)
  expect([hasActiveUserWordbookStudy(), await turnTo(computer)]).toEqual([false, '第一课'])
  // Chosen on the computer, which turnTo visited last. The phone hears of it but keeps its phrase
  // book.
  await selectStudyBook('word', 'cet4')
  await turnTo(computer)
  await turnTo(phone)
  expect([currentBookCode(), state.library.contentType]).toEqual(['phrase_cet4_core', 'phrase'])
  await activateUserWordbookStudy((await books.getUserWordbooks('assigned')).find(({ assignment }) => assignment?.id === next)!)
  await turnTo(phone)
  expect(await turnTo(computer)).toBe('第三课')
  await selectStudyBook('word', 'cet4')
  await turnTo(computer)
  await turnTo(phone)
  expect([currentBookCode(), WORDS[0].bookCode]).toEqual(['cet4', 'cet4'])

  // A finished one that is opened again stays for the day. On the next one the teacher's task leads, whatever was chosen before.
  await activateUserWordbookStudy(given)
  expect(await turnTo(phone)).toBe('第一课')
  // The argument is read through the spy while it still calls the real clock. The later calls read
  // the value set here, so each moves the frozen time one more day ahead.
  const tomorrow = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 86_400_000)
  expect(await turnTo(phone)).toBe('第三课')
  await selectStudyBook('word', 'cet4')
  await turnTo(phone)
  expect(currentBookCode(), 'an official book that is chosen beside the task').toBe('cet4')
  tomorrow.mockReturnValue(Date.now() + 86_400_000)
  expect(await turnTo(phone)).toBe('第三课')
  await selectStudyBook('phrase', 'phrase_cet4_core')
  await turnTo(phone)
  expect(currentBookCode(), 'a phrase book that is chosen beside it').toBe('phrase_cet4_core')
  tomorrow.mockReturnValue(Date.now() + 86_400_000)
  expect(await turnTo(phone), 'the next task: the last one is finished').toBe('第二课')
  tomorrow.mockRestore()
})

test('a book that a student chooses while what a teacher has given is on its way stays', async () => {
  const student = await makeAccount('student')
  await teach(teacher, student)
  signIn(teacher, 'teacher')
  const { revision_id: revisionId } = await books.createTeacherWordbook(request('第一课', 'zyx', 'wvu'))
  await books.assignTeacherWordbook({ revisionId, studentIds: [student.id], startDate: '2020-01-01' })
  signIn(student)
  // The promise runs its callback at once, so `arrive` is the real release by the time it is
  // called. Until then, reading the pages of the book stands still.
  let arrive = () => {}
  const line = new Promise<void>(resolve => (arrive = resolve))
  // Taken before the spy is set: calling cloud.rpc inside the replacement would call the
  // replacement again without end.
  const { rpc } = cloud
  const calls = vi.spyOn(cloud, 'rpc').mockImplementation(async (name, ...more) => {
    if (name === 'read_user_wordbook_page') await line
    return rpc.call(cloud, name, ...more) as never
  })
  const update = refreshTaskContext(null)
  // Waits until the refresh has asked for the book's content, so that the student's choice falls
  // between the request and its answer.
  await vi.waitFor(() => expect(calls.mock.calls.flat()).toContain('read_user_wordbook_page'))
  await selectStudyBook('word', 'cet4')
  arrive()
  await update
  expect([hasActiveUserWordbookStudy(), currentBookCode()]).toEqual([false, 'cet4'])
})

test('a word book that its teacher deletes is left as soon as the history has been taken anew', async () => {
  signIn(teacher, 'teacher')
  const { wordbook_id, revision_id: revisionId } = await books.createTeacherWordbook(request('第三单元', 'zyx', 'wvu'))
  await books.assignTeacherWordbook({ revisionId, studentIds: [learner.id], startDate: '2020-01-01' })
  signIn(learner)
  await hydrateLocalLearningState()
  await activateUserWordbookStudy((await books.getUserWordbooks('assigned')).find(({ id }) => id === wordbook_id)!)
  await ask(teacher, '/rest/v1/rpc/library_delete_wordbook', { body: { p_wordbook_id: wordbook_id } })
  // A reset stamped now makes the reconciliation take the history anew. That step alone, with no
  // call to updateLibrary here, has to notice that the book is gone.
  await ask('service', '/rest/v1/learning_history_resets', { body: { user_id: learner.id, reset_at: new Date().toISOString() } })
  expect(await reconcileCloudLearningHistoryReset(learner.id)).toBe(true)
  await vi.waitFor(() => expect(document.getElementById('toast')?.textContent).toBe('任务已取消'))
  expect(hasActiveUserWordbookStudy()).toBe(false)
})
