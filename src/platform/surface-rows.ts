import { meaningLines } from '../core/meanings.ts'
import { state } from '../core/state.ts'
import { cleanEnglishDisplayIpa } from '../engine/ipa.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import type { ContentType, ItemIdentityKey, StudyItem } from '../engine/types.ts'
import { currentBookTitle } from '../learning/current-book.ts'
import { isPrivateStudyContent, type ProgressEntryRecord, progressFor } from '../learning/progress.ts'

/** A word as the phone's home screen shows it. */
export interface LearningSurfaceRow {
  contentType: ContentType
  contentId: string
  display: string
  meaning: string
  /** Between slashes, or empty. */
  ipa: string
  /** The title of its book. */
  source: string
  /** 0 when it was never studied. */
  dueAt: number
  /** Belongs to the account alone. */
  privateContent: boolean
}

const LONGEST = { display: 160, meaning: 240, ipa: 120, source: 120 }

/** In the accent that the learner has chosen, where it is known. */
export function learningSurfaceIpa({ ipaUs, ipaUk, ipa }: StudyItem): string {
  const text = cleanEnglishDisplayIpa((state.settings.accent === 'en-GB' ? ipaUk || ipaUs : ipaUs || ipaUk) || ipa)
  return text && `/${text.slice(0, LONGEST.ipa)}/`
}

const learningSurfaceMeaning = (item: StudyItem) => meaningLines(item).join('；').replace(/\s+/g, ' ').trim().slice(0, LONGEST.meaning)

/**
 * The rows of the items, each item once. `known`: progress that is at hand; other items' is looked up. `seen`: what has a row already, so
 * that a long list can be made in parts.
 */
export function learningSurfaceQueue(
  items: readonly StudyItem[],
  known: readonly Pick<ProgressEntryRecord, 'identity' | 'progress'>[] = [],
  seen = new Set<ItemIdentityKey>(),
): LearningSurfaceRow[] {
  const progressOf = new Map(known.map(({ identity, progress }) => [identity.cacheKey, progress]))
  const book = currentBookTitle()
  return items.flatMap(item => {
    const key = studyItemCacheKey(item)
    const display = item.word.trim().slice(0, LONGEST.display)
    if (!key || !display || seen.has(key)) return []
    seen.add(key)
    return {
      contentType: item.contentType,
      contentId: item.contentId,
      display,
      meaning: learningSurfaceMeaning(item),
      ipa: learningSurfaceIpa(item),
      source: (item.bookName || item.userWordbookTitle || book).trim().slice(0, LONGEST.source),
      dueAt: (progressOf.get(key) ?? progressFor(item))?.nextDue ?? 0,
      privateContent: isPrivateStudyContent(item),
    }
  })
}

// Whether the content is still the same, whatever was learned meanwhile: FNV-1a

const mix = (hash: number, unit: number) => Math.imul(hash ^ unit, 16777619)

/** Goes on from the fingerprint of the rows before. */
export function fingerprintFrom(before: number, rows: readonly LearningSurfaceRow[]): number {
  let hash = before
  for (const { contentType, contentId, display, meaning, ipa, source, privateContent } of rows) {
    const text = [contentType, contentId, display, meaning, ipa, source, privateContent ? '1' : '0'].join('\u0001')
    for (let i = 0; i < text.length; i += 1) hash = mix(hash, text.charCodeAt(i))
    hash = mix(hash, 255)
  }
  return hash
}
export const NO_ROWS = 2166136261
export const fingerprintText = (hash: number) => (hash >>> 0).toString(36)
