// What every entry point makes sure of first: plain JavaScript that needs no package.
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'

const root = new URL('../', import.meta.url)
const read = name => JSON.parse(readFileSync(new URL(name, root), 'utf8'))

/** Ends the process with one sentence when this Node is older than package.json asks for. */
export function ensureNode(version = process.versions.node) {
  const [major, minor] = read('package.json').engines.node.match(/\d+/g).map(Number)
  const [ours, ourMinor] = version.split('.').map(Number)
  if (ours > major || (ours === major && ourMinor >= minor)) return
  console.error(`Node ${major}.${minor} or later is needed; this is Node ${version}.`)
  process.exit(1)
}

/** Whether every package of package-lock.json is installed in its version. */
function packagesAreInstalled() {
  try {
    const installed = read('node_modules/.package-lock.json').packages
    return Object.entries(read('package-lock.json').packages).every(([path, wanted]) => {
      if (path === '') return true
      // Optional ones are left out on the systems that they aren't made for.
      if (!installed[path]) return Boolean(wanted.optional)
      return installed[path].version === wanted.version && existsSync(new URL(path, root))
    })
  } catch {
    return false
  }
}

/** Installs the packages when some are missing or outdated. */
export function ensurePackages() {
  if (packagesAreInstalled()) return
  console.log('Installing packages …')
  const npm = process.env.npm_execpath?.endsWith('npm-cli.js') ? [process.execPath, process.env.npm_execpath] : ['npm']
  const [command, ...words] = [...npm, 'install', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error']
  const options = { cwd: root, stdio: ['ignore', 'ignore', 'inherit'], shell: command === 'npm' && process.platform === 'win32' }
  if (spawnSync(command, words, options).status === 0) return
  console.error('The packages could not be installed: see the message of npm above.')
  process.exit(1)
}
