/*
 * Runs the cloud modules against a backend with throwaway accounts and checks what can be read
 * back afterwards. `signInAs` decides whose session the shared `cloud` object holds, so each call
 * acts for whoever was signed in last, and tests with two people switch back and forth between
 * steps. Much of what is checked is repetition: the same request sent twice, an answer that got
 * lost, an older change that arrives late. The content tests share one account, and so do the
 * learning tests, which also count rows and therefore depend on their order. Where the report test
 * needs history that has already happened, it writes the rows itself through `ask('service', …)`.
 */
import { beforeAll, describe, expect, it, vi } from 'vitest'
import { ask, makeAccount } from '../../tests/support/accounts.ts'
import type { DailyIncrementBatch } from '../engine/daily-sync.ts'
import { getCurrentStudyDay } from '../engine/study-day.ts'
import type { LearningEvent } from '../engine/types.ts'
import { deleteMyAccount, requestEmailChange, updateDisplayName, updatePassword, uploadAvatar } from './account.ts'
import { signInAs } from './cloud.fixture.ts'
import { cloud } from './cloud.ts'
import {
  getLearningItemByTargetKey,
  getLearningItemsByIds,
  getPhraseBookEntries,
  getPhraseContentVersion,
  getPronunciations,
  getPublishedPhraseBooks,
  getPublishedWordbooks,
  getStudyCandidateItems,
  getVocabularyContentVersion,
  getWordbookEntries,
  getWordStudyDetails,
  searchDictionary,
} from './content.ts'
import {
  applyDailyIncrement,
  applyLearningSyncBatch,
  getLearningEventsHistory,
  getOwnDaily,
  insertEvents,
  upsertLearningEvents,
  upsertPhraseLearningEvents,
} from './learning/events.ts'
import {
  getLearningHistoryReset,
  getOwnPhraseProgress,
  getOwnProgress,
  getOwnUnmatchedProgress,
  getOwnUserWordbookStudyTime,
  getProgressHistory,
  upsertPhraseProgress,
  upsertProgress,
} from './learning/progress.ts'
import { getLearningHistoryByPeriod, getOwnContentMarks, getRecentLearningRecords, upsertContentMarks } from './learning/records.ts'
import { acceptLegalTerms, profile } from './profile.ts'
import { phraseProgress, studyDaily, wordMark, wordProgress } from './rows.ts'
import { completeArticleReadingProgress, getArticleReadingProgress, getOwnSettings, upsertSettings } from './settings.ts'
import { loadDailyReport, loadWeeklyReport, saveTeacherNote } from './teaching/reports.ts'
import {
  getStudentDashboard,
  getTeachingRelationships,
  inviteStudent,
  respondToTeacherInvitation,
  unlinkTeacherStudent,
} from './teaching/students.ts'
import { createLearningTask, getLearningTasksForStudent, taskOn, updateLearningTaskStatus } from './teaching/tasks.ts'
import { createPersonalWordbook } from './wordbooks.ts'

/**
 * Months count from 0, so 2 is March: `time(5)` is 2026-03-31T10:05:00.000Z. A fixed day in UTC
 * keeps the comparisons between older and newer independent of the clock and the time zone.
 */
const time = (minute: number) => new Date(Date.UTC(2026, 2, 31, 10, minute)).toISOString()

