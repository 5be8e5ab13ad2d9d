/*
 * Runs `checkUpdate` against a stubbed `fetch`, so no request leaves the machine. Each test hands
 * `ask` a map from feed address to release; the stub answers from it, and its keys also become the
 * configured sources, in the order they are written.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { checkUpdate } from './updates.ts'

const release = {
  versionCode: 18_000_000,
  versionName: '18.0.0',
  downloadUrl: 'https://files.example/q.apk?v=18',
  sha256: 'AB'.repeat(32),
  bytes: 48_000_000,
  title: '三月更新',
  notes: ['更快'],
  mandatory: false,
  publishedAt: '2026-03-01T08:00:00Z',
}
const OWN = 'https://backend.example/functions/v1/app-update?platform=android'
const ask = (feeds: Record<string, unknown>) => {
  const asked = vi.spyOn(globalThis, 'fetch').mockImplementation(async address => {
    // `undefined` stands for a feed that fails with 404, `null` for one that answers that it has
    // no release.
    const found = feeds[String(address)]
    return found === undefined ? new Response('', { status: 404 }) : Response.json({ release: found })
  })
  const updateSources = Object.keys(feeds).filter(feed => feed !== OWN)
  return { asked, found: checkUpdate({ url: 'https://backend.example', updateSources }) }
}
afterEach(() => void vi.restoreAllMocks())

test('takes the first release that can be installed safely', async () => {
  const { found } = ask({ 'https://a.example': undefined, 'https://b.example': release, [OWN]: null })
  expect(await found).toEqual({ ...release, downloadUrls: [release.downloadUrl], sha256: 'ab'.repeat(32) })
})

test.each([
  { sha256: undefined },
  { bytes: 0 },
  { versionCode: 0 },
  { versionName: ' ' },
  { downloadUrl: 'http://files.example/q.apk' },
  { downloadUrl: 'https://me@files.example/q.apk' },
  { downloadUrls: [] },
  { downloadUrls: [1, 2, 3, 4, 5].map(i => `https://files.example/${i}`) },
])('refuses a release with %o', async change => {
  // Only the backend's own feed is asked, so these checks hold even where the display fields are
  // optional. Five addresses plus the main one make six, one over the limit.
  await expect(ask({ [OWN]: { ...release, ...change } }).found).rejects.toThrow('无法连接更新服务，请检查网络后重试')
})

test("the backend's own feed comes last, may say that there is none, and needs no words", async () => {
  expect(await ask({ 'https://a.example': null, [OWN]: null }).found).toBeNull()
  const { title: _, ...bare } = release
  expect(await ask({ 'https://a.example': bare, [OWN]: { ...bare, versionName: '18.0.1' } }).found).toMatchObject({ versionName: '18.0.1' })
  const feeds = [1, 2, 3, 4, 5].map(i => `https://${i}.example`)
  // Five sources and the own feed make six; the cut to four drops the fifth and the own one.
  const { asked, found } = ask(Object.fromEntries(feeds.map(feed => [feed, undefined])))
  await expect(found).rejects.toThrow()
  // The spy still holds the calls made earlier in this test, hence the last four.
  expect(asked.mock.calls.slice(-4).map(([address]) => address)).toEqual(feeds.slice(0, 4))
})
