import type { WordbookRequest, WordbookSourceType } from '../../cloud/wordbooks.ts'
import { onAccountSwitch, state } from '../../core/state.ts'
import { ownedKey, withContentStore } from '../../core/store/content-cache.ts'
import type { ImportEntry } from './import-entry.ts'
import type { MaterialCandidate } from './material-analysis.ts'
import type { VocabularyImportIssue } from './vocabulary-rows.ts'

/**
 * Word books on their way. Each button that begins one has a draft of its own: ＋ 创建, 材料导入, 创建新版本 of a book, 生成自建词书 of a book of
 * favourites. It lasts until its book is saved or given up, whatever becomes of the sheet that shows it.
 */

export type ImportMode = 'simple' | 'complete'

/** An entry as the source of a draft has it; `whole` is what a full one says. */
export interface SaidOfEntry {
  inputText: string
  meaningZh: string
  whole: string
}

export interface UserWordbookImportDraft {
  /** The id of the book or of the favourites that it is made of, or one of the names below. */
  source: string
  /** What it said of its entries, by their `from`. */
  said: ReadonlyMap<string, SaidOfEntry>
  /** Somebody has worked on it: what was only looked at is made anew. */
  changed?: boolean
  title: string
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
  /** The revision that its maker knows: what was saved or corrected after it must not be lost. */
  base?: Pick<WordbookRequest, 'expectedRevisionId' | 'expectedCorrections'>
  description: string
  /** The last attempt to save it: the book may exist although nobody has heard of it. */
  attempt: { requestId: string; texts: string[] } | null
}

/** Where a draft is made of nothing yet, and where of a material's words. */
export const [NOTHING, MATERIAL] = ['', 'material']

export const emptyDraft = (source = NOTHING): UserWordbookImportDraft => ({
  source,
  said: new Map(),
  title: '',
  importMode: 'simple',
  rawByMode: { simple: '', complete: '' },
  items: [],
  sourceType: 'pasted_pairs',
  targetWordbookId: null,
  description: '',
  attempt: null,
})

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
  /** By their sources. */
  wordbooks: Map<string, UserWordbookImportDraft>
  material: MaterialImportDraft | null
}

let drafts: Drafts | null = null
/** The source of the word book that the sheet shows. */
let shown = NOTHING
onAccountSwitch(() => {
  void keepImportDrafts()
  drafts = null
})

/** The account's drafts. */
export function importDrafts(): Drafts {
  const owner = state.cloudProfile?.id ?? ''
  if (drafts?.owner !== owner) drafts = { owner, wordbooks: new Map(), material: null }
  return drafts
}

/** The word book in the sheet. */
export const wordbookDraft = () => importDrafts().wordbooks.get(shown)

/** Goes on with the word book that was made of `source`, if there is one. */
export function resumeDraft(source: string) {
  shown = source
  return wordbookDraft()
}

/** Begins with a word book, in the place of the one that was made of the same. */
export function takeDraft(draft: UserWordbookImportDraft) {
  shown = draft.source
  importDrafts().wordbooks.set(shown, draft)
}

/** What is saved, or what nobody wants any more. */
export function dropImportDraft(which: 'wordbook' | 'material') {
  const drafts = importDrafts()
  if (which === 'material') drafts.material = null
  else drafts.wordbooks.delete(shown)
  void keepImportDrafts()
}

// On the device, for when the browser throws the page away

const keyOf = (owner: string) => ownedKey(owner, 'word-book-drafts')

/** Takes over what an earlier page has left on the device. */
export async function restoreImportDrafts() {
  const owner = state.cloudProfile?.id ?? ''
  if (drafts?.owner === owner) return
  const kept = await withContentStore<{ drafts: Drafts }>('public_content', 'readonly', store => store.get(keyOf(owner)))
  if (kept && drafts?.owner !== owner && state.cloudProfile?.id === owner) drafts = kept.drafts
}

export async function keepImportDrafts() {
  if (!drafts) return
  // By the time the store is open, the account may have gone.
  const { owner, material, wordbooks: all } = drafts
  const cacheKey = keyOf(owner)
  await withContentStore('public_content', 'readwrite', store => {
    const wordbooks = new Map([...all].filter(([, { changed }]) => changed))
    if (!wordbooks.size && !material) return store.delete(cacheKey)
    store.put({ cacheKey, drafts: { owner, wordbooks, material } })
  })
}
