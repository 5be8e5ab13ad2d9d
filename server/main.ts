/*
 * Starts the whole system and keeps it running until a signal comes or the database is lost. The
 * server comes first, because the demonstration accounts, the relay and the dictionary all need
 * its database or its address. Whatever fails on the way ends the process with status 1.
 */
import { spawn, spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { relative, resolve } from 'node:path'
import { StartError } from './database/folder.ts'
import { ROOT, type RunningServer, startServer } from './server.ts'
import { enterDemonstrationRelay, makeDemonstrationAccounts } from './stand-ins/demonstration.ts'

const dev = process.argv.includes('--dev')

try {
  // An empty `PORT` counts as none and gives 4173. Text such as `abc` becomes NaN, which the
  // integer check refuses; 0 passes.
  const port = Number(process.env.PORT || 4173)
  if (!Number.isInteger(port) || port < 0 || port > 65535) {
    throw new StartError(`PORT must be a number up to 65535, not "${process.env.PORT}".`)
  }
  const dataDir = resolve(process.env.DATA_DIR || resolve(ROOT, '.data'))
  if (!existsSync(dataDir)) console.log('Preparing the first start. This takes a minute or two …')
  const server = await startServer({ port, dataDir, page: dev ? 'dev' : 'built' })
  // `build` blocks this process until it is done, so the server, though started, answers nothing
  // meanwhile.
  if (!dev) build()
  await makeDemonstrationAccounts(server.db, accounts => {
    console.log('\nAccounts to try it with (their passwords are shown only now):')
    for (const { email, password } of accounts) console.log(`  ${email.padEnd(26)} ${password}`)
  })
  await enterDemonstrationRelay(server.db, server.url)
  publishDictionary(server)
  // On request words sound a tone: the browser's own voice says more.
  if (process.env.SPEECH_URL === 'demonstration') process.env.SPEECH_URL = `${server.url}/speech`
  console.log(`\n词屿 runs at ${server.url}  (data: ${relative(process.cwd(), dataDir) || '.'})`)

  server.db.lost.then(error => {
    console.error(`The database stopped, and the system with it: ${error.message}`)
    process.exit(1)
  })
  // A function may leave work behind that fails after its answer.
  process.on('unhandledRejection', error => console.error(error))
  // Each signal is heard once: a second Ctrl+C while the server is still closing ends the process
  // at once.
  const stop = () => void server.close().then(() => process.exit(0))
  process.once('SIGINT', stop)
  process.once('SIGTERM', stop)
} catch (error) {
  // These errors are meant for whoever starts the system, so their message is enough; others are
  // printed with their stack.
  const isTold = error instanceof StartError || (error as Error).name === 'ContentError'
  console.error(isTold ? (error as Error).message : error)
  process.exit(1)
}

/** In a process of its own, which takes its memory with it. */
function build() {
  const vite = resolve(ROOT, 'node_modules/vite/bin/vite.js')
  // The status is null when a signal ended the build, which counts as a failure too.
  const { status } = spawnSync(process.execPath, [vite, 'build', '--logLevel=warn'], { cwd: ROOT, stdio: 'inherit' })
  if (status !== 0) throw new StartError('The page could not be built: see the messages above.')
}

/** The offline dictionary is made and stored while the system runs already. */
function publishDictionary({ url, serviceKey }: RunningServer) {
  const env = { ...process.env, SUPABASE_URL: url, SUPABASE_SERVICE_ROLE_KEY: serviceKey }
  // A child process doesn't end with its parent by itself, hence the `kill` on exit. Its own
  // status isn't looked at: the system runs on without a new dictionary.
  const publishing = spawn(process.execPath, ['server/run.mjs', 'server/publish-dictionary.ts'], { cwd: ROOT, env, stdio: 'inherit' })
  process.once('exit', () => publishing.kill())
}
