/*
 * Gathers the practice pages and their handlers into tables, one for each kind of event, and
 * passes on the functions that start a practice. The handlers themselves live in the imported
 * modules; a command that is missing from its table here isn't offered by this room. Besides the
 * tables there are three steps for the whole room: resume takes up stored work, clearOwner removes
 * an account's, and opened listens for the page being hidden or shown.
 */
import '../styles/rooms.css'
import '../styles/words.css'
import './audio/training.css'
import './coaching/coaching.css'
import './vocabulary/vocabulary.css'
import { dockCommands } from '../core/page/dock.ts'
import { needsAccount } from '../core/page/gate.ts'
import { drawTraining, endTraining, followTraining } from './audio/audio-training.ts'
import { clearCheckpoints, readCheckpoints } from './audio/checkpoints.ts'
import {
  fallSilent,
  followVisibility,
  listening,
  listeningCommands,
  listeningTraining,
  playerKey,
  stopPlayingBehind,
} from './audio/listening.ts'
import { listeningSheetCommands, listeningSubmits } from './audio/listening-sheets.ts'
import {
  currentSpellingItem,
  heldEnter,
  spellingCommands,
  spellingInputs,
  spellingSubmits,
  spellingTraining,
  stopSpeech,
} from './audio/spelling-page.ts'
import { favoriteCommands } from './audio/training-page.ts'
import { preloadCoaching } from './coaching/data.ts'
import { coachingChanges, coachingCommands, coachingInputs, coachingPage } from './coaching/page.ts'
import { favoritePracticeCommands } from './favourites/study.ts'
import { historyCommands, historySubmits } from './history-picker.ts'
import { readKeptAnswers } from './review/book-review.ts'
import { bookReviewCommands, followOtherDevices } from './review/book-review-study.ts'
import { clearRounds } from './review/round-store.ts'
import { overviewCommands, overviewPage, resultPage } from './vocabulary/overview.ts'
import { followTestVisibility, testChanges, testCommands, testPage } from './vocabulary/run.ts'

export { resumeTraining, startTraining, unfinishedTraining } from './audio/training-start.ts'
export { coachStudent } from './coaching/page.ts'
export { beginFavoritePractice } from './favourites/study.ts'
export { showHistoryWords } from './history-picker.ts'
export { beginBookReviewStudy } from './review/book-review-study.ts'

/**
 * The keys are route names that other code compares with: the clock of the vocabulary test runs
 * only while state.route is 'vocabulary-test-run'. Leaving dictation ends its training, while
 * listening names no such step.
 */
export const pages = {
  listening: { draw: () => drawTraining(listeningTraining) },
  'audio-dictation': { draw: () => drawTraining(spellingTraining), leave: endTraining },
  'word-coaching': coachingPage,
  'vocabulary-size': overviewPage,
  'vocabulary-test-run': testPage,
  'vocabulary-test-result': resultPage,
}
/**
 * Each guard takes one CSS selector. The list of actions is joined with commas into
 * `[data-audio-action="toggle-play"],[data-audio-action="previous"]` and so on, which matches an
 * element with any of them. A new audio action that needs an account has to be added to it.
 */
export const guards = [
  needsAccount('[data-action="book-review"], [data-start-vocabulary-test], [data-resume-vocabulary-test]'),
  needsAccount(
    ['toggle-play', 'previous', 'next', 'favorite', 'favorite-more', 'pronounce', 'example', 'restart-spelling', 'save-spelling-mode']
      .map(action => `[data-audio-action="${action}"]`)
      .join(),
  ),
]
/**
 * The favourite commands are made twice, each time for one page with its own way to fall silent.
 * The item is passed as a function, because it changes with the player and there may be no
 * listening at all when this table is built.
 */
export const clicks = [
  ...coachingCommands,
  ...overviewCommands,
  ...testCommands,
  ...dockCommands,
  ...historyCommands,
  ...bookReviewCommands,
  ...favoritePracticeCommands,
  ...listeningCommands,
  ...listeningSheetCommands,
  ...spellingCommands,
  ...favoriteCommands('.listening', () => listening?.player.item, fallSilent),
  ...favoriteCommands('.spelling', currentSpellingItem, stopSpeech),
]
export const inputs = [...coachingInputs, ...spellingInputs]
export const changes = [...coachingChanges, ...testChanges]
export const submits = [...historySubmits, ...listeningSubmits, ...spellingSubmits]
export const keys = [heldEnter, playerKey]

/** Takes up what earlier pages have left unsent, and reads ahead for teachers. */
export const resume = () => Promise.all([readKeptAnswers(), readCheckpoints(), preloadCoaching()])
/**
 * Fails as soon as one of the two fails; the other still runs on.
 */
export const clearOwner = (owner: string) => Promise.all([clearRounds(owner), clearCheckpoints(owner)])

/**
 * Meant to be called once: the visibility handler is a new function each time, so a second call
 * would make everything in it happen twice.
 */
export function opened() {
  followTestVisibility()
  // Runs when the page is hidden and also when it is shown again. The two promises aren't awaited,
  // so speech stops without waiting for the backend.
  document.addEventListener('visibilitychange', () => {
    followVisibility()
    void followOtherDevices()
    void followTraining()
    if (document.hidden) stopSpeech()
  })
  window.addEventListener('quillora:listening-background-interrupted', stopPlayingBehind)
}
