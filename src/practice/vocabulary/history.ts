import {
  type CompletedTest,
  getCompletedVocabularyTests,
  getVocabularyTestOverview,
  type VocabularyTestOverview,
} from '../../cloud/learning/vocabulary-tests.ts'
import { failureText } from '../../core/failure.ts'
import { html, type Markup } from '../../core/markup.ts'
import { icon } from '../../core/page/icons.ts'
import { pinAccount, singleFlight } from '../../core/pin.ts'
import { isGuestMode } from '../../core/routes.ts'
import { onAccountSwitch, signedInId } from '../../core/state.ts'
import { tellsSize } from './kinds.ts'
import { sizeLabel } from './labels.ts'

/** The account's completed tests, oldest first, and those that it has begun. */
interface TestRecords {
  /** Whose they are; null when they have to be read. */
  owner: string | null
  tests: CompletedTest[]
  overview: VocabularyTestOverview | null
  error: string
  readAt: number
}
const none = (): TestRecords => ({ owner: null, tests: [], overview: null, error: '', readAt: 0 })
export let records = none()
onAccountSwitch(() => {
  records = none()
})

export const recordsLoaded = () => records.owner === signedInId()

const FRESH_MS = 5 * 60_000
/** They are here, and another device may have added to them since: they are read again behind what is shown. */
export const recordsAreOld = () => recordsLoaded() && Date.now() - records.readAt > FRESH_MS

/** They are read anew; until then the tests stay. */
export function forgetRecords(tests: CompletedTest[] = records.tests) {
  records = { ...none(), tests }
}

const read = singleFlight(async () => {
  const current = pinAccount()
  const mine = signedInId()
  try {
    const [tests, overview] = await Promise.all([getCompletedVocabularyTests(), getVocabularyTestOverview()])
    if (current()) records = { owner: mine, tests, overview, error: '', readAt: Date.now() }
  } catch (error) {
    if (!current()) return
    // What was read before is better than nothing.
    const kept = recordsLoaded() ? records : { ...none(), owner: mine, error: failureText(error, '词汇量记录读取失败') }
    records = { ...kept, readAt: Date.now() }
  }
})

/** Never fails: what went wrong stands in the records. */
export async function loadRecords(force = false) {
  if (!signedInId() || (!force && recordsLoaded() && !recordsAreOld())) return
  await read()
}

/** A failure is shown once. Whoever comes next reads the records anew. */
export function forgetFailure() {
  if (records.error) forgetRecords()
}

/** A test that was completed on this device is shown at once; the other records are read anew. */
export function addCompletedTest(test: CompletedTest) {
  forgetRecords([...records.tests.filter(({ id }) => id !== test.id), test])
}

const completionTime = (test: CompletedTest) => Date.parse(test.completed_at ?? '') || 0

/** The newest size that was found; other tests don't tell one. */
export const latestSizeTest = (): CompletedTest | undefined =>
  records.tests.filter(test => tellsSize(test.test_type)).sort((a, b) => completionTime(b) - completionTime(a))[0]

// The row of the page "我的"

export const needsHistory = () => !isGuestMode() && (!recordsLoaded() || recordsAreOld())

export function entryMarkup(): Markup {
  const latest = latestSizeTest()
  return html`<button class="row" type="button" data-route="vocabulary-size">
    <span class="label">我的词汇量</span><span class="value">${latest ? `当前 ${sizeLabel(latest.estimated_vocabulary_size)}` : '尚未测试'}</span>${icon('next', 'small')}
  </button>`
}
