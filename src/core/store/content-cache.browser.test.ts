/*
 * Pins down when a stored record counts as fresh, and how loading combines the device's copy with
 * a loader's answer. The table tries the freshness rule alone, against a fixed present. The
 * loading cases go through the module's real maps and database, which outlive a test, so no two of
 * them may share a key.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import * as cache from './content-cache.ts'

const HOUR = 3_600_000
const now = Date.parse('2026-03-04T10:00:00Z')
const record = (age: number, contentVersion: string | null = 'v1', schemaVersion = 1) => ({
  schemaVersion,
  contentVersion,
  cachedAt: now - age,
})

// Both limits are probed from either side. An age must be below the ttl, so exactly 6 hours is
// stale; a clock may be ahead by up to 300,000 ms, so -240,000 passes and -360,000 fails.
it.each<[string, Parameters<typeof cache.isFresh>[0], Parameters<typeof cache.isFresh>[1], boolean]>([
  ['a catalogue of 5:59 hours', record(6 * HOUR - 60_000), { ttl: cache.CATALOG_TTL }, true],
  ['a catalogue of 6 hours', record(6 * HOUR), { ttl: cache.CATALOG_TTL }, false],
  ['one from 4 minutes ahead', record(-240_000), {}, true],
  ['one from 6 minutes ahead', record(-360_000), {}, false],
  ['one of another version', record(1), { version: 'v2' }, false],
  ['one of another schema', record(1, 'v1', 2), {}, false],
  ['one of unknown age', { ...record(1), cachedAt: 0 }, {}, false],
  ['none', null, {}, false],
])('tells whether it is fresh: %s', (_, stored, options, fresh) => {
  expect(cache.isFresh(stored, { now, ...options })).toBe(fresh)
})

describe('loading', () => {
  afterEach(() => {
    vi.restoreAllMocks()
  })
  const key = () => `test:${crypto.randomUUID()}`

  it('shows a stale copy at once and refreshes it once for all callers', async () => {
    const stale = key()
    // Seeding without a time stores 0, an unknown age, so this copy is stale whatever the clock
    // says.
    await cache.seed(stale, ['old'])
    const loader = vi.fn(async () => ['new'])
    const both = await Promise.all([cache.load(stale, loader), cache.load(stale, loader)])
    expect(both.map(({ record, source }) => [record.data, source])).toEqual([
      [['old'], 'cache'],
      [['old'], 'cache'],
    ])
    expect((await both[1].refresh)?.data).toEqual(['new'])
    expect(loader).toHaveBeenCalledTimes(1)
    // Another page finds it on the device.
    const page: typeof cache = await import(/* @vite-ignore */ `./content-cache.ts?page=${stale}`)
    // The query in the import gives a second instance of the module with empty maps, so its record
    // has to come from the database.
    expect((await page.load(stale, loader)).refresh).toBeNull()
    expect((await page.peek(stale))?.data).toEqual(['new'])
  })

  it('keeps a change when an answer arrives that was asked for before it', async () => {
    const book = key()
    await cache.seed(book, ['old', 'other'])
    let answer = (_: string[]) => {}
    const { refresh } = await cache.load(book, () => new Promise<string[]>(done => (answer = done)))
    // The refresh is under way, so the edit changes the present record and is also noted for the
    // answer: ['old', 'another'] becomes ['new', 'another'].
    await cache.changeContent<string[]>(book, words => words.map(word => (word === 'old' ? 'new' : word)))
    answer(['old', 'another'])
    expect([(await refresh)?.data, (await cache.peek(book))?.data]).toEqual([
      ['new', 'another'],
      ['new', 'another'],
    ])
  })

  it('waits a minute after a failure, unless it is forced', async () => {
    const stale = key()
    const time = vi.spyOn(Date, 'now').mockReturnValue(now)
    const loader = vi.fn<() => Promise<string[]>>().mockRejectedValue(new Error('offline'))
    // Without a record the load itself fails, and the retry time becomes now + 60,000.
    await expect(cache.load(stale, loader)).rejects.toThrow('offline')
    await cache.seed(stale, ['old'])
    expect((await cache.load(stale, loader)).refresh).toBeNull()
    await expect((await cache.load(stale, loader, { force: true })).refresh).rejects.toThrow('offline')
    // The wait is over at this very moment, since only a later retry time holds a refresh back. A
    // null answer is then a failure too.
    time.mockReturnValue(now + cache.RETRY_DELAY)
    loader.mockResolvedValue(null as never)
    await expect((await cache.load(stale, loader)).refresh).rejects.toThrow('词库数据为空')
  })
})
