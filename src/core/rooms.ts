import type { doors } from '../app/rooms.ts'
import type { Command } from './commands.ts'
import { features, type Page } from './features.ts'
import type { Route } from './routes.ts'

/** What a room brings along. Its door, `room.ts`, exports what it has of this, and the functions that lower rooms may call. */
export interface Room {
  pages?: Partial<Record<Route, Page>>
  /** Clicks that end here, before any command is looked for. */
  guards?: readonly Command[]
  clicks?: readonly Command[]
  /** Typing. */
  inputs?: readonly Command[]
  /** A value that was settled: a choice, a ticked box, a file. */
  changes?: readonly Command[]
  submits?: readonly Command<SubmitEvent>[]
  /** What a key does; the first that answers true has used it. */
  keys?: readonly ((event: KeyboardEvent) => boolean)[]
  /** Once, when the room has opened: for listeners of the whole page. */
  opened?(): void
}

export type RoomName = keyof typeof doors
type Door<N extends RoomName> = Awaited<ReturnType<(typeof doors)[N]>>

const open = new Map<string, Room>()
const opening = new Map<RoomName, Promise<Room>>()

/** Takes a room into the page. */
export function addRoom(name: string, room: Room) {
  open.set(name, room)
  Object.assign((features.pages ??= {}), room.pages)
  room.opened?.()
}

/** The rows of every open room. Where two fit the same element, the order in which their rooms opened must not matter. */
export const rowsOf = <K extends 'guards' | 'clicks' | 'inputs' | 'changes' | 'submits' | 'keys'>(kind: K) =>
  [...open.values()].flatMap(room => (room[kind] ?? []) as NonNullable<Room[K]>[number][])

/** The door of a room that is open. */
export const openedRoom = <N extends RoomName>(name: N) => open.get(name) as Door<N> | undefined

/** Opens a room, unless it is open. After a failure it can be tried again. */
export function openRoom<N extends RoomName>(name: N): Promise<Door<N>> {
  let room = opening.get(name)
  if (!room) {
    room = admit(name)
    opening.set(name, room)
    room.catch(() => opening.delete(name))
  }
  return room as Promise<Door<N>>
}

async function admit(name: RoomName): Promise<Room> {
  // A browser remembers a failed import until the page is reloaded, but not a failed fetch. So it imports only what it has got already.
  await Promise.all((files()[name] ?? []).map(fetchFile))
  const room: Room = await features.doors[name]()
  addRoom(name, room)
  return room
}

/** The same because the reader asked for it. When an update has taken the room's files away, the page is loaded anew: it has others by now. */
export async function enterRoom(name: RoomName) {
  try {
    await openRoom(name)
  } catch (error) {
    if (error instanceof FileGone) location.reload()
    throw error
  }
}

// The files of the rooms

/** The built page lists them; from the sources there are none. */
const files = (): Partial<Record<RoomName, string[]>> => JSON.parse(document.getElementById('roomFiles')?.textContent || '{}')

class FileGone extends Error {}

/** What a bad line has lost is asked for once more. */
const fetchFile = (file: string) =>
  readFile(file).catch((error: unknown) => {
    if (error instanceof FileGone) throw error
    return readFile(file)
  })

async function readFile(file: string) {
  const response = await fetch(file)
  // Some hosts answer with the page itself for what they don't have.
  const isPage = response.ok && response.headers.get('Content-Type')?.startsWith('text/html')
  if (response.status === 404 || response.status === 410 || isPage) throw new FileGone(file)
  if (!response.ok) throw new Error(`${file}: ${response.status}`)
  await response.arrayBuffer()
}

/** So that a click finds its room at hand: brings every file onto the device, then opens what the page itself leads to. `quiet` waits until the reader rests. */
export async function prepareRooms(quiet: () => Promise<unknown>) {
  for (const file of new Set(Object.values(files()).flat())) {
    await quiet()
    await fetchFile(file)
  }
  for (const { dataset } of document.querySelectorAll<HTMLElement>('[data-room]')) {
    await quiet()
    await openRoom(dataset.room as RoomName)
  }
}
