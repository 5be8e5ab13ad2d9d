import { AppError, errorStatus } from '../../cloud/errors.ts'
import { type BookReviewAnswer, beginBookReview, submitBookReviewAnswers } from '../../cloud/learning/training.ts'
import { inTime, NEWS_MS } from '../../core/failure.ts'
import { ownOutboxes, scheduleCloudSync } from '../../core/outbox.ts'
import { latest, pinAccount } from '../../core/pin.ts'
import { onAccountSwitch, signedInId, state } from '../../core/state.ts'
import { answerTime, freshItem, type ReviewItem, withAnswer } from '../../engine/book-review.ts'
import { change } from '../../engine/change.ts'
import { itemOfKey, studyItemCacheKey } from '../../engine/items.ts'
import { timestampOf } from '../../engine/study-day.ts'
import type { ItemIdentity, ItemIdentityKey, LearningEvent, StudyItem } from '../../engine/types.ts'
import { currentBook, currentBookCode, currentBookTitle, hasActiveUserWordbookStudy } from '../../learning/current-book.ts'
import { isManualMastered } from '../../learning/mastery.ts'
import { progressFor } from '../../learning/progress.ts'
import { forgetAnswers, type KeptAnswer, keepAnswers, keepRound, readAnswers, readRound } from './round-store.ts'

/** A round through a finished book. The device keeps it with every answer, so that it goes on offline; the backend joins all devices. */

export interface Round {
  scope: string
  id: string
  startedAt: number
  /** The book's items, in its order. */
  members: ReadonlySet<ItemIdentityKey>
  /** Those that were answered. */
  items: Map<ItemIdentityKey, ReviewItem>
}

export let round: Round | null = null
/** Every answer that the stored round doesn't hold yet, in the order in which they were given. */
let answers: KeptAnswer[] | null = null
let preparedAt = 0
onAccountSwitch(() => {
  round = null
  answers = null
  preparedAt = 0
})

/** The book in study, as its round names it: one that was given in the revision that was given, an own one whatever becomes of it. */
export function currentScope(): string {
  const { library } = state
  if (hasActiveUserWordbookStudy()) return `user:${library.activeUserWordbookId}:${library.activeUserAssignment?.revision_id ?? ''}`
  return `${library.contentType === 'phrase' ? 'phrase' : 'word'}:${currentBook()?.id || currentBookCode()}`
}

// What the round says

const itemOf = ({ items }: Round, key: ItemIdentityKey) => items.get(key) ?? freshItem(key)

export const canBeAsked = (of: Round, key: ItemIdentityKey) =>
  of.members.has(key) && !of.items.get(key)?.completed && !isManualMastered(itemOfKey(key))

/** Items of the book that are still to be passed. */
export const openItems = (of: Round, items: readonly StudyItem[]) => {
  const asked = new Set<ItemIdentityKey>()
  return items.filter(item => {
    const key = studyItemCacheKey(item)
    return !asked.has(key) && asked.add(key) && canBeAsked(of, key)
  })
}

/** Items that the learner knows anyway don't count. */
export function roundMetrics({ members, items }: Round) {
  let [total, completed] = [0, 0]
  for (const key of members) {
    if (isManualMastered(itemOfKey(key))) continue
    total += 1
    if (items.get(key)?.completed) completed += 1
  }
  return { total, completed }
}

// Answers

function take(of: Round, key: ItemIdentityKey, answer: Parameters<typeof withAnswer>[1]) {
  if (!of.members.has(key)) return
  const before = itemOf(of, key)
  const after = withAnswer(before, answer, of.startedAt)
  if (after !== before) of.items.set(key, after)
}

/** Stores an answer on the device, then counts it. Fails when it can't be stored. Tells whether the item is passed. */
export async function answerInRound(of: Round, item: ItemIdentity, correct: boolean): Promise<boolean> {
  const key = studyItemCacheKey(item)
  if (!canBeAsked(of, key)) throw new AppError('这个词本轮已通过，请继续下一词')
  const answer: KeptAnswer = {
    event_id: crypto.randomUUID(),
    round_id: of.id,
    content_key: key,
    correct,
    occurred_at: answerTime(itemOf(of, key), of.startedAt, Date.now()),
    sent: false,
  }
  const current = pinAccount()
  await keepAnswers(signedInId(), [answer])
  if (!current()) return false
  answers?.push(answer)
  take(of, key, { ...answer, source: 'book' })
  scheduleCloudSync()
  return itemOf(of, key).completed
}

const unsent = () => answers?.filter(({ sent }) => !sent) ?? []

const BATCH = 100

