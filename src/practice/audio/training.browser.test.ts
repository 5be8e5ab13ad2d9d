/*
 * Runs listening and spelling in a real browser, with the app's own handlers on the document and a
 * new account for each test. Speech is replaced by a list of what would be said, and a test ends
 * an utterance itself by calling `finish`. Going to another device is played by clearing the
 * account state and, if wanted, what the device has kept; `send` then stands for the sync. Much is
 * awaited by polling, because loading, saving and drawing go on behind a click.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type Account, makeAccount } from '../../../tests/support/accounts.ts'
import { handleClick, handleInput, handleSubmit } from '../../app/commands.ts'
import { handleDocumentKeydown } from '../../app/keys.ts'
import { doors } from '../../app/rooms.ts'
import { signInAs } from '../../cloud/cloud.fixture.ts'
import { getOwnAudioTrainingProgress, saveAudioTrainingProgress } from '../../cloud/learning/training.ts'
import { createPersonalWordbook, publishPersonalWordbookRevision, type SavedWordbook } from '../../cloud/wordbooks.ts'
import { features } from '../../core/features.ts'
import { ownOutboxes } from '../../core/outbox.ts'
import { closeDialog } from '../../core/page/dialogs.ts'
import { syncDock } from '../../core/page/dock.ts'
import { navigateTo } from '../../core/page/navigate.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { openRoom } from '../../core/rooms.ts'
import { type CloudProfile, clearAccountState, state } from '../../core/state.ts'
import { withContentStore } from '../../core/store/content-cache.ts'
import { sampleBook } from '../../engine/book.fixture.ts'
import { completeInitialLearning } from '../../engine/progress.ts'
import { DAY_MS } from '../../engine/study-day.ts'
import type { StudyItem } from '../../engine/types.ts'
import { setLibraryStatus, setStudyItems, WORDS } from '../../learning/current-book.ts'
import { progressStateKey, setProgress } from '../../learning/progress.ts'
import { entryStudyItemFromRow } from '../../learning/study-items.ts'
import { loadRevision, userWordbookItems } from '../../library/own/wordbook-items.ts'
import { endTraining } from './audio-training.ts'
import { checkpointOf, clearCheckpoints, hasConflict, loadCheckpoints, saveCheckpoint, sendCheckpoints } from './checkpoints.ts'
import { currentSpellingItem } from './spelling-page.ts'
import { resumeTraining, startTraining } from './training-start.ts'

/**
 * The texts in the order they were to be spoken. All tests share the list, so it is emptied before
 * each one.
 */
const said: string[] = []
/** Ends what is being said. */
let finish = () => {}
let ann: Account

/**
 * Looks anew at each call. An element kept from before may have been replaced by a later drawing.
 */
const at = <E extends HTMLElement = HTMLElement>(selector: string) => document.querySelector<E>(selector)
/**
 * Waits until the element is there, then looks it up once more to click the one that is in the
 * page now. The selector is passed as the message, so a timeout tells what was waited for.
 */
const press = (selector: string) => vi.waitFor(() => expect(at(selector), selector).toBeTruthy()).then(() => at(selector)!.click())
/**
 * Runs of white space become one blank, so the layout of the markup doesn't matter. Undefined when
 * nothing matches.
 */
const text = (selector: string) => at(selector)?.textContent?.replace(/\s+/g, ' ').trim()

/** The page of a device that knows nothing of the learner yet, with the book in study. */
async function openDevice({ knows = false } = {}) {
  // Leaves the training page before the account's state goes. With `knows` the device keeps its
  // checkpoints, as over a reload; without it they are erased first, and a run can only come back
  // from the backend.
  navigateTo('home')
  if (!knows) await clearCheckpoints(ann.id)
  clearAccountState()
  state.cloudProfile = { id: ann.id, role: 'user' } as CloudProfile
  // Five words, hence the counts out of 5 in the tests below.
  setStudyItems(sampleBook(5) as StudyItem[])
  setLibraryStatus('ready')
}
/** What the sync does. */
const send = async () => {
  // Hands over the checkpoints first, as only then an outbox may have something waiting. The
  // outboxes go one after another, and a failing one makes the whole call fail, which the test of
  // the lost answer relies on.
  sendCheckpoints()
  for (const outbox of ownOutboxes) if (outbox.waits()) await outbox.send()
}

