/*
 * Gathers the assistant's pages, its styles and its event commands into the tables this module
 * exports, and adds what concerns the assistant as a whole: clearing an account's data, telling
 * whether work is under way, and starting up. Each feature keeps its own commands beside its code;
 * here they are only joined into one flat list per kind of event.
 */
import '../styles/rooms.css'
import '../styles/words.css'
import '../articles/articles.css'
import './assistant.css'
import './attachments/attachments.css'
import './chat/chat.css'
import './history/history.css'
import './stories/story.css'
import { dockCommands } from '../core/page/dock.ts'
import { chooserCommands } from './attachments/attachment-chooser.ts'
import { previewCommands } from './attachments/attachment-preview.ts'
import { chatCommands, chatInputs, chatPage, chatSubmits, openChat } from './chat/chat-commands.ts'
import { holdsFiles } from './chat/composer.ts'
import { start as startLocalTools } from './connections/local-tool-requests.ts'
import { localToolChanges, localToolCommands, localToolsPage } from './connections/local-tools.ts'
import { remoteKeyCommands, remoteKeySubmits, remoteKeysPage } from './connections/remote-keys.ts'
import { clearOwner as clearConversations } from './conversations/checkpoints.ts'
import { runningTask } from './conversations/in-memory.ts'
import { historyCommands, historyInputs, historyKeys, historySubmits } from './history/history-panel.ts'
import { localAiChanges, localAiCommands, localAiPage, localAiSubmits } from './providers/ai-device.ts'
import { followPriority } from './providers/ai-relay-order.ts'
import { aiRelayCommands, aiRelaySubmits, aiRelaysPage } from './providers/ai-relays.ts'
import { session } from './stories/story.ts'
import { storyInputs, storyPage, storyPageCommands, storySubmits } from './stories/story-page.ts'
import { wordCommands } from './stories/story-words.ts'
import { confirmCommands } from './tools/confirm.ts'
import { clearOwner as clearToolRecords } from './tools/records.ts'

/**
 * The keys are route names. The story page compares `state.route` with 'ai-story' before it
 * redraws itself, so renaming that key here alone would stop its updates.
 */
export const pages = {
  'ai-assistant': chatPage,
  'ai-story': storyPage,
  'local-ai-config': localAiPage,
  'admin-ai-config': aiRelaysPage,
  'external-tools': remoteKeysPage,
  'local-external-tools': localToolsPage,
}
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
export const inputs = [...chatInputs, ...historyInputs, ...storyInputs]
export const changes = [...localToolChanges, ...localAiChanges]
export const submits = [...chatSubmits, ...historySubmits, ...remoteKeySubmits, ...localAiSubmits, ...aiRelaySubmits, ...storySubmits]
export const keys = historyKeys

/** Removes what the assistant keeps of an account on this device. */
export const clearOwner = (ownerId: string): Promise<unknown> => Promise.all([clearConversations(ownerId), clearToolRecords(ownerId)])

/** A reply, a story or files would be lost if the page were loaded anew. */
export const isWorking = () => runningTask() !== null || session.status === 'generating' || holdsFiles()

/**
 * Starting the local tools isn't awaited: if it fails, a warning is logged and the chat opens all
 * the same.
 */
export function opened() {
  startLocalTools().catch(error => console.warn('Local tools are not heard', error))
  openChat()
  // Unlike blur, focusout bubbles, so one listener on the document also hears fields in relay
  // forms that are added later. Adding the same function twice has no effect.
  document.addEventListener('focusout', followPriority)
}
