/*
 * Builds the offline search pack and uploads it to a backend's storage when the digest in the
 * published manifest differs from the new one. Running it again with unchanged content therefore
 * uploads nothing.
 */
import { readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import buildContent, { SEARCH_PACK } from '../content/scripts/build.ts'
import type { SearchPackManifest } from '../src/dictionary/pack-format.ts'

const ROOT = resolve(fileURLToPath(new URL('../', import.meta.url)))
const FOLDER = 'app-releases/search-packs/v2'

/** Puts the dictionary for offline use into a backend's storage, unless it is there. By itself it reads where from the environment. */
export default async function publishDictionary(
  url = process.env.SUPABASE_URL,
  key = process.env.SUPABASE_SERVICE_ROLE_KEY,
  folder = FOLDER,
) {
  if (!url || !key) throw new Error('SUPABASE_URL and SUPABASE_SERVICE_ROLE_KEY must be set.')
  // Must be finished before `latest.json` is read from the pack's folder.
  await buildContent(ROOT, [SEARCH_PACK])
  const read = (name: string) => readFileSync(join(ROOT, SEARCH_PACK[0], name))
  const manifest: SearchPackManifest = JSON.parse(read('latest.json').toString())
  const answer = await fetch(`${url}/storage/v1/object/public/${folder}/latest.json`)
  // Any failing answer counts as nothing published, and then everything is uploaded.
  const published: SearchPackManifest | null = answer.ok ? await answer.json() : null
  if (published?.compressed_sha256 === manifest.compressed_sha256) return

  const send = async (method: 'POST' | 'DELETE', name: string, type?: string) => {
    // Only uploads pass a type, and with it `x-upsert`, which lets them replace a file of the same
    // name.
    const headers = { apikey: key, Authorization: `Bearer ${key}`, ...(type && { 'Content-Type': type, 'x-upsert': 'true' }) }
    const body = method === 'POST' ? read(name) : undefined
    const reply = await fetch(`${url}/storage/v1/object/${folder}/${name}`, { method, headers, body })
    if (!reply.ok) throw new Error(`The offline dictionary could not be published: ${reply.status} ${await reply.text()}`)
  }
  // The pack goes before the manifest that names it; the other way round, readers would for a
  // while be sent to a file that isn't there.
  await send('POST', manifest.artifact, 'application/gzip')
  // From here on it is the newest.
  await send('POST', 'latest.json', 'application/json')
  // Under an unchanged name the upload has already replaced the old pack, and deleting it would
  // remove the new one.
  if (published && published.artifact !== manifest.artifact) await send('DELETE', published.artifact)
}
