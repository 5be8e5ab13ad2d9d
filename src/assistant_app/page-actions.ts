import type { HostAction } from '../assistant/tool.ts'

/** Opening pages, and looking at what they show. */
export const pageActions: Record<string, HostAction> = {}
