import buildContent from './build.ts'
import { refuseFaults } from './faults.ts'

/** What `npm run content NAME` prints for those who write the texts. */
const commands: Record<string, () => Promise<{ default: () => void }>> = {
  review: () => import('./review.ts'),
  order: () => import('./order-dictionary.ts'),
  readers: () => import('./readers.ts'),
  translations: () => import('./common-words.ts'),
  options: () => import('./courses/formation-options.ts'),
}

/** `npm run content` makes the data anew; with a name it is one of the others. */
export default async function run(name = process.argv[3]) {
  if (!name) return buildContent(undefined, undefined, refuseFaults)
  if (!Object.hasOwn(commands, name)) return console.error(`There is no “${name}”, only: ${Object.keys(commands).join(', ')}.`)
  const command = await commands[name]!()
  command.default()
}
