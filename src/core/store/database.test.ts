import { afterEach, expect, it, vi } from 'vitest'
import { browserDatabase } from './database.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const texts = { missing: '', unopened: '打开失败', busy: '', failed: '' }

it('says what to do where the browser keeps nothing for the page', async () => {
  const refused = () => {
    throw new DOMException('The operation is insecure', 'SecurityError')
  }
  vi.stubGlobal('indexedDB', { open: refused })
  const transact = browserDatabase({ name: 'refused', version: 1, upgrade() {}, texts })
  await expect(transact(['store'], 'readonly', async () => {})).rejects.toThrow('请退出无痕模式')
})

it('fails when the browser never opens a database, soon after the first time, and closes one that comes late', async () => {
  vi.useFakeTimers()
  const request = {} as { onsuccess(): void; result: unknown }
  vi.stubGlobal('indexedDB', { open: () => request })
  const transact = browserDatabase({ name: 'silent', version: 1, upgrade() {}, texts })
  for (const patience of [10_000, 1000]) {
    const told = expect(transact(['store'], 'readonly', async () => {})).rejects.toThrow('打开失败')
    await vi.advanceTimersByTimeAsync(patience)
    await told
  }
  const close = vi.fn()
  request.result = { close }
  request.onsuccess()
  await vi.advanceTimersByTimeAsync(0)
  expect(close).toHaveBeenCalled()
})
