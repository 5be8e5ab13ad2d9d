import { android } from '../../core/host.ts'
import type { Lesson } from '../lesson.ts'
import type { Participant, RemoteParticipant, Track } from '../room-client.ts'

// The others' voices

interface Player {
  track: Track
  element: HTMLAudioElement
}
const players = new Map<string, Player>()

/** The own microphone while it is on. */
let ownVoice: MediaStreamTrack | null = null

/** A phone's loudspeaker next to its open microphone plays 3 dB lower, so that the class doesn't hear itself. */
function gain(): number {
  const near = ownVoice?.readyState === 'live' && !ownVoice.muted && android()?.isClassroomSpeakerActive?.()
  return near ? Math.SQRT1_2 : 1
}
let played = 1

/** Only what this page plays; never what is sent or recorded. */
export function refreshGain({ room }: Lesson) {
  const wanted = gain()
  if (wanted === played) return
  played = wanted
  for (const participant of room.remoteParticipants.values()) participant.setVolume(wanted)
}
export function hearOwnVoice(lesson: Lesson, track: MediaStreamTrack | null) {
  ownVoice = track
  refreshGain(lesson)
}

export function playVoice({ dialog }: Lesson, track: Track, participant: RemoteParticipant) {
  const { identity } = participant
  if (players.get(identity)?.track === track) return
  silence(identity)
  const element = document.createElement('audio')
  element.autoplay = true
  dialog.querySelector('[data-voices]')!.append(element)
  players.set(identity, { track, element })
  track.attach(element)
  participant.setVolume(played)
}

export function silence(identity: string) {
  const player = players.get(identity)
  if (!player) return
  players.delete(identity)
  const { track, element } = player
  track.detach(element)
  element.pause()
  element.srcObject = null
  element.remove()
}
export function silenceTrack(track: Track) {
  for (const [identity, player] of players) if (player.track === track) silence(identity)
}
/** Of those who aren't in the room; without a room, of all. */
export function silenceAbsent(present?: ReadonlyMap<string, Participant>) {
  for (const identity of players.keys()) if (!present?.has(identity)) silence(identity)
}
