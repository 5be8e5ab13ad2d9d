/*
 * Exposes the wordbook removal commands as clicks, with no pages.
 */
import { removalCommands } from './wordbook-removal.ts'

export const pages = {}
export const clicks = removalCommands
