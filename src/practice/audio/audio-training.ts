import type { TrainingKind } from '../../cloud/learning/training.ts'
import { failureText } from '../../core/failure.ts'
import { drawPage, html } from '../../core/markup.ts'
import { failureMarkup, loadingMarkup, toast } from '../../core/page/display.ts'
import { syncDock } from '../../core/page/dock.ts'
import { render, retryPage } from '../../core/page/render.ts'
import { pinAccount, pinPage } from '../../core/pin.ts'
import { isGuestMode } from '../../core/routes.ts'
import { onAccountSwitch, state } from '../../core/state.ts'
import { saveState } from '../../core/store/save.ts'
import { studyItemCacheKey } from '../../engine/items.ts'
import type { StudyDay, StudyItem } from '../../engine/types.ts'
import { currentBookCode, currentBookTitle, hasActiveUserWordbookStudy, libraryStatus } from '../../learning/current-book.ts'
import { cacheStudyItems } from '../../learning/item-cache.ts'
import { currentStudyDay } from '../../learning/study-day.ts'
import { libraryUnavailableMarkup } from '../../library/page-parts.ts'
import { showStudyHistory } from '../history-picker.ts'
import {
  checkpointOf,
  hasConflict,
  holdCheckpoint,
  isBegun,
  loadCheckpoints,
  saveCheckpoint,
  saveProgress,
  sendCheckpoints,
  type TrainingCheckpoint,
} from './checkpoints.ts'
import { normalizeSettings, type SavedTrainingSettings, SCOPES, scopeFrom, type TrainingScope, type TrainingSettings } from './training.ts'
import { itemReference, itemsForScope, restoreItems } from './training-items.ts'

/** The one run of listening or spelling: what it covers, where it goes on, and its end. */

export interface TrainingRun {
  kind: TrainingKind
  scope: TrainingScope
  sourceName: string
  items: readonly StudyItem[]
  settings: TrainingSettings
  /** Where an earlier visit, maybe on another device, has left it. */
  progress: object | null
}

/** What a kind of run does. */
export interface Training {
  kind: TrainingKind
  begin(run: TrainingRun): Activity
}
export interface Activity {
  draw(): void
  progress(): object
  /** It goes on by itself, whatever page is open. */
  plays?(): boolean
  end(): void
}

interface Current {
  run: TrainingRun
  activity: Activity
  account(): boolean
}
let current: Current | null = null
/** What the learner has picked for the scope `custom`. */
interface Selection {
  items: readonly StudyItem[]
  sourceName?: string
  day?: StudyDay
  source?: 'new' | 'review'
}
const selections = new Map<TrainingKind, Selection>()
onAccountSwitch(() => {
  selections.clear()
  dropRun()
})

const SETTINGS = { listening: 'listeningSettings', dictation: 'audioDictationSettings' } as const
const savedSettings = (kind: TrainingKind) => state.ui[SETTINGS[kind]]
function keepSettings(kind: TrainingKind, settings: SavedTrainingSettings) {
  state.ui[SETTINGS[kind]] = settings
  saveState()
}

export const runningTraining = (kind: TrainingKind) => (current?.run.kind === kind && current.account() ? current : null)

// Its page

/** The visit that has looked whether another device went on. */
let visited: (() => boolean) | null = null

/** The page is bringing the last run back. */
let restoring: Promise<void> = Promise.resolve()
export const trainingRestored = () => restoring

/** Draws the run of the page, after it was brought back from the last visit. */
export function drawTraining(training: Training) {
  const { kind } = training
  const running = runningTraining(kind)
  const entered = !visited?.()
  if (running && !(entered && isStale(training, running))) {
    visited = pinPage()
    if (entered) void followTraining()
    return running.activity.draw()
  }
  if (libraryStatus !== 'ready') return drawPage(libraryUnavailableMarkup())
  if (isGuestMode()) {
    begin(training, null)
    return current?.activity.draw()
  }
  if (entered) endTraining()
  drawPage(html`<div class="late">${loadingMarkup('正在恢复训练进度…')}</div>`)
  // A redraw meanwhile doesn't begin again.
  if (!entered) return
  visited = pinPage()
  restoring = restore(training, visited)
}

/** The learner comes back to a run that stands still, maybe from another device, which has gone on with it. */
export async function followTraining() {
  const mine = current
  const stands = () => mine !== null && mine === current && Boolean(visited?.()) && !document.hidden && !mine.activity.plays?.()
  if (!mine || !stands()) return
  await loadCheckpoints({ quiet: true })
  if (!stands() || !hasConflict(mine.run.kind)) return
  visited = null
  render()
}

const isToday = ({ scope }: TrainingCheckpoint) => scope.startsWith('today-')
/** Yesterday's words aren't today's. */
export const isPast = (saved: TrainingCheckpoint) => isToday(saved) && saved.book.day !== currentStudyDay()

/** What a run over today's words doesn't have yet. The same words of an own book that was saved anew are no others. */
function learntSince(saved: TrainingCheckpoint, items: readonly StudyItem[]): StudyItem[] {
  if (!isToday(saved) || saved.book.code !== currentBookCode()) return []
  const known = new Set(items.map(studyItemCacheKey))
  return itemsForScope(saved.scope).filter(item => !known.has(studyItemCacheKey(item)))
}

/** Who comes back to words of which none was played gets the present ones. What plays isn't disturbed by a new day, or by new words. */
function isStale({ kind }: Training, { run, activity }: Current): boolean {
  const saved = checkpointOf(kind)
  if (hasConflict(kind) || !isBegun(activity.progress())) return true
  return saved !== null && !activity.plays?.() && (isPast(saved) || learntSince(saved, run.items).length > 0)
}

