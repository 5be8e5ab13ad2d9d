/*
 * Turns direct links between pages into the room client that the lesson works with. Messages from
 * the server line go through `hear`, which opens or closes one link per member, and what a link
 * reports reaches listeners as room events through `tell`. What this page publishes stays in
 * `sent`, so that members met later get it too. A timer asks the links for loudness and tells when
 * the speakers change. Members exist only after `connect`, and `leave` takes down timer, line and
 * links together.
 */
import { cloud } from '../../cloud/cloud.ts'
import { change } from '../../engine/change.ts'
import {
  type LocalParticipant,
  OPEN_ELSEWHERE,
  type Participant,
  type Publication,
  type PublishOptions,
  type RemoteParticipant,
  type RemotePublication,
  type RoomClient,
  type RoomEvents,
  type Track,
} from '../room-client.ts'
import { ELSEWHERE, type Member, openLine, type ServerMessage } from './peer-line.ts'
import { type Link, linkTo } from './peer-link.ts'

const LISTEN_MS = 400
/** Louder than a quiet room. */
const LOUD = 0.02
/** Between two sentences one goes on speaking. */
const PAUSE_MS = 1200

/**
 * A room without a media service: its pages are connected directly, each with each. The server only tells who comes and goes, and
 * passes on what two pages need to find each other.
 */
