/*
 * Defines which offline packs this client accepts: the format's constants, the limits on size, the
 * normalising of text and the check of a manifest. Installing and querying build on the same
 * constants, so a change here makes packs of the older format unusable.
 */
import { currentVersionName } from '../core/host.ts'

// The dictionary for offline use: a SQLite database, published compressed beside a small manifest.

export const SCHEMA_VERSION = 2
export const APPLICATION_ID = 1363956530
/**
 * Stands for the exact steps of `normalize`. Columns normalised in another way would miss queries,
 * so such a pack is refused.
 */
export const NORMALIZATION_VERSION = 'nfkc-lower-space-v1'
export const MAX_MANIFEST_BYTES = 64 * 1024
export const MAX_COMPRESSED_BYTES = 16 * 1024 * 1024
export const MAX_DATABASE_BYTES = 32 * 1024 * 1024

/**
 * Only a claim of the server until `validManifest` has accepted it.
 */
export interface SearchPackManifest {
  schema_version: number
  application_id: number
  sqlite_user_version: number
  normalization_version: string
  min_client_version: string
  /** The file's name beside the manifest. */
  artifact: string
  download_path?: string
  compressed_sha256: string
  database_sha256: string
  content_version: string
  compressed_bytes: number
  uncompressed_bytes: number
  counts?: Record<string, number>
}

/** A text as the pack's normalised columns have it. */
export const normalize = (value: unknown): string =>
  String(value ?? '')
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[’‘`´]/g, "'")
    .replace(/[\u2010-\u2015]/g, '-')
    .replace(/\p{White_Space}+/gu, ' ')
    .trim()

/**
 * Takes one to four numbers and ignores what follows `-` or `+`: “1.4.0-beta” gives [1, 4, 0],
 * “v1.4” gives null.
 */
function parseClientVersion(text: string): number[] | null {
  const [release = ''] = text.trim().split(/[-+]/)
  if (!/^\d+(?:\.\d+){0,3}$/.test(release)) return null
  const parts = release.split('.').map(Number)
  return parts.every(Number.isSafeInteger) ? parts : null
}

/**
 * Compares number by number, so 1.10 is newer than 1.9, and missing parts count as 0, so 1.4
 * satisfies 1.4.0. An unreadable version on either side counts as too old.
 */
export function clientVersionAtLeast(current: string, minimum: string): boolean {
  const [ours, wanted] = [parseClientVersion(current), parseClientVersion(minimum)]
  if (!ours || !wanted) return false
  for (let i = 0; i < Math.max(ours.length, wanted.length); i += 1) {
    const difference = (ours[i] ?? 0) - (wanted[i] ?? 0)
    if (difference) return difference > 0
  }
  return true
}

const isText = (value: unknown): value is string => typeof value === 'string'
const isDigest = (value: unknown) => isText(value) && /^[0-9a-f]{64}$/.test(value)
/**
 * Refuses 0, fractions and numbers given as text.
 */
const isSize = (value: unknown, most: number) => Number.isSafeInteger(value) && Number(value) >= 1 && Number(value) <= most

/** Whether this client can use the pack that the manifest describes. */
export function validManifest(value: unknown): value is SearchPackManifest {
  // Null becomes an empty object, which fails the checks instead of throwing.
  const manifest = (value ?? {}) as Record<keyof SearchPackManifest, unknown>
  const { artifact, content_version: version, min_client_version: minimum, download_path: path } = manifest
  return (
    manifest.schema_version === SCHEMA_VERSION &&
    manifest.application_id === APPLICATION_ID &&
    manifest.sqlite_user_version === SCHEMA_VERSION &&
    manifest.normalization_version === NORMALIZATION_VERSION &&
    isText(minimum) &&
    clientVersionAtLeast(currentVersionName(), minimum) &&
    isText(artifact) &&
    /^[A-Za-z0-9._-]+\.sqlite\.gz$/.test(artifact) &&
    (path === undefined || path === artifact) &&
    isDigest(manifest.compressed_sha256) &&
    isDigest(manifest.database_sha256) &&
    isText(version) &&
    version.length >= 1 &&
    version.length <= 120 &&
    isSize(manifest.compressed_bytes, MAX_COMPRESSED_BYTES) &&
    isSize(manifest.uncompressed_bytes, MAX_DATABASE_BYTES)
  )
}
