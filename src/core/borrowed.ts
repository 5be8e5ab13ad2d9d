import { cloud } from '../cloud/cloud.ts'
import type { SessionIdentity } from '../cloud/session.ts'
import { returnToPlace } from './page/view-position.ts'
import type { Route } from './routes.ts'
import { onAccountSwitch, type State, state } from './state.ts'

/** What a preview on the study screen replaced. */
export interface StudyPreviewFrame {
  id: number
  ownerId: string
  identity: SessionIdentity
  route: Route
  /** The learner's own study, or the preview below. */
  study: State['study']
  /** The preview itself, once it was left: the browser can go forward to it. */
  preview: State['study'] | null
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

const ownerId = () => String(state.cloudProfile?.id ?? '')

/** Lends the study screen to a preview; `state.study` is then a record of the preview's own. */
export function lendStudyScreen(): StudyPreviewFrame {
  const { route, study } = state
  const frame = { id: ++sequence, ownerId: ownerId(), identity: cloud.sessionIdentity(), route, study, preview: null }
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
  if (frame?.ownerId !== ownerId() || !cloud.isSessionIdentityCurrent(frame.identity)) return null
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
  studyPreviewReturnStack = found
  state.study = preview
  return true
}
