import { cloud } from '../cloud/cloud.ts'
import { errorStatus } from '../cloud/errors.ts'
import type { SessionIdentity } from '../cloud/session.ts'
import { attendClass, connectClass, endClass, endClassOnLeaving, findClass, startClass } from '../cloud/teaching/classroom.ts'
import type { Command } from '../core/commands.ts'
import { inTime } from '../core/failure.ts'
import { features } from '../core/features.ts'
import { html, type Markup } from '../core/markup.ts'
import { closeDialog, dialogOpen, openDialog } from '../core/page/dialogs.ts'
import { toast } from '../core/page/display.ts'
import { afterDrawing } from '../core/page/render.ts'
import { icon } from '../core/page/room-icons.ts'
import { pinAccount } from '../core/pin.ts'
import { canManageTeacherContent, normalizedProfileRole } from '../core/routes.ts'
import { onAccountSwitch, state } from '../core/state.ts'
import { shareStudy } from './card/share.ts'
import { historyMarkup, showHistory } from './history.ts'
import { enterLesson, type Lesson, leaveLesson, openLesson, type Student } from './lesson.ts'
import { lessonRecorder } from './recording/recorder.ts'
import { GIVE_UP_MS, OPEN_ELSEWHERE, openRoomClient } from './room-client.ts'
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
  /** Names its start, however often that has to be asked for. */
  requestId: string
  /** Before the class is entered. */
  sheet: HTMLElement | null
  lesson: Lesson | null
}
let run: Run | null = null
/** The end of the last class, as the backend hears of it. */
let ended = Promise.resolve()

const MOST_STUDENTS = 10
const BEAT_MS = 45_000
/** Whether a class still runs is soon known, or the line is still broken. */
const ASK_MS = 5000
const LOST = '课堂已结束或连接中断'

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
  const mine = { identity, isLive, teaching: role !== 'student', roster: [], id: null, requestId: crypto.randomUUID(), sheet, lesson: null }
  run = mine
  return mine
}

/** Nobody would see or hear anybody. */
const NO_CALLS = '当前浏览器不支持视频上课，请使用 Chrome 或 Edge'
const hasCalls = () => typeof RTCPeerConnection === 'function'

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
    <p class="note" role="status" data-running hidden>上一节课还在进行 <button class="button text compact" type="button">返回课堂</button></p>
    <p class="note failed" role="alert" hidden></p>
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
  const running = sheet.querySelector<HTMLElement>('[data-running]')!
  const back = running.querySelector('button')!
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
  const fail = (reason: string) => {
    failed.textContent = reason
    failed.hidden = false
  }
  const rest = () => {
    for (const control of [start, past, back, ...boxes]) control.disabled = true
    failed.hidden = true
  }
  start.addEventListener('click', async () => {
    if (!mine.isLive()) return
    if (!hasCalls()) return fail(NO_CALLS)
    const roster = students.filter((_, i) => boxes[i]!.checked)
    rest()
    if (await hold(mine, roster, launch)) return
    fail('开课失败，请检查网络和师生关系后重试')
    past.disabled = back.disabled = false
    count()
  })
  // The page on which it was begun may have been lost.
  const ask = () => findClass(mine.identity)
  ended.then(ask).then(
    ({ classId, students: awaited = [] }) => {
      const roster = students.filter(({ id }) => awaited.includes(id))
      if (!mine.isLive() || !classId || roster.length === 0) return
      running.hidden = false
      back.addEventListener('click', () => {
        rest()
        void comeBack(mine, classId, roster, launch)
      })
    },
    () => {},
  )
}

/** False when the class could not even be begun. */
async function hold(mine: Run, roster: readonly Student[], launch: (roster: readonly Student[]) => unknown): Promise<boolean> {
  mine.roster = roster
  try {
    const { classId } = await startClass(
      mine.identity,
      roster.map(({ id }) => id),
      mine.requestId,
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

/** Enters a class that runs already. */
async function comeBack(mine: Run, classId: string, roster: readonly Student[], launch?: (roster: readonly Student[]) => unknown) {
  mine.roster = roster
  try {
    await enter(mine, classId)
    if (mine.isLive()) await launch?.(roster)
  } catch (error) {
    console.warn('Classroom:', error)
    if (mine.isLive()) void lose(mine, classId, '无法进入课堂，请检查网络后重试')
  }
}

/** This page is out of a class that may still run. Then its teacher is asked to come back. */
async function lose({ identity, teaching, roster }: Run, classId: string, notice: string, hint = '连接中断了，学生还在等你。') {
  close(false)
  toast(notice)
  if (!teaching) return
  const account = pinAccount()
  // Without a line nobody knows; then it is tried.
  const found = await inTime(() => findClass(identity), ASK_MS).catch(() => ({ classId }))
  if (!account() || found.classId !== classId) return
  const mine = begin(
    '课堂还没有结束',
    html`<p class="note">${hint}</p>
      <div class="actions">
        <button class="button secondary" type="button" data-end>下课</button>
        <button class="button primary" type="button" data-return>返回课堂</button>
      </div>`,
  )
  if (!mine) return
  const [end, back] = [...mine.sheet.querySelectorAll<HTMLButtonElement>('.actions button')] as [HTMLButtonElement, HTMLButtonElement]
  end.addEventListener('click', () => {
    close(false)
    ended = endFor(identity, classId)
  })
  back.addEventListener('click', () => {
    end.disabled = back.disabled = true
    void comeBack(mine, classId, roster)
  })
}

// The student

async function join() {
  if (!hasCalls()) return toast(NO_CALLS)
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
  mine.id = classId
  const over = (notice: string) => {
    close(false)
    toast(notice)
  }
  const lesson = openLesson({ teaching, roster, room, isLive, close: () => close(), over })
  mine.lesson = lesson
  if (!(await enterLesson(lesson, access.url, access.token))) return
  // Earlier it only means that the room can't be entered.
  room.on('disconnected', reason => {
    if (!isLive()) return
    if (reason === OPEN_ELSEWHERE) void lose(mine, classId, '已在另一台设备上进入课堂', '返回后，另一台设备会退出课堂。')
    else void lose(mine, classId, LOST)
  })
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
  let again = false
  async function tell() {
    again = waiting
    if (!isLive() || waiting) return
    waiting = true
    try {
      await attendClass(identity, classId, teaching || arrived ? 'check' : 'joined')
      arrived = true
      arrivedAt = Date.now()
    } catch (error) {
      if (!isLive()) return
      if (errorStatus(error) === 403 || Date.now() - arrivedAt > GIVE_UP_MS) void lose(mine, classId, LOST)
      else if (!arrived) lesson.tip('正在重试连接课堂')
    } finally {
      waiting = false
      if (again) void tell()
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
  // The words of the class are learnt by now, and must not be asked as new ones.
  if (lesson && !teaching && cloud.isSessionIdentityCurrent(identity))
    void features.profileRefresh.refreshCloudProfileIfNeeded({ forceRequest: true })
  if (ending && id) ended = left.then(() => endFor(identity, id))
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
