/*
 * Asks the running function over HTTP what it offers, before and after the service account stores
 * a Windows release.
 */
import { expect, inject, test } from 'vitest'
import { ask } from '../../../tests/support/accounts.ts'

const offered = async (query: string) => {
  const answer = await fetch(`${inject('backendUrl')}/functions/v1/app-update?${query}`)
  return [answer.status, await answer.json()]
}

test('tells what the operator has put into the storage, to anybody', async () => {
  // Having nothing to offer looks different on each platform: a `release` of `null` for Android,
  // an empty object for Windows.
  expect(await offered('platform=android')).toEqual([200, { release: null }])
  expect(await offered('platform=windows')).toEqual([200, {}])
  expect((await offered('platform=phone'))[0]).toBe(400)

  const windows = { version: '1.1.0', url: 'https://files.example/q.exe', pub_date: '2026-03-01' }
  await ask('service', '/storage/v1/object/app-releases/windows.json', { method: 'POST', body: windows })
  expect(await offered('platform=windows&target=windows-x86_64')).toEqual([200, windows])
  expect(await offered('platform=windows&target=windows-aarch64')).toEqual([200, {}])
  // The checks at the top need a bucket without this file.
  await ask('service', '/storage/v1/object/app-releases/windows.json', { method: 'DELETE' })
})
