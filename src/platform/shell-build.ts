import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Plugin } from 'vite'
import { CONFIGURATION, type Shell } from './shell-rules.ts'

export const WORKER = 'service-worker.js'

const digest = (data: string | Uint8Array, encoding: 'base64' | 'hex') => createHash('sha256').update(data).digest(encoding)

/** Hosts read these themselves and hand them out to nobody: .htaccess, _headers, _redirects, web.config. */
const KEPT_BY_HOST = /(^|\/)\.|^_|\.config(\.json)?$/

/** What stands in the folder of a finished build, but for maps of the code. */
function shellOf(folder: string): Shell {
  const names = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile() && entry.name !== WORKER && !entry.name.endsWith('.map'))
    .map(entry =>
      join(entry.parentPath, entry.name)
        .slice(folder.length + 1)
        .replaceAll('\\', '/'),
    )
    .filter(name => !KEPT_BY_HOST.test(name))
    .sort()
  const files = Object.fromEntries(
    names.map(name => [name, name === CONFIGURATION ? '' : `sha256-${digest(readFileSync(join(folder, name)), 'base64')}`]),
  )
  const worker = readFileSync(join(folder, WORKER), 'utf8')
  return { build: digest(worker + JSON.stringify(files), 'hex').slice(0, 16), files }
}

/** Tells the service worker which files it keeps. */
export const offlineShell = (): Plugin => {
  let folder = ''
  return {
    name: 'offline-shell',
    configResolved({ root, build }) {
      folder = resolve(root, build.outDir)
    },
    writeBundle(_options, bundle) {
      const worker = bundle[WORKER]
      if (worker?.type !== 'chunk' || worker.imports.length > 0) this.error(`${WORKER} has to be one file`)
      const file = join(folder, WORKER)
      writeFileSync(
        file,
        readFileSync(file, 'utf8').replace('__SHELL__', () => JSON.stringify(shellOf(folder))),
      )
    },
  }
}
