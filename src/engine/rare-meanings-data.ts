/*
 * Supplies empty tables of rare senses and of lookup meanings.
 */
import type { LookupSenses, RareMeanings } from './rare-meanings.ts'

export const RARE_MEANINGS: RareMeanings = {}
export const LOOKUP_SENSES: LookupSenses = {}
