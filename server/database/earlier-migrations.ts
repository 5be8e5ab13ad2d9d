import { createHash } from 'node:crypto'
import { StartError } from './folder.ts'

/** A migration that a database has taken: the digest of its text, or as much of it as is known. */
export interface Applied {
  version: string
  digest: string
}

/**
 * Migrations once told how the tables had come about. What the last of them left is what these fifteen make, in the texts whose digests
 * begin like this: only the list has to be written anew.
 */
const EARLIER = '47b00034e857728e1c71e6d6e0e4fd69ec716c8ee61f3b31fa78102abd634da0'
const SAME = 'bbc69a2 533e150 b6381ba 1c34e48 11d624e 4270346 00f2340 fd31535 15f1bd6 ce932d7 27652de 7fe6f63 1a269e5 9b2b7e8 0032011'

/** What stands for the list of a database that was made by earlier migrations; null when it wasn't. */
export function replaceEarlier(applied: Applied[]): Applied[] | null {
  if (!applied.some(({ version }) => version.startsWith('20261231'))) return null
  const list = applied.map(({ version, digest }) => `${version} ${digest}`).sort()
  if (createHash('sha256').update(list.join('\n')).digest('hex') !== EARLIER) {
    throw new StartError(
      'The data folder was made by an earlier version, whose tables this one cannot take over, and was left as it is. Start it with that version, or set DATA_DIR to a new folder.',
    )
  }
  return SAME.split(' ').map((digest, index) => ({ version: String(index + 1).padStart(2, '0'), digest }))
}

/** What new content needs of tables that a data folder has taken before their migration was changed, by its version. */
export const ADDED: Record<string, string> = {
  '03': 'alter table public.words add column if not exists is_mostly_form boolean not null default false',
}
