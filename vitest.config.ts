import { readdirSync, readFileSync } from 'node:fs'
import { playwright } from '@vitest/browser-playwright'
import type { HTTPCredentials } from 'playwright'
import { defineConfig } from 'vitest/config'
import buildContent from './content/scripts/build.ts'
import { launchOptions } from './tests/support/chromium.mjs'

await buildContent()

/** For every test and page it's about noon, so that no day ends while it runs, and the same day of study as in the backend, where it begins at 20:00 UTC. */
const hour = new Date().getUTCHours()
const ahead = hour < 20 ? 12 - hour : 14
process.env.TZ = `Etc/GMT${ahead < 0 ? '+' : '-'}${Math.abs(ahead)}`

/** So long a test waits for what has to come: a button that isn't there is told soon. `npm test` keeps the machine busy and asks for more. */
process.env.PATIENCE_MS ??= '30000'
const { PATIENCE_MS, WHOLE = '' } = process.env
const patient = {
  testTimeout: 900_000,
  hookTimeout: 900_000,
  expect: { poll: { timeout: Number(PATIENCE_MS) } },
  env: { PATIENCE_MS, WHOLE },
}
const globalSetup = ['tests/support/backend.setup.ts']

const withMocks = readdirSync('src', { recursive: true, encoding: 'utf8' })
  .map(name => `src/${name.replaceAll('\\', '/')}`)
  .filter(file => file.endsWith('.browser.test.ts') && readFileSync(file, 'utf8').includes('vi.mock('))

const chromium = (httpCredentials?: HTTPCredentials) =>
  playwright({
    launchOptions: launchOptions(),
    // On Windows, browsers don't take their time zone from the environment.
    contextOptions: { httpCredentials, timezoneId: process.env.TZ },
  })

export default defineConfig({
  test: {
    // Chromium and its first page come when everything else begins. Read here, whatever a project says.
    browser: { connectTimeout: 300_000 },
    projects: [
      {
        test: {
          name: 'node',
          include: ['{src,server,mcp,supabase,content}/**/*.test.ts'],
          exclude: ['**/*.browser.test.ts', '**/*.postgres.test.ts'],
          globalSetup,
          ...patient,
        },
      },
      {
        // What the backend does on the hosted service, where many ask at once.
        test: {
          name: 'postgres',
          include: ['supabase/*.test.ts'],
          globalSetup: ['supabase/postgres.setup.ts'],
          ...patient,
        },
      },
      {
        // Only a worklet imports it, where it is found too late: the tests that run then could be reloaded.
        optimizeDeps: { include: ['@jitsi/rnnoise-wasm/dist/rnnoise.js'] },
        test: {
          name: 'browser',
          include: ['src/**/*.browser.test.ts'],
          globalSetup,
          setupFiles: ['tests/support/browser.setup.ts'],
          ...patient,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: chromium(),
            instances: [
              { browser: 'chromium', exclude: withMocks },
              // Sent nowhere: with any credentials, requests are intercepted from the start. Begun by a file's first mock, that can miss the
              // module. It switches the browser's cache off, so that every file loads all of its modules anew.
              { browser: 'chromium', name: 'browser (mocks)', include: withMocks, provider: chromium({ username: '', password: '' }) },
            ],
          },
        },
      },
      {
        test: {
          name: 'journeys',
          include: ['tests/journeys/*.test.ts'],
          globalSetup: [...globalSetup, 'tests/support/page.setup.ts'],
          ...patient,
        },
      },
    ],
  },
})