describe('an account', () => {
  it('signs up, renews its session, signs out and in again with a new password', async () => {
    signInAs(null)
    // A random address lets the test run again on a backend that still holds the accounts of
    // earlier runs.
    const email = `${crypto.randomUUID()}@example.com`
    await cloud.signUp(email, 'first secret', '小雨')
    expect(await profile()).toMatchObject({ email, display_name: '小雨', role: 'user', pending_email: null })
    const identity = cloud.sessionIdentity()
    // Taken before the refresh, because the session's token is replaced by it. The identity taken
    // beside it has to stay current all the same: a renewed session still belongs to the same
    // sign-in.
    const spent = cloud.session?.refresh_token
    await cloud.refreshSession()
    expect(cloud.session?.refresh_token).not.toBe(spent)
    expect(cloud.isSessionIdentityCurrent(identity)).toBe(true)
    await updatePassword('second secret')
    await cloud.signOut()
    // The old password has to fail before the new one is tried; otherwise a backend that accepts
    // both would go unnoticed.
    await expect(cloud.signIn(email, 'first secret')).rejects.toMatchObject({ status: 400 })
    await cloud.signIn(email, 'second secret')
    expect(cloud.sessionUserId()).toBe(identity.userId)
  })

  it('changes its name, its picture and its address', async () => {
    signInAs(await makeAccount())
    // “𝒳” takes two UTF-16 units, so 30 of them have a `length` of 60. That 30 pass and 31 are
    // refused shows that whole characters are counted, and the blanks around the name are cut off
    // without counting.
    await expect(updateDisplayName('𝒳'.repeat(31))).rejects.toThrow('昵称不能超过 30 个字符')
    expect(await updateDisplayName(` ${'𝒳'.repeat(30)} `)).toMatchObject({ display_name: '𝒳'.repeat(30) })
    const picture = new Uint8Array([0xff, 0xd8, 0xff, 0xe0, 1, 2, 3])
    const address = await uploadAvatar(new Blob([picture], { type: 'image/jpeg' }))
    // Fetches the picture from its public address and compares the bytes, so an upload that
    // altered or re-encoded them would fail here.
    expect(new Uint8Array(await (await fetch(address)).arrayBuffer())).toEqual(picture)
    expect(await profile()).toMatchObject({ avatar_url: address })
    const { email } = (await profile())!
    // Only the case differs, which must not pass as a new address.
    await expect(requestEmailChange(email.toUpperCase())).rejects.toThrow('新邮箱不能与当前邮箱相同')
    const next = `new-${email}`
    expect(await requestEmailChange(next)).toMatchObject({ email: next, pending_email: null })
    expect(await profile()).toMatchObject({ email: next, pending_email: null })
  })

  it('has its new password, address and picture when only the answers were lost', async () => {
    const account = await makeAccount()
    signInAs(account)
    // The real `fetch` has to be kept before the spy replaces it; calling `globalThis.fetch`
    // inside the mock would call the mock again without end.
    const send = globalThis.fetch
    let losses = 0
    vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, options) => {
      const answer = await send(address, options)
      // The request has already been sent and answered here, so the server has done its work and
      // only the caller doesn't learn of it. Reads pass before `losses--` is evaluated and use up
      // nothing. With `losses` at 1 the first write throws and leaves 0; the second finds 0,
      // passes and leaves -1.
      if (options?.method === 'GET' || !options?.method || losses-- <= 0) return answer
      throw new TypeError('Failed to fetch')
    })
    // Sets the count afresh each time, since the writes that pass push it below zero.
    const losing = <T>(count: number, work: () => Promise<T>) => {
      losses = count
      return work()
    }
    const password = 'second secret'
    await losing(1, () => updatePassword(password))
    // Shows that the change with the lost answer did take effect: the same password is now refused
    // as not different. A repeated attempt inside `updatePassword` can meet this refusal too, and
    // there it must count as success.
    await expect(updatePassword(password)).rejects.toThrow('different')
    // A line that is dead for longer: the reader tries once more.
    const email = `new-${account.email}`
    // Nine losses are more than the call makes up for, so the failure reaches the caller although
    // the server got the request.
    await expect(losing(9, () => updatePassword('third secret'))).rejects.toThrow('Failed')
    // The same password again, yet no refusal is expected, unlike after the call whose success was
    // known. The outcome of the last attempt was left open, so finding the password already set
    // counts as done.
    await losing(0, () => updatePassword('third secret'))
    expect(await losing(1, () => requestEmailChange(email))).toMatchObject({ email, pending_email: null })
    const picture = await losing(1, () => uploadAvatar(new Blob(['x'], { type: 'image/jpeg' })))
    expect(await profile()).toMatchObject({ email, avatar_url: picture })
    // The last sign-in goes over the real `fetch` and proves on the server that both the address
    // and the third password have arrived.
    vi.restoreAllMocks()
    await cloud.signIn(email, 'third secret')
  })

  it('agrees to the terms and is deleted only with its password', async () => {
    const account = await makeAccount()
    signInAs(account)
    await acceptLegalTerms({ termsVersion: '1', privacyVersion: '1', crossBorderConsent: true })
    // Comes first because the account must survive a wrong password. The sign-in at the end then
    // fails with the right one, since the account is gone.
    await expect(deleteMyAccount({ password: 'wrong' })).rejects.toMatchObject({ status: 403 })
    expect(await deleteMyAccount({ password: account.password })).toMatchObject({ deleted: true })
    await expect(cloud.signIn(account.email, account.password)).rejects.toMatchObject({ status: 400 })
  })
})

