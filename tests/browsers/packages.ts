import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Engine } from './engines.ts'

/** Browsers and their drivers lie apart from the project's own packages. */
export const PACKAGES = resolve('.cache/browsers')

const run = (command: string, words: string[], cwd = '.') =>
  spawnSync(command, words, { cwd, stdio: 'ignore', env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } }).status === 0
const where = (command: string) => spawnSync('sh', ['-c', `command -v ${command}`], { encoding: 'utf8' }).stdout?.trim()

export const findFirefox = () => process.env.FIREFOX_PATH || where('firefox-esr') || where('firefox')

interface Parts {
  title: string
  /** By name: of npm's registry. An older engine needs an older driver. */
  npm?: Record<string, string>
  debian?: string[]
  /** Is everything of Debian there, or of another system? */
  isThere(): boolean
}

const PARTS: Record<Engine, Parts> = {
  safari: {
    title: "Safari's engine (WebKitGTK)",
    debian: ['webkit2gtk-driver', 'xvfb', 'xauth'],
    isThere: () => Boolean(where('WebKitWebDriver') && where('xvfb-run')),
  },
  firefox: { title: 'Firefox', npm: { 'puppeteer-core': '24' }, debian: ['firefox-esr'], isThere: () => Boolean(findFirefox()) },
  chromium: {
    title: 'Chromium 109',
    npm: { 'older-puppeteer': 'npm:puppeteer-core@20', 'chromium-109': 'npm:@sparticuz/chromium@109' },
    debian: ['libnss3'],
    isThere: () => process.platform === 'linux' && process.arch === 'x64',
  },
}

/** Installs what an engine needs, where that can be done. Gives what is missing still. */
function missingOf({ npm = {}, debian = [], isThere }: Parts): string[] {
  const missing: string[] = []
  if (!isThere()) {
    const mayInstall = process.getuid?.() === 0 && Boolean(where('apt-get'))
    if (mayInstall) run('apt-get', ['update', '-qq']) && run('apt-get', ['install', '-y', '-qq', ...debian])
    if (!isThere()) missing.push(...debian.map(name => `${name} (Debian)`))
  }
  const wanted = Object.entries(npm).filter(([name]) => !existsSync(join(PACKAGES, 'node_modules', name)))
  if (missing.length === 0 && wanted.length > 0) {
    mkdirSync(PACKAGES, { recursive: true })
    if (!existsSync(join(PACKAGES, 'package.json'))) writeFileSync(join(PACKAGES, 'package.json'), '{ "private": true }\n')
    const words = wanted.map(([name, version]) => `${name}@${version}`)
    if (!run('npm', ['install', '--no-audit', '--no-fund', ...words], PACKAGES)) missing.push(...words.map(word => `${word} (npm)`))
  }
  return missing
}

/** The engines of which everything is there. Says what could not be installed for the others. */
export function prepare(wanted: readonly Engine[]): { engine: Engine; title: string }[] {
  return wanted.flatMap(engine => {
    const missing = missingOf(PARTS[engine])
    if (missing.length === 0) return { engine, title: PARTS[engine].title }
    console.log(`✗ ${PARTS[engine].title}: could not install ${missing.join(', ')}`)
    return []
  })
}
