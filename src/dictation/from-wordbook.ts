/*
 * Turns the favourites of a personal word book into the draft of a new word book, or into the
 * source of a dictation paper. Both ways start in `prepare`, which reads the favourites and hands
 * them on together with a check that the account and the sheet are still the same. The favourites
 * then become entries, and what they lack is filled in from two look-ups that give empty results
 * when they fail. The word book merges entries of the same text, while the paper keeps them apart
 * and drops those without a word or a meaning. Each way asks the check again after its last wait,
 * before it hands anything on.
 */
import { getLearningItemsByIds, getUnmatchedLearningItemsByIds } from '../cloud/content.ts'
import { previewUserVocabularyMatches } from '../cloud/wordbooks.ts'
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { busyButton } from '../core/forms.ts'
import { closeDialog, pinDialog } from '../core/page/dialogs.ts'
import { toast } from '../core/page/display.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { pinAccount } from '../core/pin.ts'
import { openRoom } from '../core/rooms.ts'
import { signedInId } from '../core/state.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import { normalizeVocabularyDisplay, normalizeVocabularyText } from '../engine/spelling.ts'
import type { ItemIdentity } from '../engine/types.ts'
import { isUuid } from '../engine/uuid.ts'
import { currentStudyContentByIdentity } from '../learning/item-content.ts'
import { processedStudyDay } from '../learning/study-day.ts'
import { beginWordbook } from '../library/import/begin-wordbook.ts'
import { emptyDraft, restoreImportDrafts } from '../library/import/import-draft.ts'
import { importEntries } from '../library/import/import-entry.ts'
import { meaningInOneLine } from '../library/import/pasted-list.ts'
import {
  lexicalTypeOf,
  normalizePreviewMatches,
  type VocabularyImportItem,
  type VocabularyMatch,
} from '../library/import/vocabulary-rows.ts'
import type { PersonalWordbook } from '../private_library/books.ts'
import { getPersonalWordbookItems } from '../private_library/favourite-lists.ts'
import type { Favorite } from '../private_library/records.ts'
import { personalWordbookById } from '../private_library/wordbook-view.ts'
import { changeDictationDraft, currentDictationDraft } from './draft.ts'
import type { PaperItem } from './paper.ts'
import { setCustomSelection, setTeacherDictationSource } from './source.ts'

/** What a book of favourites can become: a word book of the learner's own, or a dictation paper. */

/** A favourite on its way, with what it is known by; without an id when only a dictionary knows it. */
interface Entry extends VocabularyImportItem {
  identity: ItemIdentity | null
}
type MatchedEntry = Entry & VocabularyMatch

function identityOf({ content_type: contentType, word_id, phrase_id, user_entry_id }: Favorite): ItemIdentity | null {
  const contentId = contentType === 'word' ? word_id : contentType === 'phrase' ? phrase_id : user_entry_id
  // A missing or malformed id gives null, and the favourite is then looked up by its text instead
  // of its id.
  return isUuid(contentId) ? { contentType, contentId } : null
}

/** `once`: those of the same word become one, with all that they mean. */
function entriesOf(favorites: readonly Favorite[], once: boolean): Entry[] {
  const seen = new Map<string, Entry>()
  const entries: Entry[] = []
  for (const [i, favorite] of favorites.entries()) {
    const inputText = normalizeVocabularyDisplay(favorite.display_text)
    const normalizedText = normalizeVocabularyText(inputText)
    // A favourite whose text comes to nothing is skipped, so there can be fewer entries than
    // favourites.
    if (!normalizedText) continue
    const identity = identityOf(favorite)
    const known = identity && currentStudyContentByIdentity(identity)
    const meaningZh = favorite.meaning_zh.trim() || known?.meaning.trim() || ''
    // Without `once` this is false, and repeated words stay separate entries.
    const same = once && seen.get(normalizedText)
    if (same) {
      // `same` is the very object that already stands in `entries`, so changing it here is enough.
      // A meaning that is already part of the text isn't added again, and an empty one counts as
      // part of any text. The filter keeps a line break from leading when the first favourite had
      // no meaning. Order and identity stay those of the first.
      if (!same.meaningZh.includes(meaningZh)) same.meaningZh = [same.meaningZh, meaningZh].filter(Boolean).join('\n')
      continue
    }
    const entry = {
      sourceOrder: entries.length + 1,
      lineNumber: i + 1,
      inputText,
      normalizedText,
      lexicalType: lexicalTypeOf(normalizedText),
      meaningZh,
      identity,
    }
    seen.set(normalizedText, entry)
    entries.push(entry)
  }
  return entries
}

