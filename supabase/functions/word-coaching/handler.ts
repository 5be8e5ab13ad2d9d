/*
 * Carries out what a teacher's page asks for while coaching a student through a book. The steps of
 * a run read the run, the book's words and the student's record, work out the new state, and hand
 * run, record and day to one save. When that save is turned down, everything is read and worked
 * out again. paper and master follow the same pattern on the record alone, with a receipt in place
 * of a run. The time zone is set for the whole module, so it has to be set anew after each wait.
 */
import { isNew, workOn } from '../../../src/engine/day-work.ts'
import {
  completeInitialLearning,
  day0Passed,
  identityFields,
  localProgressStateClock,
  manualMasterProgress,
  restoredProgress,
  statesOf,
} from '../../../src/engine/progress.ts'
import { officialProgressFromRemote, wordProgressRow } from '../../../src/engine/progress-rows.ts'
import { clockAfter, getCurrentStudyDay, setStudyTimeZones, timestampOf } from '../../../src/engine/study-day.ts'
import type { LearningStatus, ProgressEntry } from '../../../src/engine/types.ts'
import { type Asked, actionsHandler, type Fields, invalid, uuidOf } from '../_shared/actions.ts'
import { type Env, Refusal } from '../_shared/answers.ts'
import { procedure } from '../_shared/backend.ts'
import { classroom } from './classroom.ts'
import { advanceRun, answerRun, type BookWord, beginRun, type CoachingState, progressOf, withoutMastered } from './run.ts'

/** A teacher goes through words with a student. Whatever is learned there counts for the student, and nothing for the teacher. */
export default actionsHandler(
  'word-coaching',
  '单词带背暂时不可用，请稍后重试',
  {
    overview: ({ env, caller }) => procedure(env, 'get_coaching_overview', { p_teacher: caller.id }),
    book: asked => facts(asked, bookOf(asked)),
    get: get,
    prepare: prepare,
    answer: answer,
    detail: detail,
    advance: advance,
    paper: learned,
    master: master,
    classroom: asked => classroom(asked, dataOf(asked)),
  },
  512 * 1024,
)

/** What is worked out next, before any wait, has the learner's days. `page`: those of the page that asks. */
function useLearnersDays({ env, body }: Asked) {
  // Only the setting page lets the zone of the request count. With Europe/Paris as the setting, a
  // page that sends Pacific/Kiritimati still gets the days of Paris; with no setting it gets those
  // of Shanghai.
  const zone = env.STUDY_TIME_ZONE || 'Asia/Shanghai'
  setStudyTimeZones([{ timeZone: zone === 'page' ? String(body.timeZone ?? '') : zone, since: 0 }])
}

// What is known

const dataOf = ({ body }: Asked): Fields => (typeof body.data === 'object' && body.data !== null ? (body.data as Fields) : {})

interface Place {
  student: string
  book: string
}
function bookOf(asked: Asked): Place {
  const { studentId, bookId } = dataOf(asked)
  return { student: uuidOf(studentId, '请选择学生'), book: uuidOf(bookId, '请选择词书') }
}

/** As many as fit into one run. */
const MOST_WORDS = 1000

function wordsOf(asked: Asked, most: number): string[] {
  const { wordIds } = dataOf(asked)
  if (!Array.isArray(wordIds) || !wordIds.length) throw invalid('请选择单词')
  // The limit is applied before duplicates fall away, so 1,001 copies of one id are too many for a
  // limit of 1,000.
  if (wordIds.length > most) throw invalid(`一次最多选择 ${most} 个单词`)
  // A Set keeps the order of first appearance, so the words stay in the order in which the teacher
  // sent them.
  return [...new Set(wordIds.map(id => uuidOf(id)))]
}

/**
 * The student's record as stored. progress holds raw rows, which entriesOf turns into entries
 * before anything is worked out from them.
 */
