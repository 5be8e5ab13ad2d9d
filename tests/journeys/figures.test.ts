/*
 * Lets devices of one student and one teacher go through study days and compares the figures that
 * different pages give for them. Books, assignments, coaching and dictation go to the backend
 * through `ask`, while studying and reading pages go through `device.call`. Figures are cut out of
 * the pages by the groups of regular expressions and are largely compared with each other instead
 * of with fixed numbers. A device hears of the others' work by refreshing after they have flushed,
 * so such an exchange has to come before a comparison.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Account, ask, makeAccount } from '../support/accounts.ts'
import { openDevice, startDevices, stopDevices } from '../support/devices.ts'

const DAY = 86_400_000

beforeAll(startDevices)
afterAll(stopDevices)

interface Word {
  word_id: string
  raw_word: string
  raw_meaning: string
}
/**
 * Reads a stretch of one official book in its source order. The stretches from 200, 300 and 400
 * don't overlap at the lengths used here, while two words from 300 are also the first two of a
 * book made from that offset.
 */
const wordsFrom = (offset: number, limit: number) =>
  ask<Word[]>(
    'service',
    `/rest/v1/wordbook_entries?select=word_id,raw_word,raw_meaning&book_code=eq.cet4&order=source_order&offset=${offset}&limit=${limit}`,
  )

/** A book of official words and of own ones that match nothing. */
const makeBook = (who: Account, procedure: string, title: string, words: Word[], own: string[]) => {
  // Official words carry their `word_id` and an exact match; own ones have neither. The order runs
  // on through both groups: after five official words, three own ones get 6, 7 and 8.
  const items = [
    ...words.map(({ word_id, raw_word, raw_meaning }) => ({
      input_text: raw_word,
      meaning_zh: raw_meaning,
      word_id,
      match_status: 'exact',
    })),
    ...own.map(text => ({ input_text: text, meaning_zh: `n. ${title}的${text}` })),
  ].map((item, i) => ({ display_text: item.input_text, ...item, source_metadata: { source_order: i + 1 } }))
  const request = { p_request_id: crypto.randomUUID(), p_title: title, p_description: '', p_source_type: 'pasted_pairs', p_items: items }
  // The shape follows from the procedure's name: with "member" in it the fields are nested under
  // `p_request`, otherwise they are the body itself.
  const body = procedure.includes('member') ? { p_request: request, p_complete_import: false } : request
  return ask<{ revision_id: string; wordbook_id: string }>(who, `/rest/v1/rpc/${procedure}`, { body })
}