beforeEach(async () => {
  said.length = 0
  vi.spyOn(speechSynthesis, 'getVoices').mockReturnValue([])
  // Nothing sounds and nothing ends by itself: an utterance lasts until `finish` calls its end
  // handler. `finish` belongs to the latest utterance only.
  vi.spyOn(speechSynthesis, 'speak').mockImplementation(utterance => {
    said.push(utterance.text)
    finish = () => utterance.onend?.(new Event('end') as SpeechSynthesisEvent)
  })
  openTestPage()
  // The doors must be known before the room is opened through them, and its pages be entered
  // before a test can navigate to them.
  Object.assign(features, { doors })
  const { pages } = await openRoom('practice')
  Object.assign(features.pages, pages)
  // Clicks, keys, input and forms go through the app's real handlers. They are named functions, so
  // that the same ones can be removed again after the test.
  document.addEventListener('click', handleClick)
  document.addEventListener('keydown', handleDocumentKeydown)
  document.addEventListener('input', handleInput)
  document.addEventListener('submit', handleSubmit)
  // A new account has no saved progress, so the tests can't see each other's runs on the backend.
  ann = await makeAccount()
  signInAs(ann)
  state.accessMode = 'auth'
  await openDevice()
})
afterEach(() => {
  document.removeEventListener('click', handleClick)
  document.removeEventListener('keydown', handleDocumentKeydown)
  document.removeEventListener('input', handleInput)
  document.removeEventListener('submit', handleSubmit)
  clearAccountState()
  vi.restoreAllMocks()
})

it('plays on while other pages are open, and the dock leads back to it', async () => {
  navigateTo('listening')
  await press('.player .main')
  // Taken from the book in study, as the default run begins with its first word.
  const [first] = WORDS
  await vi.waitFor(() => expect(said).toEqual([first.word]))
  navigateTo('home')
  finish()
  // The meaning comes next, though nobody looks.
  await vi.waitFor(() => expect(said).toHaveLength(2))
  await press('.dock .handle')
  expect(text('.dock small')).toBe(`${first.word} · 1/5 · 正在播放`)

  // True when an outbox has something to send. It is false during play and turns true with the
  // pause, without any wait between.
  const goesOut = () => ownOutboxes.some(outbox => outbox.waits())
  expect(goesOut()).toBe(false)
  at('.dock [aria-label="暂停"]')?.click()
  // Another device can go on at once.
  expect(goesOut()).toBe(true)
  expect(text('.dock small')).toContain('已暂停')
  at('.dock [aria-label="继续播放"]')?.click()
  await vi.waitFor(() => expect(said).toHaveLength(3))
  // The route is read from the dock's own link, so its target is tested too.
  navigateTo(at('.dock [data-route]')?.dataset.route ?? '')
  await vi.waitFor(() => expect(text('.listening h2')).toBe(first.word))
  expect(at('.dock')).toBeNull()
  // Whoever asks for it to go on doesn't stop it.
  await resumeTraining('listening')
  // Play was already on, so a resume that merely toggled would have paused it here.
  expect(text('.player [role="status"]')).toBe('正在播放')

  // Paused on its own page it needs no dock.
  at('.player .main')?.click()
  // The same step as before, but after a pause on the listening page: a paused run shows a dock
  // only when it was paused from there.
  navigateTo('home')
  expect(at('.dock')).toBeNull()
})

it('plays on behind other applications as long as the phone’s application lets it', async () => {
  // Each call to the phone's bridge is kept in order. The exact lists below also prove that no
  // further call was made.
  const asked: boolean[] = []
  vi.stubGlobal('QuilloraAndroid', { setListeningBackground: (playing: boolean) => asked.push(playing) })
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  const hide = () => document.dispatchEvent(new Event('visibilitychange'))
  // The page is opened once hidden and once visible. As `asked` later holds a single true, neither
  // visit has claimed the background by itself.
  navigateTo('listening')
  hidden.mockReturnValue(false)
  navigateTo('home')
  navigateTo('listening')
  await press('.player .main')
  await vi.waitFor(() => expect(said).toHaveLength(1))
  hidden.mockReturnValue(true)
  // Changing the getter fires no event, so it is sent by hand.
  hide()
  expect(asked).toEqual([true])
  // The phone has taken the background away, and the page answers by giving it up: false follows
  // true.
  dispatchEvent(new CustomEvent('quillora:listening-background-interrupted', { detail: false }))
  expect(asked).toEqual([true, false])
  // Needed here because restoring the mocks after each test doesn't remove stubbed globals.
  vi.unstubAllGlobals()
})

