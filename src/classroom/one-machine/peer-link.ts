import { change } from '../../engine/change.ts'
import type { PublishOptions } from '../room-client.ts'

/** What two pages tell each other by way of the server until they are connected, and when one of them begins or ends to send something. */
export interface Signal {
  description?: RTCSessionDescriptionInit
  candidate?: RTCIceCandidateInit
  /** Of `SOURCES`. */
  sends?: string[]
}

/** Each has a place of its own in the connection from the start: what is turned on later needs no new agreement. */
const SOURCES = ['microphone', 'camera', 'screen_share']

interface LinkOptions {
  /** Who comes into the room makes the offers. Were both to make them, they would meet. */
  newcomer: boolean
  signal(signal: Signal): void
  came(track: MediaStreamTrack, source: string): void
  went(track: MediaStreamTrack): void
  heard(topic: string, payload: Uint8Array<ArrayBuffer>): void
}

/** So many bytes wait for a slow line; then it does without the next message. */
const MOST_WAITING = 1_000_000

/** A direct connection to one other page. */
export function linkTo({ newcomer, signal, came, went, heard }: LinkOptions) {
  const connection = new RTCPeerConnection()
  const channel = connection.createDataChannel('lesson', { negotiated: true, id: 0 })
  channel.binaryType = 'arraybuffer'
  channel.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => {
    const start = 1 + new Uint8Array(data)[0]!
    heard(new TextDecoder().decode(data.slice(1, start)), new Uint8Array(data.slice(start)))
  }
  connection.onicecandidate = ({ candidate }) => candidate && signal({ candidate: candidate.toJSON() })
  connection.onconnectionstatechange = () => {
    if (connection.connectionState !== 'failed' || !newcomer) return
    connection.restartIce()
    take(describe)
  }

  const sent = new Map<string, { track: MediaStreamTrack; options: PublishOptions }>()
  let received: string[] = []
  const placeOf = (source: string) => connection.getTransceivers()[SOURCES.indexOf(source)]

  /** One step after the other. */
  let steps = Promise.resolve()
  function take(step: () => Promise<unknown>) {
    steps = steps.then(async () => {
      if (connection.signalingState === 'closed') return
      await step().catch(error => connection.signalingState !== 'closed' && console.warn('Classroom connection:', error))
    })
  }

  async function describe() {
    await connection.setLocalDescription()
    signal({ description: connection.localDescription!.toJSON() })
  }

  async function follow({ description, candidate, sends }: Signal) {
    if (candidate) await connection.addIceCandidate(candidate)
    if (description) {
      await connection.setRemoteDescription(description)
      if (description.type === 'offer') {
        for (const place of connection.getTransceivers()) place.direction = 'sendrecv'
        await describe()
      }
      await send()
    }
    if (sends) {
      for (const source of SOURCES) {
        const [before, now] = [received.includes(source), sends.includes(source)]
        const track = placeOf(source)?.receiver.track
        if (track && now && !before) came(track, source)
        if (track && before && !now) went(track)
      }
      received = sends
    }
  }

  /** Puts what this page sends in its places. */
  async function send() {
    for (const source of SOURCES) {
      const sender = placeOf(source)?.sender
      const own = sent.get(source)
      if (!sender || sender.track === (own?.track ?? null)) continue
      await sender.replaceTrack(own?.track ?? null)
      const limit = own?.options.videoEncoding ?? own?.options.screenShareEncoding
      const parameters = sender.getParameters()
      if (!limit || !parameters.encodings[0]) continue
      change(parameters.encodings[0], limit)
      await sender.setParameters(parameters)
    }
    signal({ sends: [...sent.keys()] })
  }

  if (newcomer) {
    for (const source of SOURCES) connection.addTransceiver(source === 'microphone' ? 'audio' : 'video')
    take(describe)
  }

  return {
    follow: (message: Signal) => take(() => follow(message)),

    publish(track: MediaStreamTrack, options: PublishOptions) {
      sent.set(options.source!, { track, options })
      if (connection.remoteDescription) take(send)
    },
    unpublish(track: MediaStreamTrack) {
      for (const [source, own] of sent) if (own.track === track) sent.delete(source)
      if (connection.remoteDescription) take(send)
    },

    /** False when the message won't arrive. */
    send(topic: string, payload: Uint8Array<ArrayBuffer>): boolean {
      if (channel.readyState !== 'open') return true
      if (channel.bufferedAmount > MOST_WAITING) return false
      const name = new TextEncoder().encode(topic)
      const message = new Uint8Array(1 + name.length + payload.length)
      message.set([name.length, ...name])
      message.set(payload, 1 + name.length)
      channel.send(message)
      return true
    },

    /** How loud both sides are, up to 1. */
    async levels() {
      const microphone = placeOf('microphone')
      if (!microphone) return { own: 0, heard: 0 }
      const reports = sent.has('microphone') ? [...(await microphone.sender.getStats())] : []
      const own = reports.map(([, report]) => (report.type === 'media-source' ? (report.audioLevel ?? 0) : 0))
      const [voice] = received.includes('microphone') ? microphone.receiver.getSynchronizationSources() : []
      return { own: Math.max(0, ...own), heard: voice?.audioLevel ?? 0 }
    },

    close() {
      connection.onconnectionstatechange = null
      connection.close()
    },
  }
}
export type Link = ReturnType<typeof linkTo>
