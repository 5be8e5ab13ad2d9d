/*
 * Measures how long a browser page takes to send answers given offline and to take in progress
 * made elsewhere. `measure` starts a backend, a development server for the pages and Chromium,
 * then opens two devices one after the other: the first builds up 1,000 answers and flushes them,
 * the second finds 20,000 progress rows waiting. Times and the number of requests come back as
 * labelled values with their limits. The steps must keep their order, because the words have to
 * exist before answers refer to them, and the receiver needs its id before its rows can be
 * inserted.
 */
import { type Browser, chromium } from 'playwright'
import { createServer } from 'vite'
import { type RunningServer, startServer } from '../../server/server.ts'
import { launchOptions } from '../../tests/support/chromium.mjs'

const WORDS = 20_000

/** An account with a page of its own; `requests` counts what the page asks of the backend. */
async function openDevice(server: RunningServer, browser: Browser, address: string) {
  const body = JSON.stringify({ email: `${crypto.randomUUID()}@example.com`, password: crypto.randomUUID() })
  const headers = { apikey: server.publishableKey, 'Content-Type': 'application/json' }
  const session = await (await fetch(`${server.url}/auth/v1/signup`, { method: 'POST', headers, body })).json()
  const page = await (await browser.newContext()).newPage()
  const settings = JSON.stringify({ url: server.url, publishableKey: server.publishableKey })
  // The session is stringified twice: the inner call makes the text that local storage holds, the
  // outer one turns that text into a string literal of the script. The script runs before the
  // page's own ones, so the device finds itself signed in.
  await page.addInitScript(
    `QUILLORA_SUPABASE = ${settings}; localStorage.quillora_supabase_session_v1 = ${JSON.stringify(JSON.stringify(session))}`,
  )
  // Without the application's own start.
  await page.route(/configuration\.js|app\/main\.ts/, route => route.fulfill({ contentType: 'text/javascript', body: '' }))
  await page.goto(address)
  // Each call imports the fixture by the same address, which a page evaluates once, so its state
  // lasts from `open()` to `flush()`.
  const call = <Result>(text: string) =>
    page.evaluate(`import('/src/app/device.fixture.ts').then(device => device.${text})`) as Promise<Result>
  const device = { id: session.user.id as string, call, requests: 0 }
  page.on('request', request => {
    if (/\/(rest|auth)\/v1\//.test(request.url())) device.requests += 1
  })
  await call('open()')
  return device
}

async function measure() {
  const server = await startServer({ port: 0, dataDir: null, page: 'none' })
  const pages = await createServer({ server: { port: 0, hmr: false, watch: null }, logLevel: 'error' })
  await pages.listen()
  const address = pages.resolvedUrls!.local[0]
  const browser = await chromium.launch(launchOptions())
  try {
    const run = (text: string, values: unknown[] = []) => server.db.transaction([{ text, values }])
    await run(`insert into public.words (id, lemma, normalized_lemma)
      select gen_random_uuid(), 'made' || n, 'made' || n from generate_series(1, ${WORDS}) n`)

    const sender = await openDevice(server, browser, address)
    await sender.call('refresh()')
    const [[{ ids }]] = (await run(
      `select jsonb_agg(id) as ids from (select id from public.words where lemma like 'made%' limit 400) w`,
    )) as unknown as [[{ ids: string[] }]]
    await sender.call(`answerOffline(1000, ${JSON.stringify(ids)})`)
    // Clears what opening and refreshing have asked, so that the limit of 40 applies to the flush
    // alone.
    sender.requests = 0
    const began = performance.now()
    await sender.call('flush()')
    const sent = performance.now() - began
    const [[{ count }]] = (await run('select count(*)::int as count from public.learning_events')) as unknown as [[{ count: number }]]
    // Without this check a flush that dropped answers would look fast.
    if (count !== 1000) throw new Error(`${count} answers arrived`)

    const receiver = await openDevice(server, browser, address)
    await run(
      `insert into public.user_word_progress (user_id, word_id, first_studied_at, last_reviewed_at, next_due_at, review_count,
        day0_pass1_completed, day0_pass2_completed, day0_pass3_completed, mastery_stage, learning_stage, client_state_updated_at)
      select $1, id, now(), now(), now() + interval '9 days', 4, true, true, true, 'consolidating', 'review', now()
      from public.words where lemma like 'made%'`,
      [receiver.id],
    )
    const { total, longest } = await receiver.call<{ total: number; longest: number }>(`timeRefresh(${WORDS})`)
    return [
      { label: '1,000 answers given offline are sent', value: sent, limit: 3000, unit: 'ms' },
      { label: 'in so many requests', value: sender.requests, limit: 40, unit: 'requests' },
      { label: '20,000 words studied elsewhere come to a new device', value: total, limit: 5000, unit: 'ms' },
      { label: 'the longest time for which that holds the page, its first drawing included', value: longest, limit: 200, unit: 'ms' },
    ]
  } finally {
    await browser.close()
    await pages.close()
    await server.close()
  }
}

export const benches = [{ name: 'sync', run: measure }]