interface Facts {
  progress: Fields[]
  masteredIds: string[]
  /** What the given words had before they were marked as known. */
  kept: Record<string, ProgressEntry | null> | null
  active: { id: string; bookId: string; count: number } | null
}
const facts = ({ env, caller }: Asked, { student, book }: Place, words: string[] | null = null) =>
  procedure<Facts>(env, 'get_coaching_facts', { p_teacher: caller.id, p_student: student, p_book: book, p_words: words })

/**
 * Keyed by word id. A word without a row is absent, and those who look it up pass the undefined on
 * as a word without a record.
 */
const entriesOf = ({ progress }: Facts) =>
  new Map(
    progress.map(row => {
      const id = String(row.word_id)
      return [id, officialProgressFromRemote('word', id, row, null, timestampOf(row.client_state_updated_at))] as const
    }),
  )

const WORDS_LAST_MS = 600_000
/**
 * Lives as long as this instance of the service and is shared by its requests. It holds promises,
 * not results, so requests that arrive while a book is loading wait for the same load.
 */
const books = new Map<string, { at: number; words: Promise<BookWord[]> }>()

/** Books change seldom: for ten minutes they are asked for once. */
function bookWords(env: Env, book: string): Promise<BookWord[]> {
  const known = books.get(book)
  if (known && Date.now() - known.at < WORDS_LAST_MS) return known.words
  const words = procedure<BookWord[]>(env, 'get_coaching_words', { p_book: book })
  books.set(book, { at: Date.now(), words })
  // A failed load must not stay for ten minutes, so the next request asks anew. Whoever waits for
  // this one still gets the error, because the promise returned is the original.
  words.catch(() => books.delete(book))
  return words
}

/**
 * ended follows from the state: a run without a question is over. version begins at 1 and rises by
 * one with each step.
 */
interface Run {
  id: string
  student_id: string
  book_id: string
  version: number
  ended: boolean
  state: CoachingState
}

/**
 * Gives null when this teacher has no run with this id, which prepare takes as leave to begin one.
 */
const readRun = ({ env, caller }: Asked, id: string) => procedure<Run | null>(env, 'get_coaching_run', { p_teacher: caller.id, p_id: id })

/** A run with all that its steps need. */
interface Situation {
  run: Run
  words: BookWord[]
  known: Facts
}
async function situation(asked: Asked): Promise<Situation> {
  const run = await readRun(asked, uuidOf(dataOf(asked).id, '请重新开始带背'))
  if (!run) throw new Refusal(404, '这次带背已经结束，请重新开始', 'RUN_NOT_FOUND')
  const place = { student: run.student_id, book: run.book_id }
  // Both need what the run says, but not each other, so they are fetched together once the run is
  // there.
  const [words, known] = await Promise.all([bookWords(asked.env, place.book), facts(asked, place, run.state.wordIds)])
  return { run, words, known }
}

/** The run as the teacher's page shows it. */
function contextOf({ run, words, known }: Situation) {
  // The ids are left out of the state because items carries them, along with the texts. The items
  // follow the order of the book's words, not that of the choice.
  const { wordIds, ...state } = run.state
  const chosen = new Set(wordIds)
  return {
    id: run.id,
    studentId: run.student_id,
    bookId: run.book_id,
    items: words
      .filter(({ id }) => chosen.has(id))
      .map(({ id, word, meaning, order }) => ({ wordId: id, word, meaning, sourceOrder: order })),
    progress: known.progress,
    masteredIds: known.masteredIds,
    state,
  }
}

// Steps. Each is worked out on what is stored, and again when that has changed meanwhile.

const TRIES = 4

/**
 * Gives false when nothing was stored; step and record then read again before they make another
 * try.
 */
const save = ({ env, caller }: Asked, student: string, changes: object) =>
  procedure<boolean>(env, 'save_coaching', { p_teacher: caller.id, p_student: student, p_changes: changes })

/**
 * All that one step changes. It goes into a single save, so that state, record, answers and day
 * don't drift apart.
 */
