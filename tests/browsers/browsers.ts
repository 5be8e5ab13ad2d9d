/*
 * Builds the app once, serves it on a port the system chooses and lets the wanted engines walk
 * through the first day side by side. Engines whose packages can't be had are dropped by prepare;
 * each of the others opens its own browser, which walk wraps for the steps of firstDay. The visits
 * share one server, and a failed step is reported as false rather than thrown, so it doesn't cut
 * off the other engines.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'vite'
import { startServer } from '../../server/server.ts'
import { enterDemonstrationRelay } from '../../server/stand-ins/demonstration.ts'
import { type Engine, engines } from './engines.ts'
import { firstDay } from './first-day.ts'
import { PACKAGES, prepare } from './packages.ts'
import { walk } from './walk.ts'

/** Walks through the first day with one engine. True when all of it went well. */
async function visit(engine: Engine, title: string, address: string): Promise<boolean> {
  const visitor = await engines[engine]()
  const walker = walk(visitor)
  let step = ''
  try {
    for (const [name, run] of firstDay) {
      step = name
      const began = performance.now()
      await run(walker, address)
      // A step whose own checks passed still fails if the page reported an error meanwhile.
      const [error] = await walker.uncaught()
      if (error) throw new Error(`uncaught: ${error}`)
      console.log(`✓ ${title}: ${name} (${((performance.now() - began) / 1000).toFixed(1)} s)`)
    }
    return true
  } catch (error) {
    const picture = join(PACKAGES, `${engine}.png`)
    // Taken here because the browser is closed in the finally block.
    writeFileSync(picture, await visitor.picture())
    console.log(`✗ ${title}: ${step}: ${(error as Error).message}\n  ${picture} shows the page`)
    return false
  } finally {
    await visitor.close()
  }
}

/** With all engines, or with one. True when every one of them could be tried and went well. */
export default async function run(only?: string): Promise<boolean> {
  const wanted = (Object.keys(engines) as Engine[]).filter(engine => !only || engine === only)
  if (wanted.length === 0) throw new Error(`There is no engine "${only}", only ${Object.keys(engines).join(', ')}`)
  mkdirSync(PACKAGES, { recursive: true })
  const ready = prepare(wanted)
  if (ready.length === 0) return false
  await build({ logLevel: 'error' })
  const server = await startServer({ port: 0, dataDir: null, page: 'built' })
  try {
    await enterDemonstrationRelay(server.db, server.url)
    const results = await Promise.all(ready.map(({ engine, title }) => visit(engine, title, server.url)))
    // An engine that prepare dropped counts as a failure: with three wanted and two ready, the
    // result is false even if both visits went well.
    return results.length === wanted.length && results.every(Boolean)
  } finally {
    await server.close()
  }
}
