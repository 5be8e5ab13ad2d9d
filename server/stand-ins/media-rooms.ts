import { randomUUID } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { TokenVerifier } from 'livekit-server-sdk'
import { type WebSocket, WebSocketServer } from 'ws'
import { ELSEWHERE, type Member, OVER, type PageMessage, type ServerMessage } from '../../src/classroom/one-machine/peer-line.ts'
import { json, Refusal, type Reply, readCall } from '../http.ts'
import { watchLine } from '../line.ts'

/** Where pages reach the rooms, and where functions open or close one, ask who is there or show somebody out, as a media service would be asked to. */
export const MEDIA_ROOMS = '/rooms/v1'
const CREATE_ROOM = '/twirp/livekit.RoomService/CreateRoom'
const DELETE_ROOM = '/twirp/livekit.RoomService/DeleteRoom'
const LIST_PARTICIPANTS = '/twirp/livekit.RoomService/ListParticipants'
const REMOVE_PARTICIPANT = '/twirp/livekit.RoomService/RemoveParticipant'

/** The line of a page that is silent for so long has broken. */
const BEAT_MS = 5000
/** Long enough to say who one is. */
const GREETING_MS = 10_000
const LARGEST_MESSAGE = 256 * 1024
/** So many bytes wait for a slow line. Pages that only want to find each other never send as much. */
const MOST_WAITING = 4 * LARGEST_MESSAGE

interface Place extends Member {
  socket: WebSocket
}
interface Room {
  places: Map<string, Place>
  /** Who was let in may come back after the token has expired. */
  known: Set<string>
  /** Who was shown out needs a token that is made after this time, in seconds. */
  shownOut: Map<string, number>
}

/**
 * The live classroom's rooms on one machine: pages connect directly, and learn here of each other. As at a media service, a token lets
 * into its room as long as it holds, unless its owner was shown out; rooms are opened by functions alone.
 */
export function createMediaRooms(key: string) {
  const rooms = new Map<string, Room>()
  const tokens = new TokenVerifier('quillora', key)
  const sockets = new WebSocketServer({ noServer: true, maxPayload: LARGEST_MESSAGE })

  const say = ({ socket }: Pick<Place, 'socket'>, message: ServerMessage) => socket.send(JSON.stringify(message))
  const memberOf = ({ sid, identity, name, metadata }: Place): Member => ({ sid, identity, name, metadata })

  function greet(socket: WebSocket) {
    socket.on('error', () => socket.terminate())
    const impatient = setTimeout(() => socket.terminate(), GREETING_MS)
    socket.once('message', async data => {
      clearTimeout(impatient)
      await enter(socket, String(data)).catch(() => socket.close(OVER, 'Not allowed'))
    })
  }

  async function enter(socket: WebSocket, greeting: string) {
    const { exp, nbf, sub, name, metadata, video } = await tokens.verify(JSON.parse(greeting).token, '1d')
    const id = video?.roomJoin && video.room
    if (!id || !sub) throw new Error('The token opens no room')
    const expired = exp! * 1000 < Date.now()
    if (expired && !rooms.get(id)?.known.has(sub)) throw new Error('The token has expired')
    if (socket.readyState !== socket.OPEN) return

    const room = rooms.get(id)
    if (!room) throw new Error('The room is not open')
    if (nbf! < (room.shownOut.get(sub) ?? 0)) throw new Error('The token was taken back')
    room.known.add(sub)
    const place: Place = { sid: randomUUID(), identity: sub, name, metadata, socket }
    // One page for each person: the latest.
    for (const other of room.places.values()) if (other.identity === sub) remove(room, other, ELSEWHERE)

    const others = [...room.places.values()]
    room.places.set(place.sid, place)
    say(place, { joined: { me: memberOf(place), others: others.map(memberOf) } })
    for (const other of others) say(other, { came: memberOf(place) })

    watchLine(socket, BEAT_MS, () => say(place, {}))
    socket.on('close', () => remove(room, place))
    socket.on('message', data => pass(room, place, String(data)))
  }

  function pass(room: Room, { sid, socket }: Place, text: string) {
    try {
      const message = JSON.parse(text) as PageMessage
      const to = 'to' in message && room.places.get(message.to)
      if (!to) return
      if (to.socket.bufferedAmount > MOST_WAITING) socket.terminate()
      else say(to, { from: sid, signal: message.signal })
    } catch {}
  }

  function remove({ places }: Room, place: Place, reason = OVER) {
    if (!places.delete(place.sid)) return
    place.socket.close(reason)
    for (const other of places.values()) say(other, { left: place.sid })
  }

  return {
    connect: (request: IncomingMessage, socket: Duplex, head: Buffer) => sockets.handleUpgrade(request, socket, head, greet),
    handles: (path: string) => [CREATE_ROOM, DELETE_ROOM, LIST_PARTICIPANTS, REMOVE_PARTICIPANT].includes(path),

    /** What a function asks for: everybody has to go, or one of them. */
    async answer(request: IncomingMessage): Promise<Reply> {
      const call = await readCall(request, 1024)
      const token = /^Bearer (.+)$/.exec(call.headers.authorization ?? '')?.[1] ?? ''
      const { video } = await tokens.verify(token).catch(() => ({ video: undefined }))
      const right = call.path === CREATE_ROOM || call.path === DELETE_ROOM ? video?.roomCreate : video?.roomAdmin
      if (!right) throw new Refusal(401, { msg: 'permissions denied' })
      const { name, room: id, identity, revokeTokenTs } = JSON.parse(String(call.body)) as Record<string, string>
      if (call.path === CREATE_ROOM) {
        if (!rooms.has(name!)) rooms.set(name!, { places: new Map(), known: new Set(), shownOut: new Map() })
        return json({ name })
      }
      const room = rooms.get(id!)
      if (call.path === LIST_PARTICIPANTS)
        return json({ participants: [...(room?.places.values() ?? [])].map(({ identity }) => ({ identity })) })
      if (call.path === REMOVE_PARTICIPANT) {
        room?.shownOut.set(identity!, Number(revokeTokenTs))
        for (const place of room?.places.values() ?? []) if (place.identity === identity) remove(room!, place)
        return json({})
      }
      rooms.delete(id!)
      for (const { socket } of room?.places.values() ?? []) socket.close(OVER, 'Over')
      return json({})
    },
  }
}