/** The backend's meanings of these items. */
async function meaningsOf(items: readonly ItemIdentity[]): Promise<Map<string, string>> {
  const idsOf = (type: string) => items.filter(({ contentType }) => contentType === type).map(({ contentId }) => contentId)
  const nothing = { words: [], phrases: [] }
  // Each call has its own catch, so a failure of one leaves the meanings of the other usable.
  const [{ words, phrases }, own] = await Promise.all([
    getLearningItemsByIds(idsOf('word'), idsOf('phrase')).catch(() => nothing),
    getUnmatchedLearningItemsByIds(idsOf('unmatched')).catch(() => []),
  ])
  // The keys have to look like those of `studyItemCacheKey`, by which the caller finds a meaning
  // again.
  return new Map([
    ...words.map(row => [`word:${row.word_id}`, row.raw_meaning ?? ''] as const),
    ...phrases.map(row => [`phrase:${row.phrase_id}`, row.meaning_zh ?? ''] as const),
    ...own.map(row => [`unmatched:${row.user_entry_id}`, row.meaning_zh ?? ''] as const),
  ])
}

/** The favourites with their meanings and what official content they are. What can't be looked up is left as it is. `all`: every one is matched, once. */
async function readPersonalWordbookExportItems(favorites: readonly Favorite[], all = false): Promise<MatchedEntry[]> {
  const entries = entriesOf(favorites, all)
  // Unless all are wanted, only an entry that lacks a meaning or an identity is worth asking
  // about.
  const asked = entries.filter(({ meaningZh, identity }) => all || !meaningZh || !identity)
  const texts = asked.map(({ inputText, lexicalType }) => ({ input_text: inputText, lexical_type: lexicalType }))
  // The two look-ups run side by side. Meanings are fetched by id only for entries that have an
  // identity but no meaning; the rest yield an empty list and fall out of the `flatMap`.
  const [meanings, rows] = await Promise.all([
    meaningsOf(entries.flatMap(({ meaningZh, identity }) => (meaningZh || !identity ? [] : identity))),
    texts.length > 0 ? previewUserVocabularyMatches(texts).catch(() => []) : [],
  ])
  // Found again by text, so repeated entries of one word share a match.
  const matches = new Map(normalizePreviewMatches(asked, rows).map(match => [match.normalizedText, match]))
  return entries.map(entry => {
    // An entry that wasn't asked about still needs the fields of a match, and gets them from a
    // match against no rows.
    const match = matches.get(entry.normalizedText) ?? normalizePreviewMatches([entry], [])[0]
    const known = (entry.identity && meanings.get(studyItemCacheKey(entry.identity))) || ''
    // `entry` is spread after `match`, so its own text, order and identity win. The meaning is the
    // first that isn't empty: the favourite's own, then the backend's for its id, then the
    // official one of the match.
    return linkedToItself({ ...match, ...entry, meaningZh: entry.meaningZh || known.trim() || match.officialMeaningZh })
  })
}

/** A favourite that is official content stays that, whatever the look-up has found. */
function linkedToItself(entry: MatchedEntry): MatchedEntry {
  const { identity, matchStatus, inputText: displayText, meaningZh } = entry
  // Steps in only where the look-up ended as unmatched. A match that it did find is left as it is,
  // and so is an entry of the learner's own.
  if (matchStatus !== 'unmatched' || !identity || identity.contentType === 'unmatched') return entry
  const { contentType: targetType, contentId: targetId } = identity
  const status = targetType === 'phrase' ? 'phrase' : 'exact'
  const candidate = { targetType, targetId, matchStatus: status, displayText, meaningZh, confidence: 1 } as const
  // The favourite's own content goes before the other candidates and fills just one of the two
  // ids: a word gets `matchedWordId` and the status `exact`, a phrase `matchedPhraseId` and
  // `phrase`.
  return {
    ...entry,
    matchStatus: status,
    matchedWordId: targetType === 'word' ? targetId : null,
    matchedPhraseId: targetType === 'phrase' ? targetId : null,
    candidates: [candidate, ...entry.candidates],
  }
}

