/*
 * Holds the cases that `countsFor` is tested with: entries with their saved and current links,
 * each beside the type and id it counts for. The helper fills links left out with null, so a case
 * names only those that matter to it.
 */
import { id } from '../../tests/support/ids.ts'
import type { EntryLinks } from './items.ts'
import type { ContentType } from './types.ts'

/**
 * Separate ids let an expected id tell which link was taken; `later` appears only among current
 * matches.
 */
const [entry, word, phrase, later] = [1, 2, 3, 4].map(id)
const links = (
  match_status: EntryLinks['match_status'],
  [matched_word_id, matched_phrase_id]: (string | null)[],
  [current_matched_word_id, current_matched_phrase_id]: (string | null)[],
): EntryLinks => ({
  user_entry_id: entry!,
  match_status,
  matched_word_id: matched_word_id ?? null,
  matched_phrase_id: matched_phrase_id ?? null,
  current_matched_word_id: current_matched_word_id ?? null,
  current_matched_phrase_id: current_matched_phrase_id ?? null,
})

/** What entries count for, on devices and in the database. */
export const ENTRY_LINKS: [name: string, links: EntryLinks, contentType: ContentType, contentId: string][] = [
  ['linked to a word', links('exact', [word!], []), 'word', word!],
  ['linked to a phrase, while its text means a word today', links('manual', [null, phrase!], [later!]), 'phrase', phrase!],
  ['linked to nothing', links('unmatched', [], []), 'unmatched', entry!],
  ['linked to nothing, and a word since', links('unmatched', [], [later!]), 'word', later!],
  ['linked to nothing, and a phrase since', links('unmatched', [], [null, phrase!]), 'phrase', phrase!],
  ['whose link was declined', links('manual', [], [later!]), 'unmatched', entry!],
]
