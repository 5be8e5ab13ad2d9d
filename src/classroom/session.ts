import { attendClass, connectClass, endClass, endClassOnLeaving, findClass, startClass } from '../cloud/classroom.ts'
import { cloud } from '../cloud/cloud.ts'
import { errorStatus } from '../cloud/errors.ts'
import type { SessionIdentity } from '../cloud/session.ts'
import type { Command } from '../core/commands.ts'
import { toast } from '../core/display.ts'
import { html, type Markup } from '../core/markup.ts'
import { closeDialog, dialogOpen, openDialog } from '../core/page/dialogs.ts'
import { afterDrawing } from '../core/page/render.ts'
import { pinAccount } from '../core/pin.ts'
import { icon } from '../core/room-icons.ts'
import { canManageTeacherContent, normalizedProfileRole } from '../core/routes.ts'
import { onAccountSwitch, state } from '../core/state.ts'
import { historyMarkup, showHistory } from './history.ts'
import { enterLesson, type Lesson, leaveLesson, openLesson, type Student } from './lesson.ts'
import { lessonRecorder } from './recorder.ts'
import { GIVE_UP_MS, openRoomClient } from './room-client.ts'
import { shareStudy } from './share.ts'
import { toggleGallery } from './view.ts'

/** The one class of this page: from the sheet in which it is chosen to its end. */
interface Run {
  identity: SessionIdentity
  /** Still this run, account, session and role? */
  isLive(): boolean
  teaching: boolean
  roster: readonly Student[]
  /** What the backend calls the class. */
  id: string | null
  /** Before the class is entered. */
  sheet: HTMLElement | null
  lesson: Lesson | null
}
let run: Run | null = null

const MOST_STUDENTS = 10
const BEAT_MS = 45_000

/** Opens a sheet of the classroom. Nothing when one is open, or a class. */
function begin(title: string, body: Markup): (Run & { sheet: HTMLElement }) | null {
  const identity = cloud.sessionIdentity()
  const role = normalizedProfileRole()
  if (!identity.userId || role === 'user' || run) return null
  const account = pinAccount()
  const sheet = openDialog(
    '视频上课',
    html`<h2>${title}</h2>
      <button class="icon-button close" type="button" data-action="modal-close" aria-label="关闭">${icon('close')}</button>${body}`,
    { plain: true, dismiss: () => close() },
  )
  sheet.firstElementChild!.classList.add('panel')
  const isLive = () => run === mine && account() && normalizedProfileRole() === role
  const mine = { identity, isLive, teaching: role !== 'student', roster: [], id: null, sheet, lesson: null }
  run = mine
  return mine
}

// The teacher

/** Chooses the students and starts a class. `launch` begins what is taught once the teacher is in the room. */
export function choose(students: readonly Student[], launch: (roster: readonly Student[]) => unknown) {
  if (!canManageTeacherContent()) return
  const mine = begin(
    '选择上课学生',
    html`<div class="list">${students.map(
      ({ name }) => html`<label class="row"><input type="checkbox"><span class="label">${name}</span></label>`,
    )}</div>
    <p class="note">每班最多 10 人，开启音视频后全班可见可听。</p>
    <p class="note failed" role="alert" hidden>开课失败，请检查网络和师生关系后重试</p>
    <div class="actions">
      <button class="button secondary" type="button" data-past>上课记录</button>
      <button class="button primary" type="button" data-start disabled>开始上课</button>
    </div>`,
  )
  if (!mine) return
  const { sheet } = mine
  const boxes = [...sheet.querySelectorAll('input')]
  const past = sheet.querySelector<HTMLButtonElement>('[data-past]')!
  const start = sheet.querySelector<HTMLButtonElement>('[data-start]')!
  const failed = sheet.querySelector<HTMLElement>('.failed')!
  function count() {
    const ticked = boxes.filter(({ checked }) => checked).length
    for (const box of boxes) box.disabled = !box.checked && ticked >= MOST_STUDENTS
    start.disabled = ticked === 0
    start.textContent = ticked > 0 ? `开始上课（${ticked} 人）` : '开始上课'
  }
  sheet.addEventListener('change', count)
  past.addEventListener('click', () => {
    close()
    history()
  })
  start.addEventListener('click', async () => {
    if (!mine.isLive()) return
    const roster = students.filter((_, i) => boxes[i]!.checked)
    for (const control of [start, past, ...boxes]) control.disabled = true
    failed.hidden = true
    if (await hold(mine, roster, launch)) return
    failed.hidden = false
    past.disabled = false
    count()
  })
}

/** False when the class could not even be begun. */
async function hold(mine: Run, roster: readonly Student[], launch: (roster: readonly Student[]) => unknown): Promise<boolean> {
  mine.roster = roster
  try {
    const { classId } = await startClass(
      mine.identity,
      roster.map(({ id }) => id),
    )
    mine.id = classId
    if (!mine.isLive()) {
      if (cloud.isSessionIdentityCurrent(mine.identity)) await endClass(mine.identity, classId)
      return true
    }
    await enter(mine, classId)
    if (mine.isLive()) await launch(roster)
  } catch (error) {
    console.warn('Classroom:', error)
    if (!mine.isLive()) return true
    if (!mine.id) return false
    close()
    toast('课堂未能连接，请重试')
  }
  return true
}

// The student

