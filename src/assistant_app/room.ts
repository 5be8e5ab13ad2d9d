/*
 * Joins the assistant's pages, styles and handlers into one module. The handlers of each feature
 * are concatenated by kind of event, so a feature takes part only once its lists are spread in
 * here. Apart from these tables, opened starts what the pages need, and clearOwner removes an
 * account's stored data.
 */
import '../styles/rooms.css'
import '../styles/words.css'
import '../articles/articles.css'
import './assistant-app.css'
import './attachments.css'
import './chat.css'
import './history.css'
import './story.css'
import { clearOwner as clearConversations } from '../assistant/checkpoints.ts'
import { clearOwner as clearToolRecords } from '../assistant/records.ts'
import { dockCommands } from '../core/dock.ts'
import { connectActions } from './actions.ts'
import { localAiChanges, localAiCommands, localAiPage, localAiSubmits } from './ai-device.ts'
import { followPriority } from './ai-relay-order.ts'
import { aiRelayCommands, aiRelaySubmits, aiRelaysPage } from './ai-relays.ts'
import { chooserCommands } from './attachment-chooser.ts'
import { previewCommands } from './attachment-preview.ts'
import { chatCommands, chatInputs, chatPage, chatSubmits, openChat } from './chat-commands.ts'
import { confirmCommands } from './confirm.ts'
import { historyCommands, historyInputs, historyKeys, historySubmits } from './history-panel.ts'
import { start as startLocalTools } from './local-tool-requests.ts'
import { localToolChanges, localToolCommands, localToolsPage } from './local-tools.ts'
import { remoteKeyCommands, remoteKeySubmits, remoteKeysPage } from './remote-keys.ts'
import { storyPage, storyPageCommands, storySubmits } from './story-page.ts'
import { wordCommands } from './story-words.ts'

export const pages = {
  'ai-assistant': chatPage,
  'ai-story': storyPage,
  'local-ai-config': localAiPage,
  'admin-ai-config': aiRelaysPage,
  'external-tools': remoteKeysPage,
  'local-external-tools': localToolsPage,
}
/**
 * The order matters: history comes before chat because both have a `new` command. The one of
 * history applies only while its sheet is open; otherwise the one of chat has its turn.
 */
export const clicks = [
  ...historyCommands,
  ...chatCommands,
  ...chooserCommands,
  ...previewCommands,
  ...remoteKeyCommands,
  ...localToolCommands,
  ...localAiCommands,
  ...aiRelayCommands,
  ...confirmCommands,
  ...dockCommands,
  ...storyPageCommands,
  ...wordCommands,
]
export const inputs = [...chatInputs, ...historyInputs]
export const changes = [...localToolChanges, ...localAiChanges]
export const submits = [...chatSubmits, ...historySubmits, ...remoteKeySubmits, ...localAiSubmits, ...aiRelaySubmits, ...storySubmits]
export const keys = historyKeys

/** Removes what the assistant keeps of an account on this device. */
export const clearOwner = (ownerId: string): Promise<unknown> => Promise.all([clearConversations(ownerId), clearToolRecords(ownerId)])

export function opened() {
  connectActions()
  // Not awaited: the chat opens without waiting for the local tools, and if they fail to start
  // there is only a warning in the console.
  startLocalTools().catch(error => console.warn('Local tools are not heard', error))
  openChat()
  // Passing the same function each time matters: the browser ignores a listener it already has, so
  // a repeated call adds no second one.
  document.addEventListener('focusout', followPriority)
}
