import { sha256Hex } from '../files/digest.ts'

// Spoken texts: the last ones in memory, more of them on the device, those of each account apart.

/** What is said, and for whom. */
export interface Spoken {
  userId: string
  accent: string
  text: string
}

/** No word or sentence is longer. */
export const MAX_AUDIO_BYTES = 512 * 1024
const TYPE = 'audio/mpeg'
const MEMORY_ENTRIES = 48
const MEMORY_BYTES = 8 * 1024 * 1024
const DISK_ENTRIES = 128

export const isAudio = ({ size }: Blob) => size > 0 && size <= MAX_AUDIO_BYTES
export const spokenKey = ({ userId, accent, text }: Spoken) => JSON.stringify([userId, accent, text])

// In memory

/** The one heard last stands last. */
const heard = new Map<string, Blob>()

export const isHeard = (key: string) => heard.has(key)

export function hearAgain(key: string): Blob | undefined {
  const audio = heard.get(key)
  if (audio) remember(key, audio)
  return audio
}

function remember(key: string, audio: Blob) {
  heard.delete(key)
  heard.set(key, audio)
  let bytes = [...heard.values()].reduce((sum, { size }) => sum + size, 0)
  for (const [oldest, { size }] of heard) {
    if (heard.size <= MEMORY_ENTRIES && bytes <= MEMORY_BYTES) break
    heard.delete(oldest)
    bytes -= size
  }
}

export const forgetHeard = () => heard.clear()

// On the device. What fails here only costs a request.

const cacheName = (userId: string) => `quillora-pronunciation-v1-${userId}`
/** Nothing can be fetched from there. */
const addressOf = async ({ accent, text }: Spoken) => `https://pronunciation.invalid/tts/v1/${accent}/${await sha256Hex(text)}.mp3`

export async function storedAudio(spoken: Spoken): Promise<Blob | null> {
  try {
    const cache = await caches.open(cacheName(spoken.userId))
    const address = await addressOf(spoken)
    const found = await cache.match(address)
    if (found?.headers.get('Content-Type') !== TYPE) return null
    const audio = await found.blob()
    if (isAudio(audio)) return audio
    void cache.delete(address)
  } catch {
    // Some web views have no such storage.
  }
  return null
}

let writing: Promise<void> = Promise.resolve()

/** Keeps a text's audio, on the device as long as `current` holds. Writes take turns, so that their number stays within its limit. */
export function keepAudio(spoken: Spoken, audio: Blob, current: () => boolean) {
  remember(spokenKey(spoken), audio)
  writing = writing.then(() => write(spoken, audio, current)).catch(() => {})
}

async function write(spoken: Spoken, audio: Blob, current: () => boolean) {
  if (!current()) return
  const cache = await caches.open(cacheName(spoken.userId))
  const address = await addressOf(spoken)
  await cache.delete(address)
  const stored = await cache.keys()
  for (const oldest of stored.slice(0, Math.max(0, stored.length - DISK_ENTRIES + 1))) await cache.delete(oldest)
  const headers = { 'Content-Type': TYPE, 'Content-Length': String(audio.size) }
  if (current()) await cache.put(address, new Response(audio, { headers }))
}

/** The account is gone from this device. */
export async function deleteAudio(userId: string) {
  await writing
  if (typeof caches !== 'undefined') await caches.delete(cacheName(userId))
}
