import { AppError } from '../cloud/errors.ts'
import { failureText } from './failure.ts'
import { android } from './host.ts'

/**
 * Reads a data file that lies beside the page. The browser asks whether its copy is still the newest; where nobody answers, the copy
 * has to do. `force` goes past every copy. `name` is what a failure calls the file.
 */
export const readStaticData = async (address: string, name: string, force = false): Promise<unknown> =>
  (await read(address, name, force)).json()
/** Reads such a file as text. */
export const readStaticText = async (address: string, name: string, force = false): Promise<string> =>
  (await read(address, name, force)).text()

async function read(address: string, name: string, force: boolean): Promise<Response> {
  const brought = android() && (await import('./files/host-files.ts')).hostFile(address, name)
  if (brought) return new Response(brought)
  const response = force
    ? await fetch(`${address}?refresh=${Date.now()}`, { cache: 'reload' })
    : await fetch(address, { cache: 'no-cache' }).catch(() => fetch(address, { cache: 'force-cache' }))
  if (!response.ok) throw new AppError(`${name}读取失败（${response.status}）`)
  return response
}

/** A data file that the whole page shares. */
export interface SharedData<T> {
  /** Null until it has been read. */
  readonly value: T | null
  /** Why the last reading failed; empty otherwise. */
  readonly error: string
  /** Reads it once for all callers; after a failure the next call tries again. `force`: anew, past every copy. */
  load(force?: boolean): Promise<T>
}

export function sharedData<T>(read: (force: boolean) => Promise<T>): SharedData<T> {
  let loading: Promise<T> | null = null
  const data = {
    value: null as T | null,
    error: '',
    load(force = false): Promise<T> {
      if (loading && !force) return loading
      const mine = read(force)
      loading = mine
      data.error = ''
      mine.then(
        value => {
          if (loading === mine) data.value = value
        },
        error => {
          if (loading !== mine) return
          loading = null
          data.error = failureText(error, '请稍后重试')
        },
      )
      return mine
    },
  }
  return data
}