interface Step {
  state: CoachingState
  progress?: Fields[]
  answers?: object[]
  viewed?: string
  day?: object
}

/** Takes a run one step on. `work` gives the new state and what else changes with it, or nothing when the step is past. */
async function step(asked: Asked, work: (now: Situation) => Step | null) {
  let now = await situation(asked)
  for (let left = TRIES; left > 0; left -= 1) {
    // Belongs inside the loop, directly before work: another request may have set its own zone
    // during the wait.
    useLearnersDays(asked)
    const made = work(now)
    // The step has been taken already, by a lost request or a second device. The caller gets the
    // present run, and nothing is written.
    if (!made) return contextOf(now)
    const { state, progress = [], ...changes } = made
    // Two requests that both read version 5 both offer 6. The one whose save gives false starts
    // over from the newer run.
    const run = { ...now.run, state, ended: !state.question, version: now.run.version + 1 }
    if (await save(asked, run.student_id, { run, progress, ...changes })) {
      // The changed rows replace the old ones by word id, so the answer is up to date without
      // another read.
      const others = now.known.progress.filter(row => !progress.some(changed => changed.word_id === row.word_id))
      return contextOf({ ...now, run, known: { ...now.known, progress: [...others, ...progress] } })
    }
    now = await situation(asked)
  }
  // Four saves have failed by now. The latest run goes along with the refusal, so the page can
  // show where things stand.
  throw new Refusal(409, '带背进度正在更新，请重试', 'BUSY', { context: contextOf(now) })
}

function get(asked: Asked) {
  return step(asked, ({ run, words, known }) => {
    // withoutMastered hands back the very same object when there is nothing to take out. That
    // identity is the test, and a plain look at a run writes nothing.
    const state = withoutMastered(run.state, words, new Set(known.masteredIds))
    return state === run.state ? null : { state }
  })
}

async function prepare(asked: Asked) {
  const id = uuidOf(dataOf(asked).id)
  // A repeated prepare skips all of this and gets the run that exists, whatever words it names
  // this time.
  if (!(await readRun(asked, id))) {
    const { student, book } = bookOf(asked)
    const wordIds = wordsOf(asked, MOST_WORDS)
    const [words, known] = await Promise.all([bookWords(asked.env, book), facts(asked, { student, book }, wordIds)])
    const inBook = new Set(words.map(word => word.id))
    if (!wordIds.every(word => inBook.has(word))) throw invalid('所选单词不在这本词书中，请重新选择')
    useLearnersDays(asked)
    const state = beginRun(wordIds, book, words, entriesOf(known), new Set(known.masteredIds))
    // The result isn't looked at because the run is read back below. If a twin request was first,
    // its run is returned; if none is stored, situation answers 404.
    await save(asked, student, { run: { id, book_id: book, state, ended: !state.question, version: 1 } })
  }
  return contextOf(await situation(asked))
}

/**
 * Turns what the page reports into whole milliseconds between 0 and an hour: text that is no
 * number gives 0, -5 gives 0, and 7,200,000 gives 3,600,000.
 */
const elapsedOf = (data: Fields) => Math.min(3_600_000, Math.max(0, Math.round(Number(data.elapsedMs) || 0)))
/** Nobody looks at one word for longer. */
const LONGEST_S = 60

/** What a step adds to the student's day. `id` counts it once. */
const dayOf = (id: string, now: number, delta: Record<string, number>) => ({ id, date: getCurrentStudyDay(now), delta })
/**
 * 2,000 ms count as 2 seconds and 95,000 ms as 60.
 */
const secondsOf = (ms: number) => Math.min(LONGEST_S, Math.round(ms / 1000))

