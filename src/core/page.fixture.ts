import page from '../../index.html?raw'
import { type Features, features } from './features.ts'
import { defaultState, replaceState } from './state.ts'

/** For tests: the page as `index.html` has it, with a fresh record and pages that draw nothing. */
export function openTestPage() {
  document.body.innerHTML = new DOMParser().parseFromString(page, 'text/html').body.innerHTML
  const drawsNothing = { draw() {} }
  Object.assign(features, {
    pages: new Proxy({} as Features['pages'], { get: () => drawsNothing }),
    studyTimer: { syncStudyTimer() {}, shouldRunStudyTimer: () => false } as unknown as Features['studyTimer'],
  })
  replaceState(defaultState())
}