describe('content', () => {
  beforeAll(async () => {
    signInAs(await makeAccount())
  })

  it('has books, their words in two orders, and what the detail card shows', async () => {
    const books = await getPublishedWordbooks()
    const book = books.find(({ code }) => code === 'ielts')!
    const [bySource, bySequence, candidates] = await Promise.all([
      getWordbookEntries(book, 'source'),
      getWordbookEntries(book),
      getStudyCandidateItems('word', book.code, 1),
    ])
    expect(bySource).toHaveLength(book.source_count)
    // Compared as sets: the two orders must hold the same words, but may differ in their sequence.
    expect(new Set(bySequence.map(row => row.word_id))).toEqual(new Set(bySource.map(row => row.word_id)))
    expect(candidates).toEqual(bySource.slice(0, 4))
    const ids = bySource.map(row => row.word_id)
    // One id is given twice and one belongs to no word. The answer must have one row for each
    // known id, in the order asked, without a gap or an error for the other.
    const { words } = await getLearningItemsByIds([...ids, ids[0], crypto.randomUUID()], [])
    expect(words.map(row => row.word_id)).toEqual(ids)
    // Looks for a word whose meaning in this book differs from the one given without a book.
    // `words[index]` is the same word only because the check above has shown both lists to be in
    // the same order.
    const { word_id, raw_meaning } = bySource.find((row, index) => row.raw_meaning !== words[index].raw_meaning)!
    // With the book named for the word, the book's own meaning must come back instead of the
    // general one.
    const inBook = await getLearningItemsByIds([word_id], [], { books: new Map([[word_id, book.id]]) })
    expect(inBook.words).toMatchObject([{ raw_meaning }])
    expect(await getLearningItemByTargetKey('word', words[0].lemma.toUpperCase())).toEqual(words[0])
    const details = await getWordStudyDetails(ids)
    expect(details.examples[0].sentence.source.exam_scope).toBeTruthy()
    expect(details.senses.length).toBeGreaterThanOrEqual(ids.length)
    expect((await getPronunciations(ids[0]))[0]).toMatchObject({ word_id: ids[0], is_primary: true })
    expect(await getVocabularyContentVersion()).toMatchObject({ content_key: 'vocabulary' })
  })

  it('has phrases', async () => {
    const [book] = await getPublishedPhraseBooks()
    const phrases = await getPhraseBookEntries(book)
    expect(phrases).toHaveLength(book.source_count)
    expect(await getLearningItemByTargetKey('phrase', phrases[0].phrase_key)).toEqual(phrases[0])
    expect(await getPhraseContentVersion()).toMatchObject({ content_key: 'phrases_v6' })
    // The search has to see past the blank in front, the double blank, the capital letter and the
    // curly apostrophe to find the phrase in its stored form.
    expect(await searchDictionary(' Don’t  mention it')).toMatchObject([{ display_text: "don't mention it" }])
  })
})

