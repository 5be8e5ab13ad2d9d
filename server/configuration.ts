import { readFileSync } from 'node:fs'
import type { IncomingMessage } from 'node:http'
import { runInNewContext } from 'node:vm'
import type { Reply } from './http.ts'

/** At these addresses the page believes that it is in an application's window. */
const HOSTS = { 'android.localhost': './stand-ins/android-host.js', 'desktop.localhost': './stand-ins/desktop-host.js' }

/** A browser that keeps the built page of this address opens that one first. It asks here before it shows anything, and is sent on. */
const FORGET_BUILD = `
if (navigator.serviceWorker?.controller) {
  window.stop()
  void (async () => {
    for (const kept of await navigator.serviceWorker.getRegistrations()) await kept.unregister()
    for (const name of await caches.keys()) if (name.startsWith('quillora-static-')) await caches.delete(name)
    location.reload()
  })()
}
`

/** The page's configuration on this machine: the deployment's legal texts, and the backend that serves the page. */
export function localConfiguration(url: string, publishableKey: string, fromSources: boolean): (request: IncomingMessage) => Reply {
  const window: { QUILLORA_SUPABASE?: { legal?: object } } = {}
  runInNewContext(readFileSync(new URL('../public/configuration.js', import.meta.url), 'utf8'), { window })
  const settings = JSON.stringify({ publishableKey, remoteMcpUrl: `${url}/mcp`, legal: window.QUILLORA_SUPABASE?.legal }, null, 2)
  const script = `window.QUILLORA_SUPABASE = { url: location.origin, ...${settings} }\n${fromSources ? FORGET_BUILD : ''}`
  return ({ headers }) => {
    const host = HOSTS[headers.host?.replace(/:\d+$/, '') as keyof typeof HOSTS]
    return {
      status: 200,
      headers: { 'Content-Type': 'text/javascript; charset=utf-8', 'Cache-Control': 'no-cache', Vary: 'Host' },
      // It runs before the page's own scripts.
      body: host ? script + readFileSync(new URL(host, import.meta.url), 'utf8') : script,
    }
  }
}
