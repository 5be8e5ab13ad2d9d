/*
 * Checks the message that a failed read leaves in `error`.
 */
import { expect, it } from 'vitest'
import { sharedData } from './static-data.ts'

it('says in the reader’s language why a file could not be read', async () => {
  const data = sharedData(() => Promise.reject(new TypeError('Failed to fetch')))
  // `error` is set before this catch runs, since `load` attached its handler first.
  await data.load().catch(() => {})
  expect(data.error).toBe('网络连接失败，请检查网络后重试')
})
