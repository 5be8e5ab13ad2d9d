// `node server/run.mjs script.ts`: calls the default export of a TypeScript file, with the packages that it needs.
import { resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { ensureNode, ensurePackages } from './ensure.mjs'

ensureNode()
ensurePackages()
const { register } = await import('tsx/esm/api')
register()
const { default: run } = await import(pathToFileURL(resolve(process.argv[2])).href)
try {
  await run()
} catch (error) {
  // What somebody has to correct in a text, not where a script noticed it.
  console.error(error?.name === 'ContentError' ? error.message : error)
  process.exit(1)
}
