// `npm test`: installs what is missing, then runs every check there is and ends with a line `N passed, N failed`.
import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ensureNode, ensurePackages } from '../server/ensure.mjs'
import { ensureChromium } from './support/chromium.mjs'

ensureNode()
ensurePackages()
const chromium = ensureChromium()
const env = { ...process.env, ...(process.stdout.isTTY ? { FORCE_COLOR: '1' } : { NO_COLOR: '1' }) }
if (chromium) env.CHROME_PATH = chromium
// Where everything runs at once, a page answers late.
env.PATIENCE_MS = '120000'

/** Runs a script; its output is shown when it fails. */
function check(name, ...words) {
  const started = Date.now()
  return new Promise(done => {
    const child = spawn(process.execPath, words, { env, stdio: ['ignore', 'pipe', 'pipe'] })
    let output = ''
    child.stdout.on('data', text => (output += text))
    child.stderr.on('data', text => (output += text))
    child.on('close', code => {
      console.log(`${code === 0 ? '✓' : '✗'} ${name} (${((Date.now() - started) / 1000).toFixed(1)} s)`)
      if (code !== 0) console.log(output)
      done(code === 0)
    })
  })
}

/**
 * The backend's days end at midnight and at four in Beijing, 16:00 and 20:00 UTC. What a test does before and after such a moment belongs to
 * two days, so a run that would come across one begins after it.
 */
async function nextDay() {
  const minute = (Date.now() / 60_000) % 1440
  const left = [16, 20].map(hour => hour * 60 - minute).find(minutes => minutes > 0 && minutes < 8)
  if (!left) return
  console.log(`A day ends in ${Math.ceil(left)} minutes: the tests begin after it.`)
  await new Promise(done => setTimeout(done, left * 60_000 + 1000))
}

function vitest(report) {
  return new Promise(done => {
    const words = [
      'node_modules/vitest/vitest.mjs',
      'run',
      '--reporter=dot',
      '--silent=passed-only',
      '--reporter=json',
      `--outputFile.json=${report}`,
      ...process.argv.slice(2),
    ]
    spawn(process.execPath, words, { env, stdio: ['ignore', 'inherit', 'inherit'] }).on('close', done)
  })
}

const folder = mkdtempSync(join(tmpdir(), 'quillora-test-'))
const report = join(folder, 'report.json')
const results = [await check('content', 'server/run.mjs', 'content/scripts/build.ts')]
const [types, lint, built, database] = await Promise.all([
  check('types', 'node_modules/typescript/bin/tsc', '--noEmit'),
  check(
    'lint and format',
    'node_modules/@biomejs/biome/bin/biome',
    'ci',
    '--error-on-warnings',
    process.stdout.isTTY ? '--colors=force' : '--colors=off',
  ),
  check('build', 'node_modules/vite/bin/vite.js', 'build', '--logLevel=warn'),
  check('database', 'server/run.mjs', 'tests/support/database.ts'),
])
results.push(types, lint, built, database)
// The journeys visit what was just built.
if (built) env.BUILT_PAGE = 'dist'
let passed = results.filter(Boolean).length
let failed = results.length - passed
await nextDay()
const code = await vitest(report)
try {
  const { numPassedTests, numFailedTests, testResults } = JSON.parse(readFileSync(report, 'utf8'))
  passed += numPassedTests
  // A file that could not even be loaded has no failed test of its own.
  failed += Math.max(numFailedTests, testResults.filter(file => file.status === 'failed').length)
} catch {
  failed += 1
}
if (code !== 0 && failed === 0) failed = 1
rmSync(folder, { recursive: true, force: true })
console.log(`\n${passed} passed, ${failed} failed`)
process.exit(failed === 0 ? 0 : 1)
