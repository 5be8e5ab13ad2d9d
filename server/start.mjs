// `npm start` and `npm run dev`.
import { ensureNode, ensurePackages } from './ensure.mjs'

ensureNode()
ensurePackages()
const { register } = await import('tsx/esm/api')
register()
await import('./main.ts')
