/*
 * Serves the path of one built page to all test files. Setup only starts a small local server and
 * provides its address; a request sets off the build and is answered when that ends. The function
 * it returns cleans up after the run.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { build } from 'vite'
import type { TestProject } from 'vitest/node'

declare module 'vitest' {
  export interface ProvidedContext {
    /** Answers with the folder of the built page, which all journeys share. The first who asks has it built. */
    builtPage: string
  }
}

export default async function setup(project: TestProject) {
  const folder = mkdtempSync(join(tmpdir(), 'quillora-page-'))
  let building: Promise<string> | undefined
  const make = async () => {
    if (process.env.BUILT_PAGE) return resolve(process.env.BUILT_PAGE)
    await build({ logLevel: 'error', build: { outDir: folder, emptyOutDir: true } })
    return folder
  }
  const server = createServer((_, response) => {
    // Keeps the promise, so requests during the build share it. A failed build stays too: each
    // later request gets the same error with status 500.
    building ??= make()
    building.then(
      built => response.end(built),
      error => response.writeHead(500).end(String(error)),
    )
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  project.provide('builtPage', `http://127.0.0.1:${(server.address() as AddressInfo).port}/`)
  return () => {
    server.close()
    rmSync(folder, { recursive: true, force: true })
  }
}
