import type { Command } from '../core/commands.ts'

export function renderBooks() {}

export const bookCommands: Command[] = []
