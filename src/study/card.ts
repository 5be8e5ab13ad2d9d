import { html, type Markup } from '../core/markup.ts'
import type { StudyItem } from '../engine/types.ts'

export const cardMarkup = (_item: StudyItem): Markup => html``

/** Brings the card on the screen up to date when it shows one of these words. */
export function refreshCard(_wordIds?: ReadonlySet<string>) {}
