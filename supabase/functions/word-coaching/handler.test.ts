/*
 * Plays a teacher's page against the running service and then reads the tables to see what was
 * counted, and for whom. A run goes from prepare through pairs of answer and advance until its
 * state has no question left, while paper records words without any run. Most checks compare the
 * returned run with the rows that recordOf finds. Requests are also repeated on purpose, since a
 * repeated step must change nothing.
 */
import { expect, test } from 'vitest'
import { type Account, ask, makeAccount } from '../../../tests/support/accounts.ts'

/**
 * One shape for all actions, though each fills only part of it: overview gives students and books,
 * book gives active, and the steps of a run give state.
 */
interface Run {
  id: string
  masteredIds: string[]
  progress: { word_id: string; day0_pass1_completed?: boolean }[]
  state: {
    phase: string
    question: { id: string; correctOptionWordId: string; options: { contentId: string }[] } | null
    session: { queue: { contentId: string }[]; cursor: number; taskItemIds: string[]; completedTaskItemIds: string[] }
    previousId: string | null
  }
  students: { id: string }[]
  books: { id: string; code: string }[]
  active: { id: string } | null
}
/**
 * The time zone travels beside data, not within it, because the handler reads it from the body
 * itself.
 */
const call = (who: Account, action: string, data: object = {}, timeZone?: string) =>
  ask<Run>(who, '/functions/v1/word-coaching', { body: { action, data, timeZone } })
const recordOf = async (who: Account) => ({
  progress: await ask<object[]>(who, `/rest/v1/user_word_progress?user_id=eq.${who.id}`),
  answers: await ask<object[]>(who, `/rest/v1/learning_events?user_id=eq.${who.id}`),
  days: await ask<object[]>(who, `/rest/v1/study_daily?user_id=eq.${who.id}`),
})

test('a student is coached through words, and all of it counts for the student alone', async () => {
  const teacher = await makeAccount('teacher')
  const [student, rival] = await Promise.all([makeAccount('student', { teacher }), makeAccount('teacher')])
  const { students, books } = await call(teacher, 'overview')
  expect(students).toMatchObject([{ id: student.id }])
  const book = books.find(({ code }) => code === 'cet4')!
  // The order makes the choice repeatable: these are the first five words, and the same path with
  // offset=5 gives the next five further down.
  const path = `/rest/v1/wordbook_entries?wordbook_id=eq.${book.id}&order=source_order&select=word_id&limit=5`
  const wordIds = (await ask<{ word_id: string }[]>(teacher, path)).map(row => row.word_id)
  const place = { studentId: student.id, bookId: book.id }
  // The page chooses the id of the run, so a second prepare with it finds the first run instead of
  // beginning another.
  const id = crypto.randomUUID()
  await expect(call(rival, 'prepare', { id, ...place, wordIds })).rejects.toThrow('403')
  await expect(call(student, 'overview')).rejects.toThrow('403')

  let run = await call(teacher, 'prepare', { id, ...place, wordIds })
  // Its answer was lost.
  expect(await call(teacher, 'prepare', { id, ...place, wordIds })).toEqual(run)
  expect(await call(teacher, 'book', place)).toMatchObject({ active: { id, count: 5 } })
  // A run is looked up by teacher and id together, so for another teacher it doesn't exist: 404,
  // not 403.
  await expect(call(rival, 'get', { id })).rejects.toThrow('404')

  // The default reads run at the moment of the call, so each answer goes to the question that was
  // returned last.
  const answer = (right: boolean, questionId = run.state.question!.id) => {
    const { correctOptionWordId, options } = run.state.question!
    const optionId = right ? correctOptionWordId : options.find(({ contentId }) => contentId !== correctOptionWordId)!.contentId
    return call(teacher, 'answer', { id, questionId, optionId, elapsedMs: 2000 })
  }
  // Each call brings a new receipt. A repeated step is therefore recognised by its question id,
  // which is no longer the current one.
  const advance = (questionId = run.state.question!.id) =>
    call(teacher, 'advance', { id, questionId, receiptId: crypto.randomUUID(), elapsedMs: 1000 })

  // Two devices at once, or a second tap: one answer.
  const both = await Promise.all([answer(false), answer(false)])
  // The request that saves second has to read again, finds the question already answered and
  // returns the run as it is. The totals below hold only one wrong answer.
  expect(both.map(({ state }) => state.phase)).toEqual(['FEEDBACK', 'FEEDBACK'])
  run = await call(teacher, 'detail', { id, questionId: run.state.question!.id })
  expect(run.state.phase).toBe('ITEM_STUDY')
  const past = run.state.question!.id
  run = await advance()
  expect(run.state).toMatchObject({ phase: 'QUESTION', previousId: wordIds[0] })
  // The line was cut: the page asks for the same step again and gets the run as it stands.
  expect((await advance(past)).state).toEqual(run.state)

  // A word that the student knows leaves the run.
  const known = wordIds[1]!
  const operationId = crypto.randomUUID()
  await call(teacher, 'master', { id: operationId, operationId, ...place, wordIds: [known], wordId: known, mastered: true })
  // Marking the word changes the student's record, not the run. It is this get that takes the word
  // out of what lies ahead.
  run = await call(teacher, 'get', { id })
  expect(run.masteredIds).toEqual([known])
  // Only the queue from the cursor on is looked at, since what lies before it has been asked
  // already.
  expect(run.state.session.queue.slice(run.state.session.cursor).map(({ contentId }) => contentId)).not.toContain(known)

  expect(run.state.session.taskItemIds).toHaveLength(4)

  // The wrong answer from above is the first one.
  let answers = 1
  while (run.state.question) {
    run = await answer(true)
    run = await advance()
    answers += 1
  }
  expect(run.state.session.completedTaskItemIds).toHaveLength(4)
  // Four words in three passes, and the one that was wrong.
  expect(answers).toBe(13)
  const kept = await recordOf(student)
  expect(kept.progress.filter(row => (row as { day0_pass3_completed: boolean }).day0_pass3_completed)).toHaveLength(4)
  expect(kept.answers).toHaveLength(13)
  // The word marked as known is not among the new ones: 5 chosen, 1 marked, 4 learned.
  expect(kept.days).toMatchObject([{ total_actions: 13, correct_answers: 12, wrong_answers: 1, new_words: 4 }])
  expect(await recordOf(teacher)).toEqual({ progress: [], answers: [], days: [] })
  // A run without a question is stored as ended, so the book has no active one any more.
  expect(await call(teacher, 'book', place)).toMatchObject({ active: null })

  // Words that are learned elsewhere are only recorded.
  const rest = (await ask<{ word_id: string }[]>(teacher, `${path}&offset=5`)).map(row => row.word_id)
  const marked = { id: crypto.randomUUID(), operationId: crypto.randomUUID(), ...place, wordIds: rest }
  expect((await call(teacher, 'paper', marked)).progress).toHaveLength(5)
  // The same operation twice: the words are returned again, but the day must not grow.
  expect((await call(teacher, 'paper', marked)).progress).toHaveLength(5)
  // 4 words from the run and 5 from here make 9 new ones. The actions stay at 13, as no question
  // was asked.
  expect((await recordOf(student)).days).toMatchObject([{ total_actions: 13, new_words: 9 }])
})

