/*
 * Starts a browser and gives it as a Visitor, so that a journey is written once for all engines.
 * Firefox and Chromium are driven through puppeteer, loaded at run time from the folder PACKAGES;
 * Safari's engine is driven by HTTP calls to a WebDriver process. The caller owns the Visitor and
 * has to close it, which ends the browser and, for Safari's engine, its driver and display too.
 */
import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { findFirefox, PACKAGES } from './packages.ts'

/** A browser with one open page, as far as a journey needs it. */
export interface Visitor {
  open(address: string): Promise<void>
  /** Runs the body of a function in the page and gives what it returns. */
  ask<T>(script: string): Promise<T>
  press(x: number, y: number): Promise<void>
  /** Types into the field that has the focus. */
  type(text: string): Promise<void>
  /** Chooses a file of this machine in the field that a selector names. */
  choose(field: string, path: string): Promise<void>
  picture(): Promise<Uint8Array>
  close(): Promise<void>
}

const SIZE = { width: 1280, height: 800 }

// Firefox and Chromium, with puppeteer

interface PuppetPage {
  setViewport(size: typeof SIZE): Promise<void>
  goto(address: string): Promise<unknown>
  evaluate(script: string): Promise<unknown>
  mouse: { click(x: number, y: number): Promise<void> }
  keyboard: { type(text: string): Promise<void> }
  $(selector: string): Promise<{ uploadFile(path: string): Promise<void> }>
  screenshot(): Promise<Uint8Array>
}
/**
 * Written by hand, and no wider than what is used here, as the drivers are loaded at run time and
 * bring no types along.
 */
interface Puppeteer {
  launch(options: object): Promise<{ newPage(): Promise<PuppetPage>; close(): Promise<void> }>
}

/**
 * Resolves names as if required from within PACKAGES, so the drivers are found there and not among
 * the project's packages.
 */
const installed = (name: string) => createRequire(join(PACKAGES, 'package.json'))(name)

async function puppet(driver: string, options: object): Promise<Visitor> {
  const browser = await (installed(driver) as Puppeteer).launch({ headless: true, ...options })
  const page = await browser.newPage()
  await page.setViewport(SIZE)
  return {
    async open(address) {
      await page.goto(address)
    },
    // puppeteer evaluates a string as an expression, where a bare return is a syntax error. So
    // "return 1" is sent as "(() => { return 1 })()".
    ask: <T>(script: string) => page.evaluate(`(() => { ${script} })()`) as Promise<T>,
    press: (x, y) => page.mouse.click(x, y),
    type: text => page.keyboard.type(text),
    choose: async (field, path) => (await page.$(field)).uploadFile(path),
    picture: () => page.screenshot(),
    close: () => browser.close(),
  }
}

async function chromium(): Promise<Visitor> {
  const executablePath = join(PACKAGES, 'chromium')
  if (!existsSync(executablePath)) {
    // It unpacks itself into the folder for temporary files.
    const { TMPDIR } = process.env
    // Set for the unpacking alone, so that the executable lands at the path checked above and the
    // next run finds it there.
    process.env.TMPDIR = PACKAGES
    const packed = join(PACKAGES, 'node_modules/chromium-109')
    await installed(join(packed, 'build/lambdafs')).inflate(join(packed, 'bin/chromium.br'))
    // Assigning undefined to an environment variable would store the text "undefined", so one that
    // was unset is deleted instead.
    if (TMPDIR === undefined) delete process.env.TMPDIR
    else process.env.TMPDIR = TMPDIR
  }
  return puppet('older-puppeteer', { executablePath, args: ['--no-sandbox', '--no-zygote', '--disable-gpu'] })
}

// Safari's engine, as the standard for drivers says

const ELEMENT = 'element-6066-11e4-a52e-4f735466cecf'

/**
 * Port 0 lets the system choose. The number is handed out after the server has closed, as the
 * driver couldn't listen on it before.
 */
