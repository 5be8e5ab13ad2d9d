import { getPronunciations } from '../../cloud/content.ts'
import type { PronunciationRow } from '../../cloud/content-rows.ts'
import { content, html, type Markup } from '../../core/markup.ts'
import { icon } from '../../core/page/icons.ts'
import { patch } from '../../core/patch.ts'
import { state } from '../../core/state.ts'
import { load, RETRY_DELAY } from '../../core/store/content-cache.ts'
import { cleanEnglishDisplayIpa } from '../../engine/ipa.ts'
import { partOfSpeech } from '../../engine/meaning.ts'
import type { StudyItem } from '../../engine/types.ts'
import { wordContentVersion } from '../../learning/current-book.ts'
import { isRenamed } from '../../learning/word-details.ts'
import { lookupLocalPhonetics } from '../../library/import/material-reader.ts'

/** Word id to the word's pronunciations, the primary ones first; an empty list when it has none. */
const pronunciationCache = new Map<string, readonly PronunciationRow[]>()
const loads = new Map<string, Promise<void>>()
/** After a failure, when to try again. */
const retryAt = new Map<string, number>()

/** An entry of the learner's own that is a form of its official word, or was corrected into another one: “saw” doesn't sound like “see”. */
const isForm = (item: StudyItem) => (Boolean(item.userWordbookId) && item.matchStatus === 'inflection') || isRenamed(item)

/** Whether a word's pronunciations are still to be loaded. Most books bring them along. */
function lacksPronunciations(item: StudyItem): boolean {
  const { contentType, contentId: wordId, ipaUs, ipaUk } = item
  if (contentType !== 'word' || !wordId || wordId.startsWith('pack:') || ipaUs || ipaUk || isForm(item)) return false
  return !pronunciationCache.has(wordId) && (retryAt.get(wordId) ?? 0) <= Date.now()
}

/** Loads a word's pronunciations and shows them wherever the word is on the screen. Never fails. */
export async function ensurePronunciations(item: StudyItem): Promise<void> {
  const { contentId: wordId } = item
  if (!wordId || !lacksPronunciations(item)) return
  if (!loads.has(wordId)) loads.set(wordId, loadPronunciations(wordId, item))
  await loads.get(wordId)
  showPronunciation(item)
}

async function loadPronunciations(wordId: string, item: StudyItem) {
  try {
    const { record, refresh } = await load(`pronunciation:${wordId}`, () => getPronunciations(wordId), {
      version: wordContentVersion,
    })
    pronunciationCache.set(wordId, record.data)
    const renew = (newer: typeof record) => {
      pronunciationCache.set(wordId, newer.data)
      showPronunciation(item)
    }
    refresh?.then(renew).catch(() => {})
  } catch {
    retryAt.set(wordId, Date.now() + RETRY_DELAY)
  } finally {
    loads.delete(wordId)
  }
}

/** How the device's dictionary says words of the learner's own books, by their spelling; null for those that it doesn't know. */
const localPhonetics = new Map<string, { ipaUs: string; ipaUk: string } | null>()

/** Looks up what a word book of the learner's own doesn't tell of a word's sound. Never fails. */
export async function hydrateStudyPhonetics(item: StudyItem): Promise<void> {
  const { contentType, userWordbookId, ipaUs, ipaUk } = item
  const spelling = spellingOf(item)
  if (!userWordbookId || contentType === 'phrase' || (ipaUs && ipaUk) || localPhonetics.has(spelling)) return
  try {
    localPhonetics.set(spelling, await lookupLocalPhonetics(spelling))
    showPronunciation(item)
  } catch {}
}
const spellingOf = ({ completeEntry, word }: StudyItem) => completeEntry?.lemma || word

function showPronunciation(item: StudyItem) {
  for (const line of content().querySelectorAll(`[data-pronunciation="${CSS.escape(item.contentId)}"]`))
    patch(line, compactPronunciationMarkup(item))
}

const ACCENTS = [
  { name: '美', accent: 'US', lang: 'en-US', field: 'ipaUs' },
  { name: '英', accent: 'UK', lang: 'en-GB', field: 'ipaUk' },
] as const

/** How an item is pronounced in American or British English, as it is shown; empty when that isn't known. “record v. 录音” has the verb's sound. */
export function shownIpa(item: StudyItem, field: 'ipaUs' | 'ipaUk'): string {
  const accent = ACCENTS.find(row => row.field === field)?.accent
  const rows = isForm(item) ? undefined : pronunciationCache.get(item.contentId)
  const inAccent = rows?.filter(found => found.accent.toUpperCase() === accent) ?? []
  const part = partOfSpeech(item)
  const row = inAccent.find(({ part_of_speech: name }) => part && name?.startsWith(part)) ?? inAccent[0]
  return cleanEnglishDisplayIpa(row?.ipa || item[field] || localPhonetics.get(spellingOf(item))?.[field])
}

/** A word's transcriptions; each of them can be heard. */
export function compactPronunciationMarkup(item: StudyItem): Markup {
  const known = ACCENTS.flatMap(({ name, lang, field }) => {
    const ipa = shownIpa(item, field)
    return ipa
      ? html`<button type="button" data-speak="${item.word}" data-accent="${lang}">${name} <span>/${ipa}/</span>${icon('speaker', 'small')}</button>`
      : []
  })
  if (known.length > 0) return html`${known}`
  if (item.contentType === 'word' && !item.userWordbookId) return html`<span class="muted">暂无音标</span>`
  return html`<button type="button" data-speak="${item.word}" data-accent="${state.settings.accent}">朗读${icon('speaker', 'small')}</button>`
}
