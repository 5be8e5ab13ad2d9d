import { markUnsent, moveMark } from '../core/outbox.ts'
import { state } from '../core/state.ts'
import { keyOf, privateWordbookSourceFromProgress } from '../engine/items.ts'
import { textOf } from '../engine/loose.ts'
import { deriveMasteryStage, identityFields, localProgressStateClock } from '../engine/progress.ts'
import type { ContentType, ItemIdentity, ItemIdentityKey, MasteryStage, ProgressEntry, StudyItem } from '../engine/types.ts'
import { WORDS } from './current-book.ts'
import { isManualMastered } from './mastery.ts'

export { privateWordbookSourceFromProgress }

/** An item, or its identity alone. Only its text finds what older copies keep under it. */
export type KnownItem = ItemIdentity & Partial<Pick<StudyItem, 'normalizedLemma' | 'word'>>

export interface ProgressIdentity extends ItemIdentity {
  cacheKey: ItemIdentityKey
}

/** An entry of the progress map. Lists of them keep the map's order where nothing else decides. */
export interface ProgressEntryRecord {
  key: string
  progress: ProgressEntry
  identity: ProgressIdentity
}

/** The text under which an item can be found: in lower case. */
export const wordKeyOf = ({ normalizedLemma, word }: Partial<KnownItem>): string => keyOf(normalizedLemma || word)

const PREFIX: Record<ContentType, string> = { word: 'id:', phrase: 'phrase:', unmatched: 'unmatched:' }

/** The key of an item's entry in the progress map. */
export const progressStateKey = ({ contentType, contentId }: ItemIdentity): string => progressKeyOf(contentType, contentId)
export const progressKeyOf = (type: ContentType, id: string) => PREFIX[type] + id

/** What the progress map has under a key. */
export const entryAt = (key: string): ProgressEntry | null => (Object.hasOwn(state.progress, key) ? state.progress[key] : null)

/** The keys whose entries `learning/roster.ts` has still to read. */
export const unreadProgress = new Set<string>()

/** Puts an entry into the progress map, or takes it out. */
export function setProgress(key: string, entry: ProgressEntry | null | undefined) {
  const progress = state.progress as Record<string, ProgressEntry>
  if (entry) progress[key] = entry
  else delete progress[key]
  unreadProgress.add(key)
}

/** The same for what the backend has still to get. Gives its mark in the outbox, which is later than that of any state before. */
export function changeProgress(key: string, entry: ProgressEntry): number {
  setProgress(key, entry)
  return markUnsent('progress', key, localProgressStateClock(entry))
}

/** What the learner has achieved with an item; also under the keys of older copies. Null when it was never studied. */
export function progressFor(item: KnownItem): ProgressEntry | null {
  const { contentType: type, contentId: id } = item
  const canonical = entryAt(progressStateKey(item))
  if (canonical && type !== 'unmatched') return canonical
  const text = wordKeyOf(item)
  const own = entryAt(`unmatched:${id}`) ?? entryAt(`unmatched-key:${text}`)
  if (own?.mergedAt) return entryAt(own.mergedToWordId ? `id:${own.mergedToWordId}` : `phrase:${own.mergedToPhraseId}`)
  if (own || type === 'unmatched') return own
  return type === 'phrase' ? entryAt(`phrase-key:${text}`) : (entryAt(`key:${text}`) ?? entryAt(text))
}

/** Which item an entry of the map belongs to. None for entries that only name an official one, and for those without an id. */
export function progressIdentity(key: string, progress: ProgressEntry | null | undefined): ProgressIdentity | null {
  if (progress?.mergedAt) return null
  const type = progress ? progress.contentType : key.startsWith('unmatched:') ? 'unmatched' : key.startsWith('phrase:') ? 'phrase' : 'word'
  const prefix = PREFIX[type]
  const id = progress?.contentId || (key.startsWith(prefix) ? key.slice(prefix.length) : '')
  return id ? { contentType: type, contentId: id, cacheKey: `${type}:${id}` } : null
}

export const stageOf = (item: KnownItem): MasteryStage => (isManualMastered(item) ? 'mastered' : deriveMasteryStage(progressFor(item)))

/** Content of a user word book, which belongs to its owner alone. */
export const isPrivateStudyContent = ({ contentType, userEntryId, userWordbookId }: StudyItem): boolean =>
  Boolean(userEntryId || userWordbookId) || contentType === 'unmatched'

/** Whether an item is the content that an entry came from, as any revision has it: the same word can stand in several books. */
export function privateStudyItemMatchesProgress(item: StudyItem, progress: ProgressEntry): boolean {
  const source = privateWordbookSourceFromProgress(progress)
  if (!source || !isPrivateStudyContent(item)) return false
  return textOf(item.userEntryId) === source.userEntryId && textOf(item.userWordbookId) === source.wordbookId
}

/** Older copies keep words under their text. Once a book tells the word's id, its progress moves there. */
export function reconcileProgressWithWords() {
  const { progress } = state
  for (const item of WORDS) {
    const key = progressStateKey(item)
    const type = item.contentType
    const text = wordKeyOf(item)
    const older = type === 'word' ? [`key:${text}`, text].filter(old => old !== key && Object.hasOwn(progress, old)) : []
    const entry = entryAt(key) ?? (older.length > 0 ? progress[older[0]] : null)
    const named = entry && withIdentity(entry, item, type, text)
    if (named !== entryAt(key)) setProgress(key, named)
    for (const old of older) {
      setProgress(old, null)
      moveMark('progress', old, key)
    }
  }
}

/** The entry with the ids of its item; itself when it has them. */
function withIdentity(entry: ProgressEntry, item: StudyItem, type: ContentType, text: string): ProgressEntry {
  const identity: Partial<ProgressEntry> = identityFields(item)
  if (type === 'word') identity.wordKey = text
  else if (type === 'phrase') identity.phraseKey = text
  else identity.revisionId = item.revisionId ?? entry.revisionId ?? null
  const complete = Object.entries(identity).every(([field, value]) => entry[field as keyof ProgressEntry] === value)
  return complete ? entry : { ...entry, ...identity }
}
