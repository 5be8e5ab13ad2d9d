import { openRoom } from '../core/rooms.ts'

/** Nobody waits for it, and nobody hears of a failure: the next start or connection tries again. */
export const refreshOfflineDictionary = () =>
  openRoom('dictionary').then(
    room => room.refreshSearchPackSilently(),
    () => {},
  )