function answer(asked: Asked) {
  const data = dataOf(asked)
  const elapsedMs = elapsedOf(data)
  return step(asked, ({ run, known }) => {
    const { question, phase } = run.state
    // An answer counts only for the question that is open now. After the first tap the phase has
    // moved on, so a second tap ends here.
    if (!question || question.id !== data.questionId || phase !== 'QUESTION') return null
    const optionId = String(data.optionId)
    // Thrown from within work, this leaves step before anything is saved.
    if (!question.options.some(({ contentId }) => contentId === optionId)) throw invalid('请选择当前题目的选项')
    const now = Date.now()
    const stored = entriesOf(known).get(question.contentId)
    const { state, progress, event, delta } = answerRun(run.state, { student: run.student_id, optionId, elapsedMs, now }, stored)
    // reviewed_words is 1 only when answerRun names a reviewed item. A review that goes wrong at
    // first therefore adds 0 until it is made good.
    const counts = {
      ...{
        total_actions: 1,
        correct_answers: delta.correctAnswers,
        wrong_answers: delta.wrongAnswers,
        study_seconds: secondsOf(elapsedMs),
      },
      new_words: delta.newItems,
      reviewed_words: Number(delta.reviewedItemId !== null),
    }
    // The day's entry carries the id of the answer's event, so both stand for the same answer.
    return { state, progress: [wordProgressRow(progress)], answers: [event], day: dayOf(event.event_id, now, counts) }
  })
}

function detail(asked: Asked) {
  return step(asked, ({ run: { state } }) => {
    const { question, phase } = state
    // The details can be opened only after an answer. Asked again in ITEM_STUDY, the step is past
    // and nothing is marked twice.
    if (question?.id !== dataOf(asked).questionId || phase !== 'FEEDBACK') return null
    return { state: { ...state, phase: 'ITEM_STUDY' }, viewed: question?.eventId }
  })
}

function advance(asked: Asked) {
  const data = dataOf(asked)
  // Taken from the page once, before the tries, so each try offers the same receipt.
  const receipt = uuidOf(data.receiptId)
  return step(asked, ({ run: { state }, words, known }) => {
    // Without pendingAdvance there is nothing to go on from, so a question cannot be skipped by
    // asking for the next one.
    if (state.question?.id !== data.questionId || !state.session.pendingAdvance) return null
    // Only time is added here; the action itself was counted with the answer.
    const day = dayOf(receipt, Date.now(), { study_seconds: secondsOf(elapsedOf(data)) })
    return { state: advanceRun(state, words, new Set(known.masteredIds)), day }
  })
}

// Records without questions

/** What the student's record says now of the words that were changed. */
async function recordsOf(asked: Asked, place: Place, words: string[]) {
  // Read after the save, so the page sees what was stored and not what was worked out.
  const { progress, masteredIds } = await facts(asked, place, words)
  return { progress, masteredIds, items: words.map(wordId => ({ wordId })) }
}

const operationOf = (asked: Asked) => uuidOf(dataOf(asked).operationId)

/**
 * The counterpart of step for changes without a run. work is called again with fresh facts on each
 * try, so it must not carry anything over from an earlier one.
 */
async function record(asked: Asked, words: string[], work: (known: Facts) => object, receipt = operationOf(asked)) {
  const place = bookOf(asked)
  for (let left = TRIES; left > 0; left -= 1) {
    const known = await facts(asked, place, words)
    useLearnersDays(asked)
    // The receipt is saved even when work gives an empty object, as master does for a word that
    // already is as asked.
    if (await save(asked, place.student, { ...work(known), receipt })) return recordsOf(asked, place, words)
  }
  throw new Refusal(409, '学习记录正在更新，请重试', 'BUSY')
}

/** The entry as a change of the present moment. */
const changedNow = (entry: ProgressEntry, stored: ProgressEntry | undefined, now: number): ProgressEntry => {
  // The clock depends on the stored entry as well as on the present time, and both time fields get
  // the same value.
  const clock = clockAfter(localProgressStateClock(stored), now)
  return { ...entry, updatedAt: clock, clientStateUpdatedAt: clock, stateClocks: statesOf(stored) }
}

/** As many as the longest books have. */
const MOST_MARKED = 10_000