test('a student, the devices, the teacher and the assistant tell the same numbers at the same moment', async () => {
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { teacher, displayName: '小雨' })
  await makeBook(student, 'create_member_personal_wordbook', '自己的词', await wordsFrom(200, 5), ['blorptan', 'quevnik', 'zamdrelo'])
  const given = await makeBook(teacher, 'create_and_publish_teacher_wordbook', '第三单元', await wordsFrom(300, 14), [
    'frindlow',
    'grastove',
  ])
  // The start lies long before the simulated days, so the assignment is already running when the
  // devices' clocks are set back by two days. Without a due date it doesn't end in between.
  const start = { p_revision_id: given.revision_id, p_student_ids: [student.id], p_start_date: '2020-01-01', p_due_date: null }
  await ask(teacher, '/rest/v1/rpc/assign_teacher_wordbook', { body: { ...start, p_daily_new_words: 3 } })

  const phone = await openDevice(student, 7, 'phone', 0)
  const tablet = await openDevice(student, 7, 'tablet', 0)
  const desk = await openDevice(teacher, 7, 'desk', 0)
  // Taken once, so that the set-back days and the time window queried later count from the same
  // moment.
  const now = Date.now()
  for (const device of [phone, tablet]) {
    await device.reopen(now - 2 * DAY, 'first')
    await device.call('refresh')
    await expect.poll(() => device.call('isReady')).toBe(true)
  }
  // The phone takes two turns. Its first sends its own work, the tablet's turn fetches that and
  // sends the tablet's, and the phone's second turn fetches what the tablet sent. With one turn
  // each, the phone would not have heard of the tablet's last work.
  const both = async (time: number, step: string) => {
    for (const device of [phone, tablet, phone]) {
      await device.at(time, step)
      await device.call('rest')
      await device.call('refresh')
      await device.call('flush')
    }
  }

  // Two days ago: official words and phrases, some of which are left over.
  await phone.call('study', 'new', 40)
  await tablet.call('openBook', 'phrase')
  await tablet.call('study', 'new', 14)
  await both(now - 2 * DAY + 9_000, 'first evening')
  // Yesterday: an own book on one device, the teacher's on the other, which reports it today.
  for (const device of [phone, tablet]) await device.at(now - DAY, 'second')
  await phone.call('openBook', 'own', '自己的词')
  await phone.call('study', 'new', 17)
  await tablet.call('openBook', 'own', '第三单元')
  await tablet.call('study', 'new', 8)
  // The phone alone is told to exchange while the clocks stand at the second day. The tablet gets
  // its turn only after its clock has moved on, which is the case that the check of `yesterday`
  // below is about.
  await phone.call('refresh')
  await phone.call('flush')
  await both(Date.now(), 'third')
  // Today.
  await phone.call('openBook', 'word')
  await phone.call('study', 'new', 25)
  await phone.call('study', 'review', 12)
  await phone.call('study', 'quick', 5)
  await phone.call('mark')
  await both(Date.now(), 'third noon')
  await tablet.call('study', 'new', 7)
  await tablet.call('study', 'weak', 3)
  await tablet.call('openBook', 'phrase')
  await tablet.call('study', 'new', 16)
  await both(Date.now(), 'third evening')

  // The teacher repeats words with the student, and a paper is judged.
  const words = await wordsFrom(400, 3)
  // One function serves the whole coaching run, and `action` selects the step. The type names only
  // the part of the state that the loop below reads.
  const coach = (action: string, data: object) =>
    ask<{ state: { question: { id: string; correctOptionWordId: string } | null } }>(teacher, '/functions/v1/word-coaching', {
      body: { action, data },
    })
  const [{ id: bookId }] = await ask<{ id: string }[]>('service', '/rest/v1/wordbooks?select=id&code=eq.cet4')
  const id = crypto.randomUUID()
  let run = await coach('prepare', { id, studentId: student.id, bookId, wordIds: words.map(word => word.word_id) })
  // Answers each question with its own correct option and then advances. The reply to the answer
  // is ignored: the next question comes from `advance`, and the loop ends when that is null. Each
  // step forward has a receipt id of its own.
  while (run.state.question) {
    const { id: questionId, correctOptionWordId: optionId } = run.state.question
    await coach('answer', { id, questionId, optionId, elapsedMs: 2000 })
    run = await coach('advance', { id, questionId, receiptId: crypto.randomUUID(), elapsedMs: 1000 })
  }
  // These two words also open the teacher's unit, so the paper is about words of the class book.
  const asked = (await wordsFrom(300, 2)).map(({ word_id, raw_word, raw_meaning }) => ({
    word_id,
    prompt_text: raw_word,
    answer_text: raw_meaning,
    meaning_snapshot: raw_meaning,
    display_text: raw_word,
  }))
  // Three calls that depend on each other: the package yields a token, the token yields the paper
  // with the ids of its items, and the assessment needs both kinds of id. Every item is reported
  // as missed.
  const made = await ask<{ access_token: string }>(student, '/rest/v1/rpc/create_dictation_package', {
    body: { p_title: '默写', p_direction: 'en_to_zh', p_answer_policy: 'immediate', p_scheduled_open_at: null, p_items: asked },
  })
  const paper = await ask<{ paper_id: string; items: { paper_item_id: string }[] }>(
    student,
    '/rest/v1/rpc/resolve_dictation_access_for_assessment',
    { body: { p_token: made.access_token } },
  )
  const missed = paper.items.map(({ paper_item_id }) => ({ paper_item_id, self_correct: false, error_type: 'spelling' }))
  await ask(student, '/rest/v1/rpc/submit_dictation_self_assessment', { body: { p_paper_id: paper.paper_id, p_items: missed } })
  // Coaching and paper went past the devices, straight to the backend, so both have to fetch the
  // results before their pages are read.
  await both(Date.now(), 'night')

  // Both devices' words count for yesterday, though one of them reported it today.
  const between = `gte.${new Date(now - 1.5 * DAY).toISOString()}&first_studied_at=lt.${new Date(now - 0.5 * DAY).toISOString()}`
  // `between` holds two conditions on the same column: from 36 hours ago up to 12 hours ago. Work
  // done 24 hours ago lies in the middle, that of 48 hours ago and of today outside. Words,
  // phrases and unmatched words have a table each, so the three results are added up.
  const begun = await Promise.all(
    ['user_word_progress', 'user_phrase_progress', 'user_unmatched_word_progress'].map(table =>
      ask<object[]>(student, `/rest/v1/${table}?select=user_id&user_id=eq.${student.id}&first_studied_at=${between}`),
    ),
  )
  // The newest day comes first, so the row skipped is today's. This relies on something having
  // been learned today; without that row, yesterday would be the one skipped.
  const [, yesterday] = await ask<Record<string, number>[]>(
    student,
    '/rest/v1/study_daily?select=new_words,new_phrases&order=study_date.desc',
  )
  // Keeps the next check from passing with nothing on both sides.
  expect(begun.flat().length).toBeGreaterThan(5)
  expect(yesterday.new_words + yesterday.new_phrases).toBe(begun.flat().length)

  // The learner's own pages, on either device.
  const report = (device: typeof phone, route: 'reports' | 'weekly-report', patterns: string[]) =>
    device.call('read', route, patterns, student.id)
  // The word book is opened first because the task figures on the home page depend on the open
  // book. Both devices thus answer for the same one.
  const figures = async (device: typeof phone) => {
    await device.call('openBook', 'word')
    const [weak] = await device.call('read', 'weak-words', ['当前有(\\d+)个词需要加强'])
    // Names are filled by group and not by pattern: the first pattern has two groups, so three
    // patterns give four numbers.
    const [learnt, reviewed, items, week] = await device.call('read', 'stats', [
      '今日学习/复习(\\d+)词/(\\d+)词',
      '累计词数(\\d+)词',
      '本周学习词数(\\d+)词',
    ])
    const [done, task, inAll] = await device.call('read', 'home', ['今日复习(\\d+)/(\\d+)', '今天在全部词书中共新学(\\d+)'])
    const [overdue] = await device.call('read', 'diagnosis', ['逾期复习(\\d+)项'])
    return { weak, learnt, reviewed, items, week, inAll, done, task, overdue }
  }
  const own = await figures(phone)
  expect(await figures(tablet)).toEqual(own)
  // The home page has to agree with the statistics: reviews done with words reviewed, and the
  // total over all books with words learnt.
  expect([own.done, own.inAll]).toEqual([own.reviewed, own.learnt])
  // What was begun on one day and finished on the next is new on both, and one item of the week.
  expect(own.week).toBeLessThanOrEqual(own.items)
  // Figures that are all zero would agree everywhere, so these have to be of some size.
  for (const count of [own.learnt, own.reviewed, own.weak]) expect(count).toBeGreaterThan(2)

  // The class book's own count, and how far the student is with it.
  await phone.call('openBook', 'own', '第三单元')
  // In order: new today, the day's target, mastered, waiting for review. The last one is not
  // compared below.
  const book = await phone.call('read', 'home', ['今日新学(\\d+)/(\\d+)', '已掌握(\\d+)·待复习(\\d+)'])

  await desk.live()
  // The lazy part of the last pattern skips whatever stands after the label, up to the first
  // number that is directly followed by 词.
  const [bookNew, bookTarget, mastered, weak] = await desk.call(
    'read',
    'student-detail',
    ['今日新学(\\d+)/(\\d+)', '已掌握(\\d+)', '重点加强.*?(\\d+)词'],
    student.id,
  )
  expect([bookNew, bookTarget, mastered, weak]).toEqual([book[0], book[1], book[2], own.weak])
  expect(await desk.call('read', 'weak-words', ['当前有(\\d+)个词需要加强'], student.id)).toEqual([own.weak])

  for (const device of [phone, desk]) {
    // The reports count words and phrases apart, whereas the statistics give one number, so the
    // two are added before comparing. The device's name is the message, which tells in a failure
    // whose page was wrong.
    const [words, phrases, reviewedWords, reviewedPhrases] = await report(device, 'reports', [
      '新学单词(\\d+)',
      '新学词组(\\d+)组',
      '复习单词(\\d+)',
      '复习词组(\\d+)组',
    ])
    expect([words + phrases, reviewedWords + reviewedPhrases], device.name).toEqual([own.learnt, own.reviewed])
    const [weekWords, weekPhrases, weekWeak] = await report(device, 'weekly-report', [
      '新学单词(\\d+)',
      '新学词组(\\d+)组',
      '重点加强(\\d+)',
    ])
    expect([weekWords + weekPhrases, weekWeak], device.name).toEqual([own.week, own.weak])
  }
  // What the assistant is told has to match the pages: the number of weak words, and for the first
  // of its days the student's count of today.
  expect(await desk.call('ask', 'getWeakWords', student.id)).toMatchObject({ totalCount: own.weak })
  const told = (await desk.call('ask', 'getLearningData', student.id)) as { words: { weak: number }; days: Record<string, number>[] }
  expect([told.words.weak, told.days[0].newWords + told.days[0].newPhrases]).toEqual([own.weak, own.learnt])
  const content = await ask<{ wordbooks: { assignments: object[] }[] }>(teacher, '/rest/v1/rpc/get_teacher_content_dashboard', { body: {} })
  // An array in `toMatchObject` has to match in length too, so there must be exactly one
  // assignment.
  expect(content.wordbooks[0].assignments).toMatchObject([{ mastered_count: mastered, status: 'active' }])
  await Promise.all([phone, tablet, desk].map(device => device.close()))
})

