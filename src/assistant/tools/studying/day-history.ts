import type { WeakItem } from '../../../cloud/teaching/students.ts'
import { keyOf } from '../../../engine/items.ts'
import type { ContentType, StudyDay, StudyItem } from '../../../engine/types.ts'
import { type HistoryDay, wordsOfStudentsDay, wordsOfStudyDay, wrongWordsOfDay } from '../../../learning/history-day.ts'
import { currentStudyDay } from '../../../learning/study-day.ts'
import { actionFailed, nothingThere, run, type ToolContext, type ToolResult } from '../tool.ts'
import { studentFor } from './book-source.ts'

/** What a learner has met, for the assistant's papers and stories: the user's own days, and those of students. */

export type DaySource = 'new' | 'review' | 'wrong'

/** What was newly learnt, reviewed or answered wrongly on a study day. `ownerId`: the user, or a student whom the user may look after. */
export async function readExportHistory(day: StudyDay, source: DaySource, ownerId: string, context: ToolContext): Promise<HistoryDay> {
  const today = currentStudyDay()
  if (!/^\d{4}-\d\d-\d\d$/.test(day) || day > today) {
    // At night the calendar is a day ahead.
    throw actionFailed(`请选择今天或之前的学习日期，今天是${today}`)
  }
  const { identity: sessionIdentity, signal } = context
  const own = ownerId === sessionIdentity.userId
  if (source === 'wrong') return run(context, () => wrongWordsOfDay(day, { sessionIdentity, signal, ...(!own && { userId: ownerId }) }))
  return run(context, () =>
    own ? wordsOfStudyDay(day, source, signal) : wordsOfStudentsDay(ownerId, day, source, { sessionIdentity, signal }),
  )
}

/** A student's weak items, as they can be printed and asked. */
export function studentWeakExportItems(
  rows: readonly (Pick<WeakItem, 'content_id' | 'display_text' | 'meaning_zh'> & { content_type: string })[],
): StudyItem[] {
  return rows.map(({ content_type, content_id, display_text: word, meaning_zh: meaning }, i) => {
    if (!content_id || !word) throw actionFailed('学生重点加强词条尚未完整读取，请联网后重试')
    const contentType = content_type as ContentType
    return { contentType, contentId: content_id, word, normalizedLemma: keyOf(word), meaning, sourceOrder: i + 1 }
  })
}

interface StudyItemsArgs {
  scope: 'today-new' | 'today-review'
  studentId?: string
  studyDay?: string
}

/** The words of a study day, of the user or of a student. */
export async function getStudyItems({ scope, studentId, studyDay }: StudyItemsArgs, context: ToolContext): Promise<ToolResult> {
  if (scope !== 'today-new' && scope !== 'today-review') {
    throw actionFailed('请选择当天已学或已复习的词汇', 'ASSISTANT_STUDY_SCOPE_INVALID')
  }
  const own = context.identity.userId ?? ''
  const owner = studentId?.trim() || own
  if (owner !== own) await studentFor(owner, context)
  const day = studyDay ?? currentStudyDay()
  const { items, incomplete, unresolvedCount } = await readExportHistory(day, scope === 'today-new' ? 'new' : 'review', owner, context)
  if (incomplete || unresolvedCount > 0) throw actionFailed('所选学习记录尚未完整读取，请联网后重试', 'ASSISTANT_STUDY_HISTORY_INCOMPLETE')
  if (items.length === 0) throw nothingThere(`${day}${scope === 'today-new' ? '新学' : '复习'}过的词`)
  return { items, studentId: owner, scope, studyDay: day, incomplete, unresolvedCount }
}
