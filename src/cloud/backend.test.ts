import { beforeAll, describe, expect, inject, it } from 'vitest'
import { type Account, makeAccount } from '../../tests/accounts.ts'
import type { DailyIncrementBatch } from '../engine/daily-sync.ts'
import type { LearningEvent } from '../engine/types.ts'
import { CloudClient } from './cloud.ts'
import { phraseProgress, settings, studyDaily, wordMark, wordProgress } from './rows.ts'

/** A browser of its own, signed in as the account. */
async function clientOf(account?: Account) {
  const client = new CloudClient({ url: inject('backendUrl'), publishableKey: inject('publishableKey') })
  if (account) await client.signIn(account.email, account.password)
  return client
}

const time = (minute: number) => new Date(Date.UTC(2026, 2, 31, 10, minute)).toISOString()

describe('an account', () => {
  it('signs up, renews its session, signs out and in again with a new password', async () => {
    const client = await clientOf()
    const email = `${crypto.randomUUID()}@example.com`
    await client.signUp(email, 'first secret', '小雨')
    expect(await client.profile()).toMatchObject({ email, display_name: '小雨', role: 'user', pending_email: null })
    const identity = client.sessionIdentity()
    const spent = client.session?.refresh_token
    await client.refreshSession()
    expect(client.session?.refresh_token).not.toBe(spent)
    expect(client.isSessionIdentityCurrent(identity)).toBe(true)
    await client.updatePassword('second secret')
    await client.signOut()
    await expect(client.signIn(email, 'first secret')).rejects.toMatchObject({ status: 400 })
    await client.signIn(email, 'second secret')
    expect(client.sessionUserId()).toBe(identity.userId)
  })

  it('changes its name, its picture and its address', async () => {
    const client = await clientOf(await makeAccount())
    await expect(client.updateDisplayName('𝒳'.repeat(31))).rejects.toThrow('昵称不能超过 30 个字符')
    expect(await client.updateDisplayName(` ${'𝒳'.repeat(30)} `)).toMatchObject({ display_name: '𝒳'.repeat(30) })
    const picture = new Uint8Array([0xff, 0xd8, 0xff, 0xe0, 1, 2, 3])
    const address = await client.uploadAvatar(new Blob([picture], { type: 'image/jpeg' }))
    expect(new Uint8Array(await (await fetch(address)).arrayBuffer())).toEqual(picture)
    expect(await client.profile()).toMatchObject({ avatar_url: address })
    const { email } = (await client.profile())!
    await expect(client.requestEmailChange(email.toUpperCase())).rejects.toThrow('新邮箱不能与当前邮箱相同')
    const next = `new-${email}`
    expect(await client.requestEmailChange(next)).toMatchObject({ email: next, pending_email: null })
    expect(await client.profile()).toMatchObject({ email: next, pending_email: null })
  })

  it('agrees to the terms and is deleted only with its password', async () => {
    const account = await makeAccount()
    const client = await clientOf(account)
    await client.acceptLegalTerms({ termsVersion: '1', privacyVersion: '1', crossBorderConsent: true })
    await expect(client.deleteMyAccount({ password: 'wrong' })).rejects.toMatchObject({ status: 403 })
    expect(await client.deleteMyAccount({ password: account.password })).toMatchObject({ deleted: true })
    await expect(clientOf(account)).rejects.toMatchObject({ status: 400 })
  })
})

describe('content', () => {
  let client: CloudClient
  beforeAll(async () => {
    client = await clientOf(await makeAccount())
  })

  it('has books, their words in two orders, and what the detail card shows', async () => {
    const books = await client.getPublishedWordbooks()
    const book = books.find(({ code }) => code === 'ielts')!
    const [bySource, bySequence, candidates] = await Promise.all([
      client.getWordbookEntries(book, 'source'),
      client.getWordbookEntries(book),
      client.getStudyCandidateItems('word', book.code, 1),
    ])
    expect(bySource).toHaveLength(book.source_count)
    expect(new Set(bySequence.map(row => row.word_id))).toEqual(new Set(bySource.map(row => row.word_id)))
    expect(candidates).toEqual(bySource.slice(0, 4))
    const ids = bySource.map(row => row.word_id)
    const { words } = await client.getLearningItemsByIds([...ids, ids[0], crypto.randomUUID()], [])
    expect(words.map(row => row.word_id)).toEqual(ids)
    expect(await client.getLearningItemByTargetKey('word', words[0].lemma.toUpperCase())).toEqual(words[0])
    const details = await client.getWordStudyDetails(ids)
    expect(details.examples[0].sentence.source.exam_scope).toBeTruthy()
    expect(details.senses.length).toBeGreaterThanOrEqual(ids.length)
    expect((await client.getPronunciations(ids[0]))[0]).toMatchObject({ word_id: ids[0], is_primary: true })
    expect(await client.getVocabularyContentVersion()).toMatchObject({ content_key: 'vocabulary' })
  })

  it('has phrases', async () => {
    const [book] = await client.getPublishedPhraseBooks()
    const phrases = await client.getPhraseBookEntries(book)
    expect(phrases).toHaveLength(book.source_count)
    expect(await client.getLearningItemByTargetKey('phrase', phrases[0].phrase_key)).toEqual(phrases[0])
    expect(await client.getPhraseContentVersion()).toMatchObject({ content_key: 'phrases_v6' })
  })
})

