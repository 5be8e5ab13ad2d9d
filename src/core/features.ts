import type { doors } from '../app/rooms.ts'
import type { Route } from './routes.ts'

/** What draws a route, what leaving it ends, and what on it consumes a step back. */
export interface Page {
  /** Brings the page's record in line with what has happened since the last drawing. */
  prepare?(): void
  /** Draws the page from `state`, and changes nothing of it. */
  draw(): unknown
  /** Shows what other devices have done. Returns true when that was possible without drawing the page anew. */
  refresh?(): boolean
  leave?(): void
  /** Returns true when the page itself used the step back. */
  back?(): boolean
}

/** The few calls from a lower room to a higher one that is always open. Filled by `app/features.ts`; ask it inside functions only. */
export interface Features {
  /** The doors of the other rooms: ask `openRoom` of `core/rooms.ts`. */
  doors: typeof doors
  /** Those of the open rooms. */
  pages: Partial<Record<Route, Page>>
  profileRefresh: Pick<typeof import('../app/profile-refresh.ts'), 'refreshCloudProfileIfNeeded'>
  sendAndLook: typeof import('../app/profile-refresh.ts').sendAndLook
  studyTimer: typeof import('../study/plan/timer.ts')
}
export const features = {} as Features
