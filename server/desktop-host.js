/**
 * Stands for the desktop application around the page: run it before the page's own scripts. `computer` gives it orders, also from the
 * browser's console:
 *
 *   computer.refuse('download_install_artifact')   a command, or `check`, `send`, `minimize` …; from now on, across reloads
 *   computer.delay('check', 3000)
 *   computer.obey()                                 forgets all orders
 *   computer.update = { version: '18.0.0', … }      what the updater finds
 *   computer.outside                                what would be seen outside the page: window, notifications, downloads
 */
;(() => {
  // The orders are kept under this key as one JSON object, which is read when the script starts,
  // so a reload still finds them.
  const ORDERS = 'computer:orders'
  const orders = JSON.parse(localStorage.getItem(ORDERS) ?? '{}')
  // Merges into the order that already stands for this name: `refuse('check')` and then
  // `delay('check', 3000)` leave `{ refuse: true, delay: 3000 }`, a refusal after three seconds.
  const order = (name, wanted) => {
    orders[name] = { ...orders[name], ...wanted }
    localStorage.setItem(ORDERS, JSON.stringify(orders))
  }
  const pause = ms => new Promise(resolve => setTimeout(resolve, ms))

  const outside = { window: 'normal', notices: [], downloads: [], opened: [], permission: 'default', installed: null }
  // Listeners by event name. `listen` replaces these arrays and doesn't change them in place, so a
  // listener may unsubscribe while `tell` is going through them.
  const heard = new Map()
  const tell = (event, payload) => {
    for (const listener of heard.get(event) ?? []) listener({ payload })
  }

  /** Does `work` as it was ordered. */
  const obeying =
    (name, work) =>
    async (...args) => {
      // Orders are looked up at the call, not at the wrapping, so one typed into the console holds
      // from the next call on. The pause comes before the refusal, and even a delay of 0 goes
      // through a timer.
      const { refuse = false, delay = 0 } = orders[name] ?? {}
      await pause(delay)
      if (refuse) throw new Error(`${name} 被拒绝`)
      return work(...args)
    }

  const commands = {
    async request_ai_provider({ request: { url, headers, body } }) {
      // This request really goes out. An error status isn't thrown: it comes back with `ok: false`
      // and its text.
      const response = await fetch(url, { method: 'POST', headers, body })
      return { ok: response.ok, status: response.status, body: await response.text() }
    },
    download_install_artifact({ url, platform, version }) {
      const filename = `Quillora-${version}.${platform === 'android' ? 'apk' : 'exe'}`
      // The file name is returned first; the download is recorded and announced a second later. It
      // is recorded before `tell`, so a listener already finds it in `outside.downloads`.
      setTimeout(() => {
        outside.downloads.push({ url, filename })
        tell('quillora://install-download', { status: 'completed', filename })
      }, 1000)
      return { filename }
    },
    open_install_url({ url }) {
      outside.opened.push(url)
    },
  }

  const SIZE = 60_000_000
  // `update` is spread after `currentVersion` and may replace it, but not the two methods that
  // follow.
  const found = update => ({
    currentVersion: '17.0.0',
    ...update,
    async downloadAndInstall(onEvent) {
      onEvent({ event: 'Started', data: { contentLength: SIZE } })
      // Ten parts of 6,000,000 bytes add up to the announced `SIZE`, in about one and a half
      // seconds.
      for (let part = 0; part < 10; part += 1) {
        await pause(150)
        onEvent({ event: 'Progress', data: { chunkLength: SIZE / 10 } })
      }
      onEvent({ event: 'Finished' })
      outside.installed = update.version
    },
    async close() {},
  })

  // Gives back a function for `obeying` to run later. Where the new state depends on the moment or
  // on an argument, the caller makes that function inside its own and runs it at once.
  const become = state => () => {
    outside.window = state
  }

  globalThis.QuilloraDesktop = {
    async invoke(command, parameters) {
      // Only own properties count, so an inherited name such as `toString` is no command.
      if (!Object.hasOwn(commands, command)) throw new Error(`Unknown command ${command}`)
      return obeying(command, commands[command])(parameters)
    },
    async listen(event, listener) {
      heard.set(event, [...(heard.get(event) ?? []), listener])
      return () =>
        heard.set(
          event,
          heard.get(event).filter(other => other !== listener),
        )
    },
    version: obeying('version', () => '17.0.0'),
    updater: { check: obeying('check', () => (computer.update ? found(computer.update) : null)) },
    notifications: {
      isPermissionGranted: obeying('isPermissionGranted', () => outside.permission === 'granted'),
      requestPermission: obeying('requestPermission', () => {
        // Lasts until the page reloads: `outside` isn't stored, unlike the orders.
        outside.permission = 'granted'
        return 'granted'
      }),
      send: obeying('send', notification => void outside.notices.push(notification)),
    },
    window: {
      minimize: obeying('minimize', become('minimized')),
      toggleMaximize: obeying('toggleMaximize', () => become(outside.window === 'maximized' ? 'normal' : 'maximized')()),
      close: obeying('close', become('closed')),
      setFullscreen: obeying('setFullscreen', full => become(full ? 'full screen' : 'normal')()),
    },
  }
  // The updater's `check` reads this constant when it is called, so it sees whatever `update`
  // holds by then.
  const computer = {
    outside,
    commands,
    tell,
    update: null,
    refuse: name => order(name, { refuse: true }),
    delay: (name, ms) => order(name, { delay: ms }),
    obey() {
      // Emptied in place, because `obeying` reads this same object.
      for (const name of Object.keys(orders)) delete orders[name]
      localStorage.removeItem(ORDERS)
    },
  }
  globalThis.computer = computer
})()
