/**
 * Stands for the phone's application around the page, where there is no phone: run it before the page's own scripts. It keeps records in
 * `localStorage`, answers later calls by events, and plays downloads through. `phone` gives it orders, also from the browser's console:
 *
 *   phone.refuse('saveLocalProgress')               from now on, across reloads
 *   phone.delay('commitStudyAnswerAsync', 3000)     the answer comes later, or the page waits for it
 *   phone.obey()                                    forgets all orders
 *   phone.outside                                   what would be seen outside the page: widget, alarm, files, installer …
 *   phone.tapWidget()  phone.tapTile('word')  phone.resume()  phone.back()  phone.scan('token')
 */
;(() => {
  // `cancelable` gives `dispatchEvent` a meaningful result: it returns false when a listener has
  // called `preventDefault()`. `tapWidget`, `tapTile`, `resume` and `scan` hand that result to the
  // caller.
  const emit = (name, detail) => dispatchEvent(new CustomEvent(`quillora:${name}`, { detail, cancelable: true }))

  // Records: one row each, named by its place. What is written together is kept together.

  const PREFIX = 'phone'
  // Each part is encoded on its own, so a colon inside an id cannot pass for a separator:
  // `place('days', 'a:b', 'x')` becomes `phone:days:a%3Ab:x`.
  const place = (...parts) => [PREFIX, ...parts].map(encodeURIComponent).join(':')
  const get = (...parts) => localStorage.getItem(place(...parts)) ?? ''
  // Finds rows by prefix and returns each key with the decoded parts after it. The closing colon
  // matters: without it the rows of owner `a` would also include those of owner `ab`.
  const within = (...parts) => {
    const start = `${place(...parts)}:`
    return Object.keys(localStorage)
      .filter(key => key.startsWith(start))
      .map(key => [key, key.slice(start.length).split(':').map(decodeURIComponent)])
  }
  // Uses only the first remaining part as the id, so callers must name every part but the last.
  // With fewer, rows from different places would overwrite each other in the result.
  const recordsOf = (...parts) => Object.fromEntries(within(...parts).map(([key, [id]]) => [id, JSON.parse(localStorage.getItem(key))]))

  // Writes all rows or none, and tells which by true or false; a null value removes its row.
  // Callers that change several records at once rely on this and so pass them in one call.
  function put(rows) {
    const before = rows.map(([key]) => [key, localStorage.getItem(key)])
    const write = ([key, value]) => (value === null ? localStorage.removeItem(key) : localStorage.setItem(key, value))
    try {
      rows.forEach(write)
      return true
    } catch {
      // A row that did not exist before has null here, so putting it back removes it again.
      before.forEach(write)
      return false
    }
  }
  const remove = keys => put(keys.map(key => [key, null]))

  // Orders

  const orders = JSON.parse(get('orders') || '{}')
  // Merges with what was ordered earlier: `delay('toast', 500)` followed by `refuse('toast')`
  // leaves both in force. The whole set is stored, which is how it outlives a reload.
  const order = (member, wanted) => {
    orders[member] = { ...orders[member], ...wanted }
    put([[place('orders'), JSON.stringify(orders)]])
  }

  // Outside the page

  const outside = { notices: [], files: [], recordings: [], alarm: null, widget: null, tile: false, installer: null, screens: [] }

  /** A line over the page, as the system shows it. */
  function say(text) {
    // The text stays in `notices` after the visible line has gone, so it can still be looked up
    // later.
    outside.notices.push(text)
    const line = document.createElement('div')
    line.textContent = text
    line.style.cssText = `position: fixed; inset: auto 10% 96px; z-index: 9999; padding: 10px 16px; border-radius: 20px; background: #333;
      color: #fff; font: 14px system-ui; text-align: center; pointer-events: none`
    // Goes on the root element because a script that runs before the page's own may find no `body`
    // yet.
    document.documentElement.append(line)
    setTimeout(() => line.remove(), 2500)
  }
  const screen = name => {
    outside.screens.push(name)
    say(`系统页面：${name}`)
  }
  // Nothing reaches the disk: the content is only kept in `outside.files`. The true is the
  // member's answer to the page.
  const file = (name, content) => {
    outside.files.push({ name, content })
    say(`已保存 ${name}`)
    return true
  }

  // Learning data

  const BUCKETS = { words: 'word', phrases: 'phrase', unmatched: 'unmatched' }

  // Returns `{ words: {…}, phrases: {…}, unmatched: {…} }` as text. All three buckets are present
  // even when the owner has no records.
  const loadProgress = owner =>
    JSON.stringify(Object.fromEntries(Object.entries(BUCKETS).map(([bucket, type]) => [bucket, recordsOf('progress', owner, type)])))
  // Turns the buckets back into one row per entry, `words` being stored under `word`. Entries that
  // the text does not mention keep their rows, so this merges and never clears.
  const saveProgress = (owner, text) =>
    put(
      Object.entries(JSON.parse(text)).flatMap(([bucket, entries]) =>
        Object.entries(entries).map(([id, entry]) => [place('progress', owner, BUCKETS[bucket], id), JSON.stringify(entry)]),
      ),
    )
  const saveDays = (owner, text) =>
    put(Object.entries(JSON.parse(text)).map(([day, record]) => [place('days', owner, day), JSON.stringify(record)]))
  // Makes the loader for one type. The oldest events come first and at most `most` of them are
  // returned, so a long queue is sent in the order in which it arose. Loading removes nothing;
  // that takes `forget`.
  const unsent = type => (owner, most) =>
    JSON.stringify(
      Object.values(recordsOf('unsent', owner, type))
        .sort((a, b) => Date.parse(a.created_at) - Date.parse(b.created_at))
        .slice(0, most),
    )

  function commit(type, text) {
    // What remains in `states` is the progress, under a name made from the type: `word_state`,
    // `phrase_state` or `unmatched_state`.
    const { event, app_state, daily_date, daily_state, ...states } = JSON.parse(text)
    const owner = event.user_id
    // The event, the progress, the day and the state go into one `put`, so a full storage cannot
    // leave an answer counted but not queued, or the reverse. The event row is named by
    // `event_id`, so committing the same event again replaces it instead of queueing it twice.
    // `app_state` is stored as it comes, because `loadAppState` returns that row unparsed.
    return put([
      [place('unsent', owner, type, event.event_id), JSON.stringify(event)],
      [place('progress', owner, type, event.user_entry_id || event.phrase_id || event.word_id), JSON.stringify(states[`${type}_state`])],
      [place('days', owner, daily_date), JSON.stringify(daily_state)],
      [place('state'), app_state],
    ])
  }
  // Takes a JSON list of event ids and searches the queues of all owners and types, so an id has
  // to be unique across them. Ids without a row are passed over.
  const forget = text => {
    const sent = JSON.parse(text)
    remove(within('unsent').flatMap(([key, [, , id]]) => (sent.includes(id) ? [key] : [])))
  }

  // Files that somebody chooses. `phone.chosen` holds answers for the next ones; without any, the browser's own chooser opens.

  const chosen = []
  // `way` is the name of the `FileReader` method to call, and decides whether the result is a data
  // URL or plain text.
  const readAs = (blob, way) =>
    new Promise(resolve => {
      const reader = new FileReader()
      reader.onload = () => resolve(reader.result)
      reader[way](blob)
    })
  const asItIs = picture => readAs(picture, 'readAsDataURL')
  /** Upright, and small enough to travel with a request. */
  async function shrunk(picture) {
    // Turns the pixels as the picture's orientation data demands. The canvas below writes a new
    // file without that data, so a photo would otherwise lie on its side.
    const bitmap = await createImageBitmap(picture, { imageOrientation: 'from-image' })
    // Each round starts again from the original bitmap, so losses do not add up. A picture of
    // 4000×3000 is tried at 1600×1200, then at 1200×900, and so on until it fits.
    for (let side = 1600; ; side *= 0.75) {
      // The cap of 1 keeps small pictures from being enlarged. One 1000 pixels wide keeps its size
      // for sides 1600 and 1200 and first shrinks at 900.
      const scale = Math.min(1, side / Math.max(bitmap.width, bitmap.height))
      // Rounding up keeps at least one pixel on the short side of a very narrow picture; a canvas
      // without width or height could not be encoded.
      const canvas = new OffscreenCanvas(Math.ceil(bitmap.width * scale), Math.ceil(bitmap.height * scale))
      canvas.getContext('2d').drawImage(bitmap, 0, 0, canvas.width, canvas.height)
      const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.8 })
      // The limit applies to the JPEG bytes. Base64 makes the text that travels a third longer:
      // 160,000 bytes become about 213,000 characters.
      if (blob.size <= 160_000) return readAs(blob, 'readAsDataURL')
    }
  }
  // Makes a member that returns nothing useful at once and later answers by
  // `material-import-result`. The `requestId` is passed back so that the page can match the answer
  // to its question.
  const choose =
    (accept, pictureOf = asItIs) =>
    async requestId => {
      const answer = detail => emit('material-import-result', { requestId, ...detail })
      // A prepared answer is sent as the event's detail just as it stands, without reading a file
      // or checking `accept`. The timer lets the call return before the event arrives, as with a
      // real chooser.
      if (chosen.length > 0) return void setTimeout(() => answer(chosen.shift()))
      const input = Object.assign(document.createElement('input'), { type: 'file', accept })
      input.oncancel = () => answer({ cancelled: true })
      input.onchange = async () => {
        const [picked] = input.files
        const about = { ok: true, sourceName: picked.name, filename: picked.name, mimeType: picked.type }
        // The type is examined again because `accept` only guides the browser's chooser, and
        // people can pick other files in it.
        if (picked.type.startsWith('text/')) answer({ ...about, kind: 'text', sourceType: 'txt', text: await readAs(picked, 'readAsText') })
        else if (picked.type.startsWith('image/')) {
          // A picture that `createImageBitmap` cannot decode makes `shrunk` reject. The empty text
          // leads to the error answer below, so the page is not left waiting.
          const dataUrl = await pictureOf(picked).catch(() => '')
          // The type is read from the data URL and not from the file, because `shrunk` turns every
          // picture into a JPEG: `data:image/jpeg;base64,…` gives `image/jpeg` where the file may
          // have been a PNG.
          answer(
            dataUrl
              ? { ...about, kind: 'image', mimeType: dataUrl.slice(5, dataUrl.indexOf(';')), dataUrl }
              : { ok: false, error: '无法读取这张图片' },
          )
        } else answer({ ok: false, error: '这里只能读取文本和图片' })
      }
      // Browsers open the chooser only shortly after a user's action, so a call from a script
      // without one may open nothing.
      input.click()
    }

  // Data files that come with the application

  function shipped(name) {
    const request = new XMLHttpRequest()
    // The false makes the request synchronous. The page expects the text as the return value, so
    // there is no later moment at which to deliver it.
    request.open('GET', `/${name}`, false)
    request.send()
    return request.status === 200 ? request.responseText : ''
  }
  // Each key becomes a member of the same name that takes no arguments and returns the file's
  // text. A further file needs only a line here.
  const FILES = {
    loadMaterialMatchIndex: 'material_match_index.json',
    loadDictionarySearchAliasIndex: 'dictionary_search_alias_index.json',
    loadWordRelations: 'Quillora_word_relations.json',
    loadGrammarContent: 'Quillora_grammar_content.json',
    loadGrammarCatalog: 'Quillora_grammar_catalog_v3_strict.json',
    loadGrammarQuestions: 'Quillora_grammar_questions_v3_strict.jsonl',
    loadKnowledgeClass: 'Quillora_knowledge_class.json',
    loadCommonAppendices: 'common-appendices.json',
    loadTianjinGaokaoMaterials: 'tianjin-gaokao-2027-materials.json',
    loadPostgradRareExamples: 'postgrad-rare-examples.json',
    loadEasyConfusionQuestions: 'easy_confusion_questions.json',
  }

  // Speech and listening

  const speaking = new Map()
  const timers = new Map()
  // The voice's own end and a timer race, and whichever comes first reports `done`. The timer
  // allows 80 ms for each character at rate 1: ten characters take 300 + 800 = 1100 ms, and 1900
  // ms at rate 0.5.
  function speak(text, lang, rate, id) {
    const end = (status, message) => {
      // The first ending removes the id, so the second finds nothing and the page hears of one end
      // only.
      if (!speaking.has(id)) return
      clearTimeout(speaking.get(id))
      speaking.delete(id)
      emit('speech-state', { id, status, message })
    }
    const words = Object.assign(new SpeechSynthesisUtterance(text), { lang, rate, onend: () => end('done') })
    // Without a voice nothing is heard, but it takes its time.
    speaking.set(
      id,
      setTimeout(() => end('done'), 300 + (text.length * 80) / rate),
    )
    speechSynthesis.speak(words)
    return end
  }
  function stopSpeaking(id) {
    if (!speaking.has(id)) return
    clearTimeout(speaking.get(id))
    // Must come before `cancel()`: cancelling can also end the utterance, and with the id still
    // present a `done` could be reported as well as `stopped`.
    speaking.delete(id)
    speechSynthesis.cancel()
    emit('speech-state', { id, status: 'stopped' })
  }

  // Downloads of new versions

  const SIZE = 48_000_000
  let download = null
  // Needs `download` to be set, since `Object.assign` throws on null; callers assign it first.
  // Progress goes to a global function of the page and not through an event. At 30 percent it
  // reports 14,400,000 of 48,000,000 bytes.
  const tell = (status, percent, message = '') => {
    Object.assign(download, { status, percent, message })
    globalThis.QuilloraOnDownloadProgress?.(status, percent, (SIZE * percent) / 100, SIZE, message)
  }
  function fetchUpdate(url, version, installNow) {
    const ready = () => {
      outside.installer = { url, version }
      tell(installNow ? 'complete' : 'ready', 100)
      say(installNow ? `系统安装器：${version}` : `${version} 已下载，点按安装`)
    }
    // A version already fetched is not fetched again. One that was downloaded for later and is now
    // to be installed goes straight from `ready` to `complete`.
    if (download?.version === version && ['ready', 'complete'].includes(download.status)) return ready()
    // Stops the timer of an earlier download before its object is replaced; afterwards nothing
    // would hold that timer, and two downloads would report in turn.
    clearInterval(download?.timer)
    download = { url, version }
    tell('queued', 0)
    let percent = 0
    // Ten ticks report 10 to 100 percent. The eleventh brings 110, which ends the interval and
    // starts the check, and `ready` follows 300 ms later: about two seconds in all.
    download.timer = setInterval(() => {
      percent += 10
      if (percent <= 100) return tell('downloading', percent)
      clearInterval(download.timer)
      tell('verifying', 100)
      setTimeout(ready, 300)
    }, 150)
  }
  const fetchRelease = (text, installNow) => {
    const { downloadUrl, versionName } = JSON.parse(text)
    fetchUpdate(downloadUrl, versionName, installNow)
  }

  // The reminder

  const reminder = () => ({ enabled: false, hour: 20, minute: 0, ...JSON.parse(get('reminder') || '{}') })
  // Returns the time in milliseconds, or 0 when the reminder is off. It reads the stored settings,
  // so these have to be saved before it is asked.
  function nextAlarm() {
    const { enabled, hour, minute } = reminder()
    if (!enabled) return 0
    const next = new Date()
    next.setHours(hour, minute, 0, 0)
    // A time that has come or passed moves to the next day: with 20:00 set, 19:59 gives today and
    // 20:30 gives tomorrow. `setDate` also carries over the end of a month.
    if (next <= new Date()) next.setDate(next.getDate() + 1)
    return next.getTime()
  }
  // What the diagnostics members return, read afresh at each call. `phone.health` is this same
  // object, so changes from the console take effect at once; a reload brings these values back.
  const health = {
    notifications: {
      permissionGranted: true,
      notificationsEnabled: true,
      channelImportance: 3,
      channelSoundEnabled: true,
      channelVibrationEnabled: true,
      batteryOptimizationIgnored: false,
      exactAlarmAllowed: true,
      nextTestAt: 0,
      lastTestReceivedAt: 0,
      lastTestNotifiedAt: 0,
    },
    speech: { ready: true, enUsAvailable: true, enGbAvailable: true, mediaVolume: 7, mediaVolumeMax: 15, engine: 'stand-in' },
  }
  const notify = text => {
    if (health.notifications.permissionGranted) say(`通知：${text}`)
  }

  // Widget and tile

  const surface = () => JSON.parse(get('surface') || '{}')
  // Replaces only the top-level fields that it is given, so a change of `source` keeps the
  // snapshot. A new `snapshot` replaces the old one whole.
  const putSurface = changes => put([[place('surface'), JSON.stringify({ ...surface(), ...changes })]])
  // The whole-book queue while it is being handed over in chunks. It lives in memory only, so a
  // reload drops an unfinished one and the stored surface stays as it was.
  let staged = null
  const isStaged = (snapshotId, generation) => staged?.snapshotId === snapshotId && staged.generation === generation
  function showWidget() {
    // The defaults cover missing fields but not null, which is what `clearLearningSurfaceUser`
    // stores as the snapshot; hence the checks for it below.
    const { snapshot, wholeBook = [], source = 'today_review', enabled } = surface()
    // The whole book has its own stored rows because it arrives in chunks. Other sources are
    // queues within the snapshot, and one that is absent shows as empty.
    const rows = source === 'whole_book' ? wholeBook : (snapshot?.queues?.[source] ?? [])
    outside.widget = enabled && snapshot ? { source, rows, dueCount: snapshot.dueCount } : null
  }
  // Everything is derived from the one stored row, with defaults for a fresh start.
  // `snapshotStatus` is `unavailable` without a snapshot, `available` with three items due and
  // `complete` with none.
  function surfaceSettings() {
    const { snapshot, enabled = false, source = 'today_review', generation = 0, wholeBook = [], pinned = 0 } = surface()
    return JSON.stringify({
      widgetEnabled: enabled,
      surfaceSource: source,
      widgetSource: source,
      snapshotAvailable: Boolean(snapshot),
      snapshotStatus: snapshot ? (snapshot.dueCount > 0 ? 'available' : 'complete') : 'unavailable',
      dueCount: snapshot?.dueCount ?? 0,
      widgetCount: pinned,
      widgetPinSupported: true,
      tileAddSupported: true,
      snapshotGeneratedAt: snapshot?.generatedAt ?? 0,
      wholeBookGeneration: generation,
      wholeBookItemCount: wholeBook.length,
      wholeBookSnapshotId: snapshot?.wholeBookSnapshotId ?? '',
      wholeBookBookKey: snapshot?.wholeBookBookKey ?? '',
    })
  }

  // Recordings of lessons

  const recordings = new Map()

  // Each entry becomes a function of `QuilloraAndroid` through `call`, which applies the orders
  // first. Arguments are matched by position, so their order is part of the agreement with the
  // page.
  const members = {
    ...Object.fromEntries(Object.entries(FILES).map(([member, name]) => [member, () => shipped(name)])),
    loadReaderBookAsset: name => shipped(`reader-books/${name}`),

    platform: () => 'android',
    toast: say,
    setSystemBars(color, darkIcons) {
      outside.bars = { color, darkIcons }
    },

    loadAppState: () => get('state'),
    saveAppState: text => put([[place('state'), text]]),
    loadLocalProgress: loadProgress,
    saveLocalProgress: saveProgress,
    // The entry arrives as JSON text, and the text `null` means that the record is to be removed.
    // The state is replaced in the same `put`, so the two cannot drift apart.
    repairLocalProgress: (owner, type, id, entry, state) =>
      put([
        [place('progress', owner, type, id), entry === 'null' ? null : entry],
        [place('state'), state],
      ]),
    loadLocalDailyActivity: owner => JSON.stringify(recordsOf('days', owner)),
    saveLocalDailyActivity: saveDays,
    loadPendingLearningOutbox: unsent('word'),
    loadPendingPhraseLearningOutbox: unsent('phrase'),
    loadPendingUnmatchedLearningOutbox: unsent('unmatched'),
    markLearningOutboxSynced: forget,
    markPhraseLearningOutboxSynced: forget,
    // Has an extra first argument, which is not needed here because `forget` finds the events by
    // id alone.
    markUnmatchedLearningOutboxSynced: (_, ids) => forget(ids),
    // A failed sending needs no note: the rows stay until they are marked as synced, so the next
    // load returns them again.
    noteLearningOutboxFailure() {},
    notePhraseLearningOutboxFailure() {},
    noteUnmatchedLearningOutboxFailure() {},
    /** What it was given it stores, whatever happens to the page. */
    commitStudyAnswerAsync(type, text, id) {
      // Reads its orders itself, because `call` hands this member through untouched.
      const { refuse = false, delay = 0 } = orders.commitStudyAnswerAsync ?? {}
      // Stores at once, before the delay; only the event waits. With a refusal nothing is written
      // and the event says `ok: false`.
      const ok = !refuse && commit(type, text)
      setTimeout(() => emit('learning-commit', { id, ok }), delay)
    },
    commitLearningAnswer: text => commit('word', text),
    commitPhraseLearningAnswer: text => commit('phrase', text),
    commitUnmatchedLearningAnswer: text => commit('unmatched', text),
    // Removes one owner's progress, days and unsent events together. The rows for the state, the
    // reminder and the surface are not kept by owner and remain.
    clearLearningHistoryCache: owner => remove(['progress', 'days', 'unsent'].flatMap(kind => within(kind, owner).map(([key]) => key))),

    chooseMaterialFile: choose('text/plain,image/*'),
    chooseArticleFile: choose('text/plain'),
    // The chooser is made at each call because the kinds of file depend on `source`. Only here are
    // pictures shrunk; the other two choosers pass them on as they are.
    chooseAssistantAttachment: (requestId, source) => choose(source === 'file' ? 'text/plain,image/*' : 'image/*', shrunk)(requestId),
    cancelAssistantAttachment: requestId => emit('material-import-result', { requestId, cancelled: true }),

    saveText: (name, _, text) => file(name, text),
    // The page's `context` is spread first, so the stored records win over fields of the same
    // name. `loadProgress` returns text and is parsed again, otherwise the file would hold JSON
    // inside a string.
    exportLearningRecords: (owner, name, context) =>
      file(
        name,
        JSON.stringify({
          ...JSON.parse(context),
          progress: JSON.parse(loadProgress(owner)),
          activity: recordsOf('days', owner),
          outbox: Object.values(BUCKETS).flatMap(type => Object.values(recordsOf('unsent', owner, type))),
        }),
      ),
    saveDailyReportPdf: file,
    saveWeeklyReportPdf: file,
    saveDictationPdf: file,
    saveVocabularyPdf: (name, title, range, items, theme) => file(name, { title, range, items: JSON.parse(items), theme }),
    printCoachingHtml: file,

    speakTraining: speak,
    stopTrainingSpeech: stopSpeaking,
    // The event's detail is the bare id, not an object as in the other events.
    scheduleListeningTimer(id, delay) {
      timers.set(
        id,
        setTimeout(() => emit('listening-timer', id), delay),
      )
    },
    cancelListeningTimer: id => clearTimeout(timers.get(id)),
    setListeningBackground(playing) {
      outside.listening = playing
    },

    async requestAiProvider(text, callbackId) {
      const { url, headers, body } = JSON.parse(text)
      // An error status from the server still counts as a reply and keeps its number and body.
      // Only a request that gets no response at all is reported with status 0.
      const reply = await fetch(url, { method: 'POST', headers, body }).then(
        async response => ({ ok: response.ok, status: response.status, body: await response.text() }),
        error => ({ ok: false, status: 0, error: error.message }),
      )
      emit('ai-native-response', { callbackId, ...reply })
    },
    setAssistantBackground(running) {
      outside.assistant = running
    },

    isClassroomSpeakerActive: () => false,
    // `size` is the promised length in bytes. It is not checked until `finishClassroomRecording`.
    beginClassroomRecording(name, size) {
      const id = crypto.randomUUID()
      recordings.set(id, { name, size, parts: [] })
      return id
    },
    appendClassroomRecording(id, offset, part) {
      const recording = recordings.get(id)
      // Parts arrive in Base64, while `offset` counts decoded bytes: after parts of 1000 and 500
      // bytes the next must start at 1500. A gap, a repeated part or an unknown id is answered
      // with false and changes nothing.
      if (recording?.parts.reduce((length, written) => length + atob(written).length, 0) !== offset) return false
      recording.parts.push(part)
      return true
    },
    finishClassroomRecording(id) {
      const { name, size, parts } = recordings.get(id)
      // Each part is decoded by itself, since Base64 padding at the end of one would spoil a
      // joined text. Every resulting character stands for one byte.
      const bytes = Uint8Array.from(parts.map(atob).join(''), sign => sign.charCodeAt(0))
      // Dropped before the length is compared, so a recording that fails the check cannot be
      // continued and has to begin anew.
      recordings.delete(id)
      if (bytes.length !== size) return false
      outside.recordings.push({ name, bytes })
      return true
    },
    abortClassroomRecording: id => recordings.delete(id),

    // Without a stored version `get` returns empty text, which `Number` turns into 0, and so the
    // default applies.
    currentVersionCode: () => Number(get('versionCode')) || 17_000_000,
    currentVersionName: () => get('versionName') || '17.0.0',
    isDebugBuild: () => false,
    downloadInstallArtifact: (url, version, platform) => file(`${platform}-${version}`, url),
    // Repeats the last report for a page that asks again. The download is held in memory, so after
    // a reload there is nothing to repeat.
    restoreUpdateDownload(_, version) {
      if (download?.version === version) tell(download.status, download.percent, download.message)
    },
    downloadUpdateRelease: fetchRelease,
    retryUpdateRelease: fetchRelease,

    dailyReminderSettings: () => JSON.stringify({ ...reminder(), nextAt: nextAlarm() }),
    setDailyReminder(enabled, hour, minute) {
      // Saved before `nextAlarm` reads the settings back. Should the write fail, the alarm
      // therefore still follows the old ones.
      const saved = put([[place('reminder'), JSON.stringify({ enabled, hour, minute })]])
      outside.alarm = nextAlarm() || null
      return saved
    },
    requestNotificationPermission() {
      health.notifications.permissionGranted = true
    },
    notificationDiagnostics: () => JSON.stringify(health.notifications),
    speechDiagnostics: () => JSON.stringify(health.speech),
    openNotificationChannel: () => screen('通知渠道'),
    openAppDetails: () => screen('应用详情'),
    requestBatteryUnrestricted() {
      health.notifications.batteryOptimizationIgnored = true
      screen('电池优化')
    },
    sendTestNotification: () => notify('测试通知'),
    scheduleBackgroundReminderTest() {
      // Two minutes ahead. The timer belongs to the page, so a reload before then ends the test
      // without a notification.
      health.notifications.nextTestAt = Date.now() + 120_000
      setTimeout(() => {
        Object.assign(health.notifications, { nextTestAt: 0, lastTestReceivedAt: Date.now(), lastTestNotifiedAt: Date.now() })
        notify('后台提醒测试')
      }, 120_000)
    },
    openSpeechSettings: () => screen('系统语音设置'),
    testSpeech: () => speechSynthesis.speak(new SpeechSynthesisUtterance('vocabulary')),

    learningSurfaceSettings: surfaceSettings,
    saveLearningSurfaceSnapshot(_, text) {
      const snapshot = JSON.parse(text)
      // Only a snapshot that names the stored generation is taken: with 3 stored, one that names 2
      // is refused. The whole-book rows stay untouched here, so the two must belong together.
      if (snapshot.wholeBookGeneration !== surface().generation) return false
      putSurface({ snapshot })
      showWidget()
      return true
    },
    beginLearningSurfaceQueue(_, __, snapshotId, bookKey) {
      // Replaces any unfinished queue. The number is one above the stored generation, which itself
      // moves only on commit: with 3 stored, beginning twice gives 4 both times.
      staged = { snapshotId, bookKey, generation: (surface().generation ?? 0) + 1, rows: [] }
      return staged.generation
    },
    appendLearningSurfaceQueueChunk(_, __, snapshotId, generation, start, text) {
      // `start` must equal the number of rows received so far: after a chunk of 50 the next starts
      // at 50. A repeated or skipped chunk is refused and leaves the queue as it was.
      if (!isStaged(snapshotId, generation) || staged.rows.length !== start) return false
      staged.rows.push(...JSON.parse(text))
      return true
    },
    commitLearningSurfaceSnapshot(_, __, snapshotId, generation, bookKey, count, text) {
      // The final count shows whether chunks are missing at the end, which the check of `start`
      // cannot notice.
      if (!isStaged(snapshotId, generation) || staged.bookKey !== bookKey || staged.rows.length !== count) return false
      putSurface({ snapshot: JSON.parse(text), generation, wholeBook: staged.rows })
      staged = null
      showWidget()
      return true
    },
    abortLearningSurfaceQueue() {
      staged = null
    },
    clearLearningSurfaceUser() {
      // The generation, the settings and the number of pinned widgets stay, so numbering goes on
      // from where it was.
      putSurface({ snapshot: null, wholeBook: [] })
      showWidget()
    },
    refreshLearningSurfaces: showWidget,
    setLearningWidgetSettings(enabled, source) {
      putSurface({ enabled, source })
      showWidget()
      return true
    },
    requestPinLearningWidget() {
      putSurface({ pinned: (surface().pinned ?? 0) + 1 })
      say('学习卡片已放到桌面')
      return true
    },
    requestAddLookupTile() {
      outside.tile = true
      say('已添加“查词”')
      return true
    },
  }

  /** What is answered by an event is also refused by one. */
  const REFUSALS = {
    chooseMaterialFile: requestId => emit('material-import-result', { requestId, ok: false, error: '无法读取这个文件' }),
    chooseArticleFile: requestId => emit('material-import-result', { requestId, ok: false, error: '无法读取这个文件' }),
    chooseAssistantAttachment: requestId => emit('material-import-result', { requestId, ok: false, error: '无法读取这个文件' }),
    speakTraining: (_, __, ___, id) => emit('speech-state', { id, status: 'error', message: '系统语音播放失败' }),
    requestAiProvider: (_, callbackId) => emit('ai-native-response', { callbackId, ok: false, status: 0, error: '网络不可用' }),
    // Sets `download` before `tell`, which needs it. The status `failed` is not one that
    // `fetchUpdate` takes as finished, so a retry downloads from the start.
    downloadUpdateRelease(text) {
      const { downloadUrl: url, versionName: version } = JSON.parse(text)
      download = { url, version }
      tell('failed', 0, '下载中断，请重试')
    },
  }

  function call(member, args) {
    // Goes past the orders below because a delay there would hold back the storing too, and this
    // member must store at once.
    if (member === 'commitStudyAnswerAsync') return members[member](...args)
    const { refuse = false, delay = 0 } = orders[member] ?? {}
    const refused = REFUSALS[member]
    const work = () => (refuse ? (refused?.(...args) ?? false) : members[member](...args))
    // An entry in `REFUSALS` thus also decides how a member runs: always from a timer, with
    // nothing returned, even without an order. The others return their result directly, or false
    // when refused.
    if (refused) return void setTimeout(work, delay)
    // It answers at once, or lets the page wait.
    for (const end = performance.now() + delay; performance.now() < end; );
    return work()
  }

  globalThis.QuilloraAndroid = Object.fromEntries(Object.keys(members).map(member => [member, (...args) => call(member, args)]))
  globalThis.phone = {
    outside,
    chosen,
    health,
    refuse: member => order(member, { refuse: true }),
    delay: (member, ms) => order(member, { delay: ms }),
    obey() {
      // Empties the object instead of replacing it, since `call` and `commitStudyAnswerAsync` read
      // this same one.
      for (const member of Object.keys(orders)) delete orders[member]
      localStorage.removeItem(place('orders'))
    },
    /** Removes everything that it has kept. */
    reset: () => remove(Object.keys(localStorage).filter(key => key.startsWith(`${PREFIX}:`))),
    setVersion: (name, code) =>
      put([
        [place('versionName'), name],
        [place('versionCode'), String(code)],
      ]),
    tapWidget: () => emit('surface-action', { action: 'review', query: '' }),
    tapTile: (query = '') => emit('surface-action', { action: 'lookup', query }),
    resume: () => emit('native-resume'),
    // Returns the answer of the page's own handler, or false while the page has not set one.
    back: () => globalThis.QuilloraHandleBack?.('system') ?? false,
    scan: token => emit('dictation-link', { token }),
  }
  // `outside` starts empty at each load, so the widget is built again from the stored surface.
  showWidget()
})()
