import { inject } from 'vitest'
import type { Account } from '../../tests/support/accounts.ts'
import { cloud } from './cloud.ts'

/** Points the page's client at the tests' backend and signs in there: as the account, or as nobody. */
export function signInAs(account: Account | null) {
  Object.assign(cloud, { url: inject('backendUrl'), key: inject('publishableKey') })
  cloud.saveSession(account && { ...account.session })
}
