/*
 * Turns a tapped option into the progress entry, learning event and feedback that go with it, and
 * counts it in a day's record. answerResult hands the tap to the engine's applyAnswer, then
 * completes the returned progress and event with book, source and clock fields. Its event id goes
 * on to feedbackOf and its daily delta to countAnswer. countAnswer writes straight into the record
 * it is given, so a caller that may have to undo the answer needs a copy of that record first.
 */
import type { StudyFeedback } from '../core/state.ts'
import { applyAnswer } from '../engine/answer.ts'
import { change } from '../engine/change.ts'
import { clone } from '../engine/clone.ts'
import type { DailyActivityRecord } from '../engine/daily-sync.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import { localProgressStateClock, statesOf } from '../engine/progress.ts'
import { clockAfter, stateClockAfter } from '../engine/study-day.ts'
import type {
  AnswerResult,
  ContentType,
  DailyDelta,
  ItemIdentity,
  ProgressEntry,
  StudyItem,
  StudyQuestion,
  StudyQuestionOption,
  StudyQueueItem,
  StudySession,
  UserWordbookSource,
} from '../engine/types.ts'
import { currentBook } from '../learning/current-book.ts'
import { progressFor, progressStateKey, wordKeyOf } from '../learning/progress.ts'

/** A question, and the option that was tapped. */
export interface Asked {
  session: StudySession
  entry: StudyQueueItem
  target: StudyItem
  question: StudyQuestion
  option: StudyQuestionOption
  correct: boolean
}

/** The book or revision in which the item is studied. */
function placeOf(entry: StudyQueueItem, target: StudyItem, progress: ProgressEntry | null) {
  // The order is the precedence: a book in the stored progress beats one in the queue entry, which
  // beats the item's own. find(Boolean) passes over empty strings as well as null.
  const places = [progress, entry, target]
  const first = (name: 'bookId' | 'phraseBookId') => places.map(place => place?.[name]).find(Boolean) ?? null
  // The current book is only a last resort, and not for items of a user wordbook: with no bookId
  // in any of the three places, those get null.
  return {
    bookId: first('bookId') ?? (target.userWordbookId ? null : (currentBook()?.id ?? null)),
    phraseBookId: first('phraseBookId'),
    revisionId: target.revisionId ?? entry.revisionId ?? null,
  }
}

/**
 * answerResult writes each of these names on the progress, so a name added here is stored too. The
 * satisfies clause makes the type checker reject a name that UserWordbookSource lacks.
 */
const SOURCE = [
  'userEntryId',
  'userWordbookId',
  'revisionId',
  'revisionItemId',
  'userWordbookOwnerId',
  'userWordbookAudience',
  'userWordbookTitle',
] as const satisfies (keyof UserWordbookSource)[]

