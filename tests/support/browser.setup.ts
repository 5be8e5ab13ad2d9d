import { vi } from 'vitest'

// The files share a browser: none may begin with the account of another, nor with what it left on the device.
localStorage.clear()
sessionStorage.clear()
const deleted = ({ name }: IDBDatabaseInfo) =>
  new Promise((done, fail) => Object.assign(indexedDB.deleteDatabase(name!), { onsuccess: done, onerror: fail }))
await Promise.all([...(await indexedDB.databases()).map(deleted), ...(await caches.keys()).map(name => caches.delete(name))])

const { waitFor } = vi
vi.waitFor = (check, options = { timeout: Number(import.meta.env.PATIENCE_MS) }) => waitFor(check, options)