describe('learning', () => {
  let wordIds: string[]
  let phraseId: string
  // One account for all tests in this group, and their order matters. The first expects exactly
  // two rows of progress and the second exactly two word answers from `time(0)` on; the daily test
  // adds a third of each and so has to come after them.
  beforeAll(async () => {
    signInAs(await makeAccount())
    wordIds = (await getStudyCandidateItems('word', 'ielts')).map(row => row.word_id)
    phraseId = (await getStudyCandidateItems('phrase', 'phrase_cet4_core'))[0].phrase_id
  })
  // Each call gets a new `event_id`, so two answers are the same only when the same object is sent
  // again. `event` is spread last and can replace any default.
  const answered = (event: Partial<LearningEvent>): LearningEvent => ({
    event_id: crypto.randomUUID(),
    user_id: '',
    session_id: 's',
    mode: 'review',
    direction: 'en_to_zh',
    pass_number: null,
    first_attempt_correct: true,
    question_result: 'correct',
    response_time_ms: 900,
    explored_wrong_option_ids: [],
    created_at: time(5),
    updated_at: time(5),
    ...event,
  })

  it('keeps the newest progress of each item', async () => {
    const row = { ...wordProgress, word_id: wordIds[0], word_key: 'a', client_state_updated_at: time(2), review_stage: 2 }
    await upsertProgress([row, { ...row, word_id: wordIds[1] }])
    // Arrives last but was changed earlier, at minute 1 instead of 2. The stored row must keep
    // stage 2: the client's time decides, not the order of arrival.
    await upsertProgress([{ ...row, client_state_updated_at: time(1), review_stage: 1 }])
    const progress = await getOwnProgress()
    expect(progress.map(found => found.review_stage)).toEqual([2, 2])
    // `[1]` is the later of the two times. Nothing may come back for it, so the limit itself is
    // excluded and a client that goes on from its newest row doesn't get that row again.
    expect(await getOwnProgress(progress.map(found => found.updated_at!).sort()[1])).toEqual([])
    const [own] = await getProgressHistory(cloud.sessionUserId(), null, { ids: [wordIds[1]] })
    expect(own.word_id).toBe(wordIds[1])

    await upsertPhraseProgress([{ ...phraseProgress, phrase_id: phraseId, client_state_updated_at: time(1) }])
    expect(await getOwnPhraseProgress()).toMatchObject([{ phrase_id: phraseId, learning_stage: 'new' }])
    expect(await getOwnUnmatchedProgress()).toEqual([])
    expect(await getOwnUserWordbookStudyTime()).toEqual([])
  })

  it('keeps every answer once, also of different kinds in one request', async () => {
    const plain = answered({ word_id: wordIds[0] })
    const looked = answered({ word_id: wordIds[1], viewed_correct_detail: true, source_revision_id: crypto.randomUUID() })
    // The second answer has fields that the first lacks. Both go in one call, which has to cope
    // with rows of different shapes.
    await upsertLearningEvents([plain, looked])
    // Sent again on purpose: the history below must still hold two ids, not three. The phrase
    // answer doesn't appear there either, only in the history by period.
    await upsertLearningEvents([plain])
    await upsertPhraseLearningEvents([answered({ phrase_id: phraseId })])
    const history = await getLearningEventsHistory(cloud.sessionUserId(), null, time(0))
    expect(history.map(event => event.event_id).sort()).toEqual([plain.event_id, looked.event_id].sort())
    // All three answers were created at `time(5)`, exactly where the period starts, so its start
    // has to be included.
    const period = await getLearningHistoryByPeriod(time(5), time(6))
    expect([period.events.words.length, period.events.phrases.length]).toEqual([2, 1])
    // A voided answer keeps its row but drops out of the history, which leaves one word answer of
    // two.
    await cloud.rest(`learning_events?event_id=eq.${plain.event_id}`, { method: 'PATCH', body: { voided_at: time(9) } })
    expect((await getLearningHistoryByPeriod(time(5), time(6))).events.words).toHaveLength(1)
  })

  it('adds up a day and counts each batch once, alone or together with progress and answers', async () => {
    // Batches from here differ in nothing but their id, so only the id can tell a repetition from
    // a second batch with equal numbers.
    const batch = (id: string): DailyIncrementBatch => ({
      id,
      day: '2026-03-31',
      snapshot: { ...studyDaily, study_date: '2026-03-31', new_words: 1, updated_at: time(5) },
      delta: { totalActions: 2, studySeconds: 30 },
      floor: {},
      bookDelta: {},
      bookFloor: {},
      resetAt: 0,
    })
    const first = batch(crypto.randomUUID())
    const progress = [{ ...wordProgress, word_id: wordIds[2], client_state_updated_at: time(5) }]
    const events = [answered({ word_id: wordIds[2], mode: 'new' })]
    expect(await applyLearningSyncBatch(progress, events, first)).toMatchObject({ daily: { total_actions: 2 } })
    // The same batch again leaves 2 actions. The next one has a new id and adds its delta: 2 + 2 =
    // 4 actions and 30 + 30 = 60 seconds.
    expect(await applyLearningSyncBatch(progress, events, first)).toMatchObject({ daily: { total_actions: 2 } })
    expect(await applyDailyIncrement(batch(crypto.randomUUID()))).toMatchObject({ daily: { total_actions: 4, study_seconds: 60 } })
    // `new_words` stays 1 after two batches, because it comes from the snapshot, which is not
    // added up as the delta is.
    expect(await getOwnDaily()).toMatchObject([{ study_date: '2026-03-31', total_actions: 4, new_words: 1 }])
    expect(await getLearningHistoryReset()).toEqual({ reset_at: null })
  })

  it('keeps marks, settings, status changes and what was read', async () => {
    // The writes that get `options` run within this scope, so it is ended only after the last of
    // them.
    const scope = cloud.beginLearningSync()
    const options = { syncScope: scope }
    await upsertContentMarks([{ ...wordMark, word_id: wordIds[0], is_mastered_override: true, updated_at: time(1) }], [], [], options)
    expect(await getOwnContentMarks()).toMatchObject({ words: [{ is_mastered_override: true }], phrases: [], unmatched: [] })

    expect(await getOwnSettings()).toBeNull()
    // Two devices, each with what was changed there; what arrives later may be older.
    await upsertSettings({ daily_new_words: 45, home_shortcut_order: ['quick'], changes: { daily_new_words: 5, home_shortcut_order: 5 } })
    // Each setting is merged by its own time. 20 was chosen at 4 and loses to 45 from 5, although
    // it arrives later; the theme has no rival and is taken over with its time 4.
    await upsertSettings({ daily_new_words: 20, theme_key: 'paper-green', changes: { daily_new_words: 4, theme_key: 4 } }, options)
    expect(await getOwnSettings()).toMatchObject({
      daily_new_words: 45,
      home_shortcut_order: ['quick'],
      theme_key: 'paper-green',
      changes: { daily_new_words: 5, home_shortcut_order: 5, theme_key: 4 },
    })
    // A clock that is ahead wins against nothing that comes later.
    const { extra_batch_size: kept } = await upsertSettings({ extra_batch_size: 11, changes: { extra_batch_size: Date.now() + 900_000 } })
    // The first change claimed a time 15 minutes ahead. The answer tells which time was kept for
    // it, and one millisecond more is enough for 22 to replace 11.
    await upsertSettings({ extra_batch_size: 22, changes: { extra_batch_size: kept + 1 } })
    expect(await getOwnSettings()).toMatchObject({ extra_batch_size: 22 })

    await insertEvents(
      [
        {
          client_event_id: crypto.randomUUID(),
          word_id: wordIds[0],
          word_key: 'a',
          book_code: 'ielts',
          from_status: null,
          to_status: 'mastered',
          event_type: 'status_change',
          occurred_at: time(1),
          metadata: { source: 'manual_master', active: true },
        },
      ],
      options,
    )
    const reading = { reading_key: 'a'.repeat(64), completed_at: time(1) }
    await completeArticleReadingProgress([reading], options)
    // The same text finished again at minute 9. The first completion has to stand, so minute 1 is
    // expected below; it is compared as an instant because the two may be written differently.
    await completeArticleReadingProgress([{ ...reading, completed_at: time(9) }], options)
    const [read] = await getArticleReadingProgress([reading.reading_key, 'b'.repeat(64)])
    expect(Date.parse(read.completed_at)).toBe(Date.parse(time(1)))
    cloud.endLearningSync(scope)
  })
})

