import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { startServer } from './server.ts'

interface Figure {
  label: string
  value: number
  limit: number
  unit: string
}

async function readBook(): Promise<Figure[]> {
  const server = await startServer({ port: 0, dataDir: null })
  const { url, publishableKey: apikey } = server
  const signUp = { method: 'POST', headers: { apikey }, body: JSON.stringify({ email: 'bench@example.com', password: 'benchmark' }) }
  const { access_token } = (await (await fetch(`${url}/auth/v1/signup`, signUp)).json()) as { access_token: string }
  const headers = { apikey, Authorization: `Bearer ${access_token}` }
  await server.db.script(`
    insert into public.wordbooks (id, code, name) values ('00000000-0000-4000-8000-000000000000', 'bench', 'bench');
    insert into public.wordbook_entries (wordbook_id, book_code, source_order, sequence_order, word_id, raw_word, raw_meaning)
      select '00000000-0000-4000-8000-000000000000', 'bench', n, n, id, lemma, 'n. 意思；含义'
      from (select *, row_number() over (order by id) as n from public.words) word where n <= 1000;
    analyze public.wordbook_entries`)
  const columns = 'sequence_order,source_order,word_id,word_key,lemma,raw_word,raw_meaning,ipa_us,ipa_uk'
  const path = `wordbook_active_sequence_items?select=${columns}&wordbook_code=eq.bench&order=sequence_order&limit=1000&offset=0`
  const times: number[] = []
  let rows = 0
  for (let i = 0; i < 50; i++) {
    const started = performance.now()
    const answer = await fetch(`${url}/rest/v1/${path}`, { headers })
    rows = ((await answer.json()) as unknown[]).length
    times.push(performance.now() - started)
  }
  await server.close()
  return [{ label: `${rows} book rows (median)`, value: times.sort((a, b) => a - b)[25]!, limit: 30, unit: 'ms' }]
}

/** From the start of the process to the first answer, on a data folder that is filled already. */
async function restart(): Promise<Figure[]> {
  const dataDir = mkdtempSync(join(tmpdir(), 'quillora-bench-'))
  await (await startServer({ port: 0, dataDir })).close()
  const script = `const { startServer } = await import('./server/server.ts')
    console.log((await startServer({ port: 0, dataDir: process.env.DATA_DIR })).url)`
  const started = performance.now()
  const child = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', script], {
    env: { ...process.env, DATA_DIR: dataDir },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const [url] = await once(createInterface(child.stdout), 'line')
  await fetch(`${url}/configuration.js`)
  const value = (performance.now() - started) / 1000
  child.kill()
  await once(child, 'exit')
  rmSync(dataDir, { recursive: true, force: true })
  return [{ label: 'first answer after a restart', value, limit: 5, unit: 's' }]
}

export const benches = [
  { name: 'a word book over the network', run: readBook },
  { name: 'start with data in place', run: restart },
]
