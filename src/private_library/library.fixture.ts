import { afterEach, beforeEach, inject } from 'vitest'
import { type Account, makeAccount } from '../../tests/support/accounts.ts'
import { signInAs } from '../cloud/cloud.fixture.ts'
import { QUILLORA_SUPABASE } from '../cloud/configuration.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { type CloudProfile, clearAccountState, state } from '../core/state.ts'
import { clearAccountLocalData, ready } from './store.ts'

/** The page is this account's from now on, as after a sign-in. */
export function openLibraryOf(account: Account) {
  QUILLORA_SUPABASE.url = inject('backendUrl')
  clearAccountState()
  signInAs(account)
  state.cloudProfile = { id: account.id, role: 'user' } as CloudProfile
}

/** A word as the application knows it. */
export const word = (name: string) => ({
  contentType: 'word' as const,
  contentId: crypto.randomUUID(),
  word: name,
  normalizedLemma: name,
  meaning: '词',
})

/** The learner of the test that runs. */
export let ann: Account

/** Gives each test of a file a learner of its own, whose library the page has read. */
export function eachWithLearner() {
  beforeEach(async () => {
    openTestPage()
    ann = await makeAccount()
    openLibraryOf(ann)
    await ready()
  })
  afterEach(async () => {
    setLine('good')
    await clearAccountLocalData(ann.id)
  })
}

/** A request of another device of the account. */
export async function elsewhere<Answer = Record<string, never>>(
  who: Account,
  method: string,
  path: string,
  body?: object,
): Promise<Answer> {
  const answer = await realFetch(`${inject('backendUrl')}/functions/v1/private-library/v1/${path}`, {
    method,
    headers: { Authorization: `Bearer ${who.session.access_token}`, 'Content-Type': 'application/json' },
    body: body && JSON.stringify({ operation_id: crypto.randomUUID(), ...body }),
  })
  if (!answer.ok) throw new Error(`${path}: ${answer.status} ${await answer.text()}`)
  return answer.json()
}

const realFetch = fetch

/**
 * What the line does with this page's requests: `lost` arrive, but their answers don't; `silent`: nothing comes until the page gives up;
 * `crowded`: the service has no time for them.
 */
export function setLine(line: 'good' | 'offline' | 'lost' | 'silent' | 'crowded') {
  window.fetch = async (...request) => {
    if (line === 'offline') throw new TypeError('Failed to fetch')
    if (line === 'silent')
      return new Promise((_, fail) => request[1]?.signal?.addEventListener('abort', () => fail(request[1]!.signal!.reason)))
    if (line === 'crowded') return Response.json({ error: 'TOO_MANY_REQUESTS' }, { status: 429 })
    const answer = await realFetch(...request)
    if (line === 'lost') throw new TypeError('Failed to fetch')
    return answer
  }
}