it('stops when its time is over', async () => {
  navigateTo('listening')
  await press('[data-audio-action="timer"]')
  // The clock stands still, so the remaining time is exactly 15 minutes when it is read.
  const now = vi.spyOn(Date, 'now').mockReturnValue(1e12)
  await press('[data-audio-timer="15"]')
  await press('.player .main')
  expect(text('.player [role="status"]')).toBe('定时关闭 15 分钟后')
  // 15 × 60,000 ms is 900,000 ms, which puts the clock right on the end of the timer.
  now.mockReturnValue(1e12 + 15 * 60_000)
  await vi.waitFor(() => expect(said).toHaveLength(1))
  // Each try ends the current utterance, since play may have to come to such an end before it
  // stops. How many it takes is left open.
  await vi.waitFor(() => {
    finish()
    expect(text('.player [role="status"]')).toBe('定时已结束')
  })
  // The rest is about the choice in the sheet and runs on the real clock again.
  now.mockRestore()
  // Opens the sheet, reads which time is marked and closes it, so that the next press meets the
  // page.
  const chosen = async () => {
    await press('[data-audio-action="timer"]')
    const text = at('[data-audio-timer][aria-pressed="true"]')?.textContent?.trim()
    closeDialog()
    return text
  }
  // Just after the end no time is marked. Going on to the next word sets the choice back to none.
  expect(await chosen()).toBeUndefined()
  await press('[data-audio-action="next"]')
  expect(await chosen()).toBe('不开启')
})

it('asks for meanings as was marked before the words were chosen', async () => {
  navigateTo('audio-dictation')
  await press('[data-spelling-mode="meaning"]')
  // Choosing a scope comes between marking the mode and saving it. The mark has to outlast that
  // step, or the mode set beforehand would win.
  await press('[data-audio-scope="book"]')
  await press('[data-audio-action="save-spelling-mode"]')
  expect(at('.spelling .prompt .meaning')).toBeTruthy()
})

it('tells what a word means that sounds like another one, also in an own word book', async () => {
  const [one, other] = sampleBook(2) as StudyItem[]
  const own = { ipaUs: '', ipaUk: '', userWordbookId: 'own' }
  // The two sound alike, so hearing alone can't tell which is asked. The mode is left as it was,
  // and the meaning must still appear beside the sound.
  setStudyItems([
    { ...one, ...own, word: 'sea' },
    { ...other, ...own, word: 'see' },
  ])
  navigateTo('audio-dictation')
  await press('[data-audio-action="save-spelling-mode"]')
  await vi.waitFor(() => expect(at('.spelling .prompt .meaning')).toBeTruthy())
})

it('takes another word of the same meaning for right where nobody hears which one is asked', async () => {
  const [one, other] = sampleBook(2) as StudyItem[]
  // The same two meanings in different order, so a comparison of the whole text would not find
  // them equal.
  setStudyItems([
    { ...one, word: 'although', meaning: 'conj. 虽然；尽管' },
    { ...other, word: 'though', meaning: 'conj. 尽管；虽然' },
  ])
  navigateTo('audio-dictation')
  await press('[data-spelling-mode="meaning"]')
  await press('[data-audio-action="save-spelling-mode"]')
  // Either word may come first, so the test looks which is asked and answers with the other one.
  const asked = currentSpellingItem()!.word
  at<HTMLInputElement>('.spelling .answer input')!.value = asked === 'though' ? 'although' : 'though'
  // requestSubmit fires the submit event that the document's handler listens for; submit() would
  // not.
  at<HTMLFormElement>('.spelling .answer')!.requestSubmit()
  expect(text('.spelling .feedback')).toBe(`拼写正确！词书中是${asked}`)
})

