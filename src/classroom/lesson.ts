import { type Command, match } from '../core/commands.ts'
import { content } from '../core/markup.ts'
import { closeCourse, loseCourse, showCourse, showSnapshot } from './card/course-area.ts'
import { dropFrame, FRAME_TOPIC, receiveFrame } from './card/frames.ts'
import { closeDeviceError, enableDevices, pressDevice, retryDevice } from './devices/devices.ts'
import { releaseMicrophone, resumeMicrophone } from './devices/microphone.ts'
import { refreshGain, silence, silenceAbsent } from './devices/sound.ts'
import { isTeacher, type LocalParticipant, type Publication, type RoomClient } from './room-client.ts'
import { openStage } from './stage.ts'
import { removeTile, showSpeakers, tileOf } from './tiles.ts'
import { attach, attachAll, detach, detachVideos, inspectVideos, playPaused, repairBindings } from './videos.ts'
import { type DeviceKind, showTip, studentView, teacherView, toggleFold, toggleGallery } from './view.ts'

export interface Student {
  id: string
  name: string
}

/** A running class, as its parts see it. */
export interface Lesson {
  teaching: boolean
  /** Whom the teacher has chosen; a student's page doesn't know. */
  roster: readonly Student[]
  room: RoomClient
  me: LocalParticipant
  /** The class view: see `view.ts`. */
  dialog: HTMLDialogElement
  /** Ends with the class, and with it every listener and timer of the page that the class has. */
  signal: AbortSignal
  /** Still this class, this account and this role? To be asked after every wait. */
  isLive(): boolean
  /** Shows one sentence in the class view for a moment. */
  tip(text: string): void
  /** The teacher's card as the class sees it. */
  card?: SharedCard
  recorder?: Recorder
  /** A student's view. */
  stage?: ReturnType<typeof openStage>
}

/** What `shareStudy(lesson)` of `share.ts` gives. */
export interface SharedCard {
  /** The card with everything that is written on it: sent as video, as pictures, and recorded. */
  canvas: HTMLCanvasElement
  /** Draws the same for the recording, with the note that is being typed. */
  drawRecording(context: CanvasRenderingContext2D, left: number, top: number, width: number, height: number): void
  /** Looks anew where the card is. */
  refresh(): void
  /** Sends the class a picture soon. */
  snapshot(): void
  stop(): void
}

/** What `lessonRecorder(lesson, card)` of `recorder.ts` gives. */
export interface Recorder {
  /** The microphones in the room have changed. */
  syncAudio(): void
  /** The card has changed. */
  paint(): void
  stop(): void
}

const END_TOPIC = 'lesson.end'
/** Nobody waits longer for the class to hear that it is over. */
const END_MS = 300
const LOOK_EVERY_MS = 1150
/** Who has just come gets the card's picture twice: the first may be too early. */
const GREETINGS_MS = [550, 2600]

interface Surroundings extends Pick<Lesson, 'teaching' | 'roster' | 'room' | 'isLive'> {
  /** The class is left, or ended, on request. */
  close(): void
  /** It is over for this page. */
  over(notice: string): void
}

const ends = new WeakMap<Lesson, AbortController>()

/** Shows the class that is about to be entered. */
export function openLesson({ teaching, roster, room, isLive, close, over }: Surroundings): Lesson {
  const dialog = teaching ? teacherView() : studentView()
  const end = new AbortController()
  const { signal } = end
  const tip = (text: string) => showTip(dialog, text)
  const lesson: Lesson = { teaching, roster, room, isLive, me: room.localParticipant, dialog, signal, tip }
  ends.set(lesson, end)
  document.body.append(dialog)
  if (teaching) {
    document.body.classList.add('hosting-class')
    dialog.show()
    focusCard()
  } else {
    dialog.showModal()
    lesson.stage = openStage(dialog)
    dialog.addEventListener('cancel', event => event.preventDefault())
  }
  followPage(lesson)
  followPresses(lesson, close)
  followRoom(lesson, over)
  return lesson
}

/** A teacher's keys are for the card: Enter leads to the next word, and presses no tool of the class again. */
const focusCard = () => content().focus({ preventScroll: true })

function followPage(lesson: Lesson) {
  const { dialog, signal } = lesson
  const recover = () => recoverLesson(lesson)
  document.addEventListener('visibilitychange', recover, { signal })
  window.addEventListener('pageshow', recover, { signal })
  window.addEventListener('online', recover, { signal })
  const touched = () => {
    resumeMicrophone()
    playPaused()
  }
  dialog.addEventListener('pointerdown', touched, { signal })
  const looking = setInterval(() => {
    if (document.hidden || !lesson.isLive()) return
    refreshGain(lesson)
    inspectVideos(lesson)
    repairBindings(lesson)
  }, LOOK_EVERY_MS)
  signal.addEventListener('abort', () => clearInterval(looking))
}

