/**
 * Stands for the desktop application around the page: run it before the page's own scripts. `computer` gives it orders, also from the
 * browser's console:
 *
 *   computer.refuse('download_install_artifact')   a command, or `check`, `send`, `minimize` …; from now on, across reloads
 *   computer.delay('check', 3000)
 *   computer.obey()                                 forgets all orders
 *   computer.update = { version: '18.0.0', … }      what the updater finds
 *   tool = await computer.connect('写作助手')          a program that wants to work on the learner's articles, once they allow it;
 *   await tool.call('articles.import', { title, content, operationId })
 *   computer.outside                                what would be seen outside the page: window, notifications, downloads
 */
;(() => {
  const ORDERS = 'computer:orders'
  const orders = JSON.parse(localStorage.getItem(ORDERS) ?? '{}')
  // Merges with earlier orders for the same name, so a delay and a refusal can both hold, and
  // stores the whole set for the next load.
  const order = (name, wanted) => {
    orders[name] = { ...orders[name], ...wanted }
    localStorage.setItem(ORDERS, JSON.stringify(orders))
  }
  const pause = ms => new Promise(resolve => setTimeout(resolve, ms))

  const outside = { window: 'normal', notices: [], downloads: [], opened: [], permission: 'default', installed: null }
  const heard = new Map()
  // Calls the listeners at once, one after another; an event that nobody listens to is lost.
  const tell = (event, payload) => {
    for (const listener of heard.get(event) ?? []) listener({ payload })
  }

  /** Does `work` as it was ordered. */
  const obeying =
    (name, work) =>
    async (...args) => {
      // Orders are looked up at each call, so a new one also affects functions handed out before.
      // The delay comes first: with both orders the refusal arrives after the wait, and `work`
      // does not run.
      const { refuse = false, delay = 0 } = orders[name] ?? {}
      await pause(delay)
      if (refuse) throw new Error(`${name} 被拒绝`)
      return work(...args)
    }

  // Programs on the computer that work on the learner's articles

  const REQUEST_MS = 120_000
  const WRITES = ['articles.preview', 'articles.import']
  let account = { ownerId: null, sessionKey: null }
  let connections = []
  const requests = new Map()
  // Rebuilds an `Error` from plain data and keeps the `code`, by which a program can tell the
  // cases apart.
  const failure = ({ code, message }) => Object.assign(new Error(message), { code })

  /** Passes a program's request to the page. */
  const ask = request =>
    new Promise((resolve, reject) => {
      const requestId = crypto.randomUUID()
      const close = reason => {
        requests.delete(requestId)
        reject(failure({ code: 'REQUEST_CLOSED', message: reason }))
      }
      // Entered before the page is told, because `tell` runs the listeners immediately and the
      // answer is looked up here.
      requests.set(requestId, { resolve, reject, close })
      // Not cancelled when an answer arrives. Closing later does no harm: the id is already gone,
      // and rejecting a settled promise has no effect.
      setTimeout(close, REQUEST_MS, '词屿没有回应')
      tell('quillora:automation-request', { ...request, requestId, sessionKey: account.sessionKey })
    })

  // Waits until the page has answered; if it declines, `ask` rejects and no connection is made.
  // The scopes that count are those in the page's answer, not those that were asked for.
  async function connect(name, scopes) {
    const granted = await ask({ method: 'connection.request', params: { name, ...(scopes && { scopes }) } })
    const connection = { id: crypto.randomUUID(), name, scopes: granted.scopes }
    connections.push(connection)
    return {
      ...connection,
      async call(method, params = {}) {
        // Checked at every call, because revoking or a change of account takes the connection out
        // of the list while the program still holds this object.
        if (!connections.includes(connection)) throw failure({ code: 'CONNECTION_REQUIRED', message: '连接已断开' })
        // Writing is stopped here, before the page hears of it. Methods outside `WRITES` are
        // passed on with any scopes.
        if (WRITES.includes(method) && !connection.scopes.includes('articles:write')) {
          throw failure({ code: 'SCOPE_REQUIRED', message: '没有编辑文章的权限' })
        }
        return ask({ connectionId: connection.id, method, params })
      },
    }
  }

  const toolCommands = {
    automation_set_account(next) {
      // Naming the same account again must not cut the connections; only a different owner or
      // session does.
      if (next.ownerId === account.ownerId && next.sessionKey === account.sessionKey) return
      account = next
      connections = []
      // Goes over a copy, since each `close` deletes its own entry from the map.
      for (const { close } of [...requests.values()]) close('账号已切换')
    },
    automation_connections: () => ({ connections }),
    automation_respond({ requestId, response }) {
      const request = requests.get(requestId)
      if (!request) throw new Error('请求已关闭')
      // Removed before it is settled, so a second answer to the same request fails with the error
      // above.
      requests.delete(requestId)
      if (response.ok) request.resolve(response.result)
      else request.reject(failure(response.error))
    },
    automation_revoke({ connectionId }) {
      connections = connections.filter(({ id }) => id !== connectionId)
    },
    automation_client_config: () => ({
      command: 'node',
      cliPath: 'C:\\Program Files\\词屿\\connector.mjs',
      args: ['C:\\Program Files\\词屿\\connector.mjs', 'serve'],
    }),
  }

  const commands = {
    ...toolCommands,
    // An error status is returned like any reply, but a failed connection rejects the command.
    async request_ai_provider({ request: { url, headers, body } }) {
      const response = await fetch(url, { method: 'POST', headers, body })
      return { ok: response.ok, status: response.status, body: await response.text() }
    },
    // Returns the name at once and reports completion by an event a second later. Version 18.0.0
    // for `android` is named `Quillora-18.0.0.apk`; every other platform gets `.exe`.
    download_install_artifact({ url, platform, version }) {
      const filename = `Quillora-${version}.${platform === 'android' ? 'apk' : 'exe'}`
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
  // The spread comes after `currentVersion`, so an update may bring its own. The download reports
  // ten chunks of 6,000,000 bytes, which add up to the announced 60,000,000.
  const found = update => ({
    currentVersion: '17.0.0',
    ...update,
    async downloadAndInstall(onEvent) {
      onEvent({ event: 'Started', data: { contentLength: SIZE } })
      for (let part = 0; part < 10; part += 1) {
        await pause(150)
        onEvent({ event: 'Progress', data: { chunkLength: SIZE / 10 } })
      }
      onEvent({ event: 'Finished' })
      outside.installed = update.version
    },
    async close() {},
  })

  // Returns a function, so a fixed state can be handed to `obeying` directly. Where the state
  // depends on the argument or the present window, it is made and called at that moment.
  const become = state => () => {
    outside.window = state
  }

  globalThis.QuilloraDesktop = {
    async invoke(command, parameters) {
      // Looks at own properties only, so a name such as `toString` counts as unknown.
      if (!Object.hasOwn(commands, command)) throw new Error(`Unknown command ${command}`)
      return obeying(command, commands[command])(parameters)
    },
    async listen(event, listener) {
      heard.set(event, [...(heard.get(event) ?? []), listener])
      // Makes a new list instead of changing the old one, so a listener that removes itself during
      // `tell` does not make the loop skip the next.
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
  const computer = {
    outside,
    connect,
    commands,
    tell,
    update: null,
    refuse: name => order(name, { refuse: true }),
    delay: (name, ms) => order(name, { delay: ms }),
    obey() {
      // Emptied in place, because `obeying` keeps reading this same object.
      for (const name of Object.keys(orders)) delete orders[name]
      localStorage.removeItem(ORDERS)
    },
  }
  globalThis.computer = computer
})()
