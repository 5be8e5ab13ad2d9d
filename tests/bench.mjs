// `npm run bench [name]`: runs every measurement (`*.bench.ts`) and sets its figures against their limits.

import { readdirSync } from 'node:fs'
import { ensureNode, ensurePackages } from '../server/ensure.mjs'

// The packages are ensured before tsx is looked up, which is why tsx is imported dynamically here:
// a static import would be resolved before the first statement ran.
ensureNode()
ensurePackages()
const { register } = await import('tsx/esm/api')
register()
/**
 * Without an argument this is the empty string, which any name includes, so the filter below lets
 * all benches through.
 */
const wanted = process.argv[2] ?? ''
const files = ['src', 'server', 'supabase', 'tests'].flatMap(folder =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter(name => name.endsWith('.bench.ts') && !name.includes('node_modules'))
    .map(name => `${folder}/${name}`),
)
let over = 0
for (const file of files.sort()) {
  const { benches } = await import(new URL(`../${file}`, import.meta.url).href)
  for (const bench of benches) {
    if (!bench.name.includes(wanted) && !file.includes(wanted)) continue
    console.log(`\n${bench.name}`)
    for (const { label, value, limit, unit } of await bench.run()) {
      const fits = value <= limit
      if (!fits) over += 1
      console.log(
        `  ${fits ? '✓' : '✗'} ${label}: ${value.toFixed(value < 10 ? 2 : 0)} ${unit} (limit ${Number(limit.toFixed(1))} ${unit})`,
      )
    }
  }
}
console.log(over === 0 ? '\nAll within their limits.' : `\n${over} over their limit.`)
// Exceeded limits are told in the text alone: the exit code is 0 either way. Exiting outright also
// ends whatever a bench left open.
process.exit(0)
