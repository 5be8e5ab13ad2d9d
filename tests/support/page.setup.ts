import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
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
  let building: Promise<unknown> | undefined
  const server = createServer((_, response) => {
    building ??= build({ logLevel: 'error', build: { outDir: folder, emptyOutDir: true } })
    building.then(
      () => response.end(folder),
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
