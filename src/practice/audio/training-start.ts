import { AppError } from '../../cloud/errors.ts'
import type { TrainingKind } from '../../cloud/learning/training.ts'
import { pinPage } from '../../core/pin.ts'
import { isGuestMode } from '../../core/routes.ts'
import { state } from '../../core/state.ts'
import type { StudyItem } from '../../engine/types.ts'
import { currentBookTitle, libraryStatus } from '../../learning/current-book.ts'
import { beginWith, endTraining, isPast, runningTraining, type Training, trainingRestored } from './audio-training.ts'
import { checkpointOf, loadCheckpoints } from './checkpoints.ts'
import { listeningTraining, playListening } from './listening.ts'
import type { SpellingProgress } from './spelling.ts'
import { spellingTraining, startSpelling } from './spelling-page.ts'
import type { TrainingSettings } from './training.ts'

const TRAININGS: Record<TrainingKind, { route: string; training: Training }> = {
  listening: { route: 'listening', training: listeningTraining },
  dictation: { route: 'audio-dictation', training: spellingTraining },
}

/** How far the last run has come on any device; null when there is nothing to go on with. */
export async function unfinishedTraining(kind: TrainingKind) {
  await loadCheckpoints()
  const saved = checkpointOf(kind)
  if (!saved || isPast(saved)) return null
  const { index = 0, answered = 0, finished = false } = saved.progress as Partial<SpellingProgress>
  const { sourceName, entries } = saved
  return finished || index + answered === 0 ? null : { sourceName, at: index + 1, itemCount: entries.length, answered }
}

/** Goes on with the last run on its page, which is open. False when that isn't possible any more. */
export async function resumeTraining(kind: TrainingKind): Promise<boolean> {
  await trainingRestored()
  if (!runningTraining(kind)) return false
  if (kind === 'listening') playListening()
  return kind === 'listening' || startSpelling()
}

interface TrainingRequest {
  kind?: TrainingKind
  items: readonly StudyItem[]
  sourceName?: string
  settings?: Partial<TrainingSettings>
  autoStart?: boolean
}

/** Trains the given items on the page that is open. Fails with a reason for the learner. */
export async function startTraining({ kind = 'listening', items, sourceName, settings = {}, autoStart = true }: TrainingRequest) {
  if (!state.cloudProfile || isGuestMode()) throw new AppError('请先登录')
  if (!Object.hasOwn(TRAININGS, kind) || !items?.length) throw new AppError('请选择可练习的词条')
  if (libraryStatus !== 'ready') throw new AppError('词书资料尚未准备好')
  const { route, training } = TRAININGS[kind]
  if (state.route !== route) throw new AppError('练习页面尚未打开')
  const current = pinPage()
  // The new run is built on what the backend has by now, whoever has trained last.
  endTraining()
  await loadCheckpoints()
  if (!current()) throw new AppError('账号或页面已切换')
  const source = sourceName || currentBookTitle()
  beginWith(training, items, source, settings)
  if (!runningTraining(kind)) throw new AppError('练习未能启动')
  if (autoStart && kind === 'listening') playListening()
  if (autoStart && kind === 'dictation' && !startSpelling()) throw new AppError('拼写练习尚未开始，请选择模式')
  return { started: autoStart, opened: true, kind, itemCount: items.length, sourceName: source, route }
}