/** The words that a saved run goes on with. Without any it begins anew, over those that its scope covers by now. */
async function itemsOf(saved: TrainingCheckpoint): Promise<StudyItem[]> {
  if (isPast(saved) || (saved.scope !== 'custom' && !isBegun(saved.progress))) return []
  const items = await restoreItems(saved.entries, saved.book.code)
  return items.length > 0 ? [...items, ...learntSince(saved, items)] : []
}

async function restore(training: Training, stillHere: () => boolean) {
  try {
    await loadCheckpoints()
    if (!stillHere()) return
    const saved = checkpointOf(training.kind)
    const items = saved ? await itemsOf(saved) : []
    // Another run may have been begun here meanwhile.
    if (!stillHere() || runningTraining(training.kind)) return
    begin(training, saved, items)
    render()
  } catch (error) {
    if (!stillHere()) return
    visited = null
    console.warn('The training was not restored', error)
    drawPage(failureMarkup('训练进度恢复失败，请联网后重试', failureText(error, '训练进度恢复失败'), retryPage))
  }
}

// Begin and end

/** Begins a run over the saved one's items, or without any over those of the scope. */
function begin({ kind, begin: start }: Training, saved: TrainingCheckpoint | null, restored: readonly StudyItem[] = []) {
  endTraining()
  const settings = saved?.settings ?? savedSettings(kind)
  const selection = selections.get(kind)
  const goesOn = saved !== null && restored.length > 0
  let scope = scopeFrom(saved?.scope ?? savedSettings(kind)?.scope)
  if (scope === 'custom' && !goesOn && !selection) scope = 'book'
  const items = goesOn ? restored : itemsForScope(scope, selection?.items)
  const run: TrainingRun = {
    kind,
    scope,
    sourceName: goesOn ? saved.sourceName : sourceNameOf(scope, selection),
    items,
    settings: { ...normalizeSettings(settings, kind), accent: state.settings.accent },
    progress: goesOn ? saved.progress : null,
  }
  current = { run, activity: start(run), account: pinAccount() }
  holdCheckpoint(kind)
  if (isGuestMode()) return
  keepSettings(kind, { ...run.settings, scope })
  const { library } = state
  const own = hasActiveUserWordbookStudy()
  saveCheckpoint(kind, {
    schemaVersion: 1,
    scope,
    sourceName: run.sourceName,
    book: goesOn
      ? saved.book
      : {
          code: currentBookCode(),
          title: currentBookTitle(),
          contentType: library.contentType,
          userWordbookId: (own && library.activeUserWordbookId) || '',
          revisionId: (own && library.activeUserRevisionId) || '',
          day: currentStudyDay(),
        },
    entries: items.map(itemReference),
    selection: goesOn ? saved.selection : selectionOf(selection),
    settings: run.settings,
    progress: current.activity.progress(),
  })
  void cacheStudyItems(items, { background: true }).catch(error => console.warn('Training items were not kept on the device', error))
}

function selectionOf(selection: Selection | undefined): TrainingCheckpoint['selection'] {
  if (!selection) return null
  const { items: _, ...origin } = selection
  return origin
}

function sourceNameOf(scope: TrainingScope, selection: Selection | undefined) {
  if (scope !== 'custom' || !selection) return `${currentBookTitle()} · ${SCOPES[scope]}`
  const { sourceName, day, source } = selection
  return sourceName ?? `${day} · ${source === 'review' ? '复习' : '新学'}`
}

/** Keeps a step of the run. */
export function noteProgress() {
  if (current?.account() && !isGuestMode()) saveProgress(current.run.kind, current.activity.progress())
}

/** Ends the run; the next visit goes on from here. */
export function endTraining() {
  if (!current) return
  noteProgress()
  dropRun()
  sendCheckpoints()
}

function dropRun() {
  const ended = current
  current = null
  holdCheckpoint(null)
  ended?.activity.end()
  syncDock()
}

// Settings

/** The learner has chosen how the run goes on. */
export function changeTrainingSettings(settings: TrainingSettings) {
  if (!current) return
  const { run, activity } = current
  run.settings = settings
  keepSettings(run.kind, { ...settings, scope: run.scope })
  const saved = checkpointOf(run.kind)
  if (saved) saveCheckpoint(run.kind, { ...saved, settings, progress: activity.progress() })
}

/** Begins anew over other items. For those of a past day the learner picks it first; `cancel` then runs when that is given up. */
export function changeScope(training: Training, scope: TrainingScope, cancel: () => void) {
  const { kind } = training
  if (scope !== 'custom') return beginAnew(training, scope)
  const stillHere = pinPage()
  showStudyHistory({
    title: kind === 'dictation' ? '随手拼自定义范围' : '随身听自定义范围',
    submitLabel: '开始使用',
    choose(items, { day, source }) {
      if (!stillHere()) return
      selections.set(kind, { items, day, source })
      beginAnew(training, 'custom')
      toast(`已选择 ${day} 的${source === 'review' ? '复习' : '新学'}词汇，共 ${items.length} 项`)
    },
    cancel: () => stillHere() && cancel(),
  })
}

function beginAnew(training: Training, scope: TrainingScope) {
  state.ui[SETTINGS[training.kind]] = { ...savedSettings(training.kind), scope }
  begin(training, null)
  render()
}

/** Opens a run over the given items, whose page is open. */
export function beginWith(training: Training, items: readonly StudyItem[], sourceName: string, settings: Partial<TrainingSettings>) {
  const { kind } = training
  selections.set(kind, { items, sourceName })
  state.ui[SETTINGS[kind]] = { ...savedSettings(kind), ...settings }
  beginAnew(training, 'custom')
}
