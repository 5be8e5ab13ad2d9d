/*
 * Runs the search pack end to end in a real browser, against a storage backend and the browser's
 * own file system and IndexedDB. publish() builds a one-word SQLite database, zips it and uploads
 * it with a manifest, and a test then installs it through a freshly loaded module and searches it.
 * The backend folder and the configured address are shared variables that beforeEach sets anew, so
 * it has to run before publish() or install().
 */
import initSqlJs from 'sql.js'
import wasm from 'sql.js/dist/sql-wasm-browser.wasm?url'
import { beforeEach, expect, inject, test, vi } from 'vitest'
import { QUILLORA_SUPABASE } from '../cloud/configuration.ts'
import { sha256Hex } from '../core/files/digest.ts'
import { APPLICATION_ID, NORMALIZATION_VERSION, SCHEMA_VERSION, type SearchPackManifest } from './pack-format.ts'
import { PACK_SCHEMA } from './pack-queries.ts'

let folder = ''
beforeEach(async () => {
  // However slow the machine is, no deadline passes.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  // A random folder for each test keeps one test's latest.json out of the next one's sight.
  folder = `app-releases/test-${crypto.randomUUID()}`
  QUILLORA_SUPABASE.searchPackUrl = `${inject('backendUrl')}/storage/v1/object/public/${folder}`
  for await (const name of (await root()).keys()) await (await root()).removeEntry(name)
  // Files and records go together: a record left from an earlier test would name a file that was
  // just removed.
  await new Promise(resolve => (indexedDB.deleteDatabase('quillora_search_pack_v2').onsuccess = resolve))
})

const root = () => navigator.storage.getDirectory() as Promise<FileSystemDirectoryHandle & { keys(): AsyncIterable<string> }>

/**
 * Without x-upsert a second latest.json in the same folder would be refused, and no test could
 * publish an update.
 */
async function upload(name: string, body: BlobPart) {
  const key = inject('serviceKey')
  const headers = { apikey: key, Authorization: `Bearer ${key}`, 'x-upsert': 'true', 'Content-Type': 'application/octet-stream' }
  const answer = await fetch(`${inject('backendUrl')}/storage/v1/object/${folder}/${name}`, {
    method: 'POST',
    headers,
    body: new Blob([body]),
  })
  expect(answer.status).toBe(200)
}

/** Publishes a dictionary of one word; `change` spoils its manifest. */
async function publish(word: string, change: Partial<SearchPackManifest> = {}, schema = PACK_SCHEMA) {
  const { Database } = await initSqlJs({ locateFile: () => wasm })
  const database = new Database()
  database.exec(schema)
  database.run(`insert into entries values (1, 'word', ?1, ?1, ?1, '词', '词', '', '', '', 1)`, [word])
  database.run(`insert into english_terms values (1, ?1, 1, 'headword')`, [word])
  const bytes = database.export() as Uint8Array<ArrayBuffer>
  const zipped = new Response(new Blob([bytes]).stream().pipeThrough(new CompressionStream('gzip')))
  const compressed = new Uint8Array(await zipped.arrayBuffer())
  // Sizes and digests are taken from the real bytes, so the manifest is truthful until change,
  // spread last, overrides a field.
  const manifest: SearchPackManifest = {
    schema_version: SCHEMA_VERSION,
    application_id: APPLICATION_ID,
    sqlite_user_version: SCHEMA_VERSION,
    normalization_version: NORMALIZATION_VERSION,
    min_client_version: '1.0',
    artifact: `${word}.sqlite.gz`,
    compressed_sha256: await sha256Hex(compressed),
    database_sha256: await sha256Hex(bytes),
    content_version: word,
    compressed_bytes: compressed.length,
    uncompressed_bytes: bytes.length,
    ...change,
  }
  // The artifact goes up before latest.json, so the manifest never names a file that isn't there
  // yet.
  await upload(manifest.artifact, compressed)
  await upload('latest.json', JSON.stringify(manifest))
}

/** The module as a page that was just opened has it. */
const openPage = (): Promise<typeof import('./search-pack.ts')> => import(/* @vite-ignore */ `./search-pack.ts?page=${crypto.randomUUID()}`)

