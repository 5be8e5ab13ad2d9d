import { getCurrentStudyDay } from '../engine/study-day.ts'
import type { StudyDay } from '../engine/types.ts'

/** The book in study, as far as it matters for whether it stays when a teacher asks for another one. */
export interface BookInStudy {
  /** When the learner opened it; 0 when they never did. */
  openedAt: number
  /** A word book that isn't finished yet. One that a teacher gave counts while its task runs; an official book never does. */
  isWanted: boolean
  /** It is a word book in which something new was learnt on the day. */
  isBegun: boolean
}

/**
 * The one rule for which book is in study. The one that the learner opened last, on whatever device, until a teacher asks for another:
 * - a word book stays until it is finished, or its task is over, and then for the rest of a day on which something new was learnt in it;
 * - what was opened today, after the other one was given, stays for the day;
 * - everything else gives way. A phrase book, which is chosen for one device alone, does so to the word book that the others have.
 * Callers ask only while nobody studies or looks words through. An official book that is the teacher's task comes before given word books,
 * and of those the one that is due first.
 */
export const givesWay = ({ openedAt, isWanted, isBegun }: BookInStudy, givenAt: number, day: StudyDay): boolean =>
  !isWanted && !isBegun && (openedAt < givenAt || getCurrentStudyDay(openedAt) !== day)
