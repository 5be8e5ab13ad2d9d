import { onAccountSwitch, onLearningReset, signedInId, state } from '../core/state.ts'
import type { QuestionDirection, StudyDay, StudyItem } from '../engine/types.ts'
import { currentBookCode, currentBookTitle } from '../learning/current-book.ts'
import type { DictationDraft } from './draft.ts'
import type { PaperItem } from './paper.ts'

/** What a paper is made from: the learner's own words, unless somebody has brought others along. */

/** Besides papers in both directions: the words with their meanings, and the outline of a lesson. */
export type PrintType = QuestionDirection | 'answers' | 'guide'

/** A teacher's word book, or the words of one lesson. */
export interface TeacherDictationSource {
  ownerId: string
  /** The words of a lesson, which can be printed in several ways. */
  coaching?: boolean
  printType?: PrintType
  wordbookId: string
  revisionId: string | null
  versionNo?: number
  /** Names the files and keeps the drafts apart. */
  code?: string
  title: string
  items: readonly StudyItem[]
  studentName?: string
  /** What the items are, where the title doesn't say it. */
  label?: string
}

/** The words of a past study day, or those of a book of favourites. */
export interface CustomSelection {
  ownerId: string
  items: readonly PaperItem[]
  day: StudyDay
  source: 'new' | 'review' | 'favorite'
  label?: string
  /** Only of a book of favourites. */
  bookCode?: string
}

let teacherSource: TeacherDictationSource | null = null
let favorites: CustomSelection | null = null
let custom: CustomSelection | null = null
/** The settings for what was brought along. Those for the learner's own words wait in the record. */
let passingDraft: DictationDraft | null = null

onAccountSwitch(() => {
  custom = null
})
onLearningReset(() => dropDictationSource())

const isPassing = () => Boolean(currentTeacherDictationSource() ?? ownedBy(favorites))
export const keptDraft = () => (isPassing() ? passingDraft : state.ui.dictationDraft)
export function keepDraft(draft: DictationDraft) {
  if (isPassing()) passingDraft = draft
  else state.ui.dictationDraft = draft
}

/** What the export page works on when it opens next, with settings of its own. Null: the learner's own words. */
export function setTeacherDictationSource(source: TeacherDictationSource | null) {
  teacherSource = source
  passingDraft = null
}

const ownedBy = <Source extends { ownerId: string }>(source: Source | null) =>
  source && source.ownerId === signedInId() && source.ownerId ? source : null

export const currentTeacherDictationSource = () => ownedBy(teacherSource)
/** The source when it is a lesson's. */
export const coachingSource = () => {
  const source = currentTeacherDictationSource()
  return source?.coaching ? source : null
}

export function setCustomSelection(selection: CustomSelection) {
  const brought = selection.source === 'favorite'
  favorites = brought ? selection : null
  passingDraft = null
  if (!brought) custom = selection
}
export const customSelection = () => ownedBy(favorites) ?? ownedBy(custom)
export const favoriteSelection = () => (currentTeacherDictationSource() ? null : ownedBy(favorites))

export function dictationBookTitle(): string {
  const favorites = (keptDraft()?.range ?? 'custom') === 'custom' ? favoriteSelection() : null
  return currentTeacherDictationSource()?.title || (favorites && (favorites.label || '收藏单词')) || currentBookTitle()
}

export function dictationBookCode(): string {
  const source = currentTeacherDictationSource()
  if (source) return source.code || `teacher_${String(source.revisionId).slice(0, 12)}`
  return favoriteSelection()?.bookCode || currentBookCode()
}

/** Leaving the export page: what was brought along is gone, and the learner's own words are back, with their settings. */
export function dropDictationSource() {
  teacherSource = null
  favorites = null
  passingDraft = null
}
