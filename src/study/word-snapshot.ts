/*
 * Builds a plain record of a word or phrase as the page knows it at this moment, from the item
 * itself, its loaded details and the current book. The same function describes an item on the
 * screen and one fetched again from the backend, so the two records have the same shape and can be
 * compared. The question with its options is recorded separately, because it exists only while it
 * is being asked.
 */
import { getLearningItemsByIds } from '../cloud/content.ts'
import { meaningLines } from '../core/meanings.ts'
import { state } from '../core/state.ts'
import { sameItem } from '../engine/items.ts'
import type { StudyItem } from '../engine/types.ts'
import { currentBook, currentBookCode, currentBookTitle, wordContentVersion } from '../learning/current-book.ts'
import { phraseStudyItemFromRow, wordStudyItemFromRow } from '../learning/study-items.ts'
import { detailsOf, warmWordStudyDetails } from '../learning/word-details.ts'
import type { WordReport } from '../private_library/records.ts'
import { favoriteLibraryItem } from '../private_library/target.ts'
import { shownExamples } from './card/examples.ts'
import { detailMeaning } from './card/meaning.ts'
import { shownIpa } from './card/pronunciations.ts'

/** An item as somebody saw it: it goes with a report, and stands beside the item as it is by then. */

interface QuestionSnapshot {
  direction: string
  prompt: string
  option_generator_version: string
  options: {
    /** From 1. */
    order: number
    word_id: string
    display_text: string
    displayed_label: string
    meaning_zh: string
    correct: boolean
  }[]
}

/**
 * The abbreviation has to be followed by a space or the end of the line: `vt. 拿` gives `vt.`,
 * while `number` gives nothing although it begins with n. Case is ignored in matching but kept in
 * the result.
 */
const PART_OF_SPEECH = /^(?:n|v|vt|vi|adj|adv|prep|pron|conj|num|art|aux|modal|int)\.?(?=\s|$)/i

/** The parts of speech with which the lines begin, each once. */
export const partsOfSpeech = (lines: readonly string[]) =>
  [...new Set(lines.flatMap(line => PART_OF_SPEECH.exec(line.trim())?.[0] ?? []))].join('; ')

/** The question on the screen, when it asks for this item. */
export function questionSnapshot(item: StudyItem): QuestionSnapshot | null {
  // Another item's question must not be recorded with this one, so a mismatch gives null, just as
  // no question does.
  const { question } = state.study
  if (!question || !sameItem(question, item)) return null
  return {
    direction: question.direction,
    prompt: question.prompt,
    option_generator_version: question.optionGeneratorVersion,
    options: question.options.map((option, i) => ({
      order: i + 1,
      word_id: option.contentId,
      display_text: option.word,
      displayed_label: option.label,
      meaning_zh: option.meaningLabel,
      correct: sameItem(option, question),
    })),
  }
}

/** Everything that the page knows of an item now. Fails for an item that has no identity. */
export function wordSnapshot(item: StudyItem) {
  // The details may not be there. The lists taken from them are then empty, and the call doesn't
  // wait for them.
  const details = detailsOf(item)
  const meanings = meaningLines({ ...item, meaning: detailMeaning(item) })
  const book = currentBook()
  // The item holds either a list or a single value. A single value becomes a list of one, and an
  // empty one becomes an empty list.
  const own = Array.isArray(item.collocations) ? item.collocations : [item.collocations].filter(Boolean)
  return {
    captured_at: new Date().toISOString(),
    word: item.word,
    raw_word: item.originalWord || item.word,
    meanings,
    part_of_speech: partsOfSpeech(meanings),
    pronunciation: {
      ipa_us: shownIpa(item, 'ipaUs'),
      ipa_uk: shownIpa(item, 'ipaUk'),
    },
    example: shownExamples(item).map(({ english, chinese }) => `${english} ${chinese}`.trim()),
    collocations: [...own, ...(details?.phrases ?? []).map(({ display, meaning_zh, role }) => ({ display, meaning_zh, role }))],
    inflections: (details?.inflections ?? []).map(({ pos, form_type, form_text, is_irregular }) => ({
      pos,
      form_type,
      form_text,
      is_irregular,
    })),
    derivations: (details?.derivations ?? []).map(({ target_word, target_pos, meaning_zh, relation_type }) => ({
      target_word,
      target_pos,
      meaning_zh,
      relation_type,
    })),
    families: (details?.families ?? []).map(({ related_word, relation_type, meaning_zh }) => ({ related_word, relation_type, meaning_zh })),
    source: {
      id: item.bookId || item.phraseBookId || book?.id || '',
      code: item.bookCode || currentBookCode(),
      name: item.bookName || currentBookTitle(),
      content_version: wordContentVersion,
    },
    ...favoriteLibraryItem(item),
  }
}
/**
 * The type follows what `wordSnapshot` returns, so a field added there appears here too.
 * `learning_options` isn't filled by it and has to be added by the caller.
 */
export type WordSnapshot = Partial<ReturnType<typeof wordSnapshot>> & { learning_options?: QuestionSnapshot | null }

/** The item of a report as the backend has it now; null when it has none. */
export async function readCurrentCorrectionSnapshot({ word_id, phrase_id }: Partial<WordReport>): Promise<WordSnapshot | null> {
  // If both a word and a phrase come back, the word is taken.
  const { words, phrases } = await getLearningItemsByIds([word_id], [phrase_id])
  const item = words.length > 0 ? wordStudyItemFromRow(words[0]) : phrases.length > 0 ? phraseStudyItemFromRow(phrases[0]) : null
  if (!item) return null
  // This has to be awaited first: `wordSnapshot` reads the details synchronously and would
  // otherwise record what was there before.
  await warmWordStudyDetails([item], { force: true, waitForFresh: true })
  return wordSnapshot(item)
}
