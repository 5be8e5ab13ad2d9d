// The room in which a class sees and hears itself. A media service offers it through its own client; on one machine the pages connect directly.

/** Whoever can't reach the class for so long is out of it. */
export const GIVE_UP_MS = 120_000
/** Why somebody was put out of a room: another page of theirs has entered it. */
export const OPEN_ELSEWHERE = 2

export interface Track {
  kind: string
  readonly mediaStreamTrack: MediaStreamTrack
  attach(element: HTMLMediaElement): HTMLMediaElement
  detach(): HTMLMediaElement[]
  detach(element: HTMLMediaElement): HTMLMediaElement
  stop(): void
  /** Sends on what was paused. */
  resumeUpstream?(): Promise<void>
}

export interface Publication {
  /** `camera`, `microphone` or, for the shared card, `screen_share`. */
  source: string
  track?: Track
  readonly isMuted: boolean
  readonly isSubscribed: boolean
}
/** What somebody else sends. */
export interface RemotePublication extends Publication {
  setSubscribed(subscribed: boolean): void
  /** Asks the sender to go on. */
  setEnabled(enabled: boolean): void
}

export interface Participant<P extends Publication = Publication> {
  identity: string
  name?: string
  metadata?: string
  readonly isLocal: boolean
  trackPublications: Map<string, P>
}
export interface RemoteParticipant extends Participant<RemotePublication> {
  /** How loud this page plays what is heard of them. */
  setVolume(volume: number): void
}

interface Encoding {
  maxBitrate: number
  maxFramerate?: number
}
export interface PublishOptions {
  /** As in a publication. */
  source?: string
  simulcast?: boolean
  videoCodec?: string
  forceStereo?: boolean
  /** Of a camera. */
  videoEncoding?: Encoding
  /** Of the shared card. */
  screenShareEncoding?: Encoding
}

export interface LocalParticipant extends Participant {
  readonly isMicrophoneEnabled: boolean
  publishTrack(track: MediaStreamTrack, options?: PublishOptions): Promise<Publication>
  unpublishTrack(track: MediaStreamTrack, stop?: boolean): Promise<unknown>
  publishData(data: Uint8Array<ArrayBuffer>, options: { reliable: boolean; topic: string }): Promise<void>
}

export interface RoomEvents {
  participantConnected(participant: RemoteParticipant): void
  participantDisconnected(participant: RemoteParticipant): void
  trackSubscribed(track: Track, publication: RemotePublication, participant: RemoteParticipant): void
  trackUnsubscribed(track: Track, publication: RemotePublication, participant: RemoteParticipant): void
  trackMuted(publication: Publication, participant: Participant): void
  trackUnmuted(publication: Publication, participant: Participant): void
  localTrackPublished(publication: Publication, participant: LocalParticipant): void
  localTrackUnpublished(publication: Publication, participant: LocalParticipant): void
  activeSpeakersChanged(speakers: Participant[]): void
  audioPlaybackChanged(playing: boolean): void
  dataReceived(payload: Uint8Array, participant: RemoteParticipant | undefined, kind: unknown, topic: string | undefined): void
  reconnecting(): void
  reconnected(): void
  /** For a reason of the media service's, if it had one. */
  disconnected(reason?: number): void
}

export interface RoomClient {
  readonly state: string
  readonly canPlaybackAudio: boolean
  localParticipant: LocalParticipant
  remoteParticipants: Map<string, RemoteParticipant>
  connect(url: string, token: string): Promise<void>
  disconnect(stopTracks?: boolean): Promise<void>
  startAudio(): Promise<void>
  on<E extends keyof RoomEvents>(event: E, heard: RoomEvents[E]): unknown
}

/** Only the backend writes metadata. */
export function isTeacher({ metadata }: Participant): boolean {
  try {
    return JSON.parse(metadata || 'null')?.teacher === true
  } catch {
    return false
  }
}

/** The client for the address that the backend has named. One without a host is of the backend's own rooms. */
export async function openRoomClient(url: string): Promise<RoomClient> {
  if (url.startsWith('/')) return (await import('./one-machine/peer-room.ts')).createPeerRoom()
  const { Room } = await import('livekit-client')
  return new Room({
    adaptiveStream: false,
    dynacast: false,
    // The mere question whether to leave the page must not end the class.
    disconnectOnPageLeave: false,
    reconnectPolicy: {
      nextRetryDelayInMs: ({ retryCount, elapsedMs }) => (elapsedMs > GIVE_UP_MS ? null : Math.min(300 * retryCount ** 2, 5000)),
    },
    videoCaptureDefaults: { resolution: { width: 640, height: 360 } },
    publishDefaults: { simulcast: true, videoCodec: 'vp8' },
  })
}
