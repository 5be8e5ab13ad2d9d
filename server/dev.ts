import type { Server } from 'node:http'
import { createServer, normalizePath } from 'vite'

/** Vite as a part of our own server, so that the page and its backend share one address. It hands out no file of the data folder. */
export const startVite = (root: string, server: Server, dataDir: string | null) => {
  const data = dataDir ? [`${normalizePath(dataDir)}/**`] : []
  const deny = [...data, '.env', '.env.*', '*.{crt,pem}', '**/.git/**']
  return createServer({
    root,
    server: { middlewareMode: { server }, hmr: { server }, fs: { deny }, watch: { ignored: [...data, '**/dist/**'] } },
  })
}