test('a review that goes wrong counts for the day once it is made good', async () => {
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { teacher })
  const book = (await call(teacher, 'overview')).books.find(({ code }) => code === 'cet4')!
  const [{ word_id }] = await ask<{ word_id: string }[]>(
    teacher,
    `/rest/v1/wordbook_entries?wordbook_id=eq.${book.id}&select=word_id&limit=1`,
  )
  const before = new Date(Date.now() - 4 * 86_400_000).toISOString()
  // With all three passes done and a due date that has gone by, the word comes up as a review and
  // not as a new one.
  const passed = { day0_pass1_completed: true, day0_pass2_completed: true, day0_pass3_completed: true, review_stage: 1 }
  const clocks = { first_studied_at: before, last_attempt_at: before, actual_reviewed_at: before, next_due_at: before }
  await ask('service', '/rest/v1/user_word_progress', { body: { user_id: student.id, word_id, ...passed, ...clocks } })

  const id = crypto.randomUUID()
  let run = await call(teacher, 'prepare', { id, studentId: student.id, bookId: book.id, wordIds: [word_id] })
  const reviewed: object[] = []
  while (run.state.question) {
    const { id: questionId, correctOptionWordId, options } = run.state.question
    const wrong = options.find(({ contentId }) => contentId !== correctOptionWordId)!.contentId
    // The list is empty in the first round only, so the first answer is wrong and the later ones
    // are right.
    await call(teacher, 'answer', { id, questionId, optionId: reviewed.length ? correctOptionWordId : wrong, elapsedMs: 2000 })
    run = await call(teacher, 'advance', { id, questionId, receiptId: crypto.randomUUID(), elapsedMs: 1000 })
    // Takes down the day's row after each round, so the list shows when the review was counted.
    reviewed.push(...(await recordOf(student)).days)
  }
  // Three questions: wrong, right, right. The review counts with the third, and the word never
  // counts as new.
  expect(reviewed).toMatchObject([0, 0, 1].map(reviewed_words => ({ reviewed_words, new_words: 0 })))
})

test('what is learned counts for the day that the page has, wherever the service runs', async () => {
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { teacher })
  const book = (await call(teacher, 'overview')).books.find(({ code }) => code === 'cet4')!
  const words = await ask<{ word_id: string }[]>(teacher, `/rest/v1/wordbook_entries?wordbook_id=eq.${book.id}&select=word_id&limit=2`)
  // These two never have the same date.
  for (const [i, zone] of ['Pacific/Kiritimati', 'Pacific/Pago_Pago'].entries()) {
    const marked = { operationId: crypto.randomUUID(), studentId: student.id, bookId: book.id, wordIds: [words[i]!.word_id] }
    // The zone sent here matters only where STUDY_TIME_ZONE is set to page; otherwise both words
    // would fall on one day.
    await call(teacher, 'paper', marked, zone)
  }
  // One is 14 hours ahead of UTC, the other 11 behind. At 25 hours apart, each word gets a day's
  // row of its own.
  expect((await recordOf(student)).days).toMatchObject([{ new_words: 1 }, { new_words: 1 }])
})

test('the longest book is marked as learned in one step', async () => {
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { teacher })
  const book = (await call(teacher, 'overview')).books.find(({ code }) => code === 'ielts')!
  const path = `/rest/v1/wordbook_entries?wordbook_id=eq.${book.id}&order=source_order&select=word_id&offset=`
  const pages = await Promise.all([0, 1000, 2000, 3000].map(offset => ask<{ word_id: string }[]>(teacher, path + offset)))
  const wordIds = pages.flat().map(row => row.word_id)
  // Makes sure that the book really needs several parts: above 3,500 words, steps of 1,000 take at
  // least four.
  expect(wordIds.length).toBeGreaterThan(3500)
  const marked = { operationId: crypto.randomUUID(), studentId: student.id, bookId: book.id, wordIds }
  expect((await call(teacher, 'paper', marked)).progress).toHaveLength(wordIds.length)
})
