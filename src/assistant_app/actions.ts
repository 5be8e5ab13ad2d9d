/*
 * Fills the shared `host` object with the page's actions, its confirmation and its context; until
 * `connectActions` has run, none of these assignments is made.
 */
import { host } from '../assistant/tool.ts'
import { accountActions } from './account-actions.ts'
import { articleActions } from './article-actions.ts'
import { confirm } from './confirm.ts'
import { getAppContext } from './feature-map.ts'
import { pageActions } from './page-actions.ts'
import { settingsActions } from './settings-actions.ts'
import { studyActions } from './study-actions.ts'

/** Lends the assistant what the page can do. */
export function connectActions() {
  // Where two groups have the same name, the later one wins.
  host.actions = { ...pageActions, ...articleActions, ...studyActions, ...settingsActions, ...accountActions }
  host.confirm = confirm
  host.appContext = getAppContext
}
