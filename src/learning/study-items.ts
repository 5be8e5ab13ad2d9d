/*
 * Turns backend and library rows into the one item shape that study code works with, whichever of
 * the three content types they hold. Words and phrases borrow what their row lacks from the
 * current book, so the result depends on which book is open at the call; entries of a user's own
 * book borrow nothing. Empty text and zero count as missing throughout the fallbacks.
 */
import type { PhraseItemRow, UnmatchedItemRow } from '../cloud/content-rows.ts'
import { cleanEnglishDisplayIpa } from '../engine/ipa.ts'
import { keyOf } from '../engine/items.ts'
import { meaningOf } from '../engine/rare-meanings.ts'
import type { StudyItem } from '../engine/types.ts'
import { BOOKS, currentBook, currentBookCode, currentBookTitle, officialBookDisplayName } from './current-book.ts'

/** A word as the backend's views, the guest library and other screens' queries give it; each names only some of the columns. */
export interface WordRow {
  word_id: string
  wordbook_id?: string | null
  book_code?: string | null
  wordbook_code?: string | null
  book_name?: string | null
  lemma?: string | null
  raw_word?: string | null
  normalized_lemma?: string | null
  word_key?: string | null
  raw_meaning?: string | null
  meaning_policy?: string | null
  source_meaning_only?: boolean | null
  exampleEn?: string | null
  exampleZh?: string | null
  ipa_us?: string | null
  ipa_uk?: string | null
  /**
   * An order of 12 here and a sequence of 3 give sourceOrder 12 and position 3. Without the
   * sequence both are 12, and without either both are the row's index plus one.
   */
  source_order?: number | null
  sequence_order?: number | null
}
export type PhraseRow = Partial<PhraseItemRow>

const VERBATIM = 'source_verbatim'

/** The study item of an official word. What the row doesn't tell of its book is taken from the current one. */
export function wordStudyItemFromRow(row: WordRow, index = 0): StudyItem {
  const book = currentBook()
  // The row's own code goes first, because the meaning policy is looked up by it: a word from
  // another book follows that book's policy, not the current one's.
  const bookCode = row.book_code || row.wordbook_code || currentBookCode()
  const policy = BOOKS.find(({ code }) => code === bookCode)?.metadata?.meaning_policy
  // One of the three is enough. A false in the row can't lift the policy of its book.
  const sourceMeaningOnly = row.meaning_policy === VERBATIM || Boolean(row.source_meaning_only) || policy === VERBATIM
  const item: StudyItem = {
    contentType: 'word',
    contentId: String(row.word_id || ''),
    bookId: row.wordbook_id || book?.id || '',
    bookCode,
    bookName: officialBookDisplayName(row.book_name || currentBookTitle()),
    word: row.lemma || row.raw_word || '',
    normalizedLemma: row.normalized_lemma || row.word_key || row.lemma || row.raw_word || '',
    meaning: row.raw_meaning || '',
    sourceMeaningOnly,
    example: '',
    exampleEn: row.exampleEn || '',
    exampleZh: row.exampleZh || '',
    collocations: [],
    ipaUs: row.ipa_us ? cleanEnglishDisplayIpa(row.ipa_us) : '',
    ipaUk: row.ipa_uk ? cleanEnglishDisplayIpa(row.ipa_uk) : '',
    sourceOrder: row.source_order || index + 1,
    position: row.sequence_order || row.source_order || index + 1,
  }
  // Done last, since the lookup takes the whole item along with the row's meaning.
  item.meaning = meaningOf(item, item.meaning)
  return item
}

/** The study item of an official phrase. */
export function phraseStudyItemFromRow(row: PhraseRow, index = 0): StudyItem {
  const display = row.display || ''
  const book = currentBook()
  // Not every kind of book has these fields. The defaults cover only undefined, so a null is
  // turned into empty text further down.
  const { exam = '', level = '' } = book && 'exam' in book ? book : {}
  const position = row.sequence || index + 1
  return {
    contentType: 'phrase',
    contentId: String(row.phrase_id || ''),
    word: display,
    normalizedLemma: row.normalized || row.phrase_key || display,
    phraseKey: row.phrase_key || '',
    meaning: row.meaning_zh || '',
    example: '',
    exampleEn: row.example_en || '',
    exampleZh: row.example_zh || '',
    collocations: [],
    ipaUs: '',
    ipaUk: '',
    sourceOrder: position,
    position,
    phraseBookId: row.phrase_book_id || book?.id,
    bookCode: row.book_code || currentBookCode(),
    bookName: officialBookDisplayName(row.book_name || currentBookTitle()),
    bookExam: row.book_exam || exam || '',
    bookLevel: row.book_level || level || '',
  }
}

/** An entry of a user's word book that no official word matches. */
export function entryStudyItemFromRow(row: UnmatchedItemRow): StudyItem {
  // The shown text also makes the key below, under which older progress of an unmatched entry is
  // looked for.
  const word = row.display_text || row.input_text
  // The entry's id stands twice: as contentId it names the progress entry, and as userEntryId,
  // together with the word book's id, it is compared with the source that progress came from.
  return {
    contentType: 'unmatched',
    contentId: row.user_entry_id,
    userEntryId: row.user_entry_id,
    userWordbookId: row.user_wordbook_id,
    revisionId: row.revision_id,
    word,
    normalizedLemma: keyOf(word),
    meaning: row.meaning_zh,
    sourceOrder: 0,
  }
}
