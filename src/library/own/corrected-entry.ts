import type { CompleteEntry, CompleteSense } from '../../engine/complete-vocabulary.ts'
import { LINE_LABEL } from '../../engine/rare-meanings.ts'
import { normalizeVocabularyDisplay, normalizeVocabularyText } from '../../engine/spelling.ts'
import { completeVocabularyMeaning, LIMITS } from '../import/complete-entry.ts'

/** Full entries that get another text or another meaning, and keep what else is known of them. */

/** Whether an entry's lemma is written like the entry itself. */
export const isLemma = ({ lemma, display }: CompleteEntry) => normalizeVocabularyText(lemma) === normalizeVocabularyText(display)

/** Another way to write the entry. Its lemma goes with it, unless that was written differently. */
export function renameCompleteEntry(entry: CompleteEntry, written: string, withLemma = isLemma(entry)) {
  entry.display = normalizeVocabularyDisplay(written)
  if (withLemma) entry.lemma = entry.display
}

export const PENDING = { review_status: 'pending', review_note: '' } as const
export const newSense = (): CompleteSense => ({
  part_of_speech: '',
  meaning_zh: '',
  ipa_uk: '',
  ipa_us: '',
  examples: [],
  annotation_origin: 'ai',
  ...PENDING,
})

/**
 * The senses for a meaning, of which each line is one. A sense keeps its examples as long as its meaning or its part of speech stays; when only
 * one is left, it has those of all.
 */
function sensesFor(meaning: string, before: readonly CompleteSense[]): CompleteSense[] {
  const others = [...before]
  const take = (isMeant: (sense: CompleteSense) => boolean) => {
    const at = others.findIndex(isMeant)
    return at < 0 ? undefined : others.splice(at, 1)[0]
  }
  const lines = meaning.split('\n').flatMap(line => line.trim() || [])
  const unchanged = lines.map(line => take(sense => completeVocabularyMeaning({ senses: [sense] }) === line))
  const all = { ...before[0], examples: before.flatMap(({ examples }) => examples).slice(0, LIMITS.examples) }
  return lines.map((line, i) => {
    if (unchanged[i]) return unchanged[i]
    // Documents have labels that no list knows.
    const label = before.find(({ part_of_speech: own }) => line.startsWith(`${own} `))?.part_of_speech ?? LINE_LABEL.exec(line)?.[0] ?? ''
    const part_of_speech = label.trim()
    const meaning_zh = line.slice(label.length).trim()
    const same = take(sense => sense.meaning_zh === meaning_zh) ?? take(sense => sense.part_of_speech === part_of_speech)
    return { ...(same ?? (lines.length === 1 ? all : newSense())), part_of_speech, meaning_zh }
  })
}

/** The entry as its maker has corrected it. */
export function correctedEntry(entry: CompleteEntry, written: string, meaning: string): CompleteEntry {
  const corrected = structuredClone(entry)
  if (written !== entry.display) renameCompleteEntry(corrected, written)
  if (meaning !== completeVocabularyMeaning(entry)) corrected.senses = sensesFor(meaning, corrected.senses)
  return corrected
}
