import '../styles/rooms.css'
import './assistant-app.css'
import { localAiChanges, localAiCommands, localAiPage, localAiSubmits } from './ai-device.ts'
import { followPriority } from './ai-relay-order.ts'
import { aiRelayCommands, aiRelaySubmits, aiRelaysPage } from './ai-relays.ts'

export const pages = { 'local-ai-config': localAiPage, 'admin-ai-config': aiRelaysPage }
export const clicks = [...localAiCommands, ...aiRelayCommands]
export const changes = localAiChanges
export const submits = [...localAiSubmits, ...aiRelaySubmits]

export function opened() {
  document.addEventListener('focusout', followPriority)
}
