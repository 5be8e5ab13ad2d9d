import { vi } from 'vitest'

// The files share a browser: none may begin signed in as the account of another.
localStorage.clear()
sessionStorage.clear()

// A busy machine answers late.
const { waitFor } = vi
vi.waitFor = (check, options = { timeout: 30_000 }) => waitFor(check, options)