it('connects a teacher and a student, who gets a task', async () => {
  const [teacher, student] = await Promise.all([makeAccount('teacher', { displayName: '林老师' }), makeAccount('student')])
  signInAs(teacher)
  // The address is matched despite the blank in front and the capitals.
  await inviteStudent(` ${student.email.toUpperCase()}`)
  signInAs(student)
  const { invitations } = await getTeachingRelationships()
  expect(invitations).toMatchObject([{ teacher_name: '林老师' }])
  await respondToTeacherInvitation(invitations[0].id, true)
  expect(await getTeachingRelationships()).toMatchObject({ role: 'student', teacher: { display_name: '林老师' } })
  signInAs(teacher)
  expect(await getTeachingRelationships()).toMatchObject({ role: 'teacher', students: [{ id: student.id }] })

  const [book] = await getPublishedWordbooks()
  const plan = { student_id: student.id, book_id: book.id, daily_new_words: 12, start_date: '2020-01-01', due_date: '2099-01-01' }
  // Reads with whatever session is current when it is called. The plan runs from 2020 to 2099, so
  // today falls within it and only the status of the tasks decides the result.
  const currentTask = async () => taskOn(await getLearningTasksForStudent(student.id), getCurrentStudyDay())
  // The note has 501 characters, one more than is kept. The emoji is the 500th and takes two
  // UTF-16 units, so a cut after 500 units would split it; the student must see the 499 characters
  // and the whole emoji.
  const give = () => createLearningTask({ ...plan, note: `${'每'.repeat(499)}😀每` })
  const [task] = await give()
  // The answer was lost, and the teacher tries again.
  expect(await give()).toMatchObject([{ id: task.id }])
  const [other] = await createLearningTask({ ...plan, daily_new_words: 20 })
  // The same plan as at first, but with another task given in between it is a new wish and no
  // repetition, hence a new id.
  const [again] = await give()
  expect(again.id).not.toBe(task.id)
  // With both later tasks cancelled, the first one has to be the student's current task again.
  for (const { id } of [other, again]) await updateLearningTaskStatus(id, 'cancelled')
  signInAs(student)
  expect(await currentTask()).toMatchObject({ id: task.id, review_mode: 'auto', note: `${'每'.repeat(499)}😀` })
  signInAs(teacher)
  await updateLearningTaskStatus(task.id, 'cancelled')
  signInAs(student)
  expect(await currentTask()).toBeNull()
  signInAs(teacher)
  expect(await getRecentLearningRecords(student.id)).toEqual([])
  signInAs(student)
  await unlinkTeacherStudent(student.id)
  signInAs(teacher)
  expect((await getTeachingRelationships()).students).toEqual([])
})

