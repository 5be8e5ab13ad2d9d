import { type State, state } from '../core/state.ts'
import { change } from '../engine/change.ts'

/** Ends a study session: it doesn't come back. Everything else that happens to one stands in `study/session.ts`, whose room may be closed. */
export function dropStudySession(study: State['study'] = state.study) {
  change(study, {
    session: null,
    sessionCheckpoint: null,
    question: null,
    feedback: null,
    previous: null,
    phase: 'QUESTION',
    questionStartedAt: 0,
    detailViewedAt: 0,
  })
}