it('keeps half a word over a reload, and on another device', async () => {
  // Whoever waits too long for the backend goes on without it; here it may be late.
  const { setTimeout: wait } = window
  const patience = vi.spyOn(window, 'setTimeout')
  // Only a wait of exactly 5000 ms is stretched, to a minute; every other timer keeps its time.
  patience.mockImplementation(((run: () => void, ms = 0) => wait(run, ms === 5000 ? 60_000 : ms)) as typeof setTimeout)
  navigateTo('audio-dictation')
  await press('[data-audio-action="save-spelling-mode"]')
  // Nothing is spelt yet: the run of another device would have to stay.
  await send()
  expect(await getOwnAudioTrainingProgress()).toEqual([])
  const field = () => at<HTMLInputElement>('.spelling .answer input')!
  // Setting the value fires no event, so it is sent by hand, and it must bubble to reach the
  // handler on the document.
  const type = (word: string) => {
    field().value = word
    field().dispatchEvent(new InputEvent('input', { bubbles: true }))
  }
  type('hal')
  // The first round is a reload: nothing has been sent, so the word comes from the device. The
  // second sends first and then erases the device, so it must come from the backend.
  for (const again of [{ knows: true }, {}]) {
    if (!again.knows) await send()
    await openDevice(again)
    navigateTo('audio-dictation')
    await vi.waitFor(() => expect(field()?.value).toBe('hal'))
  }
  // Looking at it was no change, however often: the first device isn't pushed aside.
  document.dispatchEvent(new Event('visibilitychange'))
  await loadCheckpoints()
  navigateTo('home')
  await send()
  // Revision 1 means that a single save arrived. Opening the run twice and looking at it again has
  // added none.
  expect(await getOwnAudioTrainingProgress()).toMatchObject([{ kind: 'dictation', revision: 1 }])
})

it('keeps a run whose first write found no room', async () => {
  const { put } = IDBObjectStore.prototype
  // A plain function, because it needs the store as `this`. Only writes to `sessions` fail; those
  // to other stores go through.
  const full = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: IDBObjectStore, ...row) {
    if (this.name === 'sessions') throw new DOMException('full', 'QuotaExceededError')
    return put.apply(this, row)
  })
  navigateTo('audio-dictation')
  await press('[data-audio-action="save-spelling-mode"]')
  // Waits until a write has really failed. If room were made earlier, the first write might
  // succeed and the test would prove nothing.
  await vi.waitFor(() => expect(full.mock.contexts.some(store => (store as IDBObjectStore).name === 'sessions')).toBe(true))
  // The real put now does the work, but the spy still records its calls, which the wait for "hal"
  // needs.
  full.mockImplementation(put)
  const field = () => at<HTMLInputElement>('.spelling .answer input')!
  field().value = 'hal'
  field().dispatchEvent(new InputEvent('input', { bubbles: true }))
  await vi.waitFor(() => expect(JSON.stringify(full.mock.calls)).toContain('"hal"'))
  full.mockRestore()
  // Nothing was sent in this test, so the word can only come from what the later write left on the
  // device.
  await openDevice({ knows: true })
  navigateTo('audio-dictation')
  await vi.waitFor(() => expect(field()?.value).toBe('hal'))
})

it('plays what is left when a word book was deleted', async () => {
  navigateTo('listening')
  // Serves as a wait: the page must have set up its run before its checkpoint can be read.
  await press('.player')
  const saved = checkpointOf('listening')!
  const [userWordbookId, revisionId, id] = Array.from({ length: 3 }, () => crypto.randomUUID())
  // Random ids, so no book is found for this entry. The key is built from the same ids as the
  // fields.
  const gone = {
    key: `unmatched:user:${userWordbookId}:${revisionId}:${id}`,
    contentType: 'unmatched' as const,
    id,
    userWordbookId,
    revisionId,
  }
  // One lost word and two that are left make a run of 2. With nothing left, a run of the five
  // words in study begins.
  for (const [entries, left] of [
    [[gone, ...saved.entries.slice(0, 2)], '1/2'],
    [[gone], '1/5'],
  ] as const) {
    // The run in memory is ended before the checkpoint is written, so that opening the page has to
    // restore it. `played` is needed too: a run of which nothing was heard gives way to the
    // present book.
    navigateTo('home')
    endTraining()
    saveCheckpoint('listening', { ...saved, entries: [...entries], progress: { played: true } })
    navigateTo('listening')
    await vi.waitFor(() => expect(text('.count b')).toBe(left))
  }
})