test('what was learned today of a word book stays counted on every page when its teacher deletes the book', async () => {
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { teacher })
  // The unit has no official words, so its four entries are known through this book alone and are
  // the ones at risk when it is deleted.
  const given = await makeBook(
    teacher,
    'create_and_publish_teacher_wordbook',
    '第四单元',
    [],
    ['blorptan', 'quevnik', 'zamdrelo', 'frindlow'],
  )
  const start = { p_revision_id: given.revision_id, p_student_ids: [student.id], p_start_date: '2020-01-01', p_due_date: null }
  await ask(teacher, '/rest/v1/rpc/assign_teacher_wordbook', { body: { ...start, p_daily_new_words: 4 } })
  const [phone, tablet, desk] = await Promise.all([
    openDevice(student, 8, 'phone', 0),
    openDevice(student, 8, 'tablet', 0),
    openDevice(teacher, 8, 'desk', 0),
  ])
  const exchange = async (device: typeof phone) => {
    await device.call('rest')
    await device.call('refresh')
    await device.call('flush')
  }
  const learnt = async (device: typeof phone) => (await device.call('read', 'stats', ['今日学习/复习(\\d+)词']))[0]

  for (const device of [phone, tablet]) {
    await device.reopen(Date.now(), 'day')
    await device.call('refresh')
    await expect.poll(() => device.call('isReady')).toBe(true)
  }
  await phone.call('openBook', 'word')
  await phone.call('study', 'new', 8)
  for (let i = 0; i < 5; i++) await phone.call('mark')
  await phone.call('openBook', 'own', '第四单元')
  await phone.call('study', 'new', 12)
  // The phone goes first because it did the studying: the tablet can fetch only what has been
  // flushed already. After the tablet's own study below, the order is the other way round.
  await exchange(phone)
  await exchange(tablet)
  const before = await learnt(phone)
  // The unit alone could give 4, so a higher number shows that words of the official book are
  // counted too.
  expect(before).toBeGreaterThan(4)

  await ask(teacher, '/rest/v1/rpc/library_delete_wordbook', { body: { p_wordbook_id: given.wordbook_id } })
  await exchange(phone)
  await exchange(tablet)
  expect([await learnt(phone), await learnt(tablet)]).toEqual([before, before])
  // Whatever is learned afterwards comes on top.
  await tablet.call('openBook', 'word')
  await tablet.call('study', 'new', 30)
  await exchange(tablet)
  await exchange(phone)
  const after = await learnt(tablet)
  expect(after).toBeGreaterThan(before)
  expect(await learnt(phone)).toBe(after)
  // The open word book's count leaves out the four entries of the deleted unit, while the total
  // over all books keeps them. With 20 learnt in all, the page would have to say 16 and 20.
  expect(await phone.call('read', 'home', ['今日新学(\\d+)/\\d+', '今天在全部词书中共新学(\\d+)'])).toEqual([after - 4, after])
  await desk.live()
  expect(await desk.call('read', 'reports', ['新学单词(\\d+)'], student.id)).toEqual([after])
  // A new device has only what the backend has kept.
  const laptop = await openDevice(student, 8, 'laptop', 0)
  await laptop.live()
  expect(await learnt(laptop)).toBe(after)
  await Promise.all([phone, tablet, desk, laptop].map(device => device.close()))
})