/** A whole book is too much for one step. Each part of it has an id of its own, the first one that of the operation. */
const partOf = (operation: string, part: number) =>
  operation.slice(0, -1) + ((Number.parseInt(operation.slice(-1), 16) + part) % 16).toString(16)

async function learned(asked: Asked) {
  const words = wordsOf(asked, MOST_MARKED)
  const place = bookOf(asked)
  // 2,500 words go as 1,000, 1,000 and 500, one after the other. If a part fails, the earlier ones
  // stay, and a repeat of the operation uses the same ids for the same parts.
  for (let at = 0; at < words.length; at += MOST_WORDS) {
    // With an id that ends in e, the parts end in e, f and 0. At most 10 parts are possible, fewer
    // than the 16 endings, so no two share one.
    await markLearned(asked, words.slice(at, at + MOST_WORDS), partOf(operationOf(asked), at / MOST_WORDS))
  }
  return recordsOf(asked, place, words)
}

function markLearned(asked: Asked, words: string[], receipt: string) {
  const { book } = bookOf(asked)
  const work = (known: Facts) => {
    const now = Date.now()
    const entries = entriesOf(known)
    const work = workOn(getCurrentStudyDay(now))
    let fresh = 0
    const progress = words.flatMap(id => {
      const stored = entries.get(id)
      // Words that have passed already give no row and no count, so what the student has achieved
      // on them stays as it is.
      if (day0Passed(stored)) return []
      // Of three words, one passed, one without an entry and one begun but no longer new, two get
      // a row and one counts as new.
      if (!stored || !isNew(work(stored))) fresh += 1
      const entry = completeInitialLearning(progressOf(stored, id, now), now)
      // An entry that already belongs to a book keeps it; this book is filled in only where none
      // is named.
      return [wordProgressRow(changedNow({ ...entry, bookId: entry.bookId ?? book }, stored, now))]
    })
    return { progress, day: dayOf(receipt, now, { new_words: fresh }) }
  }
  return record(asked, words, work, receipt)
}

async function master(asked: Asked) {
  const { wordId, mastered } = dataOf(asked)
  const id = uuidOf(wordId, '请选择单词')
  // Only a literal true marks the word. Anything else, a missing value too, takes the mark away.
  const marking = mastered === true
  const { book } = bookOf(asked)
  const word = (await bookWords(asked.env, book)).find(known => known.id === id)
  if (!word) throw invalid('所选单词不在这本词书中，请重新选择')
  return record(asked, [id], known => {
    // Already as asked: no change to the record and no event, just the receipt.
    if (known.masteredIds.includes(id) === marking) return {}
    const now = Date.now()
    const stored = entriesOf(known).get(id)
    const ids = { ...identityFields({ contentType: 'word', contentId: id }), wordKey: word.key, bookId: stored?.bookId ?? book }
    // Taking the mark away goes back to the entry kept from before it, or to null where there was
    // none.
    const entry = marking ? { ...manualMasterProgress(stored, now), ...ids } : restoredProgress(known.kept?.[id] ?? null, ids, now)
    const statuses: LearningStatus[] = [stored?.status ?? 'unknown', marking ? 'mastered' : (entry.status as LearningStatus)]
    // On marking, the stored entry goes into previous_progress, as the state to return to later.
    // On unmarking it is null.
    return {
      progress: [wordProgressRow(changedNow(entry, stored, now))],
      mark: {
        word_id: id,
        is_mastered_override: marking,
        previous_progress: marking ? (stored ?? null) : null,
        display_text: word.word,
        meaning_zh: word.meaning.slice(0, 3000),
        updated_at: new Date(now).toISOString(),
      },
      event: {
        client_event_id: crypto.randomUUID(),
        word_id: id,
        word_key: word.key,
        book_code: null,
        event_type: 'status_change',
        from_status: statuses[0],
        to_status: statuses[1],
        occurred_at: new Date(now).toISOString(),
        metadata: { source: 'manual_master', active: marking, coached: true },
      },
    }
  })
}
