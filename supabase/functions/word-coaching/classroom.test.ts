/*
 * Runs live classes against a real backend, with accounts made afresh for each test. A class is
 * begun with start, connect turns its id into a token, and enter spends that token on a websocket
 * whose messages and closing code show who is let in and who is put out. Rows that time or a lost
 * page would produce are written directly as service. What the calls then answer, above all
 * current and history, is compared with what the sockets saw.
 */
import { expect, inject, test } from 'vitest'
import { WebSocket } from 'ws'
import { type Account, ask, makeAccount } from '../../../tests/support/accounts.ts'

interface Answer {
  classId?: string
  students?: string[]
  teaching: boolean
  token: string
}
/**
 * One row of history. The optional fields depend on who asks: a teacher reads attendeeNames, a
 * student reads joinedAt and no names of others.
 */
interface Past {
  size: number
  attendeeNames?: string[]
  teacherName: string
  joinedAt?: string
  endedAt?: string
  active: boolean
}
/**
 * Two actions are nested: the outer one leads the handler to the classroom, the inner one picks
 * what is done there. classId starts as null and is replaced when fields brings one, because
 * fields is spread last.
 */
const call = <T = Answer>(who: Account, action: string, fields: object = {}) =>
  ask<T>(who, '/functions/v1/word-coaching', { body: { action: 'classroom', data: { action, classId: null, ...fields } } })

/** Enters the room as a page does. The result hears who is there, or with what the line was closed. */
function enter(token: string): Promise<{ names: string[]; place: string; socket: WebSocket; closed: Promise<number> }> {
  return new Promise((done, fail) => {
    // Only the first http is replaced, so http becomes ws and https becomes wss.
    const socket = new WebSocket(`${inject('backendUrl').replace('http', 'ws')}/rooms/v1`)
    const closed = new Promise<number>(end => {
      // A promise settles once. Closed before anyone was let in, enter rejects with the code;
      // closed later, fail does nothing any more and only closed resolves.
      socket.onclose = ({ code }) => {
        fail(new Error(`closed: ${code}`))
        end(code)
      }
    })
    socket.onopen = () => socket.send(JSON.stringify({ token }))
    socket.onmessage = ({ data }) => {
      const { joined } = JSON.parse(String(data))
      if (joined) done({ names: joined.others.map(({ name }: { name: string }) => name), place: joined.me.sid, socket, closed })
    }
  })
}

test('only the students of a class get in, and only its teacher ends it', async () => {
  const [teacher, rival] = await Promise.all([makeAccount('teacher', { displayName: '沈老师' }), makeAccount('teacher')])
  const [lin, zhou, absent] = await Promise.all(
    ['林晓', '周子涵', '陈一诺'].map(displayName => makeAccount('student', { teacher, displayName })),
  )
  const stranger = await makeAccount('student', { teacher: rival })

  // A teacher of others, a student, a list with one foreign student, and an empty list. The empty
  // one passes the checks in start itself, so its 403 comes from the procedure.
  for (const [who, students] of [
    [rival, [lin!.id]],
    [lin!, [lin!.id]],
    [teacher, [lin!.id, stranger.id]],
    [teacher, []],
  ] as const) {
    await expect(call(who, 'start', { students })).rejects.toThrow('403')
  }
  expect(await call(lin!, 'current')).toEqual({})

  const { classId: past } = await call(teacher, 'start', { students: [lin!.id] })
  // The answer was lost, and the teacher asks again, now for two.
  const requestId = crypto.randomUUID()
  // A known requestId gives the same class again, but the later list counts: the third student
  // goes out and 周子涵 comes in.
  const { classId } = await call(teacher, 'start', { students: [lin!.id, absent!.id], requestId })
  expect(await call(teacher, 'start', { students: [lin!.id, zhou!.id], requestId })).toEqual({ classId })
  expect(await call(lin!, 'current')).toEqual({ classId })
  expect((await call(teacher, 'current')).students?.sort()).toEqual([lin!.id, zhou!.id].sort())
  for (const outsider of [absent!, stranger, rival]) {
    await expect(call(outsider, 'connect', { classId })).rejects.toThrow('403')
    await expect(call(outsider, 'joined', { classId })).rejects.toThrow('403')
    await expect(call(outsider, 'end', { classId })).rejects.toThrow('403')
  }
  // This student was on the list of the first class, but the second start has ended it.
  await expect(call(lin!, 'connect', { classId: past })).rejects.toThrow('403')

  const teaching = await call(teacher, 'connect', { classId })
  const learning = await call(lin!, 'connect', { classId })
  expect([teaching.teaching, learning.teaching]).toEqual([true, false])
  // The teacher has to be in first, or the student would find an empty room below.
  await enter(teaching.token)
  const student = await enter(learning.token)
  expect(student.names).toEqual(['沈老师'])
  await expect(enter(`${learning.token}x`)).rejects.toThrow('4000')
  // Only joined makes somebody an attendee. 周子涵 never calls it, which is why history shows a size
  // of 2 with one name.
  await call(lin!, 'joined', { classId })
  await call(teacher, 'check', { classId })

  await expect(call(lin!, 'end', { classId })).rejects.toThrow('403')
  await call(teacher, 'end', { classId })
  expect(await student.closed).toBe(4000)
  // The token is still within its ten minutes; it is the room that is gone.
  await expect(enter(learning.token)).rejects.toThrow('4000')
  await expect(call(lin!, 'check', { classId })).rejects.toThrow('403')

  // The newest class comes first: two students in the second one, one in the first, where nobody
  // reported having joined.
  expect(await call<Past[]>(teacher, 'history', { offset: 0 })).toMatchObject([
    { size: 2, attendeeNames: ['林晓'], active: false },
    { size: 1, attendeeNames: [], active: false },
  ])
  const [seen] = await call<Past[]>(lin!, 'history', { offset: 0 })
  expect(seen).toMatchObject({ teacherName: '沈老师', joinedAt: expect.any(String) })
  expect(seen).not.toHaveProperty('attendeeNames')
})

