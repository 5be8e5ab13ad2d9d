import { getTeacherContentDashboard, type TeacherContentDashboard, type TeacherWordbookAssignment } from '../cloud/wordbooks.ts'
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { toast } from '../core/page/display.ts'
import { render } from '../core/page/render.ts'
import { pinAccount } from '../core/pin.ts'
import { canManageTeacherContent } from '../core/routes.ts'
import { onAccountSwitch, signedInId, state } from '../core/state.ts'
import { invalidate as forgetStudents } from './student-data.ts'
import { cachedView } from './views.ts'

/** What a teacher has for students: who they are, the word books and papers, and how far everybody has come. Its pages share one read. */

const dashboard = cachedView(getTeacherContentDashboard)
/** Why it could not be read the last time; empty when it was. */
export let teacherContentError = ''
onAccountSwitch(() => {
  teacherContentError = ''
})

/**
 * Of each student the versions that run, else the one that was given last: what it replaced says only how far the student was then. One that was
 * taken back counts only where the student has nothing else to go on with, and has finished nothing.
 */
export function withoutReplaced(given: readonly TeacherWordbookAssignment[]): TeacherWordbookAssignment[] {
  const last = new Map<string, TeacherWordbookAssignment>()
  // The newest of a student comes first.
  for (const row of given) {
    const newer = last.get(row.student_id)
    if (!newer || (newer.status === 'cancelled' && ['active', 'completed'].includes(row.status))) last.set(row.student_id, row)
  }
  return given.filter(row => row.status === 'active' || last.get(row.student_id) === row)
}

/** As it was read last; null before that. */
export const teacherContent = (): TeacherContentDashboard | null => dashboard.peek(signedInId()) ?? null

const redraw = () => (state.route === 'user-wordbook' || state.route === 'teacher-dictations') && render()

/** Gives it, read anew when it is older than a minute or when `force` says so. Undefined for who has none, or when the account has changed. */
export async function loadTeacherContentDashboard(force = false): Promise<TeacherContentDashboard | undefined> {
  if (!signedInId() || !canManageTeacherContent()) return undefined
  const before = teacherContent()
  const account = pinAccount()
  try {
    const found = await dashboard.load(signedInId(), force)
    if (!found) return undefined
    const news = found !== before || teacherContentError
    teacherContentError = ''
    if (news) redraw()
    return found
  } catch (error) {
    if (!account()) return undefined
    teacherContentError = failureText(error, '教学内容读取失败')
    redraw()
    throw error
  }
}

/** For a page that shows it: reads it in the background when that is due. After a failure the reader asks for it. */
export function keepTeacherContentFresh() {
  if (!teacherContentError) queueMicrotask(() => loadTeacherContentDashboard().catch(() => {}))
}

/** Something else has changed what it tells. */
export function invalidateTeacherContentDashboard() {
  dashboard.drop()
  teacherContentError = ''
}

/** After a change made here: shows what has become of it, and says so. The students' pages tell of it, too. */
export async function refreshTeacherContentAfterMutation(message: string) {
  forgetStudents()
  const account = pinAccount()
  const failed = await loadTeacherContentDashboard(true).then(
    () => '',
    () => '；列表刷新失败，请重试',
  )
  if (account()) toast(`${message}${failed}`)
}

/** A change has failed, as far as this device knows: its answer may have been lost alone. What has become of it is read anew. */
export function refreshTeacherContentAfterFailure(what: string, error: unknown) {
  toast(`${what}：${failureText(error, '请稍后重试')}`)
  forgetStudents()
  loadTeacherContentDashboard(true).catch(() => {})
}

async function retry() {
  try {
    await loadTeacherContentDashboard(true)
  } catch (error) {
    toast(failureText(error, '教学内容读取失败'))
  }
}

export const contentCommands: Command[] = [{ on: '[data-action="retry-teacher-content"]', run: retry }]
