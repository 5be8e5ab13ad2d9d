import { meaningLines } from '../../core/meanings.ts'
import * as rareMeanings from '../../engine/rare-meanings.ts'
import { LINE_LABEL, RARE_MARKER, splitOutsideBrackets } from '../../engine/rare-meanings.ts'
import type { StudyItem } from '../../engine/types.ts'
import { wordDetailCache } from '../../learning/word-details.ts'
import { completeVocabularyMeaning } from '../../library/import/complete-entry.ts'

/** What a word means beyond its book: the book's meaning, and what the word's details add to it. */

const LABELS: Record<string, string> = {
  noun: 'n.',
  verb: 'v.',
  adjective: 'adj.',
  adverb: 'adv.',
  preposition: 'prep.',
  pronoun: 'pron.',
  conjunction: 'conj.',
  interjection: 'int.',
  determiner: 'det.',
  numeral: 'num.',
  ordinal: 'ord.',
  linking_verb: 'vlink.',
  modal_verb: 'modal.',
  auxiliary_verb: 'aux.',
  abbreviation: 'abbr.',
  usage: 'usage.',
  idiom_usage: 'idm.',
  article: 'art.',
}

/** Full names, several joined by "+", as word lists abbreviate them. */
export const partOfSpeechLabel = (name: string) =>
  name
    .split('+')
    .flatMap(part => LABELS[part.trim()] ?? [])
    .join('/')

const prefixOf = (line: string) => LINE_LABEL.exec(line)?.[0] ?? ''

/** A sense as it is compared. */
export const senseKey = (text: string) =>
  text
    .normalize('NFKC')
    .replace(LINE_LABEL, '')
    .replace(RARE_MARKER, '')
    .replace(/[\s\p{P}\p{S}]/gu, '')
    .toLowerCase()

export const sensesOf = (text: string) =>
  splitOutsideBrackets(text, '；;，,、')
    .map(sense => sense.trim())
    .filter(sense => senseKey(sense))

/** The meaning that the card shows, a line for each part of speech. The options and the book keep the book's own. */
export function detailMeaning(item: StudyItem): string {
  const { contentType, contentId, completeEntry, correctionCount, dictionaryMeaning = '' } = item
  const meaning = (completeEntry && !correctionCount && completeVocabularyMeaning(completeEntry)) || item.meaning
  if (contentType !== 'word' || item.userEntryId || item.userWordbookId || item.sourceMeaningOnly) return meaning
  const senses = rareMeanings.detailSenses(item, wordDetailCache.get(contentId)?.senses)
  const details = senses.map(({ part_of_speech, meaning_zh }) => `${partOfSpeechLabel(part_of_speech)} ${meaning_zh}`.trim())
  const sources = [meaning, ...details, dictionaryMeaning]
  if (rareMeanings.has(item)) return rareMeanings.merge(item, sources)

  const labels = new Set(
    meaning
      .split('\n')
      .map(line => prefixOf(line.trim()).trim())
      .filter(Boolean),
  )
  const [only = ''] = labels.size === 1 ? labels : []
  const seen = new Set<string>()
  const lines = sources
    .flatMap(source => source.split('\n'))
    .flatMap(line => meaningLines(line))
    .flatMap(group => {
      const prefix = prefixOf(group)
      const label = prefix.trim() || only
      const added = sensesOf(group.slice(prefix.length).replace(RARE_MARKER, '')).filter(sense => isNew(label, senseKey(sense), seen))
      const rare = RARE_MARKER.test(group.slice(prefix.length)) ? '僻：' : ''
      return added.length > 0 ? `${label} ${rare}${added.join('；')}`.trim() : []
    })
  return lines.join('\n') || meaning
}

/** Each sense is shown once for a part of speech; without one, once at all. */
function isNew(label: string, key: string, seen: Set<string>): boolean {
  const name = ['vi.', 'vt.', 'vlink.'].includes(label) ? 'v.' : label
  if (seen.has(`${name}:${key}`) || seen.has(`:${key}`) || (!name && seen.has(key))) return false
  seen.add(`${name}:${key}`)
  seen.add(key)
  return true
}
