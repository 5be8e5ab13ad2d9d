import type { Server } from 'node:http'
import { createServer } from 'vite'

/** Vite as a part of our own server, so that the page and its backend share one address. */
export const startVite = (root: string, server: Server) =>
  createServer({ root, server: { middlewareMode: { server }, hmr: { server }, watch: { ignored: ['**/.data/**', '**/dist/**'] } } })