async function join() {
  const mine = begin('上课', html`<p class="note" role="status">正在查找课堂…</p>`)
  if (!mine) return
  try {
    const { classId } = await findClass(mine.identity)
    if (!mine.isLive()) return
    if (!classId) {
      close()
      return toast('老师还没有开课')
    }
    mine.id = classId
    await enter(mine, classId)
  } catch (error) {
    console.warn('Classroom:', error)
    if (!mine.isLive()) return
    close()
    toast('无法进入课堂，请检查网络后重试')
  }
}

// Both

async function enter(mine: Run, classId: string) {
  const { teaching, roster, isLive } = mine
  const access = await connectClass(mine.identity, classId)
  if (!isLive()) return
  if (access.teaching !== teaching || !access.token) throw new Error('课堂身份已变化')
  const room = await openRoomClient(access.url)
  if (!isLive()) return
  if (mine.sheet) closeDialog(mine.sheet)
  mine.sheet = null
  const over = (notice: string) => {
    close(false)
    toast(notice)
  }
  const lesson = openLesson({ teaching, roster, room, isLive, close: () => close(), over })
  mine.lesson = lesson
  if (!(await enterLesson(lesson, access.url, access.token))) return
  // Earlier it only means that the room can't be entered.
  room.on('disconnected', () => isLive() && over('课堂已结束或连接中断'))
  beat(mine, classId, lesson)
  if (!teaching) return
  lesson.card = await shareStudy(lesson)
  if (isLive()) lesson.recorder = lessonRecorder(lesson, lesson.card)
}

/** Tells the backend now and then that this page is still in the class. */
function beat(mine: Run, classId: string, lesson: Lesson) {
  const { identity, teaching, isLive } = mine
  let arrivedAt = Date.now()
  let arrived = false
  let waiting = false
  async function tell() {
    if (!isLive() || waiting) return
    waiting = true
    try {
      await attendClass(identity, classId, teaching || arrived ? 'check' : 'joined')
      arrived = true
      arrivedAt = Date.now()
    } catch (error) {
      if (!isLive()) return
      if (errorStatus(error) === 403 || Date.now() - arrivedAt > GIVE_UP_MS) {
        close(false)
        toast('课堂已结束或连接中断')
      } else if (!arrived) lesson.tip('正在重试连接课堂')
    } finally {
      waiting = false
    }
  }
  const beating = setInterval(tell, BEAT_MS)
  // The media service lets in whoever has a token, also after the end of the class or of their place in it.
  lesson.room.on('reconnected', tell)
  if (teaching) lesson.room.on('participantConnected', tell)
  lesson.signal.addEventListener('abort', () => clearInterval(beating))
  void tell()
}

/** Leaves the classroom. A teacher ends the class for everybody, unless `end` is false. */
export function close(end = true): boolean {
  const mine = run
  if (!mine) return false
  run = null
  const { identity, teaching, id, sheet, lesson } = mine
  const ending = end && teaching
  const left = lesson ? leaveLesson(lesson, ending) : Promise.resolve()
  if (sheet) closeDialog(sheet)
  if (ending && id) void left.then(() => endFor(identity, id))
  return true
}

async function endFor(identity: SessionIdentity, id: string) {
  if (!cloud.isSessionIdentityCurrent(identity)) return
  try {
    await endClass(identity, id)
  } catch {
    if (cloud.isSessionIdentityCurrent(identity)) toast('下课状态未能保存，课堂稍后会自动关闭')
  }
}

export const inClass = () => run !== null

/** A teacher's class with several students. */
export const groupActive = () => Boolean(run?.lesson && run.teaching && run.roster.length > 1 && run.isLive())

/** One step back in the class. False when the application is to go back: a teacher's class goes on beside it. */
export function handleBack(): boolean {
  const lesson = run?.lesson
  if (!lesson) return false
  const { dialog, stage, teaching } = lesson
  if (stage?.back()) return true
  if (dialog.classList.contains('gallery')) toggleGallery(dialog)
  else if (dialog.querySelector('[data-pen][aria-pressed="true"], [data-text-tool][aria-pressed="true"]')) {
    dialog.querySelector<HTMLElement>('[data-done]')!.click()
  } else if (teaching) return false
  else close()
  return true
}

export function history() {
  const mine = begin('上课记录', historyMarkup)
  if (mine) void showHistory(mine.sheet, mine.identity, mine.teaching, mine.isLive)
}

// Rows

const isStudentsPage = () => state.route === 'people' && normalizedProfileRole() === 'student'
export const classCommands: Command[] = [
  { on: '[data-student-class="join"]', when: isStudentsPage, run: join },
  { on: '[data-student-class="history"]', when: isStudentsPage, run: history },
]

/** Escape does what the way back does. */
export const putAway = ({ key }: KeyboardEvent) => key === 'Escape' && !dialogOpen() && handleBack()

/** Once: an account that leaves takes its class along, and a teacher who closes the page ends the class for all. */
export function followPage() {
  onAccountSwitch(() => close(false))
  afterDrawing.push(() => run && !run.isLive() && close(false))
  window.addEventListener('beforeunload', event => {
    if (run?.teaching && run.lesson) event.preventDefault()
  })
  window.addEventListener('pagehide', () => {
    // Nothing that waits for an answer happens any more.
    if (run?.teaching && run.id && run.isLive()) endClassOnLeaving(run.id)
    close()
  })
}