test('a day asks each word book for its own words, and every device goes on with the book that was opened last', async () => {
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { teacher })
  await makeBook(student, 'create_member_personal_wordbook', '五个词', await wordsFrom(200, 3), ['blorptan', 'quevnik'])
  const given = await makeBook(teacher, 'create_and_publish_teacher_wordbook', '第五单元', await wordsFrom(300, 9), [])
  const task = { p_revision_id: given.revision_id, p_student_ids: [student.id], p_start_date: '2020-01-01', p_due_date: null }
  await ask(teacher, '/rest/v1/rpc/assign_teacher_wordbook', { body: { ...task, p_daily_new_words: 3 } })
  const [phone, tablet] = await Promise.all([openDevice(student, 9, 'phone', 0), openDevice(student, 9, 'tablet', 0)])
  for (const device of [phone, tablet]) await device.reopen(Date.now(), 'day')
  /** What both devices tell of today, once each has heard of the other. */
  async function today() {
    // Both devices finish one action before either starts the next. The last refresh therefore
    // comes after both have flushed, and each sees the other's work and the book opened there.
    for (const action of ['refresh', 'flush', 'refresh'] as const) for (const device of [phone, tablet]) await device.call(action)
    const [one, other] = await Promise.all(
      [phone, tablet].map(device => device.call('read', 'home', ['今日新学(\\d+)/(\\d+)', '剩余任务(\\d+)'])),
    )
    expect(other).toEqual(one)
    return one
  }

  // The numbers are new words today, the day's target and the tasks left. The target of 3 is the
  // assignment's daily number.
  expect(await today(), 'the class book, since none was chosen').toEqual([0, 3, 3])
  await phone.call('study', 'new', 2)
  expect(await today()).toEqual([2, 3, 3])
  await phone.call('openBook', 'own', '五个词')
  // This book has five entries, three official and two own, and all of them are due today. The two
  // words just learnt belong to the class book and don't count here.
  expect(await today()).toEqual([0, 5, 5])
  await tablet.call('openBook', 'own', '第五单元')
  await tablet.call('study', 'new', 40)
  await tablet.call('learnMore', 2)
  // Asking for 40 stops at the daily 3. Two more raise the target to 5, which leaves 2. The phone
  // has to show the same, though the book was opened on the tablet.
  expect(await today()).toEqual([3, 5, 2])
  await phone.call('openBook', 'word')
  // The unit consists of official words only, so the three learnt there count in the word book as
  // well: 30 less 3 leaves 27.
  expect(await today(), 'which has those words as well').toEqual([3, 30, 27])
  await Promise.all([phone, tablet].map(device => device.close()))
})
