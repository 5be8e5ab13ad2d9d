import type { MatchStatus, WordbookSourceType } from '../../cloud/wordbooks.ts'
import { onAccountSwitch, state } from '../../core/state.ts'
import { ownedKey, withContentStore } from '../../core/store/content-cache.ts'
import { normalizeVocabularyText } from '../../engine/spelling.ts'
import type { StudyItem } from '../../engine/types.ts'
import { correctCompleteMeaning, renameCompleteEntry } from '../own/entry-editor.ts'
import { completeVocabularyMeaning } from './complete-entry.ts'
import type { MaterialCandidate } from './material-analysis.ts'
import {
  lexicalTypeOf,
  type VocabularyImportIssue,
  type VocabularyImportItem,
  type VocabularyMatch,
  type VocabularyMatchCandidate,
} from './vocabulary-rows.ts'

/** What somebody is making a word book of. It lasts until the book is saved or given up, whatever becomes of the sheet that shows it. */

export type ImportMode = 'simple' | 'complete'

/** An entry of the book, as it can still be changed. */
export interface ImportEntry extends VocabularyImportItem {
  /** The official words and phrases that it can be linked to. */
  candidates: readonly VocabularyMatchCandidate[]
  /** The chosen one's place among them; -1: none. */
  choice: number
  /** The texts for which they were found, and whether the entry still has these: only then it is linked. */
  foundFor: string
  asFound: boolean
  /** The entry or favourite that it was made of, with the last correction of that. */
  origin?: { id: string; correction?: string }
  /** How it came up in a material. */
  material?: { source_kind: string; frequency: number; observed_forms: string[] }
}

export interface UserWordbookImportDraft {
  title: string
  /** What it is made of, and how that was then; null for a book that was begun by itself. */
  madeOf: { source: string; version: string } | null
  /** All entries that its source had: those that aren't among the items any more were deleted from it. */
  origins?: string[]
  /** Somebody has worked on it: what was only looked at is made again. */
  touched?: boolean
  importMode: ImportMode
  /** What was written in each mode. */
  rawByMode: Record<ImportMode, string>
  /** Empty until the text has been matched; then they are the book. */
  items: ImportEntry[]
  /** Lines of the text that couldn't be read. */
  unread?: VocabularyImportIssue[]
  sourceType: WordbookSourceType
  /** The teacher's book that gets a new revision. */
  targetWordbookId: string | null
  /** The revision from which the new one was made: what was saved after it must not be lost. */
  baseRevisionId?: string
  description: string
  /** The last attempt to save it: the book may exist although nobody has heard of it. */
  attempt: { requestId: string; texts: string[] } | null
}

export interface MaterialImportDraft {
  title: string
  /** What was pasted. */
  text: string
  sourceType: WordbookSourceType
  candidates: MaterialCandidate[]
  /** The candidates are being looked through. */
  reviewing: boolean
}

interface Drafts {
  owner: string
  wordbook: UserWordbookImportDraft | null
  material: MaterialImportDraft | null
  /** Books that had been begun when another one was taken up. */
  waiting?: UserWordbookImportDraft[]
}

/** The source of a book that is made of a material's words. */
export const MATERIAL = 'material'

export const emptyDraft = (): UserWordbookImportDraft => ({
  title: '',
  madeOf: null,
  importMode: 'simple',
  rawByMode: { simple: '', complete: '' },
  items: [],
  sourceType: 'pasted_pairs',
  targetWordbookId: null,
  description: '',
  attempt: null,
})

let drafts: Drafts | null = null
onAccountSwitch(() => {
  void keepImportDrafts()
  drafts = null
})

/** The account's drafts. */
export function importDrafts(): Drafts {
  const owner = state.cloudProfile?.id ?? ''
  if (drafts?.owner !== owner) drafts = { owner, wordbook: null, material: null }
  return drafts
}

const keyOf = (owner: string) => ownedKey(owner, 'import-drafts')

/** Takes over what an earlier page has left on the device. */
export async function restoreImportDrafts() {
  const owner = state.cloudProfile?.id ?? ''
  if (drafts?.owner === owner) return
  const kept = await withContentStore<{ drafts: Drafts }>('public_content', 'readonly', store => store.get(keyOf(owner)))
  if (kept && drafts?.owner !== owner && state.cloudProfile?.id === owner) drafts = kept.drafts
}

/** Leaves the drafts on the device, for when the browser throws the page away. */
export async function keepImportDrafts() {
  if (!drafts) return
  // By the time the store is open, the account may have gone.
  const mine = drafts
  const cacheKey = keyOf(mine.owner)
  await withContentStore('public_content', 'readwrite', store => {
    if (!mine.wordbook && !mine.material && !mine.waiting?.length) return store.delete(cacheKey)
    store.put({ cacheKey, drafts: mine })
  })
}

/** Goes on with the book that was made of `source`, or with the one that was begun by itself. Tells whether there is one. */
export function resumeDraft(source?: string): boolean {
  const drafts = importDrafts()
  const all = [drafts.wordbook, ...(drafts.waiting ?? [])].filter(draft => draft !== null)
  drafts.wordbook = all.find(({ madeOf }) => madeOf?.source === source) ?? null
  drafts.waiting = all.filter(draft => draft !== drafts.wordbook && (draft.touched || !draft.madeOf))
  return drafts.wordbook !== null
}

