export const SCHEMA = 1
export const CATALOG_TTL = 6 * 3_600_000
export const CONTENT_TTL = 7 * 86_400_000
export const RETRY_DELAY = 60_000

export interface PublicContentRecord<T = unknown> {
  cacheKey: string
  schemaVersion: number
  contentVersion: string | null
  /** 0: unknown. */
  cachedAt: number
  data: T
}
export interface LoadedContent<T> {
  record: PublicContentRecord<T>
  source: 'cache' | 'network'
  /** The newer record that is on its way, or null. */
  refresh: Promise<PublicContentRecord<T>> | null
}
/** The database of study content, with the stores `word_details`, `study_items` and `public_content`; null where there is none. */
export declare function openContentDatabase(): Promise<IDBDatabase | null>
export declare function bookKey(contentType: string, code: string, sequenceMode?: string): string
export declare function isFresh(
  record: Partial<PublicContentRecord> | null | undefined,
  options?: { ttl?: number; version?: string | null; now?: number },
): boolean
export declare function peek<T>(key: string): Promise<PublicContentRecord<T> | null>
export declare function seed(key: string, data: unknown, options?: { version?: string | null; cachedAt?: number }): Promise<void>
/** The device's copy at once, refreshed when it is stale; without a copy the loader's answer. */
export declare function load<T>(
  key: string,
  loader: () => Promise<T>,
  options?: { ttl?: number; version?: string | null; force?: boolean },
): Promise<LoadedContent<T>>