it('brings back a past day’s words of an own book on a device that has never seen it', async () => {
  const id = () => crypto.randomUUID()
  const book = { user_wordbook_id: id(), revision_id: id() }
  // The rows are made up here and saved in no book, so the backend can't supply these words from
  // one.
  const learned = ['zyx', 'wvu'].map(input_text =>
    entryStudyItemFromRow({ ...book, user_entry_id: id(), input_text, display_text: input_text, meaning_zh: '某' }),
  )
  navigateTo('audio-dictation')
  // startTraining refuses unless the page for its kind is open.
  await vi.waitFor(() => expect(at('.spelling')).toBeTruthy())
  await startTraining({ kind: 'dictation', items: learned })
  at<HTMLInputElement>('.spelling .answer input')!.value = 'hal'
  at('.spelling .answer input')!.dispatchEvent(new InputEvent('input', { bubbles: true }))
  await send()
  await openDevice()
  // Empties the device's store of study items as well. What comes back must have travelled with
  // the run.
  await withContentStore('study_items', 'readwrite', store => void store.clear())
  navigateTo('audio-dictation')
  // Place and text are compared together, so both must hold at the same moment.
  await vi.waitFor(() => expect([text('.count b'), at<HTMLInputElement>('.spelling .answer input')?.value]).toEqual(['1/2', 'hal']))
})

it('goes on with the day’s words of an own book that was saved anew meanwhile, each once', async () => {
  const book = { title: '我的', items: ['zyx', 'wvu'].map(input_text => ({ input_text, meaning_zh: '某' })) }
  const saved = await createPersonalWordbook({ ...book, requestId: crypto.randomUUID() })
  // Puts a revision's words in study and marks each as learnt now, which makes them the words of
  // the scope `today-new`.
  const study = async ({ wordbook_id, revision_id }: SavedWordbook) => {
    setStudyItems(userWordbookItems((await loadRevision(wordbook_id, revision_id)).record.data))
    for (const item of WORDS) setProgress(progressStateKey(item), completeInitialLearning(item, Date.now()))
  }
  await study(saved)
  state.ui.listeningSettings = { scope: 'today-new' }
  navigateTo('listening')
  await press('[data-audio-action="next"]')
  const { wordbook_id: wordbookId, revision_id: expectedRevisionId } = saved
  // The same two words under a new revision. `expectedRevisionId` names the revision it is built
  // on.
  const anew = await publishPersonalWordbookRevision({ ...book, requestId: crypto.randomUUID(), wordbookId, expectedRevisionId })
  await openDevice({ knows: true })
  await study(anew)
  navigateTo('listening')
  // The place stays on the second word, and the total is still 2: the old revision's words and the
  // new one's aren't counted beside each other.
  await vi.waitFor(() => expect(text('.count b')).toBe('2/2'))
})

it('goes on with a run of which something was played, and else begins with the present book', async () => {
  // Leaves and comes back, as a run is only looked at afresh when its page opens. Home comes first
  // because the page may be open already.
  const open = async () => {
    navigateTo('home')
    navigateTo('listening')
    await vi.waitFor(() => expect(at('.listening .count b')).toBeTruthy())
    return text('.count b')
  }
  expect(await open()).toBe('1/5')
  setStudyItems(sampleBook(3) as StudyItem[])
  // So far nothing was played, so the run of five gives way to the three words now in study.
  expect(await open()).toBe('1/3')
  await press('.player .main')
  await vi.waitFor(() => expect(said).toHaveLength(1))
  // Sent to the body and bubbling, as keys are heard on the document.
  const key = (name: string) => document.body.dispatchEvent(new KeyboardEvent('keydown', { key: name, bubbles: true }))
  key(' ')
  expect(text('.player [role="status"]')).toContain('已暂停')
  key('ArrowRight')
  setStudyItems(sampleBook(5) as StudyItem[])
  // Space paused and the arrow went on to the second word. The run was heard, so it keeps its
  // three words although the book has five now.
  expect(await open()).toBe('2/3')
})

it('takes up what was learnt since, and begins a new day with its own words, unless it still plays', async () => {
  const learn = (word: StudyItem) => {
    setProgress(progressStateKey(word), completeInitialLearning(word, Date.now()))
  }
  // Three words are learnt at first. The fourth joins the run later without moving its place,
  // which turns 2/3 into 2/4.
  for (const word of WORDS.slice(0, 3)) learn(word)
  state.ui.listeningSettings = { scope: 'today-new' }
  navigateTo('listening')
  await press('[data-audio-action="next"]')
  navigateTo('home')
  learn(WORDS[3])
  navigateTo('listening')
  await vi.waitFor(() => expect(text('.count b')).toBe('2/4'))
  await press('.player .main')
  navigateTo('home')
  // The spy still gives the real time while the argument is worked out, so the clock is set
  // exactly one day ahead.
  const tomorrow = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + DAY_MS)
  // Learnt under the new clock, so it is the only word of the new day.
  learn(WORDS[4])
  navigateTo('listening')
  // Play was never stopped, so the old day's run stays. After the pause, opening the page again
  // begins the new day's run with 1/1.
  expect(text('.count b')).toBe('2/4')
  await press('.player .main')
  navigateTo('home')
  navigateTo('listening')
  await vi.waitFor(() => expect(text('.count b')).toBe('1/1'))
  tomorrow.mockRestore()
})

