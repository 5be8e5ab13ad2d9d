/*
 * Times the server as a client meets it, over HTTP on this machine, and gives each figure together
 * with its limit; no comparison of the two happens here. `readBook` and `everyDay` sign up a
 * learner on a server that keeps nothing, fill its tables by SQL before the clock starts, and take
 * medians of requests made one after another. `restart` instead times a child process on a data
 * folder that a first server has filled and closed.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { startServer } from './server.ts'

/**
 * `value` and `limit` are in the same `unit`, which differs between figures: milliseconds for
 * requests, seconds for a start.
 */
interface Figure {
  label: string
  value: number
  limit: number
  unit: string
}

/** A server with one learner. */
async function open() {
  const server = await startServer({ port: 0, dataDir: null })
  const { url, publishableKey: apikey } = server
  const signUp = { method: 'POST', headers: { apikey }, body: JSON.stringify({ email: 'bench@example.com', password: 'benchmark' }) }
  const { access_token } = (await (await fetch(`${url}/auth/v1/signup`, signUp)).json()) as { access_token: string }
  return { server, url, headers: { apikey, Authorization: `Bearer ${access_token}` } }
}

/**
 * Each run waits for the one before, so a time is that of a lone request. `ask` gets the number of
 * the run, from 0, and can ask for something different each time.
 */
async function median(times: number, ask: (time: number) => Promise<unknown>) {
  const taken: number[] = []
  for (let i = 0; i < times; i++) {
    const started = performance.now()
    await ask(i)
    taken.push(performance.now() - started)
  }
  // Without the comparison, numbers would be sorted as texts, 10 before 9. Of 50 times this takes
  // index 25, the upper of the two in the middle.
  return taken.sort((a, b) => a - b)[times >> 1]!
}

async function readBook(): Promise<Figure[]> {
  const { server, url, headers } = await open()
  await server.db.script(`
    insert into public.wordbooks (id, code, name) values ('00000000-0000-4000-8000-000000000000', 'bench', 'bench');
    insert into public.wordbook_entries (wordbook_id, book_code, source_order, sequence_order, word_id, raw_word, raw_meaning)
      select '00000000-0000-4000-8000-000000000000', 'bench', n, n, id, lemma, 'n. 意思；含义'
      from (select *, row_number() over (order by id) as n from public.words) word where n <= 1000;
    analyze public.wordbook_entries`)
  const columns = 'sequence_order,source_order,word_id,word_key,lemma,raw_word,raw_meaning,ipa_us,ipa_uk'
  const path = `wordbook_active_sequence_items?select=${columns}&wordbook_code=eq.bench&order=sequence_order&limit=1000&offset=0`
  let rows = 0
  // Parsing counts as part of the time. The row count goes into the label, so an answer with too
  // few rows shows there instead of passing as a fast one.
  const value = await median(50, async () => {
    const answer = await fetch(`${url}/rest/v1/${path}`, { headers })
    rows = ((await answer.json()) as unknown[]).length
  })
  await server.close()
  return [{ label: `${rows} book rows (median)`, value, limit: 30, unit: 'ms' }]
}

/** What learners ask most, of one who has learned for a year. */
async function everyDay(): Promise<Figure[]> {
  const { server, url, headers } = await open()
  // Six reviews for each word, 60, 120 and so on up to 360 days back, make up the year.
  await server.db.script(`
    insert into public.user_word_progress (user_id, word_id) select profile.id, word.id from public.profiles profile, public.words word;
    insert into public.learning_events (event_id, user_id, word_id, mode, first_attempt_correct, created_at)
      select gen_random_uuid(), profile.id, word.id, 'review', true, now() - n * interval '60 days'
      from public.profiles profile, public.words word, generate_series(1, 6) n`)
  // Postgres refuses VACUUM inside a transaction block, so it can't be joined to the inserts
  // above.
  await server.db.script('vacuum analyze')
  // Ordering by a hash mixes the words across the dictionary, yet picks the same 100 in each run.
  const text =
    'select progress, lemma from public.user_word_progress progress join public.words on id = word_id order by md5(lemma) limit 100'
  const [words] = (await server.db.transaction([{ text: `select to_jsonb(w.progress) as progress, lemma from (${text}) w` }])) as {
    progress: { word_id: string }
    lemma: string
  }[][]
  const call = async (procedure: string, body: object) => {
    const answer = await fetch(`${url}/rest/v1/rpc/${procedure}`, { method: 'POST', headers, body: JSON.stringify(body) })
    // A refused call must end the bench, or a quick refusal would count as a quick answer.
    if (!answer.ok) throw new Error(await answer.text())
    await answer.arrayBuffer()
  }
  // Sends a stored progress row back with a newer time, and new ids so that no event or batch
  // repeats. `i` must stay below 100, the number of words fetched.
  const answered = (i: number) => {
    const [at, { progress }] = [new Date().toISOString(), words![i]!]
    const { word_id } = progress
    return call('apply_learning_sync_batch', {
      p_progress: [{ ...progress, client_state_updated_at: at }],
      p_events: [{ event_id: crypto.randomUUID(), word_id, mode: 'review', first_attempt_correct: true, created_at: at }],
      p_daily: { p_batch_id: crypto.randomUUID(), p_study_date: at.slice(0, 10), p_delta: { total_actions: 1 } },
    })
  }
  const stored = await median(100, answered)
  const found = await median(100, i => call('search_dictionary', { p_query: words![i]!.lemma }))
  await server.close()
  return [
    { label: 'an answer is stored (median)', value: stored, limit: 20, unit: 'ms' },
    { label: 'a word is looked up (median)', value: found, limit: 20, unit: 'ms' },
  ]
}

/** From the start of the process to the first answer, on a data folder that is filled already. */
async function restart(): Promise<Figure[]> {
  const dataDir = mkdtempSync(join(tmpdir(), 'quillora-bench-'))
  await (await startServer({ port: 0, dataDir })).close()
  // The relative import is resolved from the working directory, so the bench has to be run from
  // the folder above `server`.
  const script = `const { startServer } = await import('./server/server.ts')
    console.log((await startServer({ port: 0, dataDir: process.env.DATA_DIR })).url)`
  const started = performance.now()
  const child = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', script], {
    env: { ...process.env, DATA_DIR: dataDir },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  // The first line of the child's output is taken for the address. Messages on stderr go past this
  // pipe and can't be mistaken for it.
  const [url] = await once(createInterface(child.stdout), 'line')
  await fetch(`${url}/configuration.js`)
  const value = (performance.now() - started) / 1000
  child.kill()
  // The folder may go only when the process that has it open is gone.
  await once(child, 'exit')
  rmSync(dataDir, { recursive: true, force: true })
  return [{ label: 'first answer after a restart', value, limit: 5, unit: 's' }]
}

export const benches = [
  { name: 'a word book over the network', run: readBook },
  { name: 'answers and look-ups', run: everyDay },
  { name: 'start with data in place', run: restart },
]
