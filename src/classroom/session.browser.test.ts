/*
 * Drives the real session code through its sheets, buttons and commands, while spies stand before
 * the backend calls and the opening of the room. Before each test a client is built on a peer
 * room; its `on` keeps the listeners, and `tell` plays room events back to them. The session holds
 * its one class in module state, so each test has to leave it before the next begins.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { makeAccount } from '../../tests/support/accounts.ts'
import { signInAs } from '../cloud/cloud.fixture.ts'
import { AppError } from '../cloud/errors.ts'
import { attendClass, connectClass, endClass, findClass, startClass } from '../cloud/teaching/classroom.ts'
import { features } from '../core/features.ts'
import { handleNavigationBack } from '../core/page/navigate.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { addRoom } from '../core/rooms.ts'
import type { Role } from '../core/routes.ts'
import { type CloudProfile, state } from '../core/state.ts'
import { createPeerRoom } from './one-machine/peer-room.ts'
import * as room from './room.ts'
import { OPEN_ELSEWHERE, openRoomClient, type RemoteParticipant, type RoomClient, type RoomEvents } from './room-client.ts'
import { choose, close, groupActive, inClass } from './session.ts'

// With `spy` the real functions stay in place until a test gives an answer of its own; the last
// test relies on this.
vi.mock('../cloud/teaching/classroom.ts', { spy: true })
vi.mock('./room-client.ts', { spy: true })

/** What the room has to tell. */
let tell: <E extends keyof RoomEvents>(event: E, ...news: Parameters<RoomEvents[E]>) => unknown
const connect = vi.fn(async () => {})
const refresh = vi.fn(async () => {})

async function signIn(role: Role) {
  openTestPage()
  features.profileRefresh = { refreshCloudProfileIfNeeded: refresh }
  // Without `opened` the hooks of `followPage` aren't handed over; it adds window listeners that
  // it never removes.
  addRoom('classroom', { ...room, opened: undefined })
  const account = await makeAccount(role)
  signInAs(account)
  state.cloudProfile = { id: account.id, role } as CloudProfile
  state.route = 'people'
}

beforeEach(() => {
  const heard = new Map<string, (...news: never[]) => unknown>()
  tell = (event, ...news) => (heard.get(event) as ((...all: unknown[]) => unknown) | undefined)?.(...news)
  const client: RoomClient = {
    ...createPeerRoom(),
    state: 'connected',
    canPlaybackAudio: true,
    // One listener is kept for an event: a later `on` for the same name replaces the earlier.
    on: (event, listener) => heard.set(event, listener),
    connect,
  }
  vi.mocked(openRoomClient).mockResolvedValue(client)
  vi.mocked(startClass).mockResolvedValue({ classId: 'c' })
  vi.mocked(findClass).mockResolvedValue({})
  vi.mocked(attendClass).mockResolvedValue(null)
  vi.mocked(endClass).mockResolvedValue(null)
})
afterEach(() => {
  // Closing comes before the clearing, because leaving a student's class may itself call
  // `refresh`.
  close(false)
  vi.clearAllMocks()
})

const $ = <E extends HTMLElement>(selector: string) => document.querySelector<E>(selector)!
const notice = () => $('#toast').textContent
const pressEscape = () => room.keys.some(key => key(new KeyboardEvent('keydown', { key: 'Escape' })))

