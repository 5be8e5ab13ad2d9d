import { AppError } from '../../cloud/errors.ts'
import type { TrainingKind } from '../../cloud/training.ts'
import { pinPage } from '../../core/pin.ts'
import { isGuestMode } from '../../core/routes.ts'
import { state } from '../../core/state.ts'
import type { StudyItem } from '../../engine/types.ts'
import { currentBookTitle, libraryStatus } from '../../learning/current-book.ts'
import { beginWith, runningTraining, type Training } from './audio-training.ts'
import { loadCheckpoints } from './checkpoints.ts'
import { listeningTraining, toggleListening } from './listening.ts'
import { spellingTraining, startSpelling } from './spelling-page.ts'
import type { TrainingSettings } from './training.ts'

const TRAININGS: Record<TrainingKind, { route: string; training: Training }> = {
  listening: { route: 'listening', training: listeningTraining },
  dictation: { route: 'audio-dictation', training: spellingTraining },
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
  await loadCheckpoints()
  if (!current()) throw new AppError('账号或页面已切换')
  const source = sourceName || currentBookTitle()
  beginWith(training, items, source, settings)
  if (!runningTraining(kind)) throw new AppError('练习未能启动')
  if (autoStart && kind === 'listening') toggleListening()
  if (autoStart && kind === 'dictation' && !startSpelling()) throw new AppError('拼写练习尚未开始，请选择模式')
  return { started: autoStart, opened: true, kind, itemCount: items.length, sourceName: source, route }
}