/** Everything that the answer changes, complete as it is kept and sent. Changes nothing itself. */
export function answerResult(asked: Asked, owner: string, now: number, startedAt: number): AnswerResult {
  const { session, entry, target, question, option, correct } = asked
  const stored = progressFor(target)
  const place = placeOf(entry, target, stored)
  // The response time can't be negative: with now at 5000 and startedAt at 6200, after the device
  // clock was set back, it is 0. A startedAt of 0 means no known start and gives 0 as well.
  const result = applyAnswer({
    session,
    item: entry,
    progress: stored,
    firstAttemptCorrect: correct,
    now,
    reuseContentPool: true,
    eventId: crypto.randomUUID(),
    userId: owner,
    ...place,
    firstClickedOptionId: option.contentId,
    firstClickedOptionType: option.contentType,
    presentedDistractorWordIds: question.options.flatMap(({ contentType, contentId }) => (contentType === 'word' ? contentId : [])),
    responseTimeMs: startedAt ? Math.max(0, now - startedAt) : 0,
  })
  const { event, progress } = result
  const ownBook = Boolean(target.userWordbookId)
  const type = target.contentType
  // Worked out from the clock of the stored entry, not of the new one. The same value goes on the
  // progress and on the event, so the two must be changed together.
  const clock = stateClockAfter(localProgressStateClock(stored), now)
  change(progress, { clientStateUpdatedAt: clock, stateClocks: statesOf(stored) })
  event._state_clock = clock
  // Items outside a user wordbook get explicit nulls, so a source carried over in the entry can't
  // survive the answer.
  for (const name of SOURCE) progress[name] = ownBook ? (target[name] ?? null) : null
  if (type === 'word') change(progress, { wordKey: wordKeyOf(target), bookId: place.bookId })
  else if (type === 'phrase') change(progress, { phraseKey: target.phraseKey || wordKeyOf(target), phraseBookId: place.phraseBookId })
  else {
    // Comes after the loop on purpose: this revisionId can fall back to the queue entry's, while
    // the loop knows only the target's and would overwrite it with null.
    change(progress, { userEntryId: target.contentId, revisionId: place.revisionId, userWordbookId: target.userWordbookId ?? null })
    event._progress_key = progressStateKey(target)
    // Cloned once all fields are set: taken earlier, the snapshot would lack some, and without a
    // clone later changes to the progress would show up in the event. A first answer has {} as its
    // previous progress.
    event._progress_snapshot = clone(progress)
    event._previous_progress = clone(stored ?? {})
  }
  if (ownBook && type !== 'unmatched') {
    event.source_user_wordbook_id = target.userWordbookId
    event.source_revision_id = target.revisionId ?? null
  }
  return result
}

/**
 * A wrong option counts as viewed from the start, since the tap itself opened its detail; after a
 * right answer the list begins empty.
 */
export const feedbackOf = ({ option, correct }: Asked, eventId: string): StudyFeedback => ({
  eventId,
  correct,
  viewed: correct ? [] : [studyItemCacheKey(option)],
  detail: studyItemCacheKey(option),
})

/**
 * Each pair holds an id list and the number that rises with it. Whatever isn't a phrase uses the
 * word names, unmatched items included.
 */
const COUNTERS = {
  word: {
    learned: ['newWordIds', 'newLearned'],
    reviewed: ['reviewWordIds', 'reviewActions'],
    answers: 'totalActions',
    right: 'correctAnswers',
    wrong: 'wrongAnswers',
  },
  phrase: {
    learned: ['newPhraseIds', 'newPhrases'],
    reviewed: ['reviewPhraseIds', 'phraseReviewActions'],
    answers: 'phraseTotalActions',
    right: 'phraseCorrectAnswers',
    wrong: 'phraseWrongAnswers',
  },
} as const

/** What a day's record counts of an item, with its lists. */
export const countersOf = (type: ContentType) => COUNTERS[type === 'phrase' ? 'phrase' : 'word']

/** An item as those list it: user entries stand among the words, with their type. */
export const listedId = ({ contentType, contentId }: ItemIdentity) =>
  contentType === 'unmatched' ? studyItemCacheKey({ contentType, contentId }) : contentId

/** Counts an answer in the day's record. An item is learnt and reviewed once a day. */
export function countAnswer(record: DailyActivityRecord, delta: DailyDelta, item: StudyQueueItem, now: number) {
  const counters = countersOf(item.contentType)
  // Words and unmatched items share lists, so a bare contentId could make one pass for the other.
  const id = listedId(item)
  const once = ([list, count]: (typeof counters)['learned' | 'reviewed']) => {
    if (record[list].includes(id)) return
    record[list].push(id)
    record[count] += 1
  }
  if (delta.newItems) once(counters.learned)
  if (delta.reviewedItemId) once(counters.reviewed)
  // Answers have no once-a-day guard: two reviews of one word with a delta of 1 each make
  // totalActions 2, while reviewActions stays at 1.
  record[counters.answers] += delta.totalActions
  record[counters.right] += delta.correctAnswers
  record[counters.wrong] += delta.wrongAnswers
  // The undo compares this stamp to tell whether the record was stamped again after the answer.
  record.updatedAt = clockAfter(record.updatedAt, now)
}