test('a teacher chooses up to ten students, and only the teacher’s own word ends the class', async () => {
  await signIn('teacher')
  vi.mocked(connectClass).mockResolvedValue({ teaching: true, token: 't', url: '/' })
  // Twelve are two more than a class takes, so some boxes remain to be locked.
  const students = Array.from({ length: 12 }, (_, i) => ({ id: `${i}`, name: `学生${i}` }))
  const launch = vi.fn()
  choose(students, launch)
  const boxes = [...document.querySelectorAll<HTMLInputElement>('.panel input')]
  const start = $<HTMLButtonElement>('[data-start]')
  expect(start.disabled).toBe(true)
  for (const box of boxes.slice(0, 10)) box.click()
  // At ten ticks the unticked eleventh box is locked, while the ticked tenth stays free to be
  // unticked.
  expect([start.textContent, boxes[10]!.disabled, boxes[9]!.disabled]).toEqual(['开始上课（10 人）', true, false])
  // Unticking eight leaves two students, enough for `groupActive`, which asks for more than one.
  for (const box of boxes.slice(2, 10)) box.click()
  expect(boxes[10]!.disabled).toBe(false)

  // A start that fails before there is a class id keeps the sheet and its ticks, so the same
  // button can try again.
  vi.mocked(startClass).mockRejectedValueOnce(new AppError('x'))
  start.click()
  await vi.waitFor(() => expect($('.panel .failed').hidden).toBe(false))
  start.click()
  await vi.waitFor(() => expect(launch).toHaveBeenCalledWith(students.slice(0, 2)))
  expect(groupActive()).toBe(true)
  expect(document.activeElement?.id).toBe('content')

  // Back and Escape only put away what is open.
  for (const back of [() => handleNavigationBack('ui'), pressEscape]) {
    $('[data-gallery]').click()
    expect(back()).toBe(true)
    expect($('.class-dialog').classList).not.toContain('gallery')
  }
  // With nothing left to put away, a teacher's step back is refused, and the class goes on.
  expect(pressEscape()).toBe(false)
  expect(inClass()).toBe(true)

  // A class that runs on can be entered again: from the page that has lost it, and from any other.
  vi.mocked(findClass).mockResolvedValue({ classId: 'c', students: ['0', '1'] })
  tell('disconnected', OPEN_ELSEWHERE)
  // `lose` closes the class and shows its notice before it first waits, so this can be checked at
  // once.
  expect([notice(), inClass(), document.body.className]).toEqual(['已在另一台设备上进入课堂', false, ''])
  // The sheet opens only after `findClass` has answered; until then the click throws on null and
  // is tried again.
  await vi.waitFor(() => $('[data-return]').click())
  await vi.waitFor(() => expect(groupActive()).toBe(true))
  // Passing false leaves the class running, so that the next sheet can offer it.
  close(false)
  choose(students, launch)
  await vi.waitFor(() => expect($('[data-running]').hidden).toBe(false))
  $('[data-running] button').click()
  // The first start made one call, this return the second; coming back from the sheet of a lost
  // class has no `launch`.
  await vi.waitFor(() => expect(launch).toHaveBeenCalledTimes(2))
  expect(groupActive()).toBe(true)

  vi.mocked(findClass).mockResolvedValue({})
  tell('disconnected')
  expect([notice(), inClass(), document.body.className]).toEqual(['课堂已结束或连接中断', false, ''])
  // The failed start and its repeat make two; returning starts nothing, and losing the line ends
  // nothing.
  expect([startClass, endClass].map(call => vi.mocked<(...values: never[]) => unknown>(call).mock.calls.length)).toEqual([2, 0])

  // An access that contradicts the role makes `enter` throw once the class has its id, so closing
  // must also end it.
  vi.mocked(connectClass).mockResolvedValueOnce({ teaching: false, token: 't', url: '/' })
  choose(students, launch)
  $('.panel input').click()
  $('[data-start]').click()
  await vi.waitFor(() => expect(notice()).toBe('课堂未能连接，请重试'))
  await vi.waitFor(() => expect(endClass).toHaveBeenCalledTimes(1))

  // A room that can't be entered says that it is disconnected, too: the class has to end all the same.
  connect.mockImplementationOnce(async () => {
    tell('disconnected')
    throw new Error('no room')
  })
  choose(students, launch)
  $('.panel input').click()
  $('[data-start]').click()
  await vi.waitFor(() => expect(endClass).toHaveBeenCalledTimes(2))
  expect(notice()).toBe('课堂未能连接，请重试')
})

