import { COMPLETE_VOCABULARY_SCHEMA } from '../../engine/items.ts'
import type { StudyItem } from '../../engine/types.ts'
import { learningCommitInFlight, learningCommitSettled } from '../answer-lock.ts'
import { ownQuick, quickList, studyPreviewReturnStack } from '../borrowed.ts'
import { android, hostTakes } from '../host.ts'
import { yieldBackgroundWork } from '../idle.ts'
import { toast } from '../page/display.ts'
import { startupPending } from '../page/startup.ts'
import { learningStoreOwnerId, onAccountSwitch, STATE_SCHEMA_VERSION, type State, state } from '../state.ts'
import { mergeSnapshot, type RuntimeSnapshot } from './learning-store.ts'
import { queueWebLearningWrite, unstoredProgress, webStoreReady } from './persist.ts'

/** Where the browser's text storage keeps the record. */
export const STORAGE_KEY = 'quillora_state'

// Rich content of user word books stays out of saved copies: it is read again from where it came

const RICH = ['completeEntry', 'senses', 'examples', 'phrases', 'formsInMaterial'] as const

const withoutRichContent = (item: StudyItem): StudyItem => {
  if (!item.completeEntry && !item.completeSchema) return item
  const plain = { ...item, completeSchema: item.completeSchema || COMPLETE_VOCABULARY_SCHEMA }
  for (const field of RICH) delete plain[field]
  return plain
}

/** A list is stripped once, so that the learning store sees whether it has it already. */
const strippedPools = new WeakMap<readonly StudyItem[], StudyItem[]>()
function storedPool(items: StudyItem[]): StudyItem[] {
  let stored = strippedPools.get(items)
  if (!stored) {
    stored = items.some(item => item.completeEntry) ? items.map(withoutRichContent) : items
    strippedPools.set(items, stored)
  }
  return stored
}

/** What `withoutRichContent` took from an item that has it; nothing for any other item. */
export function completeStudyContentFields(item: StudyItem): Partial<StudyItem> {
  if (!item.completeEntry) return {}
  return {
    completeEntry: item.completeEntry,
    completeSchema: item.completeSchema || COMPLETE_VOCABULARY_SCHEMA,
    ipaUk: item.ipaUk || '',
    ipaUs: item.ipaUs || '',
    senses: item.senses ?? [],
    examples: item.examples ?? [],
    phrases: item.phrases ?? [],
    formsInMaterial: item.formsInMaterial ?? [],
    annotationOrigin: 'ai',
    reviewStatus: 'pending',
    detailUnavailable: false,
  }
}

// Copies of the record. They share its parts and copy nothing: whoever stores one does so at once.

/** The record as the learner left it: a word that is only being looked at never becomes the saved study. */
export function savedState(): State {
  const { route, study } = studyPreviewReturnStack[0] ?? state
  const lent = quickList() && route === 'quick'
  const session = study.session && { ...study.session, contentPool: storedPool(study.session.contentPool ?? []) }
  return { ...state, route: lent ? 'word-coaching' : route, quick: ownQuick(), study: { ...study, session } }
}

/** The record without what the learning store keeps in rows of its own. */
export const withoutLearningRows = (copy: State): RuntimeSnapshot => ({
  ...copy,
  progress: {},
  activity: {},
  pendingSync: { ...copy.pendingSync, learningEvents: [] },
  study: { ...copy.study, previous: null },
  runtimeInLearningStore: false,
})

/** What the learning store gets with every answer. */
export const durableRuntimeStateSnapshot = (): RuntimeSnapshot => withoutLearningRows(savedState())

let told = false
function writeCopy(copy: RuntimeSnapshot) {
  const text = JSON.stringify(copy)
  const host = android()
  const inHost = Boolean(host?.saveAppState) && hostTakes('Runtime state', () => host!.saveAppState!(text))
  try {
    localStorage.setItem(STORAGE_KEY, text)
  } catch (error) {
    console.warn('Runtime state localStorage write failed', error)
    if (!inHost && !told) toast('浏览器的存储空间已满或被禁用，最近的更改可能无法保存')
    told = true
  }
}

