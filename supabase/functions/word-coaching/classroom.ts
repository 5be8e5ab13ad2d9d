import { AccessToken, RoomServiceClient } from 'livekit-server-sdk'
import { type Asked, type Fields, invalid, uuidOf } from '../_shared/actions.ts'
import { type Env, Refusal } from '../_shared/answers.ts'
import { procedure } from '../_shared/backend.ts'

// Live classes: who may hold one, who may enter, and who was there. What is seen and heard goes through a media service.

const ACTIONS: Record<string, (asked: Asked, data: Fields) => Promise<unknown>> = {
  start,
  current: ({ env, caller }) => procedure(env, 'find_class', { p_user: caller.id }),
  connect,
  joined: (asked, data) => attend(asked, data, true),
  check: (asked, data) => attend(asked, data, false),
  history: ({ env, caller }, { offset }) => {
    if (!Number.isSafeInteger(offset) || Number(offset) > 1e6) throw invalid()
    return procedure(env, 'get_classes', { p_user: caller.id, p_offset: offset })
  },
  end,
}

export async function classroom(asked: Asked, data: Fields): Promise<unknown> {
  const action = String(data.action)
  if (!Object.hasOwn(ACTIONS, action)) throw new Refusal(400, '操作无效', 'INVALID_ACTION')
  return (await ACTIONS[action]!(asked, data)) ?? {}
}

const ids = ({ caller }: Asked, { classId }: Fields) => ({ p_user: caller.id, p_class: uuidOf(classId, '课堂不存在') })

interface MediaService {
  /** As pages reach it. An address without a host is our own, on the backend itself. */
  url: string
  /** As the function reaches it. */
  host: string
  key: string
  secret: string
}

/** On one machine the backend has rooms of its own, in which the pages connect directly. */
function mediaService({ LIVEKIT_URL: url, LIVEKIT_API_KEY: key, LIVEKIT_API_SECRET: secret, ...env }: Env): MediaService {
  if (url && key && secret) return { url, host: url, key, secret }
  if (['127.0.0.1', 'localhost', '[::1]'].includes(new URL(env.SUPABASE_URL).hostname)) {
    return { url: '/rooms/v1', host: env.SUPABASE_URL, key: 'quillora', secret: env.SUPABASE_SERVICE_ROLE_KEY }
  }
  throw new Refusal(503, '视频上课暂未开通')
}

async function start(asked: Asked, { students, requestId }: Fields) {
  const { env, caller } = asked
  if (!Array.isArray(students) || students.length > 10) throw invalid('每班最多 10 人')
  mediaService(env)
  const chosen = students.map(id => uuidOf(id, '请选择学生'))
  const { classId, past } = await procedure<{ classId: string; past: string[] }>(env, 'start_class', {
    p_teacher: caller.id,
    p_students: chosen,
    p_request_id: requestId === undefined ? null : uuidOf(requestId),
  })
  await Promise.all(past.map(id => closeRoom(env, id)))
  return { classId }
}

/** Lets somebody into the room of this class and no other. Who teaches stands in what only the backend can write. */
async function connect(asked: Asked, data: Fields) {
  const { env, caller } = asked
  const place = ids(asked, data)
  const { url, key, secret } = mediaService(env)
  const { teaching, name } = await procedure<{ teaching: boolean; name: string }>(env, 'enter_class', place)
  await openRoom(env, place.p_class)
  const metadata = teaching ? JSON.stringify({ teacher: true }) : undefined
  const token = new AccessToken(key, secret, { identity: caller.id, name, metadata, ttl: '10m' })
  token.addGrant({ roomJoin: true, room: place.p_class, canUpdateOwnMetadata: false })
  return { teaching, url, token: await token.toJwt() }
}

async function attend(asked: Asked, data: Fields, joined: boolean) {
  const place = ids(asked, data)
  const awaited = await procedure<string[] | null>(asked.env, 'attend_class', { ...place, p_joined: joined })
  if (!awaited) return
  const service = roomService(asked.env)
  // Nobody may have entered yet.
  const present = await service.listParticipants(place.p_class).catch(() => [])
  const others = present.filter(({ identity }) => identity !== place.p_user && !awaited.includes(identity))
  const revokeTokenTs = BigInt(Math.ceil(Date.now() / 1000))
  await Promise.all(others.map(({ identity }) => service.removeParticipant(place.p_class, identity, { revokeTokenTs }).catch(() => {})))
}

async function end(asked: Asked, data: Fields) {
  const { p_user: p_teacher, p_class } = ids(asked, data)
  await procedure(asked.env, 'end_class', { p_teacher, p_class })
  await closeRoom(asked.env, p_class)
}

function roomService(env: Env) {
  const { host, key, secret } = mediaService(env)
  return new RoomServiceClient(host, key, secret)
}

/** So long an empty room waits for people whose line has broken, in seconds. */
const ROOM_WAITS = 300

/** Only here is a room opened, for whoever may enter its class: a token that is left from a class that is over opens none. */
async function openRoom(env: Env, id: string) {
  await roomService(env)
    .createRoom({ name: id, emptyTimeout: ROOM_WAITS, departureTimeout: ROOM_WAITS })
    .catch(fault => console.warn('A room was not opened:', fault.message))
}

/** Whoever is still in the room has to go. A room that nobody has entered doesn't exist. */
async function closeRoom(env: Env, id: string) {
  await roomService(env)
    .deleteRoom(id)
    .catch(fault => console.warn('A room was not closed:', fault.message))
}
