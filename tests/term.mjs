// `npm run term [days]`: first the tests of which `npm test` does a short form, whole. Then a term of a class, from its first day to its last, in
// real browsers against the real system. The clocks of all of them go forward together. It ends with a verdict.
import { spawnSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { ensureNode, ensurePackages } from '../server/ensure.mjs'
import { ensureChromium } from './support/chromium.mjs'

ensureNode()
ensurePackages()
const chromium = ensureChromium()
if (chromium) process.env.CHROME_PATH = chromium
const long = ['src', 'supabase', 'tests/journeys']
  .flatMap(folder => readdirSync(folder, { recursive: true, encoding: 'utf8' }).map(name => `${folder}/${name.replaceAll('\\', '/')}`))
  .filter(file => file.endsWith('.test.ts') && readFileSync(file, 'utf8').includes('support/whole.ts'))
const env = { ...process.env, WHOLE: 'yes' }
const tests = spawnSync(process.execPath, ['node_modules/vitest/vitest.mjs', 'run', ...long], { env, stdio: 'inherit' })
// Before anything that looks at the clock.
await import('./term/process-clock.mjs')
const { register } = await import('tsx/esm/api')
register()
const { default: run } = await import('./term/term.ts')
const agreed = await run(Number(process.argv[2]) || undefined)
if (tests.status !== 0) console.log('Some of the long tests have failed: see above.')
process.exit(agreed && tests.status === 0 ? 0 : 1)
