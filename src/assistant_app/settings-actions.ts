import type { HostAction } from '../assistant/tool.ts'

/** Settings, and files to save or to print. */
export const settingsActions: Record<string, HostAction> = {}
