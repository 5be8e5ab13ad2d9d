import type { Command } from '../core/commands.ts'

/** Runs the start of a session for a button, once at a time. */
export async function runStudyButton(button: HTMLElement | null, action: () => Promise<unknown>): Promise<void> {}

export const studyStartCommands: Command[] = []
export const addMoreCommands: Command[] = []
