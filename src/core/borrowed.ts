import { cloud } from '../cloud/cloud.ts'
import type { SessionIdentity } from '../cloud/session.ts'
import type { ItemIdentity, ItemIdentityKey, ProgressEntry, StudyItem } from '../engine/types.ts'
import type { Markup } from './markup.ts'
import { putSheetsAside } from './page/dialogs.ts'
import { returnToPlace } from './page/view-position.ts'
import type { Route } from './routes.ts'
import { onAccountSwitch, type State, signedInId, state } from './state.ts'

/**
 * Practice that runs on the study screen in place of the learner's own session: a word book's, or another person's. The screen shows what
 * `state.study` holds and hands every step over.
 */
export interface StudyRun {
  /** Whose words these are, or from where. */
  source?: string
  /** A step is being saved: the next one waits. */
  saving?: boolean
  /** Where it is missing, no passes are shown. */
  progressOf?(item: ItemIdentity): Partial<ProgressEntry> | null | undefined
  /** How far it is, when its session doesn't tell. */
  counts?(): { completed: number; total: number }
  /** Who is coached: a student's id, or `class` for all who take part in the teacher's class. */
  coaches?: string
  /** A press on a meaning looks it up: a teacher has more to say about it. */
  looksUpMeanings?: true
  /** Its time counts as the learner's own study. */
  countsStudyTime?: true
  isMastered(item: ItemIdentity): boolean
  /** Where it is missing, nothing can be marked as known. */
  master?(item: StudyItem, mastered: boolean): unknown
  answer(option: ItemIdentityKey, elapsedMs: number): unknown
  detail(): unknown
  advance(elapsedMs: number): unknown
  skip(): unknown
  /** What stands at the end; without it the run is left. */
  completion?(): Markup
  /** The learner goes back. */
  exit(): unknown
}

/** A book's words with what somebody else has achieved, on the quick page in place of the learner's own. */
export interface QuickList extends Required<Pick<StudyRun, 'progressOf' | 'isMastered' | 'master'>> {
  items: readonly StudyItem[]
  exit(): unknown
}

/** What a preview or a run on the study screen replaced. */
export interface StudyPreviewFrame {
  id: number
  ownerId: string
  identity: SessionIdentity
  route: Route
  /** The learner's own study, or the preview below. */
  study: State['study']
  /** The preview itself, once it was left: the browser can go forward to it. */
  preview: State['study'] | null
  run: StudyRun | null
  /** Brings the sheets back that lay over the page. */
  sheets(): void
  /** One of them was the dictionary's. */
  lookup: boolean
}

const MAX_FRAMES = 160
/** The open previews, the newest last. */
export let studyPreviewReturnStack: StudyPreviewFrame[] = []
/** Also those that were left, by id. */
const frames = new Map<number, StudyPreviewFrame>()
let sequence = 0
onAccountSwitch(() => {
  studyPreviewReturnStack = []
  frames.clear()
})

/** The learner's own study, whatever the screen shows. */
export const ownStudy = (): State['study'] => studyPreviewReturnStack[0]?.study ?? state.study
export function replaceOwnStudy(study: State['study']) {
  const holder = studyPreviewReturnStack[0] ?? state
  holder.study = study
}

/** The run that has the study screen; also while one of its words is only looked at. */
export const studyRun = (): StudyRun | null => studyPreviewReturnStack.findLast(({ run }) => run)?.run ?? null

/** What the screen shows of the run, maybe under a preview; null when it doesn't have the screen. */
export function studyOfRun(run: StudyRun): State['study'] | null {
  const at = studyPreviewReturnStack.findIndex(frame => frame.run === run)
  return at < 0 ? null : (studyPreviewReturnStack[at + 1]?.study ?? state.study)
}

/** Lends the study screen to a preview or a run; `state.study` is then a record of its own. */
export function lendStudyScreen(run: StudyRun | null = null): StudyPreviewFrame {
  const { route, study } = state
  const lookup = document.getElementById('globalLookup') !== null
  const sheets = putSheetsAside()
  const newest = studyPreviewReturnStack.at(-1)
  if (newest?.lookup && !run) {
    // However many words are looked at one after another, one step leads back to what was looked for.
    if (lookup) newest.sheets = sheets
    return newest
  }
  const frame = {
    id: ++sequence,
    ownerId: signedInId(),
    identity: cloud.sessionIdentity(),
    route,
    study,
    preview: null,
    run,
    sheets,
    lookup,
  }
  studyPreviewReturnStack.push(frame)
  frames.set(frame.id, frame)
  for (const id of frames.keys()) {
    if (frames.size <= MAX_FRAMES) break
    if (!studyPreviewReturnStack.some(open => open.id === id)) frames.delete(id)
  }
  state.study = { ...study }
  return frame
}

/** Takes the newest frame back and puts its study in place. Null, with nothing changed, when it belongs to another account. */
export function reclaimStudyScreen() {
  returnToPlace()
  return takeFrame()
}

function takeFrame(): StudyPreviewFrame | null {
  const frame = studyPreviewReturnStack.pop()
  if (frame?.ownerId !== signedInId() || !cloud.isSessionIdentityCurrent(frame.identity)) return null
  // Nobody goes forward into a run: it has gone on meanwhile.
  if (frame.run) frames.delete(frame.id)
  frame.preview = state.study
  state.study = frame.study
  return frame
}

/** The study screen is left for another page: the learner's own study comes back from under all previews. */
export function endStudyPreviews() {
  while (studyPreviewReturnStack.length > 0) takeFrame()
}

/** Opens previews again that the browser's history remembers. */
export function reopenStudyPreviews(ids: readonly number[]): boolean {
  const found = ids.flatMap(id => frames.get(id) ?? [])
  const next = found[studyPreviewReturnStack.length]
  const { preview } = found.at(-1) ?? {}
  if (!next || !preview || found.length < ids.length) return false
  next.study = state.study
  next.sheets = putSheetsAside()
  studyPreviewReturnStack = found
  state.study = preview
  return true
}

// The quick page

/** The list that has the quick page, and the learner's own view of it. */
let quickLoan: { list: QuickList; quick: State['quick'] } | null = null
onAccountSwitch(() => {
  quickLoan = null
})

export const quickList = () => quickLoan?.list ?? null
export const ownQuick = (): State['quick'] => quickLoan?.quick ?? state.quick

export function lendQuickPage(list: QuickList) {
  quickLoan = { list, quick: ownQuick() }
  state.quick = { page: 0, first: '', search: '', filter: 'all', revealed: {}, openActionKey: null }
}

export function endQuickLoan() {
  if (quickLoan) state.quick = quickLoan.quick
  quickLoan = null
  quickSelection = null
}

/** The learner's own quick page shows only these of the book, until it is left. */
export let quickSelection: { book: string; items: readonly StudyItem[] } | null = null
onAccountSwitch(() => {
  quickSelection = null
})
export function selectOnQuickPage(selection: typeof quickSelection) {
  quickSelection = selection
}

/** Whose marks the study screen and the quick page show and change, when they aren't the learner's. */
export const othersRecord = () => studyRun() ?? quickList()
