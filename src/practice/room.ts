import '../styles/rooms.css'
import '../styles/words.css'
import './training.css'
import { dockCommands } from '../core/dock.ts'
import { needsAccount } from '../core/page/gate.ts'
import { drawTraining, endTraining } from './audio-training.ts'
import { historySubmits } from './history-picker.ts'
import { followVisibility, listening, listeningCommands, listeningTraining } from './listening.ts'
import { listeningSheetCommands, listeningSubmits } from './listening-sheets.ts'
import {
  currentSpellingItem,
  heldEnter,
  spellingCommands,
  spellingInputs,
  spellingSubmits,
  spellingTraining,
  stopSpeech,
} from './spelling-page.ts'
import { favoriteCommand } from './training-page.ts'

export { clearOwner, loadCheckpoints } from './checkpoints.ts'
export { startTraining } from './training-start.ts'

export const pages = {
  listening: { draw: () => drawTraining(listeningTraining) },
  'audio-dictation': { draw: () => drawTraining(spellingTraining), leave: endTraining },
}
export const guards = [
  needsAccount(
    ['toggle-play', 'previous', 'next', 'favorite', 'pronounce', 'example', 'restart-spelling', 'save-spelling-mode']
      .map(action => `[data-audio-action="${action}"]`)
      .join(),
  ),
]
export const clicks = [
  ...dockCommands,
  ...listeningCommands,
  ...listeningSheetCommands,
  ...spellingCommands,
  favoriteCommand('.listening', () => listening?.player.item),
  favoriteCommand('.spelling', currentSpellingItem),
]
export const inputs = [...spellingInputs]
export const changes = []
export const submits = [...historySubmits, ...listeningSubmits, ...spellingSubmits]
export const keys = [heldEnter]

export function opened() {
  document.addEventListener('visibilitychange', () => {
    followVisibility()
    if (document.hidden) stopSpeech()
  })
}
