import { change } from '../../engine/change.ts'
import type { DailyActivityRecord } from '../../engine/daily-sync.ts'
import { answeredType } from '../../engine/items.ts'
import { identityFields, localProgressStateClock } from '../../engine/progress.ts'
import type { ContentType, LearningEvent, ProgressEntry } from '../../engine/types.ts'
import { type AndroidHost, android, hostTakes } from '../host.ts'
import * as browser from './browser-store.ts'
import { result } from './database.ts'
import { STORES, transact } from './learning-database.ts'
import { staleHostKey } from './learning-runtime.ts'
import { startupCopy } from './save.ts'

/**
 * The learning data in the phone's application, which keeps progress, days and unsent answers itself, and an answer only as a whole.
 * Each account's runtime stays in the browser's store, since the application has room for one; so does whatever it refuses, until it
 * takes it.
 */

// What isn't written anew below happens in the browser's store.
export * from './browser-store.ts'

const host = () => android() as AndroidHost

/** So many entries, or days, go in one call. */
const PAGE = 100
/** So many answers of a kind the application hands out at a time. */
const ANSWERS = 500

const KINDS = {
  word: {
    bucket: 'words',
    key: 'id:',
    state: 'word_state',
    commit: 'commitLearningAnswer',
    unsent: 'loadPendingLearningOutbox',
  },
  phrase: {
    bucket: 'phrases',
    key: 'phrase:',
    state: 'phrase_state',
    commit: 'commitPhraseLearningAnswer',
    unsent: 'loadPendingPhraseLearningOutbox',
  },
  unmatched: {
    bucket: 'unmatched',
    key: 'unmatched:',
    state: 'unmatched_state',
    commit: 'commitUnmatchedLearningAnswer',
    unsent: 'loadPendingUnmatchedLearningOutbox',
  },
} as const
const TYPES = Object.keys(KINDS) as ContentType[]

const itemIdOf = (event: LearningEvent) => event.user_entry_id || event.phrase_id || event.word_id || ''

/** The item under a key of the progress map; the application knows no keys of older copies. */
function itemAt(key: string) {
  const type = TYPES.find(type => key.startsWith(KINDS[type].key))
  const id = type && key.slice(KINDS[type].key.length).trim()
  return id ? { type, id } : null
}

type Rows = Pick<browser.StoredLearning, 'progress' | 'activity'>
type Buckets = Record<(typeof KINDS)[ContentType]['bucket'], Record<string, ProgressEntry>>
const noBuckets = (): Buckets => ({ words: {}, phrases: {}, unmatched: {} })

/** Nothing is a valid answer; a refusal isn't, nor a text that can't be read: everything learned would look new. */
function read<T>(ask: () => string | false | undefined, otherwise: T): T {
  try {
    const text = ask()
    if (text === false) throw new Error('The application refuses')
    return text ? JSON.parse(text) : otherwise
  } catch (cause) {
    throw new Error('本机学习记录读取失败，请重试', { cause })
  }
}

function readRows(ownerId: string): Rows {
  const stored = { ...noBuckets(), ...read<Partial<Buckets>>(() => host().loadLocalProgress?.(ownerId), {}) }
  const progress: Rows['progress'] = {}
  for (const type of TYPES) {
    for (const [id, entry] of Object.entries(stored[KINDS[type].bucket])) {
      progress[KINDS[type].key + id] = { ...entry, ...identityFields({ contentType: type, contentId: id }) }
    }
  }
  return { progress, activity: read<Rows['activity']>(() => host().loadLocalDailyActivity?.(ownerId), {}) }
}

// Giving

function* pages<T>(rows: Record<string, T>) {
  const entries = Object.entries(rows)
  for (let from = 0; from < entries.length; from += PAGE) yield Object.fromEntries(entries.slice(from, from + PAGE))
}

/** Hands rows to the application, and gives those that it doesn't take. */
function give(ownerId: string, { progress = {}, activity = {} }: Partial<Rows>): Rows {
  if (stale.has(ownerId)) return { progress, activity }
  const left: Rows = { progress: {}, activity: {} }
  for (const page of pages(progress)) {
    const buckets = noBuckets()
    for (const [key, entry] of Object.entries(page)) {
      const item = itemAt(key)
      if (item) buckets[KINDS[item.type].bucket][item.id] = entry
      else left.progress[key] = entry
    }
    if (!hostTakes('Local progress', () => host().saveLocalProgress!(ownerId, JSON.stringify(buckets)))) change(left.progress, page)
  }
  for (const page of pages(activity)) {
    const taken = hostTakes('Local daily activity', () => host().saveLocalDailyActivity?.(ownerId, JSON.stringify(page)) ?? true)
    if (!taken || !host().saveLocalDailyActivity) change(left.activity, page)
  }
  return left
}

/** Gives the application what stands in the browser's store, and keeps there only what it still doesn't take. */
async function handOver(ownerId: string, rows: Rows) {
  const left = give(ownerId, rows)
  const taken = (all: object, kept: object) => Object.keys(all).filter(key => !Object.hasOwn(kept, key))
  const [keys, days] = [taken(rows.progress, left.progress), taken(rows.activity, left.activity)]
  if (keys.length > 0 || days.length > 0) await browser.removeRows(ownerId, keys, days)
}

