import type { HostAction } from '../assistant/tool.ts'

/** Word books and studying, as the assistant opens them. */
export const studyActions: Record<string, HostAction> = {}
