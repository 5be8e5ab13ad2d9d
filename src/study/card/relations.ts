import { learningCommitInFlight } from '../../core/answer-lock.ts'
import { studyRun } from '../../core/borrowed.ts'
import { render } from '../../core/page/render.ts'
import { state } from '../../core/state.ts'
import { RETRY_DELAY } from '../../core/store/content-cache.ts'
import { sameItem } from '../../engine/items.ts'
import { synonymMeaningsConflict } from '../../engine/meaning.ts'
import { loadEasyConfusionLibrary } from '../confusions.ts'
import { studyContentForQueueItem, studyContentOf } from '../content/content.ts'
import { askAnew, currentStudyItem, forgetPreparedQuestions } from '../session.ts'
import { loadKnowledgeClassData } from '../word-formation.ts'
import { loadWordRelations, wordRelationsOf } from './word-relations.ts'

/** Whether near-synonyms and word parts are at hand. */
export let relationsStatus: 'idle' | 'loading' | 'ready' | 'error' = 'idle'

let loading: Promise<void> | null = null
let retryAt = 0

/** Loads near-synonyms and word parts, the lessons about them, and words that are easily confused, once for the page; after a failure again a minute later, with `force` at once. Never fails. */
export function loadItemWordRelations(force = false): Promise<void> {
  if (!loading || (relationsStatus === 'error' && (force || Date.now() >= retryAt))) loading = load(force)
  return loading
}

async function load(force: boolean) {
  relationsStatus = 'loading'
  const others = Promise.allSettled([loadKnowledgeClassData(force), loadEasyConfusionLibrary(force)])
  try {
    await loadWordRelations(force)
    relationsStatus = 'ready'
    replaceUnfairQuestion()
  } catch (error) {
    relationsStatus = 'error'
    retryAt = Date.now() + RETRY_DELAY
    console.warn('Word relation data load failed', error)
  }
  await others
}

/** Questions were made without knowing which options mean the same. Those of a run aren't made here. */
function replaceUnfairQuestion() {
  const { study, route } = state
  const { session, question, phase } = study
  if (route !== 'study' || !session) return
  forgetPreparedQuestions()
  if (learningCommitInFlight() || studyRun()) return
  const target = studyContentForQueueItem(currentStudyItem())
  const synonyms = target && wordRelationsOf(target)?.synonyms
  if (phase !== 'QUESTION' || !question || !synonyms) return
  const unfair = question.options.some(shown => {
    const option = sameItem(shown, question) ? null : studyContentOf(shown)
    return option && synonymMeaningsConflict(target, option, synonyms)
  })
  if (!unfair) return
  askAnew()
  render()
}