const freePort = () =>
  new Promise<number>(done => {
    const server = createServer().listen(0, '127.0.0.1', () => {
      const { port } = server.address() as { port: number }
      server.close(() => done(port))
    })
  })

async function safari(): Promise<Visitor> {
  const port = await freePort()
  const env = { ...process.env, LIBGL_ALWAYS_SOFTWARE: '1', WEBKIT_DISABLE_SANDBOX_THIS_IS_DANGEROUS: '1' }
  // With a display of its own, in a group that ends as a whole.
  const driver = spawn('xvfb-run', ['-a', 'WebKitWebDriver', `--port=${port}`], { env, stdio: 'ignore', detached: true })
  // The negative number addresses the whole process group, which detached created, so the display
  // and the driver end along with xvfb-run. Killing throws if the group is gone already, and then
  // nothing is left to do.
  const stop = () => {
    try {
      process.kill(-driver.pid!)
    } catch {}
  }
  // A detached group would outlive this process if it ended before close was called.
  process.once('exit', stop)
  const address = `http://127.0.0.1:${port}`
  // Answers wrap their result in "value"; for a failed command that holds the error, whose message
  // is thrown.
  async function call<T>(method: string, path: string, body?: object): Promise<T> {
    const answer = await fetch(`${address}/session${path}`, { method, body: body && JSON.stringify(body) })
    const { value } = (await answer.json()) as { value: T & { message?: string } }
    if (!answer.ok) throw new Error(value.message)
    return value
  }
  const isReady = () =>
    fetch(`${address}/status`).then(
      ({ ok }) => ok,
      () => false,
    )
  // A refused connection means the driver is still starting, so it is asked again after 100 ms. A
  // process that has exited ends the wait, which would otherwise go on forever.
  while (!(await isReady())) {
    if (driver.exitCode !== null) throw new Error('WebKitWebDriver could not be started')
    await new Promise(resolve => setTimeout(resolve, 100))
  }
  const { sessionId } = await call<{ sessionId: string }>('POST', '', { capabilities: {} })
  const at = `/${sessionId}`
  await call('POST', `${at}/window/rect`, SIZE)
  const act = (type: string, actions: object[]) => call<void>('POST', `${at}/actions`, { actions: [{ type, id: type, actions }] })
  return {
    open: url => call('POST', `${at}/url`, { url }),
    ask: <T>(script: string) => call<T>('POST', `${at}/execute/sync`, { script, args: [] }),
    press: (x, y) =>
      act('pointer', [
        { type: 'pointerMove', x: Math.round(x), y: Math.round(y) },
        { type: 'pointerDown', button: 0 },
        { type: 'pointerUp', button: 0 },
      ]),
    // Each character is pressed and released before the next: "hi" becomes h down, h up, i down, i
    // up.
    type: text =>
      act(
        'key',
        [...text].flatMap(value => ['keyDown', 'keyUp'].map(type => ({ type, value }))),
      ),
    async choose(field, path) {
      // The standard returns an element as an object with one fixed key, ELEMENT, under which its
      // id lies.
      const found = await call<Record<string, string>>('POST', `${at}/element`, { using: 'css selector', value: field })
      // Sending a path as text to a file field chooses that file, without a dialog.
      await call('POST', `${at}/element/${found[ELEMENT]}/value`, { text: path })
    },
    picture: async () => Buffer.from(await call<string>('GET', `${at}/screenshot`), 'base64'),
    async close() {
      // The session ends before its driver is killed. If this call fails, the exit listener is
      // still in place and stops the group later.
      await call('DELETE', at)
      process.off('exit', stop)
      stop()
    },
  }
}

export const engines = {
  safari,
  // Firefox is looked up at launch, not on import, so one that prepare has just installed is
  // found.
  firefox: () => puppet('puppeteer-core', { browser: 'firefox', executablePath: findFirefox() }),
  chromium,
}
/**
 * A key added above also needs its entry in PARTS of packages.ts, which is typed by this.
 */
export type Engine = keyof typeof engines
