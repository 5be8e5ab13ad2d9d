/*
 * Drives browserDatabase with fake indexedDB objects, so that a test can make the opening fail,
 * leave it hanging or let it succeed at a chosen moment by calling onsuccess. What the caller is
 * told, or whether a transaction begins, is then checked. The module remembers a silent browser
 * between calls and sets up its page listeners on loading, so the order of steps matters.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { browserDatabase } from './database.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const texts = { missing: '', unopened: '打开失败', busy: '', failed: '' }

it('says what to do where the browser keeps nothing for the page, or has no room', async () => {
  const cases = [
    ['SecurityError', '', '请退出无痕模式'],
    ['UnknownError', 'The user denied permission to access the database.', '请退出无痕模式'],
    ['QuotaExceededError', '', '请清理空间后重试'],
  ]
  for (const [name, message, advice] of cases) {
    const open = () => {
      throw new DOMException(message, name)
    }
    vi.stubGlobal('indexedDB', { open })
    const transact = browserDatabase({ name, version: 1, upgrade() {}, texts })
    await expect(transact(['store'], 'readonly', async () => {})).rejects.toThrow(advice)
  }
})

it('tells of a full device, whatever was asked when the browser noticed it', async () => {
  const request = {} as { onsuccess(): void; result: unknown }
  vi.stubGlobal('indexedDB', { open: () => request })
  const transact = browserDatabase({ name: 'full', version: 1, upgrade() {}, texts })
  const asked = transact(['store'], 'readwrite', async () => {
    throw new Error('读取失败', { cause: new DOMException('', 'AbortError') })
  })
  // Only the message tells that there is no room, as the name is a general one. The transaction's
  // error is looked at before the step's, whose AbortError wouldn't tell it.
  const error = new DOMException('Connection is closing because of: IO error: FILE_ERROR_NO_SPACE', 'UnknownError')
  request.result = { transaction: () => ({ error, abort() {} }) }
  request.onsuccess()
  await expect(asked).rejects.toThrow('请清理空间后重试')
})

it('fails when the browser never opens a database, soon after the first time, and closes one that comes late', async () => {
  vi.useFakeTimers()
  const request = {} as { onsuccess(): void; result: unknown }
  vi.stubGlobal('indexedDB', { open: () => request })
  const transact = browserDatabase({ name: 'silent', version: 1, upgrade() {}, texts })
  // The first silence is waited out for 10 seconds and remembered, so the second attempt gives up
  // after 1.
  for (const patience of [10_000, 1000]) {
    const told = expect(transact(['store'], 'readonly', async () => {})).rejects.toThrow('打开失败')
    await vi.advanceTimersByTimeAsync(patience)
    await told
  }
  const close = vi.fn()
  request.result = { close }
  // This answers the second attempt, whose caller has been refused already, so the connection must
  // be closed and not left open unused.
  request.onsuccess()
  await vi.advanceTimersByTimeAsync(0)
  expect(close).toHaveBeenCalled()
})

it.each([
  ['Safari', 'Apple Computer, Inc.'],
  ['Firefox', ''],
])('begins nothing in %s from when a page is left until it is back', async (_, vendor) => {
  const page = new EventTarget()
  vi.stubGlobal('document', {})
  vi.stubGlobal('navigator', { vendor })
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page))
  const transaction = vi.fn(() => ({ addEventListener() {}, abort() {} }))
  const request = { result: { transaction } } as unknown as { onsuccess(): void }
  vi.stubGlobal('indexedDB', { open: () => request })
  // Whether transactions end with the page is decided when the module loads, so the globals are
  // stubbed first and the module is then loaded afresh.
  vi.resetModules()
  const transact = (await import('./database.ts')).browserDatabase({ name: 'left', version: 1, upgrade() {}, texts })
  page.dispatchEvent(Object.assign(new Event('pagehide'), { persisted: true }))
  void transact(['store'], 'readwrite', async () => {})
  request.onsuccess()
  // A timer lets the pending promise steps run first, so that by now only the wait for pageshow
  // holds the transaction back.
  await new Promise(resolve => setTimeout(resolve))
  expect(transaction).not.toHaveBeenCalled()
  page.dispatchEvent(new Event('pageshow'))
  await vi.waitFor(() => expect(transaction).toHaveBeenCalled())
})
