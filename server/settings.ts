import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

/** What `supabase/config.toml` says of the hosted service and holds here as well. */
export interface Settings {
  maxRows: number
  minimumPasswordLength: number
  /** New addresses must be confirmed first. Nobody sends mails here: only tests switch it on. */
  confirmations?: boolean
  /** Functions that anybody may call, without a key or a token. */
  openFunctions: Set<string>
}

export function readSettings(folder: string): Settings {
  const file = join(folder, 'config.toml')
  const text = existsSync(file) ? readFileSync(file, 'utf8') : ''
  const values = new Map<string, string>()
  let section = ''
  for (const line of text.split('\n')) {
    section = /^\s*\[([^\]]+)\]/.exec(line)?.[1] ?? section
    const [, name, value] = /^\s*(\w+)\s*=\s*([^#]+)/.exec(line) ?? []
    if (name) values.set(`${section}.${name}`, value!.trim())
  }
  const open = [...values].flatMap(([key, value]) => (value === 'false' ? (/^functions\.(.+)\.verify_jwt$/.exec(key)?.[1] ?? []) : []))
  return {
    maxRows: Number(values.get('api.max_rows') ?? 1000),
    minimumPasswordLength: Number(values.get('auth.minimum_password_length') ?? 6),
    openFunctions: new Set(open),
  }
}
