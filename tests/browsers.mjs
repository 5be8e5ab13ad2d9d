// `npm run browsers [safari|firefox|chromium]`: a learner's first day in the engines of Safari, Firefox and an older Chromium, apart from the
// tests. What these need is installed where it can be.
import { ensureNode, ensurePackages } from '../server/ensure.mjs'

ensureNode()
ensurePackages()
const { register } = await import('tsx/esm/api')
register()
const { default: run } = await import('./browsers/browsers.ts')
process.exit((await run(process.argv[2])) ? 0 : 1)