describe('learning', () => {
  let client: CloudClient
  let wordIds: string[]
  let phraseId: string
  beforeAll(async () => {
    client = await clientOf(await makeAccount())
    wordIds = (await client.getStudyCandidateItems('word', 'ielts')).map(row => row.word_id)
    phraseId = (await client.getStudyCandidateItems('phrase', 'phrase_cet4_core'))[0].phrase_id
  })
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
    await client.upsertProgress([row, { ...row, word_id: wordIds[1] }])
    await client.upsertProgress([{ ...row, client_state_updated_at: time(1), review_stage: 1 }])
    const progress = await client.getOwnProgress()
    expect(progress.map(found => found.review_stage)).toEqual([2, 2])
    expect(await client.getOwnProgress(progress.map(found => found.updated_at!).sort()[1])).toEqual([])
    const [own] = await client.getProgressHistory(client.sessionUserId(), null, { ids: [wordIds[1]] })
    expect(own.word_id).toBe(wordIds[1])

    await client.upsertPhraseProgress([{ ...phraseProgress, phrase_id: phraseId, client_state_updated_at: time(1) }])
    expect(await client.getOwnPhraseProgress()).toMatchObject([{ phrase_id: phraseId, learning_stage: 'new' }])
    expect(await client.getOwnUnmatchedProgress()).toEqual([])
    expect(await client.getOwnUserWordbookStudyTime()).toEqual([])
  })

  it('keeps every answer once, also of different kinds in one request', async () => {
    const plain = answered({ word_id: wordIds[0] })
    const looked = answered({ word_id: wordIds[1], viewed_correct_detail: true, source_revision_id: crypto.randomUUID() })
    await client.upsertLearningEvents([plain, looked])
    await client.upsertLearningEvents([plain])
    await client.upsertPhraseLearningEvents([answered({ phrase_id: phraseId })])
    const history = await client.getLearningEventsHistory(client.sessionUserId(), null, time(0))
    expect(history.map(event => event.event_id).sort()).toEqual([plain.event_id, looked.event_id].sort())
    const period = await client.getLearningHistoryByPeriod(time(5), time(6))
    expect([period.events.words.length, period.events.phrases.length]).toEqual([2, 1])
    await client.voidLearningEvent(plain.event_id)
    expect((await client.getLearningHistoryByPeriod(time(5), time(6))).events.words).toHaveLength(1)
  })

  it('adds up a day and counts each batch once, alone or together with progress and answers', async () => {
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
    expect(await client.applyLearningSyncBatch(progress, events, first)).toMatchObject({ daily: { total_actions: 2 } })
    expect(await client.applyLearningSyncBatch(progress, events, first)).toMatchObject({ daily: { total_actions: 2 } })
    expect(await client.applyDailyIncrement(batch(crypto.randomUUID()))).toMatchObject({ daily: { total_actions: 4, study_seconds: 60 } })
    expect(await client.getOwnDaily()).toMatchObject([{ study_date: '2026-03-31', total_actions: 4, new_words: 1 }])
    expect(await client.getLearningHistoryReset()).toEqual({ reset_at: null })
  })

  it('keeps marks, settings, status changes and what was read', async () => {
    const scope = client.beginLearningSync()
    const options = { syncScope: scope }
    await client.upsertContentMarks(
      [{ ...wordMark, word_id: wordIds[0], is_mastered_override: true, updated_at: time(1) }],
      [],
      [],
      options,
    )
    expect(await client.getOwnContentMarks()).toMatchObject({ words: [{ is_mastered_override: true }], phrases: [], unmatched: [] })

    expect(await client.getOwnSettings()).toBeNull()
    const row = { ...settings, daily_new_words: 45, home_shortcut_order: ['quick'], updated_at: time(1) }
    expect(await client.upsertSettings(row, options)).toEqual({ homeShortcutOrderSaved: true })
    expect(await client.upsertSettings({ ...row, daily_new_words: 5, updated_at: time(0) }, options)).toEqual({
      homeShortcutOrderSaved: false,
    })
    expect(await client.getOwnSettings()).toMatchObject({ daily_new_words: 45, home_shortcut_order: ['quick'], review_history_days: null })

    await client.insertEvents(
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
    await client.completeArticleReadingProgress([reading], options)
    await client.completeArticleReadingProgress([{ ...reading, completed_at: time(9) }], options)
    const [read] = await client.getArticleReadingProgress([reading.reading_key, 'b'.repeat(64)])
    expect(Date.parse(read.completed_at)).toBe(Date.parse(time(1)))
    client.endLearningSync(scope)
  })
})

it('connects a teacher and a student, who gets a task', async () => {
  const [teacher, student] = await Promise.all([makeAccount('teacher', { displayName: '林老师' }), makeAccount('student')])
  const [teaching, learning] = await Promise.all([clientOf(teacher), clientOf(student)])
  await teaching.inviteStudent(` ${student.email.toUpperCase()}`)
  const { invitations } = await learning.getTeachingRelationships()
  expect(invitations).toMatchObject([{ teacher_name: '林老师' }])
  await learning.respondToTeacherInvitation(invitations[0].id, true)
  expect(await learning.getTeachingRelationships()).toMatchObject({ role: 'student', teacher: { display_name: '林老师' } })
  expect(await teaching.getTeachingRelationships()).toMatchObject({ role: 'teacher', students: [{ id: student.id }] })

  const [book] = await teaching.getPublishedWordbooks()
  const [task] = await teaching.createLearningTask({
    student_id: student.id,
    book_id: book.id,
    daily_new_words: 12,
    start_date: '2020-01-01',
    due_date: '2099-01-01',
    note: '每'.repeat(600),
  })
  expect(await learning.getCurrentLearningTask(student.id)).toMatchObject({ id: task.id, review_mode: 'auto', note: '每'.repeat(500) })
  await teaching.updateLearningTaskStatus(task.id, 'cancelled')
  expect(await learning.getCurrentLearningTask(student.id)).toBeNull()
  expect(await teaching.getRecentLearningRecords(student.id)).toEqual([])
  await learning.unlinkTeacherStudent(student.id)
  expect((await teaching.getTeachingRelationships()).students).toEqual([])
})
