/*
 * Takes the own microphone from the device to the published track. microphone creates an Input,
 * open fills it step by step, and releaseMicrophone ends whichever parts exist by then, so a
 * failure halfway leaves no device running. Because the class can end during a wait, open checks
 * isLive again before it goes on to hear, send or return the sound. The current variable marks the
 * Input in use, and the end of an older one is ignored.
 */
import { isAndroidClient } from '../../core/host.ts'
import type { Lesson } from '../lesson.ts'
import type { Publication } from '../room-client.ts'
import { chooseDevice, chosenDevice, controlOf, ownTrack, showDevice, wantedDevice } from './controls.ts'
import { hearOwnVoice } from './sound.ts'
import { classroomAudioContext, classroomVoiceTrack, preferFullEchoCancellation, voiceConstraints } from './voice.ts'

/** The own microphone from the device to what the class hears. */
interface Input {
  context: AudioContext | null
  /**
   * The track of the device. output is the one that is sent, and both are the same track when the
   * noise can't be taken out.
   */
  raw?: MediaStreamTrack
  output?: MediaStreamTrack
  /** Ends its listeners. */
  end: AbortController
}
let current: Input | null = null

/** Browsers let sound run only after a press. */
export const resumeMicrophone = () => {
  if (current?.context?.state === 'suspended') void current.context.resume().catch(() => {})
}

/** Turns the microphone off, or opens and sends it. */
export async function microphone(lesson: Lesson, enable: boolean): Promise<Publication | undefined> {
  if (!enable) {
    // Comes before the unpublishing, so that the device is let go even if that fails.
    releaseMicrophone(lesson)
    const sent = ownTrack(lesson, 'microphone')
    if (sent) await lesson.me.unpublishTrack(sent, true)
    return undefined
  }
  // Made before any wait: later the browser may refuse to let it run.
  const input: Input = { context: classroomAudioContext(), end: new AbortController() }
  // Set before open, so that resumeMicrophone can reach the context while open still waits.
  current = input
  try {
    const publication = await open(lesson, input)
    if (!publication) releaseMicrophone(lesson, input)
    return publication
  } catch (error) {
    releaseMicrophone(lesson, input)
    throw error
  }
}

/** Nothing when the class has ended meanwhile. */
async function open(lesson: Lesson, input: Input): Promise<Publication | undefined> {
  const stream = await capture(lesson)
  const [raw] = stream.getAudioTracks()
  if (!raw) throw new DOMException('The microphone has no sound', 'NotFoundError')
  // Noted at once, so that releaseMicrophone can stop it if a later step fails.
  input.raw = raw
  if (lesson.isLive() && isAndroidClient()) await preferFullEchoCancellation(raw)
  if (!lesson.isLive()) return undefined
  hearOwnVoice(lesson, raw)
  const output = await classroomVoiceTrack(input.context, stream, raw)
  input.output = output
  if (!lesson.isLive()) return undefined
  // The plain track is sent without passing through the context, which is then of no use.
  if (output === raw) closeContext(input)
  output.contentHint = 'speech'
  const publication = await lesson.me.publishTrack(output, { source: 'microphone', forceStereo: false })
  if (!lesson.isLive()) {
    publication.track?.stop()
    return undefined
  }
  // A device lost during publishing has fired its event already, and a listener added now would
  // wait in vain. So everything is undone here and the loss is reported as an error.
  if (raw.readyState === 'ended') {
    await microphone(lesson, false)
    throw new DOMException('The microphone has ended', 'NotReadableError')
  }
  raw.addEventListener('ended', () => followEnd(lesson, input), { once: true, signal: input.end.signal })
  return publication
}

const LOST = ['NotFoundError', 'OverconstrainedError', 'NotReadableError']

/** A chosen device that is gone makes room for the system's own choice. */
async function capture(lesson: Lesson): Promise<MediaStream> {
  const ask = () =>
    navigator.mediaDevices.getUserMedia({ audio: { ...voiceConstraints, ...wantedDevice(lesson, 'microphone') }, video: false })
  try {
    return await ask()
  } catch (error) {
    // Only a chosen device that is lost leads to a second try, and only to one: if the system's
    // own choice fails too, that error goes to the caller.
    if (!chosenDevice(lesson, 'microphone') || !LOST.includes((error as Error).name)) throw error
    // Forgotten for good, so the next turning on starts with the system's choice as well.
    chooseDevice(lesson, 'microphone', '')
    return ask()
  }
}

/** It was unplugged. */
async function followEnd(lesson: Lesson, input: Input) {
  // The microphone may have been turned off or opened anew since.
  if (current !== input || !lesson.isLive()) return
  const control = controlOf(lesson, 'microphone')
  control.disabled = true
  await microphone(lesson, false).catch(() => {})
  if (!lesson.isLive()) return
  control.disabled = false
  showDevice(lesson, 'microphone', false)
  lesson.recorder?.syncAudio()
  lesson.tip('麦克风已断开，请重新开启')
}

/**
 * With the context set to null a second call does nothing.
 */
function closeContext(input: Input) {
  if (input.context?.state !== 'closed') void input.context?.close().catch(() => {})
  input.context = null
}

/**
 * Given an older input, it ends that one's tracks and context and leaves current as it is.
 */
export function releaseMicrophone(lesson: Lesson, input = current) {
  if (!input) return
  if (current === input) current = null
  input.end.abort()
  input.raw?.stop()
  input.output?.stop()
  closeContext(input)
  hearOwnVoice(lesson, null)
}