async function send() {
  const current = pinAccount()
  for (let batch = unsent().slice(0, BATCH); batch.length > 0; batch = unsent().slice(0, BATCH)) {
    await submitBookReviewAnswers(batch satisfies BookReviewAnswer[])
    if (!current()) return
    // They stay until the round that the device keeps holds them.
    for (const answer of batch) answer.sent = true
    await keepAnswers(signedInId(), batch)
  }
}
ownOutboxes.push({
  read: readKeptAnswers,
  holds: () => (unsent().length > 0 ? ['复习记录'] : []),
  waits: () => unsent().length > 0,
  send,
})

/** Takes up what earlier pages have left; call it once the account is there. */
export async function readKeptAnswers() {
  const current = pinAccount()
  if (answers || !signedInId()) return
  const kept = await readAnswers(signedInId())
  if (!current()) return
  answers ??= kept
  if (unsent().length > 0) scheduleCloudSync()
}

/** Ordinary reviews that the backend doesn't know of yet. */
function unsentReviews(): [ItemIdentityKey, LearningEvent][] {
  const reviews = state.pendingSync.learningEvents.filter(({ mode }) => mode === 'review')
  return reviews.map(event => {
    const { user_entry_id, phrase_id, word_id } = event
    return [user_entry_id ? `unmatched:${user_entry_id}` : phrase_id ? `phrase:${phrase_id}` : `word:${word_id}`, event]
  })
}

// Opening

const FRESH_MS = 60_000
/** Nothing is known to have changed since the round was read; a word that was reviewed beside it may be passed. */
const isFresh = (items: readonly StudyItem[]) =>
  Math.abs(Date.now() - preparedAt) < FRESH_MS && !items.some(item => (progressFor(item)?.lastAttemptAt ?? 0) > preparedAt)

/**
 * The round of the book in study, with what other devices have done. `restart`: a new one. Without a connection it is the one that the
 * device keeps; fails when there is none.
 */
export async function openRound(items: readonly StudyItem[], restart = false): Promise<Round | null> {
  const scope = currentScope()
  const current = pinAccount()
  const members = new Set(items.map(studyItemCacheKey))
  await readKeptAnswers()
  if (round?.scope !== scope) {
    const kept = await readRound(signedInId(), scope)
    if (!current()) return null
    round = kept ? joined({ ...kept, scope, members: new Set(kept.members) }, kept.items) : null
    preparedAt = 0
  } else if (round) takeReviews(round)
  const known = !restart && round && sameMembers(round.members, members) ? round : null
  if (known && isFresh(items)) return known
  const news = prepare(scope, members, restart)
  news.catch(() => {})
  try {
    return await (known ? inTime(() => news, NEWS_MS) : news)
  } catch (error) {
    const status = errorStatus(error) ?? 0
    if (!current()) return null
    if (restart || !round || (status >= 400 && status < 500)) throw error
    return round
  }
}

const sameMembers = (a: ReadonlySet<string>, b: ReadonlySet<string>) => a.size === b.size && [...a].every(key => b.has(key))

const newest = latest()

async function prepare(scope: string, members: ReadonlySet<ItemIdentityKey>, restart: boolean): Promise<Round | null> {
  const [account, last] = [pinAccount(), newest()]
  if (restart) await send()
  const covered = answers?.filter(({ sent }) => sent) ?? []
  const before = round?.id
  const { round: row, item_overrides: items } = await beginBookReview(scope, currentBookTitle(), [...members], crypto.randomUUID(), restart)
  if (!account() || !last()) return null
  preparedAt = Date.now()
  const startedAt = Date.parse(row.started_at)
  await keepRound(signedInId(), { scope, id: row.id, startedAt, members: [...members], items })
  // Those to other books stay until their rounds are read.
  const over = covered.filter(({ round_id }) => [row.id, before].includes(round_id))
  await forgetAnswers(signedInId(), over)
  if (!account()) return null
  answers = answers?.filter(answer => !over.includes(answer)) ?? null
  const next = joined({ scope, id: row.id, startedAt, members }, items)
  // A run that is under way goes on in the same record.
  round = round?.id === next.id ? change(round, next) : next
  return round
}

/** A stored or received round with what this device has to add. */
function joined(of: Omit<Round, 'items'>, items: readonly ReviewItem[]): Round {
  const whole: Round = { ...of, items: new Map(items.map(item => [item.content_key, item])) }
  for (const answer of answers ?? []) if (answer.round_id === of.id) take(whole, answer.content_key, { ...answer, source: 'book' })
  takeReviews(whole)
  return whole
}

function takeReviews(of: Round) {
  for (const [key, { event_id, created_at, first_attempt_correct: correct }] of unsentReviews()) {
    take(of, key, { event_id, source: 'normal', occurred_at: new Date(timestampOf(created_at)).toISOString(), correct })
  }
}
