import { change } from '../engine/change.ts'
import { courseVideo, hasCourseFrame, holdCourseFrame, showCourse } from './card/course-area.ts'
import { cameraIsStuck, repairCamera } from './devices/camera.ts'
import { playVoice, silenceTrack } from './devices/sound.ts'
import type { Lesson } from './lesson.ts'
import { isTeacher, type Participant, type Publication, type RemoteParticipant, type RemotePublication, type Track } from './room-client.ts'
import { tileOf } from './tiles.ts'

// Every picture of the class is watched: one that stands still or has gone black is taken up anew.

const COURSE_PAUSE_MS = 1850
const CAMERA_PAUSE_MS = 3500
const REPAIR_EVERY_MS = 1800
/** A picture that has stood still for so long is attached anew. */
const FROZEN_MS = 4500

export interface Watched {
  track: Track
  publication: Publication
  participant: Participant
  /** Of a camera; the course video has none. */
  tile: HTMLElement | null
  time: number
  frames: number
  advancedAt: number
  repairedAt: number
  /** Ends its listeners. */
  end: AbortController
}
const watched = new Map<HTMLVideoElement, Watched>()

/** Only where the browser refuses does nothing follow: the next look tries again. */
const play = (video: HTMLVideoElement) => void video.play().catch(() => {})
const shows = ({ srcObject }: HTMLVideoElement, { mediaStreamTrack }: Track) =>
  srcObject instanceof MediaStream && srcObject.getTracks().includes(mediaStreamTrack)

/** Where a picture belongs: the teacher's card in the middle, a camera in its tile. */
function placeOf(lesson: Lesson, { source }: Publication, participant: Participant) {
  if (source === 'screen_share') {
    const video = !lesson.teaching && isTeacher(participant) && courseVideo(lesson)
    return video ? { video, tile: null } : null
  }
  const tile = tileOf(lesson, participant)
  return { video: tile.querySelector('video')!, tile }
}

/** Shows or plays what somebody sends. */
export function attach(lesson: Lesson, track: Track | undefined, publication: Publication, participant: Participant) {
  if (!track || !lesson.isLive()) return
  if (track.kind === 'audio') {
    if (!participant.isLocal) playVoice(lesson, track, participant as RemoteParticipant)
    return
  }
  const place = placeOf(lesson, publication, participant)
  if (!place) return
  const { video, tile } = place
  const last = watched.get(video)
  if (last?.track === track && shows(video, track)) {
    if (video.paused) play(video)
    return
  }
  if (!tile) showCourse(lesson, false)
  if (last) forget(video, last)
  const end = new AbortController()
  const entry = { track, publication, participant, tile, time: -1, frames: -1, advancedAt: Date.now(), repairedAt: 0, end }
  watched.set(video, entry)
  change(video, { muted: true, playsInline: true, autoplay: true })
  track.attach(video)
  for (const event of ['playing', 'loadeddata']) {
    video.addEventListener(event, () => inspectVideo(lesson, video, entry), { signal: end.signal })
  }
  play(video)
}

function forget(video: HTMLVideoElement, { track, end }: Watched) {
  watched.delete(video)
  end.abort()
  track.detach(video)
}

export function detach(lesson: Lesson, track: Track) {
  if (track.kind === 'audio') silenceTrack(track)
  for (const [video, entry] of watched) if (entry.track === track) takeAway(lesson, video, entry)
  track.detach()
}
function takeAway(lesson: Lesson, video: HTMLVideoElement, entry: Watched) {
  forget(video, entry)
  if (entry.tile) entry.tile.classList.remove('pictured')
  else showCourse(lesson, false)
}
/** Of one person, or of all. */
export function detachVideos(lesson: Lesson, participant?: Participant) {
  for (const [video, entry] of watched) {
    if (!participant || entry.participant.identity === participant.identity) takeAway(lesson, video, entry)
  }
}

export function playPaused() {
  for (const video of watched.keys()) if (video.paused) play(video)
}

export function inspectVideos(lesson: Lesson) {
  for (const [video, entry] of watched) inspectVideo(lesson, video, entry)
}

/** Looks whether a picture moves, shows it or not, and repairs it now and then while it doesn't. */
export function inspectVideo(lesson: Lesson, video: HTMLVideoElement, entry: Watched) {
  if (!lesson.isLive() || watched.get(video) !== entry) return
  const { track, publication, participant, tile } = entry
  const media = track.mediaStreamTrack
  const now = Date.now()
  const connected = shows(video, track)
  const muted = publication.isMuted || media.readyState === 'ended'
  const pictured =
    connected &&
    !muted &&
    !media.muted &&
    !video.paused &&
    video.readyState >= video.HAVE_CURRENT_DATA &&
    video.videoWidth > 0 &&
    (tile !== null || hasCourseFrame(video))
  const frames = video.getVideoPlaybackQuality?.().totalVideoFrames ?? 0
  if (pictured && (frames > 0 ? frames !== entry.frames : video.currentTime !== entry.time)) {
    change(entry, { frames, time: video.currentTime, advancedAt: now })
    if (!tile) holdCourseFrame(lesson, video)
  }
  const still = now - entry.advancedAt
  const ready = pictured && still < (tile ? CAMERA_PAUSE_MS : COURSE_PAUSE_MS)
  if (tile) tile.classList.toggle('pictured', ready)
  else showCourse(lesson, ready)
  if (participant.isLocal && !ready && !document.hidden && cameraIsStuck(still)) void repairCamera(lesson, video, entry)

  if (muted || document.hidden || ready || now - entry.repairedAt < REPAIR_EVERY_MS) return
  entry.repairedAt = now
  if (!connected || still > FROZEN_MS) {
    track.detach(video)
    track.attach(video)
    if (!participant.isLocal) (publication as RemotePublication).setEnabled(true)
  }
  play(video)
}

/** Takes up what is sent and not shown. */
export function repairBindings(lesson: Lesson) {
  for (const participant of lesson.room.remoteParticipants.values()) {
    for (const publication of participant.trackPublications.values()) {
      const { source, track, isMuted, isSubscribed } = publication
      if (isMuted || source === 'microphone' || (lesson.teaching && source === 'screen_share')) continue
      if (!isSubscribed) publication.setSubscribed(true)
      else attach(lesson, track, publication, participant)
    }
  }
}

/** After a pause of the page or of the line: everything that is sent is shown and heard again. */
export function attachAll(lesson: Lesson) {
  const { room, me } = lesson
  for (const participant of room.remoteParticipants.values()) {
    for (const publication of participant.trackPublications.values()) {
      if (!publication.isSubscribed && !publication.isMuted) publication.setSubscribed(true)
      else attach(lesson, publication.track, publication, participant)
    }
  }
  for (const publication of me.trackPublications.values()) {
    if (publication.source === 'camera') attach(lesson, publication.track, publication, me)
  }
}