test('a student’s class goes on without a camera, and ends when the teacher or the backend says so', async () => {
  await signIn('student')
  vi.mocked(connectClass).mockResolvedValue({ teaching: false, token: 't', url: '/' })
  const join = async () => {
    await room.clicks[0]!.run(document.body, new Event('click'))
    return notice()
  }
  vi.mocked(findClass).mockResolvedValueOnce({})
  expect([await join(), inClass()]).toEqual(['老师还没有开课', false])

  vi.mocked(findClass).mockResolvedValue({ classId: 'c' })
  await join()
  // A student reports `joined` until one such word has arrived, and `check` from then on.
  expect(attendClass).toHaveBeenCalledWith(expect.anything(), 'c', 'joined')
  // What asks the browser to close the view, as a phone's step back does, never leaves a class that nobody sees.
  for (let i = 0; i < 3; i++) await userEvent.keyboard('{Escape}')
  expect($<HTMLDialogElement>('.class-dialog').open).toBe(true)
  for (const [name, sentence] of [
    ['NotAllowedError', '请在地址栏的网站权限中允许摄像头'],
    ['NotFoundError', '没有找到可用的摄像头'],
    ['NotReadableError', '摄像头启动失败'],
    ['Error', '摄像头未能连接到课堂'],
  ]) {
    vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValueOnce(new DOMException('', name))
    $('[data-device="camera"]').click()
    await vi.waitFor(() => expect($('.device-error').textContent).toContain(sentence))
    // The selector matches only when the button is enabled again, so the next round's click can't
    // be lost.
    await vi.waitFor(() => expect($('[data-device="camera"]:enabled').ariaPressed).toBe('false'))
  }

  const person = { identity: 'x', trackPublications: new Map() } as unknown as RemoteParticipant
  const end = [Uint8Array.of(1), undefined, 'lesson.end'] as const
  // Both messages carry the same byte and topic; only the sender's metadata differs, and without
  // it nobody counts as the teacher.
  tell('dataReceived', end[0], person, end[1], end[2])
  expect(inClass()).toBe(true)
  tell('dataReceived', end[0], { ...person, metadata: '{"teacher":true}' }, end[1], end[2])
  expect([notice(), inClass()]).toEqual(['课堂已结束', false])
  // The first `join` found no class and had no lesson to leave, so just the class that ended
  // refreshes the profile.
  expect(refresh).toHaveBeenCalledTimes(1)

  // A 403 puts the student out at once, without the two minutes allowed to a broken line.
  vi.mocked(attendClass).mockRejectedValueOnce(new AppError('x', { status: 403 }))
  await join()
  await vi.waitFor(() => expect([notice(), inClass()]).toEqual(['课堂已结束或连接中断', false]))
  expect(endClass).not.toHaveBeenCalled()
})

test('a word to the backend that a broken line has swallowed costs nobody the class', async () => {
  await signIn('student')
  vi.mocked(connectClass).mockResolvedValue({ teaching: false, token: 't', url: '/' })
  vi.mocked(findClass).mockResolvedValue({ classId: 'c' })
  // Brings back the real `attendClass`, so that its words go through the `fetch` replaced below.
  vi.mocked(attendClass).mockReset()
  // `Date` is faked along with the timers because the beat measures its patience with
  // `Date.now()`.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
  // The browser's own timeout doesn't follow the faked clock; this one is built on the faked
  // `setTimeout`.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation(wait => {
    const patience = new AbortController()
    setTimeout(() => patience.abort(), wait)
    return patience.signal
  })
  const sent = vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({}))
  try {
    await room.clicks[0]!.run(document.body, new Event('click'))
    await vi.waitFor(() => expect(sent).toHaveBeenCalledTimes(1))
    // The next word gets no answer and fails only when its signal aborts.
    sent.mockImplementationOnce((_, call) => new Promise((_, fail) => call!.signal!.addEventListener('abort', fail)))
    // The word on entering and the beats at 45, 90 and 135 seconds make four. The 140 seconds
    // exceed the limit of 120, but that is counted from the last word that arrived.
    await vi.advanceTimersByTimeAsync(140_000)
    expect([sent.mock.calls.length, inClass()]).toEqual([4, true])
  } finally {
    // Done even when an expectation fails, so that no faked clock or `fetch` reaches another test.
    vi.useRealTimers()
    vi.restoreAllMocks()
  }
})