export function createPeerRoom(): RoomClient {
  const listeners = new Map<string, ((...news: never[]) => void)[]>()
  // Listeners are called in the order they were added. `on` stores a new array, so one that is
  // added during a call first hears the next event.
  function tell<E extends keyof RoomEvents>(event: E, ...news: Parameters<RoomEvents[E]>) {
    for (const heard of listeners.get(event) ?? []) (heard as (...news: unknown[]) => void)(...news)
  }

  // Browsers let nobody hear anything before the page was touched.
  const silent = new Set<HTMLMediaElement>()
  async function play(element: HTMLMediaElement) {
    try {
      await element.play()
      silent.delete(element)
    } catch (error) {
      // Other failures say nothing about permission, so `silent` stays as it was and nobody is
      // told.
      if ((error as Error).name !== 'NotAllowedError') return
      silent.add(element)
    }
    // Told after a success too, so that the sound button can be hidden again.
    tell('audioPlaybackChanged', silent.size === 0)
  }
  const trackOf = (media: MediaStreamTrack) => makeTrack(media, element => media.kind === 'audio' && void play(element))

  // What this page sends

  const sent = new Map<MediaStreamTrack, PublishOptions>()
  const ownPublications = new Map<string, Publication>()
  // `identity` is empty until the server's `joined` fills it in. The object stays the same after a
  // reconnect, because `spokeAt` and the lesson hold on to it.
  const localParticipant: LocalParticipant = {
    identity: '',
    isLocal: true,
    trackPublications: ownPublications,
    get isMicrophoneEnabled() {
      return [...sent.values()].some(({ source }) => source === 'microphone')
    },
    async publishTrack(media, options = {}) {
      const publication = { source: options.source ?? 'unknown', track: trackOf(media), isMuted: false, isSubscribed: true }
      sent.set(media, options)
      ownPublications.set(media.id, publication)
      // With nobody there this does nothing; `meet` hands over what is in `sent` later.
      for (const { link } of others.values()) link.publish(media, options)
      tell('localTrackPublished', publication, localParticipant)
      return publication
    },
    async unpublishTrack(media, stop = true) {
      // Fetched before the entry is deleted, as the event below needs it. For a track that was
      // never published, no event follows.
      const publication = ownPublications.get(media.id)
      sent.delete(media)
      ownPublications.delete(media.id)
      for (const { link } of others.values()) link.unpublish(media)
      if (stop) media.stop()
      if (publication) tell('localTrackUnpublished', publication, localParticipant)
    },
    async publishData(payload, { topic }) {
      const arrived = [...others.values()].map(({ link }) => link.send(topic, payload))
      // By now each link has been tried, so the error only means that at least one was too full;
      // the others have the message. A link that isn't open yet counts as arrived, and an empty
      // room doesn't fail.
      if (arrived.includes(false)) throw new Error('A line is too slow')
    },
  }

  // The others

  const others = new Map<string, { participant: RemoteParticipant; link: Link }>()
  const remoteParticipants = new Map<string, RemoteParticipant>()

  // `newcomer` says whether this page came later than the member. The two pages see the same
  // meeting from opposite sides, so just one of them makes the offers.
  function meet({ sid, ...member }: Member, newcomer: boolean) {
    const trackPublications = new Map<string, RemotePublication>()
    const players = new Set<HTMLMediaElement>()
    let volume = 1
    const participant: RemoteParticipant = {
      ...member,
      isLocal: false,
      trackPublications,
      setVolume(wanted) {
        // Kept for elements that are attached later: with 0.3 set before any sound arrives, the
        // first player starts at 0.3.
        volume = wanted
        for (const player of players) player.volume = volume
      },
    }
    const link = linkTo({
      newcomer,
      // After `leave` there is no line, and late signals are dropped.
      signal: signal => line?.send({ to: sid, signal }),
      came(media, source) {
        const track = makeTrack(media, element => {
          if (media.kind !== 'audio') return
          players.add(element)
          element.volume = volume
          void play(element)
        })
        const publication = { source, track, isMuted: false, isSubscribed: true, setSubscribed() {}, setEnabled() {} }
        trackPublications.set(media.id, publication)
        tell('trackSubscribed', track, publication, participant)
      },
      went({ id }) {
        const publication = trackPublications.get(id)
        // Taken out before the event, so listeners who go over the member's tracks no longer find
        // it.
        trackPublications.delete(id)
        if (publication?.track) tell('trackUnsubscribed', publication.track, publication, participant)
      },
      heard: (topic, payload) => tell('dataReceived', payload, participant, undefined, topic),
    })
    others.set(sid, { participant, link })
    remoteParticipants.set(member.identity, participant)
    // Whoever comes late also gets the camera or microphone that was turned on before.
    for (const [media, options] of sent) link.publish(media, options)
    tell('participantConnected', participant)
  }

  function part(sid: string) {
    const other = others.get(sid)
    if (!other) return
    others.delete(sid)
    other.link.close()
    remoteParticipants.delete(other.participant.identity)
    tell('participantDisconnected', other.participant)
  }

  // Who speaks

  const spokeAt = new Map<Participant, number>()
  let speaking = ''
  async function listen() {
    // Own loudness is measured by the links as well, so a page that is alone never counts as
    // speaking.
    const levels = await Promise.all([...others.values()].map(async ({ participant, link }) => ({ participant, ...(await link.levels()) })))
    const now = Date.now()
    for (const { participant, heard, own } of levels) {
      if (heard > LOUD) spokeAt.set(participant, now)
      if (own > LOUD) spokeAt.set(localParticipant, now)
    }
    // Someone last loud at 10000 is still listed at 10400 and 10800, and gone at 11200, since 1200
    // is not less than PAUSE_MS. Who was never loud counts from 0 and falls out.
    const speakers = [localParticipant, ...remoteParticipants.values()].filter(one => now - (spokeAt.get(one) ?? 0) < PAUSE_MS)
    // The own page comes first and the others in the order of the map, so unchanged speakers give
    // the same text and no event.
    const names = speakers.map(({ identity }) => identity).join()
    if (names !== speaking) tell('activeSpeakersChanged', speakers)
    speaking = names
  }
  let listening: ReturnType<typeof setInterval> | undefined

  // Coming and going

  let state = 'disconnected'
  let line: ReturnType<typeof openLine> | null = null

  function hear({ joined, came, left, from, signal }: ServerMessage) {
    if (joined) {
      // `joined` comes again whenever the line was opened anew. The old links are closed and
      // everybody is met afresh.
      for (const sid of [...others.keys()]) part(sid)
      const { identity, name, metadata } = joined.me
      change(localParticipant, { identity, name, metadata })
      for (const member of joined.others) meet(member, true)
    }
    if (came) meet(came, false)
    if (left) part(left)
    if (from && signal) void others.get(from)?.link.follow(signal)
  }

  // Listeners don't hear of each member that goes. `sent` is kept, because `disconnect` stops its
  // tracks afterwards.
  function leave() {
    state = 'disconnected'
    clearInterval(listening)
    line?.close()
    line = null
    for (const { link } of others.values()) link.close()
    others.clear()
    remoteParticipants.clear()
  }

  return {
    get state() {
      return state
    },
    get canPlaybackAudio() {
      return silent.size === 0
    },
    localParticipant,
    remoteParticipants,
    on(event, heard) {
      listeners.set(event, [...(listeners.get(event) ?? []), heard])
    },
    connect(url, token) {
      state = 'connecting'
      listening = setInterval(listen, LISTEN_MS)
      return new Promise((done, fail) => {
        // Only the first four letters of the address are replaced, so "http" becomes "ws" and
        // "https" becomes "wss".
        line = openLine({
          url: cloud.url.replace(/^http/, 'ws') + url,
          token,
          heard(message) {
            // Members come first: on 'reconnected' the lesson attaches their tracks again, and
            // after `done` it goes over `remoteParticipants`.
            hear(message)
            if (state === 'reconnecting') tell('reconnected')
            state = 'connected'
            done()
          },
          lost() {
            // Told once per break, as further failed tries find the state at 'reconnecting'. A
            // loss before the first message makes `connect` fail instead.
            if (state === 'connected') tell('reconnecting')
            if (state === 'connecting') return fail(new Error('The room does not answer'))
            state = 'reconnecting'
          },
          over(code) {
            leave()
            // Told only when the line ends for good; `disconnect` leaves without this event. The
            // `fail` below has no effect once `connect` has resolved.
            tell('disconnected', code === ELSEWHERE ? OPEN_ELSEWHERE : undefined)
            fail(new Error('The room is closed'))
          },
        })
      })
    },
    async disconnect(stopTracks = true) {
      leave()
      if (stopTracks) for (const media of sent.keys()) media.stop()
    },
    async startAudio() {
      // Works on a copy, since `play` changes the set. Elements refused again are back in
      // `silent`, and the check below reports them.
      await Promise.all([...silent].map(play))
      if (silent.size > 0) throw new Error('The browser refuses to play sound')
    },
  }
}

function makeTrack(mediaStreamTrack: MediaStreamTrack, attached: (element: HTMLMediaElement) => void): Track {
  const elements = new Set<HTMLMediaElement>()
  function detach(): HTMLMediaElement[]
  function detach(element: HTMLMediaElement): HTMLMediaElement
  function detach(element?: HTMLMediaElement) {
    const left = element ? [element] : [...elements]
    // An element that isn't attached to this track keeps its stream, but is returned all the same.
    for (const one of left) if (elements.delete(one)) one.srcObject = null
    return element ?? left
  }
  return {
    kind: mediaStreamTrack.kind,
    mediaStreamTrack,
    attach(element) {
      elements.add(element)
      element.srcObject = new MediaStream([mediaStreamTrack])
      // Comes after the stream is set, because the callback may start playing at once.
      attached(element)
      return element
    },
    detach,
    stop: () => mediaStreamTrack.stop(),
  }
}
