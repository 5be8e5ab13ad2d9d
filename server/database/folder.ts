import { createHash } from 'node:crypto'
import {
  closeSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'

/** Something that the person who starts the system can put right: told in one sentence. */
export class StartError extends Error {}

const MARK = 'quillora.json'

/**
 * Makes a data folder ours for as long as this process lives, and reads what it remembers of itself; `create` gives that for a new
 * one.
 */
export async function claimFolder<Memory>(path: string, create: () => Memory): Promise<{ memory: Memory; release(): Promise<void> }> {
  const folder = resolve(path)
  try {
    makeFolder(folder)
    const others = readdirSync(folder).filter(name => name !== `${MARK}.new`)
    if (others.length && !others.includes(MARK)) throw new StartError(`The data folder ${folder} holds files of something else.`)
    const release = await lock(folder)
    if (!existsSync(join(folder, MARK))) writeDurably(folder, MARK, JSON.stringify(create(), null, 2))
    return { memory: JSON.parse(readFileSync(join(folder, MARK), 'utf8')) as Memory, release }
  } catch (error) {
    if (error instanceof StartError) throw error
    throw new StartError(`The data folder ${folder} cannot be used: ${(error as Error).message}.`)
  }
}

/** Node's own way with `recursive` tries for ever where nothing can be made, as in /proc. */
function makeFolder(folder: string) {
  if (existsSync(folder)) return
  makeFolder(dirname(folder))
  mkdirSync(folder, { mode: 0o700 })
}

/** Holds an address that the system itself frees when the process ends, however it ends. */
async function lock(folder: string): Promise<() => Promise<void>> {
  const { dev, ino } = statSync(folder, { bigint: true })
  const name = `quillora-${createHash('sha256').update(`${dev}:${ino}`).digest('hex').slice(0, 24)}`
  const addresses: Record<string, string> = { linux: `\0${name}`, win32: `\\\\.\\pipe\\${name}` }
  const file = join(tmpdir(), `${name}.sock`)
  const address = addresses[process.platform] ?? file
  // Where the address is a file, one without a listener is what an ended process left.
  if (address === file && !(await answers(file))) rmSync(file, { force: true })
  const server = createServer(socket => socket.destroy())
  await new Promise<void>((done, fail) => {
    server.once('error', error => {
      const taken = (error as NodeJS.ErrnoException).code === 'EADDRINUSE'
      fail(taken ? new StartError(`The data folder ${folder} is open in another process.`) : error)
    })
    server.listen(address, done)
  })
  server.unref()
  return () => new Promise(done => server.close(() => done()))
}

const answers = (address: string) =>
  new Promise<boolean>(done => {
    const socket = connect(address, () => done(true)).on('error', () => done(false))
    socket.unref()
  })

/** Writes a file that is there whole or not at all, even when the power goes. */
function writeDurably(folder: string, name: string, data: string) {
  const draft = join(folder, `${name}.new`)
  writeFileSync(draft, data, { mode: 0o600 })
  moveDurably(draft, join(folder, name))
}

/** Gives a file or a whole folder its name once all of it is on the disk. */
export function moveDurably(from: string, to: string) {
  const below = statSync(from).isDirectory() ? readdirSync(from, { recursive: true, encoding: 'utf8' }) : []
  for (const name of below) sync(join(from, name))
  sync(from)
  renameSync(from, to)
  sync(dirname(to))
}

function sync(path: string) {
  // Windows has no such call for folders.
  if (process.platform === 'win32' && statSync(path).isDirectory()) return
  const handle = openSync(path, process.platform === 'win32' ? 'r+' : 'r')
  fsyncSync(handle)
  closeSync(handle)
}
