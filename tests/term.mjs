// `npm run term [days]`: a term of a class, from its first day to its last, in real browsers against the real system. The clocks of all of
// them go forward together. It ends with a verdict.
import { ensureNode, ensurePackages } from '../server/ensure.mjs'
import { ensureChromium } from './support/chromium.mjs'

ensureNode()
ensurePackages()
const chromium = ensureChromium()
if (chromium) process.env.CHROME_PATH = chromium
// Before anything that looks at the clock.
await import('./term/process-clock.mjs')
const { register } = await import('tsx/esm/api')
register()
const { default: run } = await import('./term/term.ts')
process.exit((await run(Number(process.argv[2]) || undefined)) ? 0 : 1)
