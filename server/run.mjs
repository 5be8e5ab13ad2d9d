// `node server/run.mjs script.ts`: runs a TypeScript file, with the packages that it needs.
import { resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { ensureNode, ensurePackages } from './ensure.mjs'

ensureNode()
ensurePackages()
const { register } = await import('tsx/esm/api')
register()
await import(pathToFileURL(resolve(process.argv[2])).href)
