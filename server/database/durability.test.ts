/*
 * Runs the server as a child process, kills it while four writers are busy, and starts it again on
 * the same folder to see what is left. The function that start() gives is bound to the address and
 * key of one run, so a new start has to replace it. The helpers share the child and the service
 * key, which belong to the latest start(). A write counts as acknowledged once its answer has
 * come.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, expect, test } from 'vitest'

/**
 * Only the parent exists at first, so the server has to make the data folder itself.
 */
const dataDir = join(mkdtempSync(join(tmpdir(), 'quillora-test-')), 'data')
const START = `
  const { startServer } = await import('./server/server.ts')
  const { url, publishableKey, serviceKey } = await startServer({ port: 0, dataDir: process.env.DATA_DIR, content: false })
  console.log(JSON.stringify({ url, publishableKey, serviceKey }))`

let child: ChildProcess | undefined
let service = ''
afterAll(() => {
  child?.kill('SIGKILL')
  rmSync(join(dataDir, '..'), { recursive: true, force: true })
})

function launch() {
  const words = ['--import', 'tsx', '--input-type=module', '-e', START]
  return spawn(process.execPath, words, { env: { ...process.env, DATA_DIR: dataDir }, stdio: ['ignore', 'pipe', 'inherit'] })
}

async function start() {
  child = launch()
  // The first line on stdout has to be the JSON. It also tells that the server has started.
  const [line] = await once(createInterface(child.stdout!), 'line')
  const { url, publishableKey, serviceKey } = JSON.parse(line)
  service = serviceKey
  return async (path: string, body?: unknown, token?: string) => {
    const headers = { apikey: publishableKey, 'Content-Type': 'application/json', ...(token && { Authorization: `Bearer ${token}` }) }
    const answer = await fetch(url + path, { method: body ? 'POST' : 'GET', headers, body: body ? JSON.stringify(body) : undefined })
    if (!answer.ok) throw new Error(`${path}: ${answer.status} ${await answer.text()}`)
    return answer.status === 201 ? null : answer.json()
  }
}

async function kill(process = child!) {
  // Listens before the signal goes out and waits for the end, so that the next server doesn't meet
  // this one on the folder.
  const ended = once(process, 'exit')
  process.kill('SIGKILL')
  await ended
}

test('what was acknowledged is there after the process was killed at any moment', async () => {
  // Half a first start leaves nothing that the next one stumbles over.
  const first = launch()
  await wait(1500)
  await kill(first)

  let ask = await start()
  const { access_token, user } = await ask('/auth/v1/signup', { email: 'ann@example.com', password: 'durable' })
  const operation = { p_user_id: user.id, p_id: crypto.randomUUID(), p_fingerprint: 'a'.repeat(64) }
  const beginWithAi = () => ask('/rest/v1/rpc/begin_ai_operation', operation, service)
  expect([await beginWithAi(), await beginWithAi()]).toMatchObject([{ state: 'begun' }, { state: 'running' }])
  const acknowledged: string[] = []
  const write = async () => {
    // Ends only by the error that a request throws once the server is gone, which is why the
    // caller uses allSettled.
    for (;;) {
      const reading_key = (crypto.randomUUID() + crypto.randomUUID()).replaceAll('-', '')
      await ask('/rest/v1/article_reading_progress', { user_id: user.id, reading_key, completed_at: new Date() }, access_token)
      acknowledged.push(reading_key)
    }
  }
  for (const milliseconds of [0, 500]) {
    const writers = Promise.allSettled([write(), write(), write(), write()])
    const known = acknowledged.length
    // One more answer than before has to come first, so that the kill hits writers at work.
    await expect.poll(() => acknowledged.length, { interval: 1 }).toBeGreaterThan(known)
    await wait(milliseconds)
    await kill()
    await writers
    ask = await start()
    const stored = new Set<string>()
    // Counts on pages of 1000 rows. With 2300 rows the offsets are 0, 1000 and 2000; then the
    // offset is 3000, the set holds 2300, and the loop ends.
    for (let offset = 0; offset === stored.size; offset += 1000) {
      const rows = await ask(
        `/rest/v1/article_reading_progress?select=reading_key&order=reading_key&offset=${offset}`,
        undefined,
        access_token,
      )
      for (const row of rows) stored.add(row.reading_key)
    }
    // Compared one way only: a row may be stored although the kill came before its answer.
    expect(acknowledged.filter(key => !stored.has(key))).toEqual([])
  }
  // Nobody waits for an answer that can't come any more.
  expect(await beginWithAi()).toMatchObject({ state: 'begun' })
  expect(await ask('/auth/v1/token?grant_type=password', { email: 'ann@example.com', password: 'durable' })).toHaveProperty('access_token')
})
