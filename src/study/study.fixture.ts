import { vi } from 'vitest'
import { cloud } from '../cloud/cloud.ts'
import { features } from '../core/features.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { type CloudProfile, replaceState, state } from '../core/state.ts'
import { clearOwner } from '../core/store/learning-store.ts'
import { loadState } from '../core/store/load.ts'
import { setWebLearningHydratedOwner, webLearningWritesSettled } from '../core/store/persist.ts'
import { sampleBook } from '../engine/book.fixture.ts'
import { sameItem, studyItemCacheKey } from '../engine/items.ts'
import type { StudyItem } from '../engine/types.ts'
import { setLibraryStatus, setStudyItems } from '../learning/current-book.ts'
import { answerCurrentQuestion } from './answer.ts'
import { hydrateLocalLearningState } from './local-state.ts'
import './room.ts'
import { studyPage } from './screen/screen.ts'

/** A signed-in learner with an empty history and a book of made-up words, on the home page. */
export async function openLearner({ owner = 'ann', words = 40, dailyNew = 3, book = sampleBook(words) as StudyItem[] } = {}) {
  localStorage.clear()
  openTestPage({ study: studyPage })
  // Nothing is sent.
  features.sendAndLook = async () => {}
  setWebLearningHydratedOwner(null)
  await webLearningWritesSettled()
  await clearOwner(owner)
  vi.spyOn(cloud, 'sessionUserId').mockReturnValue(owner)
  signIn(owner)
  setStudyItems(book)
  setLibraryStatus('ready')
  await hydrateLocalLearningState()
  state.ui.lastFullSyncAt = Date.now()
  state.settings.dailyNew = dailyNew
}

function signIn(owner: string) {
  Object.assign(state, { cloudProfile: { id: owner, role: 'user' } as CloudProfile, cloudOwnerId: owner, accessMode: 'auth' })
}

/** The page is closed and opened again: only what the browser keeps is left. */
export async function reopen() {
  await webLearningWritesSettled()
  setWebLearningHydratedOwner(null)
  replaceState(loadState())
  await hydrateLocalLearningState()
}

/** Taps the right option, or a wrong one. */
export function tap(right = true) {
  const { question } = state.study
  const option = question?.options.find(shown => sameItem(shown, question) === right)
  return answerCurrentQuestion(option ? studyItemCacheKey(option) : '')
}
