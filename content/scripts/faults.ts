/** Something in our texts that can't be right. */
export type Fault = { line: number; reason: string }

/** With the file of `content/` where they stand. */
export const faultsIn = (name: string, faults: Fault[]) => faults.map(({ line, reason }) => `content/${name}:${line}: ${reason}`)

/** As many as somebody reads: a file that was saved in another encoding is wrong in every line. */
const MOST = 20
export const listOf = (faults: string[]) =>
  [...faults.slice(0, MOST), ...(faults.length > MOST ? [`… and ${faults.length - MOST} more`] : [])].join('\n')

/** Our texts have to be corrected. Scripts are loaded more than once: whoever catches it knows it by its name. */
export class ContentError extends Error {
  override name = 'ContentError'
  faults: string[]
  constructor(faults: string[]) {
    super(`${listOf(faults)}\n${faults.length === 1 ? 'This line needs' : `These ${faults.length} lines need`} a correction.`)
    this.faults = faults
  }
}

export function refuseFaults(faults: string[]) {
  if (faults.length) throw new ContentError(faults)
}
