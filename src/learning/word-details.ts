import type { WordStudyDetails } from '../cloud/content-rows.ts'
import type { StudyItem } from '../engine/types.ts'

/** Records of another form are fetched anew. */
export const DETAIL_CACHE_SCHEMA_VERSION = 'v15-reviewed-rare-meanings-1'

/** What the detail card shows of one word besides its book's meaning. */
export interface WordDetailRecord extends WordStudyDetails {
  wordId: string
  contentVersion: string | null
  cacheSchemaVersion: string
  updatedAt: number
}

export const wordDetailCache = new Map<string, WordDetailRecord>()

export interface WarmOptions {
  signal?: AbortSignal
  /** Fetches also what is fresh or waits for its next try. */
  force?: boolean
  /** Resolves only when what is being fetched has arrived. */
  waitForFresh?: boolean
}

/** Makes the details of the items' words available. */
export async function warmWordStudyDetails(_items: readonly StudyItem[], _options: WarmOptions = {}): Promise<void> {}

export async function hydrateWordDetailRecord(_wordId: string): Promise<WordDetailRecord | null> {
  return null
}

export const wordDetailsNeedRefresh = (_wordId: string): boolean => false