export async function mergeSnapshot(owner: unknown, snapshot: browser.LearningSnapshot): Promise<true> {
  const ownerId = browser.checkSnapshot(owner, snapshot)
  const left = { ...snapshot, ...give(ownerId, snapshot) }
  const none = [left.progress, left.activity, left.outbox ?? [], left.runtime ?? {}].every(rows => Object.keys(rows).length === 0)
  return none || browser.mergeSnapshot(ownerId, left)
}
export const saveProgress = (owner: unknown, key: string, entry: ProgressEntry) => mergeSnapshot(owner, { progress: { [key]: entry } })
export const saveDaily = (owner: unknown, day: string, record: DailyActivityRecord) => mergeSnapshot(owner, { activity: { [day]: record } })

// Answers

/** Of which type the application's unsent answers are. */
const types = new Map<string, ContentType>()

const idsOf = (events: readonly LearningEvent[]) => events.map(event => event.event_id)

/** Tells the application what has become of its answers. It may not listen. */
function tellAbout(eventIds: readonly string[], fate: 'sent' | 'unsent', ownerId: string) {
  const members = {
    sent: ['markLearningOutboxSynced', 'markPhraseLearningOutboxSynced', 'markUnmatchedLearningOutboxSynced'],
    unsent: ['noteLearningOutboxFailure', 'notePhraseLearningOutboxFailure', 'noteUnmatchedLearningOutboxFailure'],
  } as const
  const [words, phrases, unmatched] = members[fate]
  const of = (type: ContentType) => eventIds.filter(id => types.get(id) === type)
  const tell = (ids: string[], call: (ids: string) => void) => ids.length > 0 && hostTakes('Answers', () => call(JSON.stringify(ids)))
  tell(of('word'), ids => host()[words]?.(ids))
  tell(of('phrase'), ids => host()[host()[phrases] ? phrases : words]?.(ids))
  tell(of('unmatched'), ids => host()[unmatched]?.(ownerId, ids))
}

/** Every answer that the application holds. A full page of them moves to the browser's store, for others may stand behind it. */
async function readAnswers(ownerId: string): Promise<LearningEvent[]> {
  const answers = new Map<string, LearningEvent>()
  for (const type of TYPES) {
    for (;;) {
      const page = read<LearningEvent[]>(() => host()[KINDS[type].unsent]?.(ownerId, ANSWERS), []).filter(event => event.event_id)
      const fresh = page.filter(event => !answers.has(event.event_id))
      for (const event of fresh) {
        answers.set(event.event_id, event)
        types.set(event.event_id, type)
      }
      if (page.length < ANSWERS || fresh.length === 0) break
      await browser.mergeSnapshot(ownerId, { outbox: page })
      tellAbout(idsOf(page), 'sent', ownerId)
    }
  }
  return [...answers.values()]
}

const commits = new Map<string, (stored: boolean) => void>()
/** An answer to the page before this one is none to this one. */
const pageId = Date.now().toString(36)
let commitCount = 0

addEventListener('quillora:learning-commit', event => {
  const { id, ok } = (event as CustomEvent<{ id: string; ok: unknown } | null>).detail ?? { id: '', ok: false }
  commits.get(id)?.(ok === true)
  commits.delete(id)
})

/** However long it takes: an answer that was stored late must not be given twice. */
function commit(type: ContentType, answer: string): Promise<boolean> {
  if (!host().commitStudyAnswerAsync) return Promise.resolve(Boolean(host()[KINDS[type].commit]!(answer)))
  const id = `quillora-learning-${pageId}-${++commitCount}`
  return new Promise((resolve, reject) => {
    commits.set(id, resolve)
    try {
      host().commitStudyAnswerAsync!(type, answer, id)
    } catch (error) {
      commits.delete(id)
      reject(error)
    }
  })
}

/** The answer may have changed what the session asks next, and the page may be killed before the browser's store hears of it. */
function withSession(runtime: browser.RuntimeSnapshot): browser.RuntimeSnapshot {
  const { study } = runtime
  const session = study?.session ? { ...study.session, contentPool: [] } : null
  return { ...startupCopy(runtime), study: study && { ...study, session, sessionCheckpoint: null } }
}

export async function commitLearningAnswer(owner: unknown, answer: browser.WebLearningTransaction): Promise<true> {
  const { ownerId, eventId, day } = browser.checkAnswer(owner, answer)
  const { event, progress, daily, runtime, updatedAt = Date.now() } = answer
  const type = answeredType(event)
  const { commit: member, state } = KINDS[type]
  if (stale.has(ownerId) || !host()[member]) return browser.commitLearningAnswer(owner, answer)
  const whole = {
    event,
    [state]: progress,
    app_state: JSON.stringify(withSession(runtime)),
    daily_date: day,
    daily_state: daily,
    updated_at: updatedAt,
  }
  if (!(await commit(type, JSON.stringify(whole)))) throw new Error('本地学习记录写入失败')
  types.set(eventId, type)
  // From now on the small copy is enough.
  await browser.saveRuntime(ownerId, runtime, updatedAt, true).catch(error => console.warn('Session not stored', error))
  return true
}

