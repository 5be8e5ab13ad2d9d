import { getWordDistinctionQuota, type RequestQuota } from '../../cloud/ai/ai.ts'
import { isAbortError } from '../../cloud/errors.ts'
import { pinAccount } from '../../core/pin.ts'
import { onAccountSwitch, state } from '../../core/state.ts'

/** How often the learner may still ask for a distinction today. */

const FRESH_MS = 60_000
const RETRY_MS = 30_000

let known: RequestQuota | null = null
export let quotaError = ''
let readAt = 0
let loading: Promise<void> | null = null
/** Counts what answers have told: a reading that began before is older. */
let told = 0

onAccountSwitch(() => {
  known = null
  quotaError = ''
  readAt = 0
  loading = null
})

/** Null when it isn't known, or was yesterday's. */
export const currentQuota = () =>
  known && Date.parse(known.resets_at) > Date.now() ? { limit: known.limit, remaining: Math.max(0, known.limit - known.used) } : null

/** On one day the count never goes down. */
function take(quota: RequestQuota | undefined) {
  if (!quota || !Number.isFinite(quota.limit) || !Number.isFinite(quota.used) || Number.isNaN(Date.parse(quota.resets_at))) return
  const used = known?.resets_at === quota.resets_at ? Math.max(known.used, quota.used) : quota.used
  known = { ...quota, used }
  readAt = Date.now()
  quotaError = ''
}

/** What came with an answer. */
export function receiveQuota(quota: RequestQuota | undefined) {
  if (quota) told += 1
  take(quota)
}

/** Reads it, unless that was done just now. Never fails. */
export function loadQuota(force = false): Promise<void> {
  if (loading) return loading
  const age = Date.now() - readAt
  if (!state.cloudProfile || (!force && ((currentQuota() && age < FRESH_MS) || (quotaError && age < RETRY_MS)))) return Promise.resolve()
  const mine = read().finally(() => {
    if (loading === mine) loading = null
  })
  loading = mine
  return mine
}

async function read() {
  const account = pinAccount()
  const before = told
  const current = () => account() && told === before
  quotaError = ''
  try {
    const { quota } = await getWordDistinctionQuota()
    if (current()) take(quota)
  } catch (error) {
    if (!current() || isAbortError(error)) return
    quotaError = '辨析额度读取失败，可点击 AI辨析重试'
    readAt = Date.now()
  }
}
