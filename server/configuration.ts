import { readFileSync } from 'node:fs'
import { runInNewContext } from 'node:vm'
import type { Reply } from './http.ts'

/** The page's configuration on this machine: the deployment's legal texts, and the backend that serves the page. */
export function localConfiguration(publishableKey: string): Reply {
  const window: { QUILLORA_SUPABASE?: { legal?: object } } = {}
  runInNewContext(readFileSync(new URL('../public/configuration.js', import.meta.url), 'utf8'), { window })
  const settings = JSON.stringify({ publishableKey, legal: window.QUILLORA_SUPABASE?.legal }, null, 2)
  return {
    status: 200,
    headers: { 'Content-Type': 'text/javascript; charset=utf-8', 'Cache-Control': 'no-cache' },
    body: `window.QUILLORA_SUPABASE = { url: location.origin, ...${settings} }\n`,
  }
}
