/*
 * Puts a teacher's shared card on a real page and drives it with synthetic input. openClass opens
 * the study page, starts a demonstration, shows the teacher's dialog and hands a hand-made lesson
 * to shareStudy; the tips and tracks which that lesson receives can be read from the result.
 * pointer and draw send their events to the ink layer, so that has to be in the document before
 * they are called.
 */
import '../../styles/rooms.css'
import '../../styles/words.css'
import '../../study/study.css'
import '../classroom.css'
import { doors } from '../../app/rooms.ts'
import { match } from '../../core/commands.ts'
import { features } from '../../core/features.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { sampleBook } from '../../engine/book.fixture.ts'
import type { StudyItem } from '../../engine/types.ts'
import { beginDemonstration } from '../../practice/coaching/demonstration.ts'
import { studyAnswerCommands, studyCardCommands } from '../../study/card/commands.ts'
import { studyPage } from '../../study/screen/screen.ts'
import type { Lesson } from '../lesson.ts'
import { teacherView } from '../view.ts'
import { shareStudy } from './share.ts'

const STUDENTS = [
  { id: 'ann', name: '周子涵' },
  { id: 'ben', name: '陈一诺' },
]

/** A teacher's class that goes through three words, with nobody in its room. */
export async function openClass() {
  openTestPage({ study: studyPage })
  features.doors = doors
  const book = sampleBook(20) as StudyItem[]
  beginDemonstration({ items: book.slice(0, 3), pool: book, bookName: '四级核心词汇', roster: crypto.randomUUID() })
  document.body.addEventListener('click', event => {
    const found = match([...studyAnswerCommands, ...studyCardCommands], event)
    void found?.command.run(found.element, event)
  })
  // Set before shareStudy, which starts to watch the body's class attribute.
  document.body.classList.add('hosting-class')
  const dialog = teacherView()
  document.body.append(dialog)
  dialog.show()
  // One controller serves both ends: aborting it ends whatever listens with lesson.signal and
  // makes isLive() false.
  const end = new AbortController()
  const tips: string[] = []
  const published: MediaStreamTrack[] = []
  // The cast hides that only some members exist; code that reads another one gets undefined.
  const lesson = {
    teaching: true,
    roster: STUDENTS,
    dialog,
    signal: end.signal,
    room: { remoteParticipants: new Map() },
    isLive: () => !end.signal.aborted,
    tip: (text: string) => tips.push(text),
    me: { publishTrack: async (track: MediaStreamTrack) => published.push(track) },
  } as unknown as Lesson
  const card = await shareStudy(lesson)
  lesson.card = card
  return {
    lesson,
    card,
    dialog,
    tips,
    published,
    // The class ends first, so isLive() is already false while the card cleans up.
    close() {
      end.abort()
      card.stop()
      dialog.remove()
      document.body.classList.remove('hosting-class')
    },
  }
}

/**
 * Without a match this gives null in spite of its type, and press then throws.
 */
export const part = <E extends HTMLElement>(selector: string) => document.querySelector<E>(selector) as E
export const press = (selector: string) => part(selector).click()

/** What a finger, a stylus or a mouse does on the card. */
export function pointer(type: string, x: number, y: number, options: PointerEventInit = {}) {
  const event = new PointerEvent(type, {
    bubbles: true,
    cancelable: true,
    clientX: x,
    clientY: y,
    pointerId: 7,
    isPrimary: true,
    pointerType: 'mouse',
    ...options,
  })
  part('.class-ink').dispatchEvent(event)
}

/** Draws a line through these positions. */
export function draw(points: readonly (readonly [number, number])[], options: PointerEventInit = {}) {
  // Three points give one pointerdown, two pointermoves and a pointerup at the third. A single
  // point gives down and up on the same spot; an empty list throws.
  const [first, ...others] = points
  pointer('pointerdown', ...first, options)
  for (const at of others) pointer('pointermove', ...at, options)
  pointer('pointerup', ...points[points.length - 1], options)
}
