import { AppError } from '../cloud/errors.ts'

/**
 * Reads a data file that lies beside the page. The browser asks whether its copy is still the newest; where nobody answers, the copy
 * has to do. `force` goes past every copy. `name` is what a failure calls the file.
 */
export async function readStaticData(address: string, name: string, force = false): Promise<unknown> {
  const response = force
    ? await fetch(`${address}?refresh=${Date.now()}`, { cache: 'reload' })
    : await fetch(address, { cache: 'no-cache' }).catch(() => fetch(address, { cache: 'force-cache' }))
  if (!response.ok) throw new AppError(`${name}读取失败（${response.status}）`)
  return response.json()
}
