/*
 * Runs the export tools and the error history in a browser and checks what leaves them: the text
 * given to download, the arguments of saveFile and the results the model sees. Both of those
 * functions are spied and answer with success, so no test depends on a real download. Every test
 * starts on a learner's page; the first one changes to a teacher's account near its end, which is
 * why its last check comes after all those of a learner.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { type Account, ask, makeAccount } from '../../../../tests/support/accounts.ts'
import { getWordbookEntries } from '../../../cloud/content.ts'
import { upsertLearningEvents } from '../../../cloud/learning/events.ts'
import { saveFile } from '../../../core/files/save-file.ts'
import { addRoom } from '../../../core/rooms.ts'
import * as dictation from '../../../dictation/room.ts'
import { normalizeProgress } from '../../../engine/progress.ts'
import { addStudyDays } from '../../../engine/study-day.ts'
import { setProgress } from '../../../learning/progress.ts'
import { currentStudyDay } from '../../../learning/study-day.ts'
import { loadLibrary } from '../../../library/book.ts'
import { assistantOf, done, newCall, openLearnersPage } from '../context.fixture.ts'
import { exportDictation } from './dictation-export.ts'
import { getWordErrorHistory } from './learning-data.ts'
import { exportLearningRecords } from './record-export.ts'

// With spy the module keeps its own code and merely records its calls.
vi.mock('../confirm.ts', { spy: true })

vi.mock('../../../core/files/save-file.ts', { spy: true })
vi.mock('../../../dictation/pdf.ts', { spy: true })
/**
 * The tool's own code gets this same spied function, so its calls can be read here.
 */
const { download } = await import('../../../dictation/pdf.ts')

/**
 * The learner of the present test, needed for the events written on its behalf and for the id in
 * the file name.
 */
let me: Account
beforeEach(async () => {
  me = await openLearnersPage()
  addRoom('dictation', dictation)
  // The reset drops earlier calls, so lastCall can't be one from the test before; success has to
  // be set again after it.
  vi.mocked(saveFile).mockReset().mockReturnValue(true)
  vi.mocked(download).mockReset().mockResolvedValue(true)
})
it('prints what was learnt today, in any book, as it was asked for', async () => {
  await loadLibrary()
  // The only word first studied today, so today_learned must find exactly one. It is looked up by
  // its own record and not by the book in study.
  const [word] = await getWordbookEntries({ code: 'cet4' }, 'source')
  const progress = normalizeProgress({ contentType: 'word', contentId: word.word_id, firstStudied: Date.now() })
  setProgress(`id:${word.word_id}`, progress)

  // Of the book in study, when nothing else is said.
  expect(await done(exportDictation, { direction: 'answers', quantity: 2, openAt: '明天' })).toMatchObject({
    selection: 'all',
    itemCount: 2,
  })
  // Whoever wants them mixed has them named so.
  const mixed = (await getWordbookEntries({ code: 'ielts' }, 'source'))
    .slice(0, 3)
    .map(({ lemma }) => lemma)
    .reverse()
  // The names are in reverse of the book's order, so a paper that fell back to that order would
  // fail the next check.
  await done(exportDictation, { direction: 'answers', itemIds: mixed })
  // The pattern allows anything between the words, line breaks included, but demands them in the
  // order given.
  expect(vi.mocked(download).mock.lastCall![0]).toMatch(new RegExp(mixed.join('[^]*')))
  // No direction is given, none is remembered and the format is PDF, so the tool has to ask
  // instead of choosing.
  const question = await done(exportDictation, { scope: 'today_learned' })
  expect(question).toMatchObject({ requiresInput: true, options: [{ value: 'en_to_zh' }, { value: 'zh_to_en' }] })
  // With answers there is nothing to ask, and the list is offline although no output mode was
  // named.
  const list = await done(exportDictation, { scope: 'today_learned', direction: 'answers' })
  expect(list).toMatchObject({ exported: true, itemCount: 1, outputMode: 'offline', selection: 'today_learned' })
  const [text] = vi.mocked(download).mock.lastCall!
  expect(text).toContain(word.lemma)
  expect(text).toMatch(/\d{4}-\d\d-\d\d · 已新学/)

  // Who says 第三单元 means one of those that there are: the model is told them, and its user isn't asked.
  expect(await exportDictation.execute({ wordbookQuery: '第三单元' }, newCall())).toMatchObject({
    recoverable: true,
    error: { message: expect.stringContaining('雅思核心词汇') },
  })
  // The brackets and capitals must not keep the book from being found, nor lead to a question.
  const online = { wordbookQuery: '《IELTS》', quantity: 3, direction: 'zh_to_en' }
  // Kept for the repetition below, which changes the callId alone and must come back with the same
  // paperId.
  const call = newCall()
  const paper = await exportDictation.execute(online, call)
  expect(paper).toMatchObject({
    outputMode: 'online',
    itemCount: 3,
    paperId: expect.any(String),
    summary: expect.stringMatching(/，前 3 项/),
  })
  // The page was closed before the result was kept.
  expect(await exportDictation.execute(online, { ...call, callId: 'again' })).toMatchObject({ paperId: paper.paperId })
  // Refused for the role before any words are chosen.
  expect(await exportDictation.execute({ direction: 'guide' }, newCall())).toMatchObject({
    error: { message: '教师提纲仅供教师和管理员使用' },
  })
  // A teacher's answers stay closed unless something else is said: students would scan the code in vain.
  assistantOf(await makeAccount('teacher'), 'teacher')
  // The account has changed, so the library is loaded anew before its tools are used.
  await loadLibrary()
  // The call names no policy and has a book, so the tool sends none, and the summary shows the one
  // the teacher's draft holds.
  expect(await done(exportDictation, online)).toMatchObject({ summary: expect.stringContaining('。答案由你手动公布') })
})