/** For drafts that somebody goes on with: what they would be if they were begun anew. */
const begunAnew = new WeakMap<UserWordbookImportDraft, UserWordbookImportDraft>()

/** Takes up a book that is made of something else: as it was left when somebody has worked on it, unless there is a new version of its source. */
export function takeDraft(draft: UserWordbookImportDraft) {
  const { source, version } = draft.madeOf!
  draft.origins = draft.items.flatMap(({ origin }) => origin?.id ?? [])
  const drafts = importDrafts()
  resumeDraft(source)
  const left = drafts.wordbook
  if (!left?.touched || left.madeOf?.version !== version) {
    drafts.wordbook = draft
    return
  }
  begunAnew.set(left, draft)
  // A text that is being written stays as it is.
  if (left.items.length > 0) catchUp(left, draft)
}

/** Takes over what was added to the source since, or corrected there. */
function catchUp(left: UserWordbookImportDraft, { items, origins }: UserWordbookImportDraft) {
  const known = new Set(left.origins)
  const places = new Map(left.items.map(({ origin }, at) => [origin?.id, at]))
  for (const entry of items) {
    if (!entry.origin) continue
    const { id, correction } = entry.origin
    const at = places.get(id)
    const isNew = at === undefined ? !known.has(id) : left.items[at].origin?.correction !== correction
    if (isNew) left.items[at ?? left.items.length] = structuredClone(entry)
  }
  left.origins = origins
}

/** Whether somebody goes on with a draft that could be begun anew. */
export const isResumed = (draft: UserWordbookImportDraft) => begunAnew.has(draft)

/** Gives up what somebody has changed. */
export function beginDraftAnew() {
  const drafts = importDrafts()
  if (drafts.wordbook) drafts.wordbook = begunAnew.get(drafts.wordbook) ?? null
}

/** What is saved, or what nobody wants any more. */
export function dropImportDrafts(...which: ('wordbook' | 'material')[]) {
  const drafts = importDrafts()
  if (which.includes('material')) drafts.material = null
  if (which.includes('wordbook')) drafts.wordbook = null
  void keepImportDrafts()
}

// Links to official content

const textsOf = ({ inputText, normalizedText }: VocabularyImportItem) => `${normalizeVocabularyText(inputText)}\n${normalizedText}`

/** Entries with what was found for them, linked to the best of it. */
export const importEntries = <Item extends VocabularyImportItem>(matched: readonly (Item & VocabularyMatch)[]): ImportEntry[] =>
  matched.map(item => {
    const { userEntryId, matchStatus, matchConfidence, matchedWordId, matchedPhraseId, matchedDisplay, officialMeaningZh, ...entry } = item
    const target = matchedWordId ?? matchedPhraseId
    const choice = entry.candidates.findIndex(({ targetId }) => targetId === target)
    return { ...entry, choice, foundFor: textsOf(item), asFound: true }
  })

/** The texts of a full entry follow from what it holds. */
export function takeCompleteEntry(entry: VocabularyImportItem) {
  const { completeEntry: whole } = entry
  if (!whole) return
  entry.inputText = whole.display
  entry.normalizedText = normalizeVocabularyText(whole.lemma)
  entry.lexicalType = whole.lexical_type
  entry.meaningZh = completeVocabularyMeaning(whole)
}

/** The entry of a book that is there already, corrected and linked as it is. */
export function savedEntry(item: StudyItem, i: number): ImportEntry {
  const { contentType, contentId: targetId, word: inputText, officialText, completeEntry } = item
  const normalizedText = normalizeVocabularyText(inputText)
  const meaningZh = item.userMeaningZh || item.meaning
  const entry: VocabularyImportItem = {
    sourceOrder: i + 1,
    lineNumber: 0,
    inputText,
    normalizedText,
    lexicalType: lexicalTypeOf(normalizedText),
    meaningZh,
  }
  if (completeEntry) {
    const whole = structuredClone(completeEntry)
    if (whole.display !== inputText) renameCompleteEntry(whole, inputText)
    if (completeVocabularyMeaning(whole) !== meaningZh) correctCompleteMeaning(whole, meaningZh)
    entry.completeEntry = whole
    takeCompleteEntry(entry)
  }
  const matchStatus = item.matchStatus as MatchStatus
  const origin = { id: item.revisionItemId ?? '', correction: item.correctionId ?? '' }
  const link = { targetId, matchStatus, displayText: officialText || inputText, meaningZh: '', confidence: 1 }
  const candidates = contentType === 'unmatched' ? [] : [{ ...link, targetType: contentType }]
  return { ...entry, origin, candidates, choice: candidates.length - 1, foundFor: textsOf(entry), asFound: true }
}

/** After a correction: a link belongs to the word for which it was found. */
export function checkLink(entry: ImportEntry) {
  entry.asFound = textsOf(entry) === entry.foundFor
}

export const linkOf = ({ asFound, candidates, choice }: ImportEntry): VocabularyMatchCandidate | undefined =>
  asFound ? candidates[choice] : undefined
