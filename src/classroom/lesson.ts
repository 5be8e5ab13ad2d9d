import type { LocalParticipant, RoomClient } from './room-client.ts'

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

/** What `lessonRecorder(lesson)` of `recorder.ts` gives. */
export interface Recorder {
  /** The microphones in the room have changed. */
  syncAudio(): void
  /** The card has changed. */
  paint(): void
  stop(): void
}
