import type { Route } from './routes.ts'

/** What draws a route, what leaving it ends, and what on it consumes a step back. */
export interface Page {
  /** Draws the page from `state`. */
  draw(): unknown
  leave?(): void
  /** Returns true when the page itself used the step back. */
  back?(): boolean
}

/** The few calls from a lower room to a higher one. Filled by `app/features.ts`; ask it inside functions only. */
export interface Features {
  pages: Record<Route, Page>
  profileRefresh: typeof import('../app/profile-refresh.ts')
  flush: typeof import('../sync/flush.ts')
  studyTimer: typeof import('../study/plan/timer.ts')
  studyCard: typeof import('../study/card/card.ts')
}
export const features = {} as Features