it('goes on where another device has come to, though its page stayed open', async () => {
  /** The other device plays the word in this place. */
  const playElsewhere = async (index: number) => {
    // The backend must have this device's state first, because the other device's save names the
    // revision it follows.
    await send()
    const [{ payload, revision }] = await getOwnAudioTrainingProgress()
    // The key has to belong to the index, as a saved place holds both.
    const { key: currentKey } = checkpointOf('listening')!.entries[index]
    await saveAudioTrainingProgress('listening', { ...(payload as object), progress: { index, currentKey, played: true } }, revision)
  }
  navigateTo('listening')
  await press('[data-audio-action="next"]')
  navigateTo('home')
  await playElsewhere(3)
  navigateTo('listening')
  await vi.waitFor(() => expect(text('.count b')).toBe('4/5'))
  await playElsewhere(4)
  // The page is open, so only its look at the backend on becoming visible can bring the new place.
  document.dispatchEvent(new Event('visibilitychange'))
  await vi.waitFor(() => expect(text('.count b')).toBe('5/5'))

  // Another tab has only written on the device.
  const opened = indexedDB.open('quillora-audio-training-v1')
  await vi.waitFor(() => expect(opened.readyState).toBe('done'))
  const store = opened.result.transaction('sessions', 'readwrite').objectStore('sessions')
  const row = store.get(`${ann.id}:listening:place`)
  // Written from within the read's own handler, while the transaction is still open. Being dated a
  // second ahead makes this place the newer one.
  row.onsuccess = () => {
    const { entries } = checkpointOf('listening')!
    store.put({ ...row.result, changedAt: Date.now() + 1000, place: { index: 2, currentKey: entries[2].key, played: true } })
  }
  // The page may look only after the transaction is complete; before that the new place isn't
  // there for other readers.
  await new Promise(done => store.transaction.addEventListener('complete', done))
  opened.result.close()
  document.dispatchEvent(new Event('visibilitychange'))
  await vi.waitFor(() => expect(text('.count b')).toBe('3/5'))
})

it('goes on after a save whose answer was lost, also when the page was closed meanwhile', async () => {
  const { fetch } = globalThis
  navigateTo('listening')
  await press('[data-audio-action="next"]')
  // The request really goes out and only its answer is lost: the backend has saved, while the
  // device must take the save for failed.
  const line = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
    await fetch(...request)
    throw new TypeError('Failed to fetch')
  })
  await expect(send()).rejects.toThrow()
  line.mockRestore()
  await press('[data-audio-action="next"]')
  // The second step was taken after the failed save, so 3/5 has to come from the device.
  await openDevice({ knows: true })
  navigateTo('listening')
  await vi.waitFor(() => expect(text('.count b')).toBe('3/5'))
  await press('[data-audio-action="next"]')
  await send()
  const [{ payload }] = await getOwnAudioTrainingProgress()
  // The next step leads to index 3. The save must go through without a conflict, although the
  // backend holds a revision whose answer this device did not get.
  expect([hasConflict('listening'), payload]).toEqual([false, expect.objectContaining({ progress: expect.objectContaining({ index: 3 }) })])
})

it('makes way for what the learner may press', async () => {
  navigateTo('listening')
  await press('.player .main')
  navigateTo('home')
  const button = document.createElement('button')
  button.style.cssText = 'position: fixed; inset: 60px 0 auto auto; width: 120px; height: 80px'
  document.body.append(button)
  // Called by hand so that the dock takes its place with the button already there.
  syncDock()
  const { left, top, width, height } = button.getBoundingClientRect()
  // Three points on the button's diagonal, at 12, 60 and 108 px of its 120 px width. At each the
  // button must be the topmost element, so the dock covers none of them.
  for (const share of [0.1, 0.5, 0.9]) {
    expect(document.elementFromPoint(left + share * width, top + share * height)).toBe(button)
  }
  button.remove()
})
