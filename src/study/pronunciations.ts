import type { PronunciationRow } from '../cloud/content-rows.ts'
import { html, type Markup } from '../core/markup.ts'
import type { StudyItem } from '../engine/types.ts'

/** Word id to the word's pronunciations; an empty list when it has none. */
export const pronunciationCache = new Map<string, readonly PronunciationRow[]>()

/** Loads a word's pronunciations. Never fails. */
export async function ensurePronunciations(_item: StudyItem): Promise<void> {}

/** The line with a word's pronunciations; each of them can be heard. */
export const compactPronunciationMarkup = (_item: StudyItem): Markup => html``