/** Clicks in the class are its own: the application never sees them. */
function followPresses(lesson: Lesson, close: () => void) {
  const { dialog, room, teaching } = lesson
  const commands: Command[] = [
    { on: '[data-close-class]', run: close },
    { on: '[data-gallery]', run: () => toggleGallery(dialog) },
    { on: '[data-fold]', run: () => toggleFold(dialog) },
    { on: '[data-device]', run: ({ dataset }) => pressDevice(lesson, dataset.device as DeviceKind) },
    { on: '[data-device-retry]', run: () => retryDevice(lesson) },
    { on: '[data-device-close]', run: () => closeDeviceError(lesson) },
    { on: '[data-sound]', run: () => room.startAudio().catch(() => lesson.tip('请允许播放声音')) },
  ]
  dialog.addEventListener('click', event => {
    event.stopPropagation()
    const found = match(commands, event)
    void found?.command.run(found.element, event)
    // By mouse or finger; who has come to a tool with the Tab key stays there.
    if (teaching && event.detail > 0 && document.activeElement?.matches('.class-dialog button')) focusCard()
  })
}

function followRoom(lesson: Lesson, over: (notice: string) => void) {
  const { room, me, teaching, isLive, tip, dialog } = lesson
  const syncSound = () => lesson.recorder?.syncAudio()
  const isCamera = ({ source }: Publication) => source === 'camera'

  room.on('dataReceived', async (message, sender, _, topic) => {
    if (topic === FRAME_TOPIC) {
      const picture = receiveFrame(lesson, message, sender)
      if (picture) await showSnapshot(lesson, picture)
    } else if (topic === END_TOPIC && !teaching && isLive() && sender && isTeacher(sender)) over('课堂已结束')
  })
  room.on('participantConnected', participant => {
    if (!isLive()) return
    tileOf(lesson, participant)
    for (const wait of GREETINGS_MS) setTimeout(() => isLive() && lesson.card?.snapshot(), wait)
  })
  room.on('participantDisconnected', participant => {
    if (!isLive()) return
    detachVideos(lesson, participant)
    silence(participant.identity)
    if (!teaching && isTeacher(participant)) {
      dropFrame(lesson)
      loseCourse(lesson)
    }
    removeTile(lesson, participant)
  })
  room.on('trackSubscribed', (track, publication, participant) => {
    attach(lesson, track, publication, participant)
    syncSound()
  })
  room.on('trackUnsubscribed', track => {
    detach(lesson, track)
    syncSound()
  })
  room.on('trackMuted', (publication, participant) => {
    if (isLive() && isCamera(publication)) tileOf(lesson, participant).classList.remove('pictured')
    syncSound()
  })
  room.on('trackUnmuted', (publication, participant) => {
    attach(lesson, publication.track, publication, participant)
    syncSound()
  })
  room.on('localTrackPublished', publication => {
    if (isCamera(publication)) attach(lesson, publication.track, publication, me)
    syncSound()
  })
  room.on('localTrackUnpublished', publication => {
    if (isCamera(publication) && publication.track) detach(lesson, publication.track)
    syncSound()
  })
  room.on('activeSpeakersChanged', speakers => showSpeakers(lesson, speakers))
  room.on('audioPlaybackChanged', () => {
    dialog.querySelector<HTMLElement>('[data-sound]')!.hidden = room.canPlaybackAudio
  })
  room.on('reconnecting', () => tip('正在重连…'))
  room.on('reconnected', () => {
    tip('已重新连接')
    recoverLesson(lesson)
  })
}

/** Enters the room. False when the class is over by then. */
export async function enterLesson(lesson: Lesson, url: string, token: string): Promise<boolean> {
  const { room, me } = lesson
  await room.connect(url, token)
  if (!lesson.isLive()) {
    await room.disconnect(true)
    return false
  }
  for (const participant of [me, ...room.remoteParticipants.values()]) {
    tileOf(lesson, participant)
    for (const publication of participant.trackPublications.values()) attach(lesson, publication.track, publication, participant)
  }
  showCourse(lesson, false)
  enableDevices(lesson)
  return true
}

/** The page, or the line, is back. */
function recoverLesson(lesson: Lesson) {
  if (document.hidden || !lesson.isLive()) return
  resumeMicrophone()
  refreshGain(lesson)
  silenceAbsent(lesson.room.remoteParticipants)
  attachAll(lesson)
  inspectVideos(lesson)
  lesson.card?.refresh()
}

/** Leaves the room. With `ending` the class hears that it is over. */
export async function leaveLesson(lesson: Lesson, ending: boolean): Promise<void> {
  const { room, me, dialog } = lesson
  ends.get(lesson)?.abort()
  silenceAbsent()
  releaseMicrophone(lesson)
  closeCourse(lesson)
  detachVideos(lesson)
  lesson.recorder?.stop()
  lesson.card?.stop()
  for (const { track } of me.trackPublications.values()) if (track) track.mediaStreamTrack.enabled = false
  lesson.stage?.stop()
  dialog.remove()
  document.body.classList.remove('hosting-class', 'class-folded')
  if (ending && room.state === 'connected') {
    const told = me.publishData(Uint8Array.of(1), { reliable: true, topic: END_TOPIC }).catch(() => {})
    await Promise.race([told, new Promise(done => setTimeout(done, END_MS))])
  }
  await room.disconnect(true).catch(() => {})
}
