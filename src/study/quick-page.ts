import type { Command } from '../core/commands.ts'
import type { StudyItem } from '../engine/types.ts'

export function renderQuick() {}

/** An item of the list by its content id. */
export const quickWordById = (_id: unknown): StudyItem | undefined => undefined

/** Opens the page whose number was typed. */
export function commitQuickPageInput(_input: HTMLInputElement) {}

export const quickCommands: Command[] = []
export const quickInputs: Command[] = []
/** Keys on the page: a row's actions, the search, the page number. True when the key was used. */
export const handleQuickKey = (_event: KeyboardEvent): boolean => false
