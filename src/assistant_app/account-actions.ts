import type { HostAction } from '../assistant/tool.ts'

/** What is remembered, words to review, and the account itself. */
export const accountActions: Record<string, HostAction> = {}