test('the pack is installed, updated and repaired, and the one before it stays at hand', async () => {
  const page = await openPage()
  expect([await page.status(), await page.metadata(), await page.search('apple')]).toMatchObject([
    { installed: false },
    { installed: false },
    [],
  ])

  await publish('apple')
  // Both start at once and must give the same answer, alreadyInstalled: false included. An install
  // that ran on its own after the first would find the pack stored and say true.
  const both = await Promise.all([page.install(), page.install()])
  expect(both).toMatchObject([{ content_version: 'apple', storage: 'opfs', alreadyInstalled: false }, both[0]])
  expect(await page.search('apple')).toMatchObject([{ result_key: 'pack:word:apple', match_score: 0, search_pack: true }])
  expect(await page.install()).toMatchObject({ alreadyInstalled: true })

  // A page was closed while it brought another one.
  await (await root()).getFileHandle(`quillora-search-v2-${'0'.repeat(16)}-${'1'.repeat(16)}.sqlite`, { create: true })
  for (const word of ['pear', 'plum']) {
    await publish(word)
    await page.install()
  }
  expect(await page.search('plum')).toHaveLength(1)
  expect(await page.metadata()).toMatchObject({ installed: true, contentVersion: 'plum' })
  const files: string[] = []
  for await (const name of (await root()).keys()) files.push(name)
  // Installing pear keeps pear and apple, then plum keeps plum and pear. Apple's file and the
  // abandoned one match the pack name pattern but are no longer in use, so they are removed and
  // two remain.
  expect(files).toHaveLength(2)

  // Another page finds the newest file broken.
  const digest = (await page.metadata()).database_sha256!.slice(0, 16)
  // The file name carries the first 16 digits of the database digest, which tells plum's file from
  // pear's.
  const broken = await (await root()).getFileHandle(files.find(name => name.includes(digest))!)
  // keepExistingData starts from the present contents; without it the rest of the file would be
  // lost and the damage would be more than one changed spot.
  const writer = await broken.createWritable({ keepExistingData: true })
  await writer.write({ type: 'write', position: 5000, data: 'x' })
  await writer.close()
  const other = await openPage()
  // The active slot fails its digest, so the store falls back to the previous one, pear.
  // Installing then finds that pear isn't the published digest and downloads plum again.
  expect(await other.status()).toMatchObject({ installed: true, contentVersion: 'pear' })
  expect(await other.install()).toMatchObject({ content_version: 'plum', alreadyInstalled: false })
  expect(await (await openPage()).search('plum')).toHaveLength(1)
})

test('a download that is not what was promised is refused, and the old pack stays', async () => {
  const page = await openPage()
  await publish('apple')
  await page.install()
  const digest = '0'.repeat(64)
  // Each row holds the expected message and the arguments for publish(). In the last one the
  // manifest is truthful and the schema lacks a table, so only the check of the opened database
  // can refuse it, which happens before anything is stored.
  const faults: [reason: string, ...Parameters<typeof publish>][] = [
    ['搜索包清单格式不兼容', 'pear', { schema_version: 3 }],
    ['搜索包清单格式不兼容', 'pear', { min_client_version: '99' }],
    ['搜索包下载大小与清单不一致', 'pear', { compressed_bytes: 5 }],
    ['搜索包下载大小与清单不一致', 'pear', { uncompressed_bytes: 5000 }],
    ['搜索包压缩文件校验失败', 'pear', { compressed_sha256: digest }],
    ['搜索数据库校验失败', 'pear', { database_sha256: digest }],
    ['本地搜索数据库版本不兼容', 'pear', {}, PACK_SCHEMA.replace('table self_tests', 'table tests')],
  ]
  for (const [reason, ...pack] of faults) {
    await publish(...pack)
    await expect(page.install(), reason).rejects.toThrow(reason)
  }
  expect(await page.search('apple')).toHaveLength(1)
  QUILLORA_SUPABASE.searchPackUrl = 'http://example.com/packs'
  await expect(page.install()).rejects.toThrow('搜索包地址未配置')
})

test('of the searches that somebody types only the last one waits, and nobody else is put off', async () => {
  await publish('apple')
  const page = await openPage()
  await page.install()
  const typed = ['a', 'ap', 'app'].map(text => page.search(text, 24, { typing: true }))
  const asked = page.search('apple')
  // The search for “a” still gets its hit, “ap” is displaced by “app” and resolves to an empty
  // list, and “apple”, asked without typing, is left alone: 1, 0, 1, 1.
  expect((await Promise.all([...typed, asked])).map(hits => hits.length)).toEqual([1, 0, 1, 1])
})

test('what somebody types while the first pack is being brought is found as soon as it is there', async () => {
  await publish('apple')
  const page = await openPage()
  // Not awaited on purpose: the search below has to begin while no pack is there yet.
  const installed = page.install()
  expect(await page.search('apple', 24, { typing: true })).toHaveLength(1)
  expect(await installed).toMatchObject({ alreadyInstalled: false })

  // A newer one cuts off what is being looked for when it comes.
  await publish('pear')
  let brought = false
  const newer = page.install().finally(() => (brought = true))
  // Keeps a typed search under way until the install settles. What these searches find is left
  // open, but none may reject. finally sets the flag on failure too, so the loop ends and awaiting
  // newer reports the error.
  while (!brought) await page.search('apple', 24, { typing: true })
  await newer
  expect(await page.search('pear', 24, { typing: true })).toHaveLength(1)
})
