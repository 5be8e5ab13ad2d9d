/** Something in our texts that can't be right. */
export type Fault = { line: number; reason: string }

/** With the file of `content/` where they stand. */
export const faultsIn = (name: string, faults: Fault[]) => faults.map(({ line, reason }) => `content/${name}:${line}: ${reason}`)

/** Our texts have to be corrected. Scripts are loaded more than once: whoever catches it knows it by its name. */
export class ContentError extends Error {
  override name = 'ContentError'
  faults: string[]
  constructor(faults: string[]) {
    super(`${faults.join('\n')}\n${faults.length === 1 ? 'This line needs' : `These ${faults.length} lines need`} a correction.`)
    this.faults = faults
  }
}

export function refuseFaults(faults: string[]) {
  if (faults.length) throw new ContentError(faults)
}