// Four words cover the cases: two wrong yesterday, one wrong today and one right yesterday. Only
// the first two may turn up.
it('prints and lists what went wrong yesterday, and nothing else', async () => {
  const words = (await getWordbookEntries({ code: 'ielts' }, 'source')).slice(0, 4)
  // Takes whole days of 24 hours off the present, so 1 gives the same time of day yesterday.
  const answer = ({ word_id }: { word_id: string }, daysAgo: number, first_attempt_correct = false) => ({
    event_id: crypto.randomUUID(),
    user_id: me.id,
    session_id: 's',
    word_id,
    direction: 'en_to_zh',
    mode: 'new',
    question_result: '',
    first_attempt_correct,
    created_at: new Date(Date.now() - daysAgo * 86_400_000).toISOString(),
  })
  const [first, second, today, right] = words
  // Written straight to the table with the service role, since the learner's own screen has no
  // part in this test.
  await ask('service', '/rest/v1/learning_events', {
    body: [answer(first, 1), answer(second, 1), answer(today, 0), answer(right, 1, true)],
  })
  const scope = { scope: 'yesterday_wrong', direction: 'answers' }
  // A count of 3 would mean that today's mistake or the right answer had slipped in.
  expect(await done(exportDictation, scope)).toMatchObject({ exported: true, itemCount: 2, selection: 'yesterday_wrong' })
  const [text] = vi.mocked(download).mock.lastCall!
  for (const { lemma } of [first, second]) expect(text).toContain(lemma)
  expect(text).toMatch(/\d{4}-\d\d-\d\d · 答错/)
  // The same day that yesterday_wrong stands for, here given as a date.
  const studyDay = addStudyDays(currentStudyDay(), -1)
  // Nobody has made no mistakes on a day that is still to come: past midnight, a model may take the calendar's.
  expect(await getWordErrorHistory.execute({ studyDay: '2999-01-01', present: true }, newCall())).toMatchObject({
    recoverable: true,
    error: { message: expect.stringContaining(`今天是${currentStudyDay()}`) },
  })
  // The history must agree with the paper about that day, with two words in all.
  const shown = await done(getWordErrorHistory, { studyDay, present: true })
  expect(shown).toMatchObject({ totalCount: 2, presentation: { text: expect.stringContaining(`${first.lemma} · `) } })
})

it('writes the records of an account, each answer with its result', async () => {
  const [word] = await getWordbookEntries({ code: 'ielts' }, 'source')
  // The result is left empty, so the export has to derive “wrong” from the failed first attempt.
  const event = {
    event_id: crypto.randomUUID(),
    session_id: 's',
    word_id: word.word_id,
    direction: 'en_to_zh',
    mode: 'new',
    question_result: '',
    first_attempt_correct: false,
    response_time_ms: 900,
    created_at: new Date().toISOString(),
  }
  // Whoever has answered has also written what it says of the result.
  const formula = { ...event, event_id: crypto.randomUUID(), question_result: '=1+1' }
  // The cast lets rows pass that have only the fields this test needs.
  await upsertLearningEvents([event, formula] as never)
  expect(await done(exportLearningRecords, { format: 'csv', period: 'week' })).toMatchObject({ recordCount: 2 })
  const [name, type, table] = vi.mocked(saveFile).mock.lastCall!
  // The pattern is a string, hence the doubled backslashes; the name holds the account's id and a
  // time made of digits, T, Z and hyphens.
  expect([name, type]).toEqual([expect.stringMatching(`^Quillora_learning_${me.id}_[\\dTZ-]+\\.csv$`), 'text/csv'])
  // The table opens with a byte order mark, which tells spreadsheets that it is UTF-8, and its
  // rows end in CRLF.
  expect(table).toMatch(/^\ufeffkind,date,content_id,result,response_time_ms\r\n"word"/)
  // A value that starts with an equals sign gets an apostrophe in front, so that a spreadsheet
  // shows it as text and doesn't calculate it.
  for (const result of ['wrong', "'=1+1"]) expect(table).toContain(`"${word.word_id}","${result}","900"`)
  // A learner may not export the records of another.
  const other = await makeAccount('student')
  expect(await exportLearningRecords.execute({ studentId: other.id }, newCall())).toMatchObject({
    error: { code: 'ASSISTANT_ROLE_DENIED' },
  })
})
