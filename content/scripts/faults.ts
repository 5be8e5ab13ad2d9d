/** Something in our texts that can't be right. */
export type Fault = { line: number; reason: string }

/** With the file of `content/` where they stand. */
export const faultsIn = (name: string, faults: Fault[]) => faults.map(({ line, reason }) => `content/${name}:${line}: ${reason}`)

export function refuseFaults(faults: string[]) {
  if (faults.length) throw new Error(`${faults.length} entries need a correction:\n${faults.join('\n')}`)
}