test('a class that its teacher’s page has left without a word does not last until the next one', async () => {
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { teacher })
  // Starts a class and dates its last sign of life back by ms. Each start also ends the class that
  // ran before.
  const silentSince = async (ms: number) => {
    const { classId } = await call(teacher, 'start', { students: [student.id] })
    const seen_at = new Date(Date.now() - ms).toISOString()
    await ask('service', `/rest/v1/classes?id=eq.${classId}`, { method: 'PATCH', body: { seen_at } })
    return { classId, seen_at }
  }
  // Its teacher may be looking for a line.
  const { classId: running } = await silentSince(200_000)
  await call(student, 'joined', { classId: running })
  // After 200 seconds of silence the class still runs; after 400, below, it is over. The limit
  // lies somewhere between.
  expect(await call(teacher, 'current')).toEqual({ classId: running, students: [student.id] })

  const { classId, seen_at } = await silentSince(400_000)
  expect(await call(teacher, 'current')).toEqual({})
  // Index 0 is the latest class. Times are compared as milliseconds, so the way they are written
  // doesn't matter.
  const lastEnd = async () => Date.parse((await call<Past[]>(teacher, 'history', { offset: 0 }))[0]!.endedAt!)
  expect(await lastEnd()).toBe(Date.parse(seen_at))
  // Nobody comes after the end.
  const joined_at = new Date(Date.parse(seen_at) + 30_000).toISOString()
  await ask('service', `/rest/v1/class_students?class_id=eq.${classId}`, { method: 'PATCH', body: { joined_at } })
  expect(await lastEnd()).toBe(Date.parse(joined_at))
})

test('who is no longer a student of the teacher, or has no account any more, has to leave the class', async () => {
  const teacher = await makeAccount('teacher')
  const students = await Promise.all([1, 2, 3].map(() => makeAccount('student', { teacher })))
  const [former, deleted] = students as [Account, Account]
  const { classId } = await call(teacher, 'start', { students: students.map(({ id }) => id) })
  // All tokens are handed out before anything changes, so the refusals further down cannot come
  // from a failed connect.
  const tokens = await Promise.all(students.map(async who => (await call(who, 'connect', { classId })).token))
  const [first, second, other] = await Promise.all(tokens.map(enter))
  await ask('service', `/rest/v1/teacher_student_assignments?student_id=eq.${former.id}`, { method: 'DELETE' })
  await ask(deleted, '/functions/v1/account-management', { body: { action: 'delete_account', password: deleted.password } })
  // The teacher's check removes whoever is in the room and no longer awaited, and revokes their
  // tokens in the same call.
  await call(teacher, 'check', { classId })
  expect([await first!.closed, await second!.closed]).toEqual([4000, 4000])
  for (const token of tokens.slice(0, 2)) await expect(enter(token)).rejects.toThrow('4000')
  expect(other!.socket.readyState).toBe(other!.socket.OPEN)
  await call(teacher, 'end', { classId })
})

test('nobody fills the server with messages that are not read', async () => {
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { teacher })
  const { classId } = await call(teacher, 'start', { students: [student.id] })
  const [listening, sending] = await Promise.all(
    [teacher, student].map(async who => enter((await call(who, 'connect', { classId })).token)),
  )
  // A paused socket stays open but reads nothing, so whatever is sent to it has to pile up
  // somewhere.
  listening!.socket.pause()
  const message = JSON.stringify({ to: listening!.place, signal: 'x'.repeat(250_000) })
  // 200 messages of 250,000 characters make about 50 MB.
  for (let i = 0; i < 200; i += 1) sending!.socket.send(message)
  // 1006 stands for a connection that ended without a closing frame. It is the sender who is cut
  // off, not the one who doesn't read.
  expect(await sending!.closed).toBe(1006)
  // While paused, the socket would not read the answer to a polite close, so it is dropped at
  // once.
  listening!.socket.terminate()
})
