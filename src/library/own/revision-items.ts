/*
 * Turns the rows of a word book revision into study items. `normalizeWordbookItems` maps each row
 * through `toStudyItem`, which asks `countsFor` what the item counts as and adds the row's own
 * text, match and correction data. When the revision has a full document, `completeFields` lays
 * the matching entry's details on top.
 */
import type { WordbookItemRow } from '../../cloud/wordbooks.ts'
import type { CompleteEntry } from '../../engine/complete-vocabulary.ts'
import { COMPLETE_VOCABULARY_SCHEMA, countsFor } from '../../engine/items.ts'
import { normalizeVocabularyText } from '../../engine/spelling.ts'
import type { StudyItem } from '../../engine/types.ts'

/** Where rows come from. */
interface RevisionContext {
  wordbookId: string
  revisionId: string
  /** The entries of the revision's full document, in its order. */
  completeEntries?: readonly CompleteEntry[] | null
}

/** What a full document adds to an item. */
function completeFields(entry: CompleteEntry): Partial<StudyItem> {
  const { senses, phrases } = entry
  // The entry comes before its senses, so its own sound wins; if that is empty, the first sense
  // that has one supplies it.
  const sounded = [entry, ...senses]
  return {
    completeEntry: entry,
    completeSchema: COMPLETE_VOCABULARY_SCHEMA,
    ipaUk: sounded.find(({ ipa_uk }) => ipa_uk)?.ipa_uk ?? '',
    ipaUs: sounded.find(({ ipa_us }) => ipa_us)?.ipa_us ?? '',
    senses,
    phrases,
    formsInMaterial: entry.forms_in_material,
    examples: senses.flatMap(({ examples, part_of_speech: partOfSpeech, meaning_zh: meaningZh }, senseIndex) =>
      examples.map(example => ({ ...example, senseIndex, partOfSpeech, meaningZh })),
    ),
    annotationOrigin: 'ai',
    reviewStatus: 'pending',
    detailUnavailable: false,
  }
}

/** The study item of a revision's row. */
export function toStudyItem(row: WordbookItemRow, { wordbookId, revisionId, completeEntries }: RevisionContext): StudyItem {
  const { display_text: word, meaning_zh: meaning, match_status: snapshot } = row
  const identity = countsFor(row)
  const own = identity.contentType === 'unmatched'
  // Unmatched when the revision was made, but counted as matched now. Such an item takes the
  // current match status, while `snapshotMatchStatus` keeps the earlier one.
  const relinked = snapshot === 'unmatched' && !own
  // `source_order` counts from 1: row 3 takes `completeEntries[2]`. Without an entry there, the
  // item simply lacks the full fields.
  const complete = completeEntries?.[row.source_order - 1]
  // The order of the spreads matters: an unmatched row is first marked `detailUnavailable: true`,
  // and a full entry, spread last, sets that back to false.
  return {
    ...identity,
    word,
    normalizedLemma: normalizeVocabularyText(word),
    meaning,
    userMeaningZh: meaning,
    sourceOrder: row.source_order,
    userEntryId: row.user_entry_id,
    userWordbookId: wordbookId,
    revisionId,
    revisionItemId: row.revision_item_id,
    officialKey: row.official_key,
    officialText: row.official_text,
    matchStatus: own ? 'unmatched' : relinked ? row.current_match_status : snapshot,
    snapshotMatchStatus: snapshot,
    currentMatchStatus: row.current_match_status,
    currentMatchedWordId: row.current_matched_word_id,
    currentMatchedPhraseId: row.current_matched_phrase_id,
    currentAssociationVersion: row.current_association_version,
    currentMatchedAt: row.current_matched_at,
    correctionId: row.correction_id,
    correctionCount: row.correction_count,
    correctedAt: row.corrected_at,
    originalWord: row.original_display_text,
    originalMeaningZh: row.original_meaning_zh,
    reassociatedFromUnmatched: relinked,
    ...(own && { detailUnavailable: true }),
    ...(row.source_metadata.complete_schema && { completeSchema: row.source_metadata.complete_schema }),
    ...(complete && completeFields(complete)),
  }
}

/**
 * Rows without a content id or text are dropped, so the result can be shorter than `rows`. Look
 * items up by `sourceOrder`, not by index.
 */
export const normalizeWordbookItems = (rows: readonly WordbookItemRow[], context: RevisionContext): StudyItem[] =>
  rows.map(row => toStudyItem(row, context)).filter(item => item.contentId && item.word)