const BUCKETS = { words: 'word', phrases: 'phrase', unmatched: 'unmatched' } as const

/** The marks that the backend doesn't have yet. */
function unsentMarks({ marks, pendingSync }: Pick<State, 'marks' | 'pendingSync'>): State['marks'] {
  const unsent = { words: {}, phrases: {}, unmatched: {} }
  for (const [bucket, type] of Object.entries(BUCKETS) as [keyof typeof BUCKETS, string][]) {
    const waiting = Object.entries(marks[bucket]).filter(([id]) => Object.hasOwn(pendingSync.marks, `${type}:${id}`))
    unsent[bucket] = Object.fromEntries(waiting)
  }
  return unsent
}

/** The small copy from which the next page starts until the learning store is loaded, with everything that isn't stored or sent yet. */
export const storeWebRuntimeCache = () => writeCopy(startupCopy(durableRuntimeStateSnapshot()))

export function startupCopy(copy: RuntimeSnapshot): RuntimeSnapshot {
  const { session, ...study } = copy.study!
  const sessionCheckpoint = session && {
    sessionId: session.sessionId,
    cursor: session.cursor,
    completedItems: session.completedItems,
    pendingAdvance: session.pendingAdvance,
    itemId: session.cursor < session.queue.length ? session.queue[session.cursor].itemId : null,
  }
  return {
    ...copy,
    progress: Object.fromEntries(unstoredProgress),
    marks: unsentMarks(copy as State),
    study: { ...study, session: null, sessionCheckpoint } as State['study'],
    runtimeInLearningStore: true,
  }
}

// Saving

let held = 0
let missed = false

/** The saved copy stays as it is until `work` has ended, well or not: it holds the only trace of something. */
export function holdSavedCopy(work: Promise<unknown>) {
  held += 1
  const release = () => {
    held -= 1
    if (held || !missed) return
    missed = false
    saveState()
  }
  work.then(release, release)
}

/** Saves the record. Call it after every change: it never fails, and what takes long happens later. */
export function saveState() {
  // An account that is only half loaded never replaces its saved copy.
  if (startupPending()) return
  state.schemaVersion = STATE_SCHEMA_VERSION
  state.stateSavedAt = Date.now()
  saves += 1
  if (held) missed = true
  else if (webStoreReady()) storeWebRuntimeCache()
  else writeCopy(savedState())
  void persistWebRuntimeState()
}

/** Counts the saves. */
let saves = 0
/** The one pending write of the runtime to the learning store; it covers every save until it begins. */
let run: { ownerId: string; covers: number } | null = null
onAccountSwitch(() => {
  run = null
})

/** The answers of the outbox as they were stored last. Looking at other options changes them. */
const storedEvents = new WeakMap<object, string>()

/** For a page that is being hidden: it may never be shown again, and nobody is disturbed any more. */
export const storeBeforeHiding = () => void persistWebRuntimeState(true)

async function persistWebRuntimeState(atOnce = false) {
  const ownerId = learningStoreOwnerId()
  if (!webStoreReady() || (run?.ownerId === ownerId && !atOnce)) return
  const mine = { ownerId, covers: 0 }
  run = mine
  try {
    if (atOnce) await learningCommitSettled()
    else if (!(await yieldBackgroundWork(ownerId))) return
    if (run !== mine) return
    await queueWebLearningWrite(async () => {
      // A record that is being read anew isn't whole.
      if (run !== mine || !webStoreReady() || learningCommitInFlight()) return
      mine.covers = saves
      const texts = new Map(state.pendingSync.learningEvents.map(event => [event, JSON.stringify(event)]))
      const outbox = [...texts.keys()].filter(event => storedEvents.get(event) !== texts.get(event))
      await mergeSnapshot(ownerId, { runtime: durableRuntimeStateSnapshot(), outbox, updatedAt: state.stateSavedAt })
      for (const event of outbox) storedEvents.set(event, texts.get(event)!)
    })
  } catch (error) {
    console.warn('Web runtime snapshot deferred', error)
  } finally {
    if (run === mine) {
      run = null
      if (String(state.cloudProfile?.id) === ownerId && saves > mine.covers) void persistWebRuntimeState()
    }
  }
}
