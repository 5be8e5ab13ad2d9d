/*
 * Holds a connection on which either page may add or drop tracks at any time, with messages beside
 * them. `publish` and `unpublish` only change transceivers; the browser then asks for negotiation,
 * and `describe` sends an offer with a list of what each track is. The other page's `follow`
 * answers, and that list decides what `came` and `went` report there. `offering` and `ignoring`
 * settle what happens when two offers cross.
 */
import type { PublishOptions } from './room-client.ts'

/** What two pages tell each other by way of the server until they are connected. */
export interface Signal {
  description?: RTCSessionDescriptionInit
  /** What the tracks are that the sender of the description offers, by their place in it. */
  sources?: Record<string, string>
  candidate?: RTCIceCandidateInit
}

interface LinkOptions {
  /** When both sides offer something at once, this one gives way. Exactly one of two is polite. */
  polite: boolean
  signal(signal: Signal): void
  came(track: MediaStreamTrack, source: string): void
  went(track: MediaStreamTrack): void
  heard(topic: string, payload: Uint8Array<ArrayBuffer>): void
}

/** A page that reads so slowly gets the next message instead. */
const MOST_WAITING = 1_000_000

/** A direct connection to one other page. */
export function linkTo({ polite, signal, came, went, heard }: LinkOptions) {
  const connection = new RTCPeerConnection()
  // Both pages open the channel themselves, so both need the same id. It also causes the first
  // negotiation, before any track is published.
  const channel = connection.createDataChannel('lesson', { negotiated: true, id: 0 })
  channel.binaryType = 'arraybuffer'
  channel.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => {
    // The first byte holds the length of the topic: with 10, the topic is bytes 1 to 10 and the
    // payload starts at 11.
    const start = 1 + new Uint8Array(data)[0]!
    heard(new TextDecoder().decode(data.slice(1, start)), new Uint8Array(data.slice(start)))
  }

  const sent = new Map<MediaStreamTrack, { transceiver: RTCRtpTransceiver; source: string }>()
  const received = new Map<string, RTCRtpReceiver>()
  let sources: Record<string, string> = {}
  // Covers the time before the own offer is set, while `signalingState` still says 'stable'.
  let offering = false
  let ignoring = false

  async function describe() {
    await connection.setLocalDescription()
    // Read after `setLocalDescription`, which gives the transceivers their `mid`. One added since
    // has none yet and waits for the next offer; "0" is text and counts.
    const offered = [...sent.values()].flatMap(({ transceiver: { mid }, source }) => (mid ? [[mid, source]] : []))
    signal({ description: connection.localDescription!.toJSON(), sources: Object.fromEntries(offered) })
  }
  const ignoreWhenClosed = (error: unknown) => {
    // Closing makes steps under way fail, which is no news.
    if (connection.signalingState !== 'closed') console.warn('Classroom connection:', error)
  }

  connection.onnegotiationneeded = async () => {
    offering = true
    await describe().catch(ignoreWhenClosed)
    offering = false
  }
  connection.onicecandidate = ({ candidate }) => candidate && signal({ candidate: candidate.toJSON() })
  connection.onconnectionstatechange = () => {
    // The restart asks for negotiation, so a new offer goes out by way of `describe`.
    if (connection.connectionState === 'failed') connection.restartIce()
  }
  connection.ontrack = ({ track, transceiver: { mid, receiver } }) => {
    const source = sources[mid!]
    if (!source || received.has(mid!)) return
    received.set(mid!, receiver)
    came(track, source)
  }

  async function follow({ description, sources: offered = {}, candidate }: Signal) {
    if (candidate) {
      // Those of an offer that was ignored fit nothing.
      return connection.addIceCandidate(candidate).catch(error => ignoring || ignoreWhenClosed(error))
    }
    if (!description) return
    // If both turn on a camera at once, the impolite page drops the offer it gets and waits for an
    // answer to its own. The polite page goes on: `setRemoteDescription` takes its own offer back,
    // and the browser asks for negotiation again later.
    const collides = description.type === 'offer' && (offering || connection.signalingState !== 'stable')
    ignoring = collides && !polite
    if (ignoring) return
    // Set first, because `ontrack` looks up the source while the description is being applied.
    sources = offered
    await connection.setRemoteDescription(description)
    for (const [mid, { track }] of received) {
      // The list names all that the other page sends, in answers too, so a missing `mid` means
      // that the track has ended.
      if (mid in offered) continue
      received.delete(mid)
      went(track)
    }
    if (description.type === 'offer') await describe()
  }

  return {
    follow: (signal: Signal) => follow(signal).catch(ignoreWhenClosed),

    publish(track: MediaStreamTrack, { source = 'unknown', videoEncoding, screenShareEncoding }: PublishOptions) {
      const encoding = videoEncoding ?? screenShareEncoding
      // Without an encoding the browser chooses its own limits.
      const transceiver = connection.addTransceiver(track, { direction: 'sendonly', sendEncodings: encoding && [encoding] })
      sent.set(track, { transceiver, source })
    },
    unpublish(track: MediaStreamTrack) {
      // A stopped transceiver causes a new offer without this track. An unknown track changes
      // nothing.
      sent.get(track)?.transceiver.stop()
      sent.delete(track)
    },

    /** False when the message won't arrive. */
    send(topic: string, payload: Uint8Array<ArrayBuffer>): boolean {
      // Nothing is sent yet, but a page that is still connecting doesn't count as slow.
      if (channel.readyState !== 'open') return true
      if (channel.bufferedAmount > MOST_WAITING) return false
      const name = new TextEncoder().encode(topic)
      // One length byte, the topic, the payload: 'lesson.end' with one byte makes 1 + 10 + 1 = 12.
      // A topic may have at most 255 bytes, or its length wouldn't fit.
      const message = new Uint8Array(1 + name.length + payload.length)
      message.set([name.length, ...name])
      message.set(payload, 1 + name.length)
      channel.send(message)
      return true
    },

    /** How loud both sides are, up to 1. */
    async levels() {
      const microphone = [...sent.values()].find(({ source }) => source === 'microphone')
      const reports = (await microphone?.transceiver.sender.getStats().catch(() => null)) ?? []
      const own = [...reports].map(([, report]) => (report.type === 'media-source' ? (report.audioLevel ?? 0) : 0))
      const heard = [...received.values()].map(receiver => receiver.getSynchronizationSources()[0]?.audioLevel ?? 0)
      // The 0 keeps an empty list from giving -Infinity.
      return { own: Math.max(0, ...own), heard: Math.max(0, ...heard) }
    },

    close() {
      connection.onconnectionstatechange = null
      connection.close()
    },
  }
}
export type Link = ReturnType<typeof linkTo>
