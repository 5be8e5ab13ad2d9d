import type { HostAction } from '../assistant/tool.ts'
import { manageMemory } from './memory.ts'

/** What is remembered, words to review, and the account itself. */
export const accountActions: Record<string, HostAction> = { manageMemory }
