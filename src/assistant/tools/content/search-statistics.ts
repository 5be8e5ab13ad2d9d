/*
 * Answers how many entries the searchable dictionary has, from two sources asked at once: the
 * pack's metadata on the device and the published manifest. Both go through countsOf, which brings
 * several spellings of the counts into one shape. A total of the installed pack wins; otherwise
 * the published one steps in, and it lends its numbers to an installed pack of the same version.
 * The manifest stays in a module-wide slot for a minute.
 */
import { searchPackUrl } from '../../../cloud/configuration.ts'
import { AppError } from '../../../cloud/errors.ts'
import { failureText } from '../../../core/failure.ts'
import { APPLICATION_ID, SCHEMA_VERSION } from '../../../dictionary/pack-format.ts'
import { packBase, readManifest } from '../../../dictionary/pack-install.ts'
import { metadata } from '../../../dictionary/search-pack.ts'
import { change } from '../../../engine/change.ts'
import type { Loose } from '../../../engine/loose.ts'
import { object } from '../schema.ts'
import { tool } from '../tool.ts'

/** How many entries the dictionary has, so that nobody has to guess. */

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0
/**
 * Zero is a count and ends the search. A bad value falls through to the next spelling, and with
 * none left the answer is null, not 0.
 */
const firstCount = (...told: unknown[]) => told.find(isCount) ?? null
const text = (value: unknown) => (typeof value === 'string' && value.trim() ? value : null)

/** The counts of a pack, in whichever way they are told. Words and phrases that are more than the whole are none. */
export function countsOf(value: Loose) {
  const counts = (value.counts ?? {}) as Loose
  const words = firstCount(counts.words, counts.word, value.word_count)
  const phrases = firstCount(counts.phrases, counts.phrase, value.phrase_count)
  const both = words !== null && phrases !== null
  // A total that is told goes before a sum. The sum passes firstCount too, so one beyond the safe
  // integers becomes null.
  const totalEntries = firstCount(counts.targets, value.entry_count, value.entryCount) ?? (both ? firstCount(words + phrases) : null)
  // An unknown part weighs 0, so a single one can be too many: 120 words among 100 entries lose
  // the split, but the total stays.
  if (totalEntries !== null && (words ?? 0) + (phrases ?? 0) > totalEntries) {
    return { totalEntries, words: null, phrases: null, splitAvailable: false }
  }
  return { totalEntries, words, phrases, splitAvailable: both }
}

// What is published

interface Published {
  address: string
  manifest: Loose
  readAt: number
}
const FRESH_MS = 60_000
/**
 * Holds the promise and not its result, so those who ask while the read still runs join it.
 */
let known: { address: string; since: number; published: Promise<Published> } | null = null

/** A read serves everybody who asks within a minute; one that failed serves only those who wait for it. */
function readPublished(signal?: AbortSignal): Promise<Published> {
  const base = searchPackUrl()
  const address = new URL('latest.json', packBase(base)).href
  // The age runs from the start of the read and has to be below the limit: at exactly 60 000 ms a
  // new read begins.
  if (known?.address === address && Date.now() - known.since < FRESH_MS) return known.published
  const mine = { address, since: Date.now(), published: read(base, address, signal) }
  known = mine
  // Without the comparison, a late failure would throw out a newer read. Whoever waits still gets
  // the rejection through the promise itself.
  mine.published.catch(() => {
    if (known === mine) known = null
  })
  return mine.published
}

async function read(base: string, address: string, signal?: AbortSignal): Promise<Published> {
  const manifest = ((await readManifest(base, signal)) ?? {}) as Loose
  const { schema_version, application_id, content_version } = manifest
  const isPack = schema_version === SCHEMA_VERSION && application_id === APPLICATION_ID
  if (!isPack || !text(content_version) || countsOf(manifest).totalEntries === null) throw new AppError('搜索包清单缺少可验证的词条统计')
  return { address, manifest, readAt: Date.now() }
}

const publishedRecord = ({ address, manifest, readAt }: Published) => ({
  contentVersion: text(manifest.content_version),
  ...countsOf(manifest),
  source: 'published-manifest',
  sourceUrl: address,
  readAt: new Date(readAt).toISOString(),
  databaseSha256: text(manifest.database_sha256),
  verification: 'manifest-metadata',
  databaseVerified: false,
})

// What the device has

function installedRecord(pack: Loose) {
  const known = pack.metadataOnly === true
  return {
    installed: typeof pack.installed === 'boolean' ? pack.installed : null,
    contentVersion: text(pack.contentVersion) ?? text(pack.content_version),
    ...countsOf(pack),
    source: known ? 'stored-manifest-metadata' : 'native-status',
    verification: known ? 'metadata-only' : 'native-status',
    databaseVerified: pack.databaseVerified === true,
    countSource: undefined as string | undefined,
  }
}

/** The installed pack's own counts, or else those of the published one. */
export const getSearchLibraryStats = tool({
  name: 'get_search_library_stats',
  title: '查询搜索包统计',
  reads: true,
  description: '搜索包实际词条数及本机/发布版本；拆分未知不猜算。',
  inputSchema: object({}),
  async work(_, { signal }) {
    signal?.throwIfAborted()
    // The async wrapper turns what readPublished throws at once, as for an address that URL can't
    // parse, into a rejection that allSettled can hold.
    const [device, manifest] = await Promise.allSettled([metadata() as Promise<Loose>, (async () => readPublished(signal))()])
    // allSettled takes an abort for one more rejection, so the signal is asked again.
    signal?.throwIfAborted()
    const pack = device.status === 'fulfilled' ? device.value : null
    const installed = pack && installedRecord(pack)
    const published = manifest.status === 'fulfilled' ? publishedRecord(manifest.value) : null
    // A checksum that the device doesn't tell is no objection. Two missing versions can't match,
    // since read refuses a manifest without one.
    const same =
      installed?.installed === true &&
      published !== null &&
      installed.contentVersion === published.contentVersion &&
      (!pack?.database_sha256 || pack.database_sha256 === published.databaseSha256)
    // Only a missing total is filled in. countSource then tells that the numbers were borrowed.
    if (same && installed.totalEntries === null) {
      const { totalEntries, words, phrases, splitAvailable } = published
      change(installed, { totalEntries, words, phrases, splitAvailable, countSource: 'matching-published-manifest' })
    }
    const own = installed?.installed === true && installed.totalEntries !== null ? installed : null
    const chosen = own ?? published
    return {
      feature: 'global-dictionary-search',
      aliases: ['下滑查词', '全局查词', '单词搜索包'],
      available: chosen !== null,
      countScope: own ? 'installed' : published ? 'published' : 'unknown',
      totalEntries: chosen?.totalEntries ?? null,
      words: chosen?.words ?? null,
      phrases: chosen?.phrases ?? null,
      splitAvailable: chosen?.splitAvailable ?? false,
      contentVersion: chosen?.contentVersion ?? null,
      source: own?.countSource ?? chosen?.source ?? null,
      verified: chosen !== null,
      installed,
      published,
      installedMatchesPublished: same,
      semantics: '搜索包词条总数，包含补充检索词条；不同于官方词书去重词数或英文索引词形数。未提供单词/词组拆分时不得推算。',
      ...(manifest.status === 'rejected' && { publishedError: failureText(manifest.reason, '清单暂不可用') }),
    }
  },
})