export async function markOutboxSynced(
  owner: unknown,
  eventIds: readonly string[],
  runtime: browser.RuntimeSnapshot | null = null,
): Promise<true> {
  await browser.markOutboxSynced(owner, eventIds, runtime)
  tellAbout(eventIds, 'sent', String(owner))
  for (const id of eventIds) types.delete(id)
  return true
}
export const noteUnsent = async (owner: unknown, eventIds: readonly string[]) => tellAbout(eventIds, 'unsent', String(owner))

// The whole

/** Owners whose history has been replaced, while the application still holds the old one: it is left alone until that is gone. */
const stale = new Set<string>()

/** Removes the replaced history from the application. False when it refuses. */
async function removeStale(ownerId: string): Promise<boolean> {
  stale.add(ownerId)
  if (!hostTakes('Learning history', () => host().clearLearningHistoryCache?.(ownerId) || false)) return false
  await transact([STORES.runtime], 'readwrite', async transaction => {
    transaction.objectStore(STORES.runtime).delete(staleHostKey(ownerId))
  })
  stale.delete(ownerId)
  return true
}

const isStale = (ownerId: string) =>
  transact([STORES.runtime], 'readonly', async transaction =>
    Boolean(await result(transaction.objectStore(STORES.runtime).get(staleHostKey(ownerId)))),
  )

export async function hydrate(owner: unknown): Promise<browser.StoredLearning> {
  const here = await browser.hydrate(owner)
  const { ownerId } = here
  if ((await isStale(ownerId)) && !(await removeStale(ownerId))) return here

  const { progress, activity } = readRows(ownerId)
  for (const [key, entry] of Object.entries(here.progress)) {
    if (!Object.hasOwn(progress, key) || localProgressStateClock(entry) >= localProgressStateClock(progress[key])) progress[key] = entry
    else here.progress[key] = progress[key]
  }
  for (const [day, record] of Object.entries(here.activity)) {
    if (!Object.hasOwn(activity, day) || record.updatedAt >= (activity[day].updatedAt || 0)) activity[day] = record
    else here.activity[day] = activity[day]
  }
  await handOver(ownerId, here)

  const answers = await readAnswers(ownerId)
  const known = new Set(idsOf(here.outbox))
  const outbox = [...answers.filter(event => !known.has(event.event_id)), ...here.outbox]
  outbox.sort((a, b) => Date.parse(a.created_at) - Date.parse(b.created_at))
  return { ...here, progress, activity, outbox, runtime: here.runtime && withMarks(here.runtime, answers) }
}

/** The progress that an answer has made waits as long as the answer does, also when the page was killed before it could say so. */
function withMarks(runtime: browser.RuntimeSnapshot, answers: readonly LearningEvent[]): browser.RuntimeSnapshot {
  if (!runtime.pendingSync) return runtime
  const marks = Object.fromEntries(answers.map(event => [KINDS[answeredType(event)].key + itemIdOf(event), 1]))
  return { ...runtime, pendingSync: { ...runtime.pendingSync, progress: { ...marks, ...runtime.pendingSync.progress } } }
}

export async function replaceOwner(owner: unknown, snapshot: browser.LearningSnapshot, known?: ReadonlySet<string>): Promise<string[]> {
  const ownerId = browser.checkSnapshot(owner, snapshot)
  const unknown = known && !stale.has(ownerId) ? (await readAnswers(ownerId)).filter(event => !known.has(event.event_id)) : []
  if (unknown.length > 0) {
    // From there they are read.
    await browser.mergeSnapshot(ownerId, { outbox: unknown })
    return idsOf(unknown)
  }
  const missed = await browser.replaceOwner(ownerId, snapshot, known, transaction =>
    transaction.objectStore(STORES.runtime).put({ ownerId: staleHostKey(ownerId) }),
  )
  if (missed.length > 0) return missed
  if (await removeStale(ownerId)) await handOver(ownerId, { progress: {}, activity: {}, ...snapshot })
  return []
}

export async function repairProgress(
  owner: unknown,
  key: string,
  entry: ProgressEntry | null,
  runtime: browser.RuntimeSnapshot,
): Promise<true> {
  const ownerId = browser.checkSnapshot(owner, { runtime })
  const item = itemAt(key)
  if (!item || stale.has(ownerId)) return browser.repairProgress(ownerId, key, entry, runtime)
  const texts = [JSON.stringify(entry), JSON.stringify(startupCopy(runtime))] as const
  const taken = hostTakes('Repaired progress', () => host().repairLocalProgress?.(ownerId, item.type, item.id, ...texts) ?? false)
  if (!taken) throw new Error('本机学习记录恢复失败，请重试同步')
  return browser.repairProgress(ownerId, key, null, runtime)
}

export async function clearOwner(owner: unknown): Promise<true> {
  await browser.clearOwner(owner)
  const taken = hostTakes('Learning history', () => host().clearLearningHistoryCache?.(String(owner)) || false)
  if (!taken) throw new Error('本机学习记录清理失败')
  return true
}