it('reports to a teacher what was hard on the study day, and keeps what the teacher says of it', async () => {
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { teacher })
  const words = await ask<{ id: string; lemma: string }[]>('service', '/rest/v1/words?select=id,lemma&order=lemma&limit=3')
  // The hour is local time, not UTC, because it has to fall on a known side of the border between
  // two study days. `more` comes last so that it can void an answer or make it correct.
  const wrong = (word: number, day: number, hour: number, more: object = {}) => ({
    event_id: crypto.randomUUID(),
    user_id: student.id,
    word_id: words[word].id,
    mode: 'new',
    first_attempt_correct: false,
    created_at: new Date(2026, 2, day, hour).toISOString(),
    voided_at: null,
    ...more,
  })
  // For the study day of March 7, midnight on the 7th still belongs to the day before and midnight
  // on the 8th still counts. That leaves one mistake for word 0 (9:00), two for word 1 (8:00 and
  // 23:00) and two for word 2 (12:00 and midnight). The voided answer and the correct one don't
  // count.
  await ask('service', '/rest/v1/learning_events', {
    body: [
      ...[wrong(0, 7, 0), wrong(0, 7, 9), wrong(1, 7, 8), wrong(1, 7, 23), wrong(2, 7, 12), wrong(2, 8, 0)],
      ...[wrong(2, 7, 13, { voided_at: new Date().toISOString() }), wrong(2, 7, 14, { first_attempt_correct: true })],
    ],
  })
  signInAs(student)
  const own = { input_text: 'zyxo dinner', lexical_type: 'phrase' as const, meaning_zh: '晚餐' }
  await createPersonalWordbook({ requestId: crypto.randomUUID(), title: '生词', items: [own] })
  // Read before the second entry is added further down, while this one is still the student's only
  // entry.
  const [mine] = await ask<{ id: string }[]>('service', `/rest/v1/user_vocabulary_entries?owner_id=eq.${student.id}`)
  const [phrase] = await ask<{ id: string; display: string }[]>('service', '/rest/v1/phrases?select=id,display&limit=1')
  // `undefined` is left out of JSON, so the rows go without a `word_id` and are tied to their item
  // only by the id in `item`.
  const missed = (hours: number[], item: object) =>
    hours.map(hour => ({ ...wrong(0, 7, hour, item), word_id: undefined, session_id: 's', direction: 'en_to_zh' }))
  await ask('service', '/rest/v1/user_unmatched_learning_events', { body: missed([8, 9, 10, 11], { user_entry_id: mine.id }) })
  await ask('service', '/rest/v1/phrase_learning_events', { body: missed([8, 9, 10], { phrase_id: phrase.id }) })
  await ask('service', '/rest/v1/user_unmatched_word_progress', { body: { user_id: student.id, user_entry_id: mine.id, wrong_count: 4 } })
  // Each day has its own number as `new_words`, so the result shows which days were read: 7 alone
  // for the daily report, 7 and 8 for the week, and never 9.
  await ask('service', '/rest/v1/study_daily', {
    body: [7, 8, 9].map(day => ({ user_id: student.id, study_date: `2026-03-0${day}`, new_words: day })),
  })
  // Learnt as an entry of the student's own until it became the official word.
  const learnt = { user_id: student.id, first_studied_at: wrong(0, 7, 9).created_at, day0_finished_at: wrong(0, 8, 9).created_at }
  await ask('service', '/rest/v1/user_word_progress', { body: { ...learnt, word_id: words[0].id } })
  const entry = { id: crypto.randomUUID(), owner_id: student.id, input_text: words[0].lemma, normalized_text: words[0].lemma }
  await ask('service', '/rest/v1/user_vocabulary_entries', { body: entry })
  const moved = { user_entry_id: entry.id, merged_to_word_id: words[0].id, merged_at: wrong(0, 8, 10).created_at }
  // The same dates now stand twice, under the official word and under the entry merged into it.
  // The weekly report must still give 1 for `newTwice.words`.
  await ask('service', '/rest/v1/user_unmatched_word_progress', { body: { ...learnt, ...moved } })

  signInAs(teacher)
  // Official words, phrases and the student's own entries share one list, the most mistakes first.
  // Of the two words with 2, the one missed last, at midnight, is expected before the one missed
  // at 23:00.
  const found = [
    { word: 'zyxo dinner', wrong_count: 4 },
    { word: phrase.display, wrong_count: 3 },
    { word: words[2].lemma, wrong_count: 2 },
    { word: words[1].lemma, wrong_count: 2 },
    { word: words[0].lemma, wrong_count: 1 },
  ]
  expect(await loadDailyReport(student.id, '2026-03-07')).toMatchObject({ daily: { new_words: 7 }, topMistakes: found, note: null })
  const period = { student_id: student.id, period_start: '2026-03-02', period_end: '2026-03-08' }
  await saveTeacherNote({ ...period, report_type: 'weekly', teacher_comment: '好'.repeat(1600), next_period_plan: '' })
  // Same student, type and period as the note before, so it replaces that one; the week below must
  // show only this text.
  await saveTeacherNote({ ...period, report_type: 'weekly', teacher_comment: '很好', next_period_plan: '复习' })
  signInAs(student)
  const week = await loadWeeklyReport(student.id, '2026-03-02')
  expect(week).toMatchObject({ daily: [{ new_words: 7 }, { new_words: 8 }], note: { teacher_comment: '很好', next_period_plan: '复习' } })
  expect(week.topMistakes[0]).toMatchObject(found[0])
  expect(week.newTwice).toEqual({ words: 1, phrases: 0 })

  // A teacher without a tie to this student: the role alone must not open the report or the
  // dashboard.
  signInAs(await makeAccount('teacher'))
  const refused = { code: 'STUDENT_SCOPE_MISMATCH' }
  await expect(loadDailyReport(student.id, '2026-03-07')).rejects.toMatchObject(refused)
  await expect(getStudentDashboard(student.id)).rejects.toThrow()
})