/** Reads a book's favourites while its button waits, and goes on with them unless the reader has closed the sheet. */
async function prepare(
  button: HTMLElement,
  go: (book: PersonalWordbook, favorites: readonly Favorite[], current: () => boolean) => unknown,
) {
  const book = personalWordbookById(button.dataset.wordbookId)
  if (!book) return
  // Both are pinned before the first wait; pinned later, they would take a change during the wait
  // for the normal state.
  const [account, sheet] = [pinAccount(), pinDialog(button)]
  const current = () => account() && sheet()
  const release = busyButton(button, '正在准备...')
  try {
    const favorites = await getPersonalWordbookItems(book.id)
    // From here on a closed sheet or another account ends the work without a message, for errors
    // too. The button is released in either case.
    if (!current()) return
    if (favorites.length === 0) toast('当前单词本没有可导出的词条')
    else await go(book, favorites, current)
  } catch (error) {
    if (current()) toast(`准备失败：${failureText(error, '请稍后重试')}`)
  } finally {
    release()
  }
}

const NAMELESS = '收藏单词'

/** Makes a word book of them, which can be looked through before it is saved. */
export const prepareUserWordbookFromPersonalWordbook = (button: HTMLElement) =>
  prepare(button, async (book, favorites, current) => {
    // The room and the stored drafts are awaited along with the entries, so `beginWordbook` runs
    // after all three. A failure to open the room or restore the drafts lands in the catch of
    // `prepare`.
    const [entries] = await Promise.all([readPersonalWordbookExportItems(favorites, true), openRoom('library'), restoreImportDrafts()])
    if (!current()) return
    if (entries.length === 0) return toast('当前单词本没有可导出的词条')
    // The identity is taken off, since the import knows entries by their match. An entry that
    // still has no meaning gets a placeholder text.
    const items = importEntries(
      entries.map(({ identity, ...entry }) => ({ ...entry, meaningZh: meaningInOneLine(entry.meaningZh) || '待补充释义' })),
    ).map(entry => ({ ...entry, from: entry.inputText }))
    // What they mean may be looked up, and isn't always found.
    const said = new Map(items.map(({ inputText }) => [inputText, { inputText, meaningZh: '', whole: '' }]))
    beginWordbook({ ...emptyDraft(book.id), said, title: book.name.trim() || NAMELESS, items })
    if (entries.length < favorites.length) toast(`${favorites.length - entries.length} 个相同的词条已合并`)
  })

/** What a paper asks: the favourite itself, or the official content that it turned out to be. */
function paperItemOf({ identity, inputText: word, meaningZh: meaning, matchedWordId, matchedPhraseId }: MatchedEntry): PaperItem {
  // With neither an identity nor a match, the item becomes a phrase with an empty id. `targetOf`
  // finds no target for that, so an offline paper can hold it and an online one can't.
  const contentId = matchedWordId ?? matchedPhraseId ?? ''
  return { ...(identity ?? { contentType: matchedWordId ? 'word' : 'phrase', contentId }), word, meaning }
}

/** Takes them to the page on which papers are made. */
export const prepareDictationFromPersonalWordbook = (button: HTMLElement) =>
  prepare(button, async (book, favorites, current) => {
    const entries = await readPersonalWordbookExportItems(favorites)
    if (!current()) return
    const items = entries.map(paperItemOf).filter(({ word, meaning }) => word && meaning)
    if (items.length === 0) return toast('当前单词本没有可出题的词条')
    closeDialog(button)
    // Read before the source changes and written back after it, so these four settings carry over
    // to the new selection. Title and range are not among them.
    const { outputMode, direction, answerPolicy, openAt } = currentDictationDraft()
    const label = book.name.trim() || NAMELESS
    // Keeps letters, digits, underscores and hyphens of the id, twelve at most: `ab:12/cd` would
    // give `favorite_ab12cd`.
    const bookCode = `favorite_${book.id.replace(/[^\w-]/g, '').slice(0, 12)}`
    setTeacherDictationSource(null)
    setCustomSelection({ ownerId: signedInId(), items, day: processedStudyDay(), source: 'favorite', label, bookCode })
    changeDictationDraft({ outputMode, direction, answerPolicy, openAt })
    navigateTo('export')
  })

export const wordbookExportCommands: Command[] = [
  { on: '[data-action="create-wordbook-from-personal-wordbook"]', run: prepareUserWordbookFromPersonalWordbook },
  { on: '[data-action="dictation-from-personal-wordbook"]', run: prepareDictationFromPersonalWordbook },
]
