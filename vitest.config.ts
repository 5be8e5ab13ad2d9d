import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import buildContent from './content/scripts/build.ts'
import { findChromium } from './tests/support/chromium.mjs'

await buildContent()

/** For every test and page it's noon, so that no day ends while it runs. The date is that of the backend. */
const hour = new Date().getUTCHours()
process.env.TZ = `Etc/GMT${hour < 12 ? '-' : '+'}${Math.abs(hour - 12)}`

/** A busy machine answers late. */
const patient = { testTimeout: 900_000, hookTimeout: 900_000, expect: { poll: { timeout: 120_000 } } }
const globalSetup = ['tests/support/backend.setup.ts']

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
            provider: playwright({
              launchOptions: { executablePath: findChromium() },
              // Sent nowhere: with any, requests are intercepted from the start. Begun by a file's first mock, that can miss the module.
              // On Windows, browsers don't take their time zone from the environment.
              contextOptions: { httpCredentials: { username: '', password: '' }, timezoneId: process.env.TZ },
            }),
            instances: [{ browser: 'chromium' }],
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
