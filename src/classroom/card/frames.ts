import type { Lesson } from '../lesson.ts'
import { isTeacher, type Participant } from '../room-client.ts'

/*
 * The teacher's card as still pictures, for students whose video has not begun or has stopped. A picture goes out in messages of at most
 * 12,006 bytes: its number (4 bytes), which part of how many this is (1 byte each), and the part.
 */

export const FRAME_TOPIC = 'lesson.card'
const HEAD = 6
const PART = 12_000
const MOST_PARTS = 32
const QUALITY = 0.83

export function partsOf(picture: Uint8Array, sequence: number): Uint8Array<ArrayBuffer>[] {
  const count = Math.ceil(picture.length / PART)
  return Array.from({ length: count }, (_, i) => {
    const part = picture.subarray(i * PART, (i + 1) * PART)
    const message = new Uint8Array(HEAD + part.length)
    new DataView(message.buffer).setUint32(0, sequence)
    message.set([i, count], 4)
    message.set(part, HEAD)
    return message
  })
}

/** Puts pictures together again. One of which a part is missing is dropped with the next first part. */
export function collectParts() {
  let picture: { sender: string; sequence: number; count: number; parts: Uint8Array<ArrayBuffer>[] } | null = null
  return function take(sender: string, message: Uint8Array): Uint8Array<ArrayBuffer>[] | null {
    if (message.length <= HEAD || message.length > HEAD + PART) return null
    const sequence = new DataView(message.buffer, message.byteOffset).getUint32(0)
    const [index = 0, count = 0] = message.subarray(4)
    if (count > MOST_PARTS || index >= count) return null
    if (index === 0) picture = { sender, sequence, count, parts: [] }
    if (picture?.sender !== sender || picture.sequence !== sequence || picture.count !== count || picture.parts.length !== index)
      return null
    picture.parts.push(new Uint8Array(message.subarray(HEAD)))
    if (index + 1 < count) return null
    const { parts } = picture
    picture = null
    return parts
  }
}

// The teacher's side

interface Sender {
  sequence: number
  sending: boolean
  waiting: HTMLCanvasElement | null
}
const senders = new WeakMap<Lesson, Sender>()

/** Sends the class a picture. While one is on its way, only the newest waits. */
export async function pushFrame(lesson: Lesson, canvas: HTMLCanvasElement): Promise<void> {
  const { teaching, room } = lesson
  if (!teaching || !lesson.isLive() || room.remoteParticipants.size === 0) return
  const sender = senders.get(lesson) ?? { sequence: 0, sending: false, waiting: null }
  senders.set(lesson, sender)
  if (sender.sending) {
    sender.waiting = canvas
    return
  }
  sender.sending = true
  await send(lesson, sender, canvas).catch(() => {})
  sender.sending = false
  const { waiting } = sender
  sender.waiting = null
  if (waiting) void pushFrame(lesson, waiting)
}

async function send(lesson: Lesson, sender: Sender, canvas: HTMLCanvasElement) {
  const image = await new Promise<Blob | null>(done => canvas.toBlob(done, 'image/webp', QUALITY))
  if (image?.type !== 'image/webp' || image.size > MOST_PARTS * PART || !lesson.isLive()) return
  const picture = new Uint8Array(await image.arrayBuffer())
  sender.sequence += 1
  for (const part of partsOf(picture, sender.sequence)) {
    if (!lesson.isLive()) return
    await lesson.me.publishData(part, { reliable: true, topic: FRAME_TOPIC })
  }
}

// A student's side

const collectors = new WeakMap<Lesson, ReturnType<typeof collectParts>>()

/** The picture that a message completes. Only the teacher's count. */
export function receiveFrame(lesson: Lesson, message: Uint8Array, sender: Participant | undefined): Blob | null {
  if (lesson.teaching || !lesson.isLive() || !sender || !isTeacher(sender)) return null
  const take = collectors.get(lesson) ?? collectParts()
  collectors.set(lesson, take)
  const parts = take(sender.identity, message)
  return parts && new Blob(parts, { type: 'image/webp' })
}

/** The teacher has gone: nobody sends the rest. */
export const dropFrame = (lesson: Lesson) => collectors.delete(lesson)
