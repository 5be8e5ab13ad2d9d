// The room in which a class sees and hears itself. A media service offers it through its own client; on one machine the pages connect directly.

/** A camera, a microphone or the shared card. */
export type Source = 'camera' | 'microphone' | 'screen_share'

export interface Track {
  kind: string
  readonly mediaStreamTrack: MediaStreamTrack
  attach(element: HTMLMediaElement): HTMLMediaElement
  detach(): HTMLMediaElement[]
  detach(element: HTMLMediaElement): HTMLMediaElement
  stop(): void
}

export interface Publication {
  /** One of `Source`. */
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

export interface PublishOptions {
  source: Source
  simulcast?: boolean
  videoCodec?: 'vp8'
  forceStereo?: boolean
  /** Of a camera. */
  videoEncoding?: { maxBitrate: number; maxFramerate: number }
  /** Of the shared card. */
  screenShareEncoding?: { maxBitrate: number; maxFramerate: number }
}

export interface LocalParticipant extends Participant {
  readonly isMicrophoneEnabled: boolean
  publishTrack(track: MediaStreamTrack, options: PublishOptions): Promise<Publication>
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
  disconnected(): void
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
