/*
 * Fills the shared `host` object with the page's actions, its subjects, the consent sheet and the
 * app context, so the assistant's tools find them there.
 */
import { articleActions } from '../articles/article-actions.ts'
import { translationSubject } from '../articles/article-translation.ts'
import { studyActions } from '../studying/study-actions.ts'
import { host } from '../tools/tool.ts'
import { accountActions } from './account-actions.ts'
import { confirm } from './confirm.ts'
import { getAppContext } from './feature-map.ts'
import { memorySubject } from './memory.ts'
import { pageActions } from './page-actions.ts'
import { masterSubject } from './review-words.ts'
import { settingsActions } from './settings-actions.ts'

/** Lends the assistant what the page can do. */
export function connectActions() {
  // A name in two of these sets resolves to the later one: an account action would replace a page
  // action.
  host.actions = { ...pageActions, ...articleActions, ...studyActions, ...settingsActions, ...accountActions }
  host.subjects = { manageMemory: memorySubject, batchMasterWords: masterSubject, translateArticle: translationSubject }
  host.confirm = confirm
  host.appContext = getAppContext
}
