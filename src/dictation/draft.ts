import type { AnswerPolicy } from '../cloud/teaching/dictations.ts'
import { pinPage } from '../core/pin.ts'
import { canManageTeacherContent } from '../core/routes.ts'
import { saveState } from '../core/store/save.ts'
import type { QuestionDirection } from '../engine/types.ts'
import { MOST_ITEMS } from './paper.ts'
import type { RangeKind } from './selection.ts'
import {
  coachingSource,
  currentTeacherDictationSource,
  dictationBookCode,
  dictationBookTitle,
  favoriteSelection,
  keepDraft,
  keptDraft,
} from './source.ts'

/** The settings of the next paper. They are kept as long as it is made from the same book. */
export interface DictationDraft {
  bookCode: string
  title: string
  range: RangeKind
  /** The first and the last item of the range, from 1; without a last one it goes on as far as it can. */
  rangeStart: number
  rangeEnd: number | null
  outputMode: 'online' | 'offline'
  direction: QuestionDirection
  answerPolicy: AnswerPolicy
  /** When the answers open, as a field for local times has it. */
  openAt: string
}

const HOUR_MS = 3_600_000

/** `2026-03-13T17:00`; by default an hour from now. */
export function localDateTimeInputValue(time = Date.now() + HOUR_MS): string {
  const zone = new Date(time).getTimezoneOffset() * 60_000
  return new Date(time - zone).toISOString().slice(0, 16)
}

export const defaultTitle = () => `${dictationBookTitle()}默写`

function newDraft(): DictationDraft {
  const source = currentTeacherDictationSource()
  return {
    bookCode: dictationBookCode(),
    title: defaultTitle(),
    range: source ? 'all' : favoriteSelection() ? 'custom' : 'weak',
    rangeStart: 1,
    rangeEnd: source && Math.min(MOST_ITEMS, source.items.length),
    outputMode: 'online',
    direction: 'en_to_zh',
    answerPolicy: source ? 'manual' : 'immediate',
    openAt: localDateTimeInputValue(),
  }
}

/** The draft as it counts now: what is printed of a lesson decides some of it, and only teachers keep answers back. */
export function currentDictationDraft(): DictationDraft {
  const kept = keptDraft()
  const draft = kept?.bookCode === dictationBookCode() ? { ...kept } : newDraft()
  const lesson = coachingSource()
  const type = lesson?.printType ?? 'en_to_zh'
  if (lesson) draft.range = 'all'
  if (type === 'answers' || type === 'guide') draft.outputMode = 'offline'
  else if (lesson) draft.direction = type
  if (!canManageTeacherContent()) draft.answerPolicy = 'immediate'
  return draft
}

/** Changes the draft. */
export function changeDictationDraft(change: Partial<DictationDraft>) {
  keepDraft({ ...currentDictationDraft(), ...change })
  saveState()
}

/** Of a range without numbers. */
export const WHOLE = { rangeStart: 1, rangeEnd: null }

const FIELDS: Record<string, keyof DictationDraft> = {
  dictationTitle: 'title',
  exportStatus: 'range',
  dictationRangeStart: 'rangeStart',
  dictationRangeEnd: 'rangeEnd',
  dictationOutputMode: 'outputMode',
  dictationDirection: 'direction',
  dictationAnswerPolicy: 'answerPolicy',
  dictationOpenAt: 'openAt',
}

/** Takes over what the form says. */
export function captureDictationDraft() {
  const draft: Record<string, unknown> = {}
  for (const [id, name] of Object.entries(FIELDS)) {
    const field = document.getElementById(id) as HTMLInputElement | HTMLSelectElement | null
    if (field?.type === 'number') draft[name] = field.value ? Number(field.value) : WHOLE[name as keyof typeof WHOLE]
    else if (field?.value || (field && name === 'title')) draft[name] = field.value
  }
  changeDictationDraft(draft)
}

export interface ExportGuard {
  /** Still the same page, account and book? */
  isViewCurrent(): boolean
  /** And is it still what the form says? */
  isCurrent(): boolean
}

/** To be taken before an export's first wait. */
export function captureDictationExportGuard(): ExportGuard {
  const page = pinPage()
  const book = dictationBookCode()
  const settings = JSON.stringify(currentDictationDraft())
  const isViewCurrent = () => page() && dictationBookCode() === book
  return { isViewCurrent, isCurrent: () => isViewCurrent() && JSON.stringify(currentDictationDraft()) === settings }
}
