import type { HostAction } from '../assistant/tool.ts'

/** The assistant's work on the learner's articles. */
export const articleActions: Record<string, HostAction> = {}
