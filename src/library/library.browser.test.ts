/*
 * Drives the library in a real browser page, from loading and choosing books to what the page then
 * shows. The signed-in tests share one account, and their set-up clears the account state and
 * opens a page that draws the books. The functions that reach the backend run as they are until a
 * test replaces one, mostly getWordbookEntries, to fail, to answer badly or to wait. Promises held
 * open this way let a test look at the state in the middle of a load. A smaller group does the
 * same for guests, whose files come through fetch.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { type Account, makeAccount } from '../../tests/support/accounts.ts'
import { signInAs } from '../cloud/cloud.fixture.ts'
import { cloud } from '../cloud/cloud.ts'
import { getPublishedWordbooks, getWordbookEntries } from '../cloud/content.ts'
import { content } from '../core/markup.ts'
import { render } from '../core/page/render.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { type CloudProfile, clearAccountState, runLearningResets, state } from '../core/state.ts'
import { CATALOG_TTL } from '../core/store/content-cache.ts'
import { BOOKS, libraryStatus, PHRASE_BOOKS, type PublishedBook, setBooks, setLibraryStatus, WORDS } from '../learning/current-book.ts'
import { followBook, loadLibrary, selectStudyBook } from './book.ts'
import { renderBooks } from './books-page.ts'
import { libraryCacheState } from './install.ts'
import { ensureBookCatalog, sortWordbooks } from './official/catalogue.ts'
import { hydrateLibraryFromCache } from './official/device-copy.ts'
import { loadGuestLibrary } from './official/guest.ts'
import { libraryCommands } from './page-parts.ts'
import { pages } from './room.ts'

// With spy the module's functions keep working and record their calls, so a test can replace one
// and leave the others as they are.
vi.mock('../cloud/content.ts', { spy: true })

/**
 * The cast lets a test name just the fields it is about; the code serves as the name unless rest
 * brings another.
 */
const book = (code: string, rest: object = {}) => ({ code, name: code, sort_order: 1, ...rest }) as PublishedBook

it('sorts books by exam, the core book first, under shorter names', () => {
  // The sort_order values work against the expected order: the MBA book has 0 and still comes last
  // because its exam isn't listed, and the extended CET-4 book has 1 but follows the core book
  // with 5.
  const sorted = sortWordbooks([
    book('mba', { name: 'MBA备考词汇', sort_order: 0 }),
    book('phrase_kaoyan_core', { name: '考研真题核心词组', sort_order: 9 }),
    book('phrase_cet4_extended', { name: '四级备考拓展词组' }),
    book('phrase_cet4_core', { name: '四级真题核心词组', sort_order: 5 }),
    book('gaokao', { name: '高考真题词汇' }),
  ])
  // Phrase books lose 真题 and 备考 from their names. The gaokao book keeps 真题 because its code has no
  // phrase_ prefix, and the unlisted MBA book keeps its name whole.
  expect(sorted.map(({ name }) => name)).toEqual(['高考真题词汇', '四级核心词组', '四级拓展词组', '考研核心词组', 'MBA备考词汇'])
})

describe('a signed-in learner', () => {
  let account: Account
  beforeEach(async () => {
    // Made for the first test and used again by the others of this group.
    account ??= await makeAccount()
    signInAs(account)
    clearAccountState()
    openTestPage({ books: { draw: renderBooks } })
    Object.assign(state, { cloudProfile: { id: account.id, role: 'user' } as CloudProfile, route: 'books' })
  })
  // Puts the real functions back and empties the call records, on which the tests that count calls
  // depend.
  afterEach(() => vi.resetAllMocks())

  // All white space goes, so expected texts are written without it: 离线查看 · 已缓存 is looked for as
  // 离线查看·已缓存.
  const text = () => (content().textContent ?? '').replace(/\s+/g, '')
  const toast = () => document.getElementById('toast')?.textContent
  // Runs the command directly, without a click on a drawn button. The quotes around the name keep
  // a longer action name from matching; where no command matches, nothing happens.
  const press = (action: string) => libraryCommands.find(({ on }) => on.includes(`"${action}"`))?.run(document.body, new Event('click'))

  it('finds the published books, opens one, and has it again without the backend', async () => {
    await loadLibrary()
    renderBooks()
    expect([libraryStatus, libraryCacheState, BOOKS.length > 1, PHRASE_BOOKS.length > 0]).toEqual(['ready', 'fresh', true, true])
    expect(content().querySelector('[aria-current] b')?.textContent).toBe(BOOKS.find(({ code }) => code === 'ielts')?.name)

    await selectStudyBook('phrase', 'phrase_cet4_core')
    // The count is taken from the first phrase book, so this needs phrase_cet4_core to be first in
    // the sorted list.
    expect([state.route, WORDS[0].contentType, WORDS.length]).toEqual(['quick', 'phrase', PHRASE_BOOKS[0].source_count])
    expect(state.pendingSync.settings).toEqual({})

    // From here on requests fail, so the words that come back must be from the device.
    vi.spyOn(cloud, 'request').mockRejectedValue(new TypeError('Failed to fetch'))
    state.quick.page = 2
    clearAccountState()
    Object.assign(state.library, { contentType: 'phrase' })
    // The array is filled from left to right: the first length is read before the copy is loaded,
    // the second after it.
    expect([WORDS.length, await hydrateLibraryFromCache(), WORDS.length, libraryStatus]).toEqual([
      0,
      true,
      PHRASE_BOOKS[0].source_count,
      'ready',
    ])
  })

  const row = { word_id: 'w1', lemma: 'isle', raw_meaning: 'n. 岛' }
  // Answers two page requests in turn and lets the real pagedRest put them together. The first
  // page has 1000 rows in the cases below, which makes it ask for a second, and that one fails or
  // isn't a list.
  function readPages(first: object[], second: unknown) {
    const pages = vi.spyOn(cloud, 'rest').mockResolvedValueOnce(first)
    if (second instanceof Error) pages.mockRejectedValueOnce(second)
    else pages.mockResolvedValueOnce(second)
    return cloud.pagedRest<object>('book')
  }
  const failing = (answer: () => Promise<object[]>) => vi.mocked(getWordbookEntries).mockImplementation(answer as never)

  // Each case gives the end of the test's name, the backend's behaviour and the reason the learner
  // reads.
  it.each<[string, () => Promise<object[]>, string]>([
    ['is out of reach', () => Promise.reject(new TypeError('Failed to fetch')), '网络连接失败，请检查网络后重试'],
    ['fails in the middle', () => readPages(Array(1000).fill(row), new Error('502 Bad Gateway')), '请稍后重试'],
    ['answers nonsense in the middle', () => readPages(Array(1000).fill(row), '<html>'), '服务器的回答不完整，请重试'],
    ['has a damaged row', async () => [row, { word_id: 'w2' }], '词书数据不完整，继续使用本机的版本'],
    ['has lost the words', async () => [], '当前词书没有可用词条'],
  ])('keeps the last good copy when the backend %s, and says so', async (_, answer, message) => {
    await loadLibrary()
    const items = WORDS
    const failure = failing(answer)
    press('refresh-vocabulary-cache')
    await expect.poll(toast).toBe(`更新失败：${message}`)
    // Installing items builds a new array, so the same array shows that the words weren't touched,
    // not merely that equal ones came back.
    expect([WORDS === items, libraryStatus, libraryCacheState]).toEqual([true, 'ready', 'offline'])
    expect(text()).toContain('离线查看·已缓存')

    // The reset brings the real function back. It delivers the rows already in use, so the state
    // turns fresh while the array stays the same.
    failure.mockReset()
    press('refresh-vocabulary-cache')
    await expect.poll(() => libraryCacheState).toBe('fresh')
    expect(WORDS).toBe(items)
  })

  it('can try again when a book could not be read at all; what is sound of it is better than nothing', async () => {
    const failure = failing(() => Promise.reject(new TypeError('Failed to fetch')))
    // No other test here opens this book, so there is no copy on the device to fall back on.
    state.library.selectedBookCode = 'zhongkao'
    await expect(loadLibrary(true)).rejects.toThrow()
    expect([state.route, libraryStatus, WORDS.length]).toEqual(['books', 'error', 0])
    expect(text()).toContain('词书加载失败网络连接失败，请检查网络后重试')
    // The same kind of answer is refused above, where a good copy exists. Here there is none, so
    // the sound row is used and w2, which has no lemma, is left out.
    failure.mockImplementation((async () => [row, { word_id: 'w2' }]) as never)
    press('retry-library')
    await expect.poll(() => WORDS.map(({ word }) => word)).toEqual(['isle'])
    expect(libraryStatus).toBe('ready')
  })

  it('brings the book by itself once the line is back, when there is none', async () => {
    // As after a minute and a half of silence.
    const failure = failing(() => Promise.reject(new Error('网络太慢，请稍后重试')))
    state.library.selectedBookCode = 'gaokao'
    await expect(loadLibrary(true)).rejects.toThrow()
    // Nothing is pressed after this: the next attempt has to start by itself.
    failure.mockImplementation((async () => [row]) as never)
    await vi.waitFor(() => expect([libraryStatus, WORDS.length]).toEqual(['ready', 1]))
    expect(text()).not.toContain('词书加载失败')
  })

  it('keeps the book in use until the one that was chosen on another device is there', async () => {
    await loadLibrary()
    let arrive = (_: object[]) => {}
    // Holds the answer back. The real resolver is put in arrive when the mock is called, so a test
    // must wait for that call before it uses arrive.
    failing(() => new Promise(resolve => (arrive = resolve)))
    state.route = 'home'
    // Changes the settings alone, as a choice from another device does; state.library still names
    // the book in use, and followBook has to bring the two together.
    Object.assign(state.settings, { selectedBookCode: 'cet6', changedAt: { selectedBookCode: 1 } })
    const following = followBook()
    await expect.poll(() => vi.mocked(getWordbookEntries).mock.calls.length).toBe(1)
    // While the answer is out, both the words and the selected code stay with the old book.
    expect([libraryStatus, WORDS.length > 1, state.library.selectedBookCode]).toEqual(['ready', true, 'ielts'])
    arrive([row])
    await following
    expect([libraryStatus, WORDS.length, state.library.selectedBookCode]).toEqual(['ready', 1, 'cet6'])
  })

  it('keeps the book in use until the other one is there', async () => {
    await loadLibrary()
    const items = WORDS
    let fail = (_: Error) => {}
    failing(() => new Promise((_, reject) => (fail = reject)))
    const opening = selectStudyBook('word', 'cet4')
    // Checked before anything is awaited: the spinner sits in the button of the book being opened,
    // and the status doesn't leave ready.
    expect([libraryStatus, content().querySelector('.spinner')?.closest('button')?.dataset.selectBook]).toEqual(['ready', 'cet4'])
    await expect.poll(() => vi.mocked(getWordbookEntries).mock.calls.length).toBe(1)
    fail(new TypeError('Failed to fetch'))
    // A failed choice ends in a toast, not in a rejection, so this await must not throw.
    await opening
    expect(toast()).toBe('词书加载失败：网络连接失败，请检查网络后重试')
    expect([WORDS === items, libraryStatus, state.library.selectedBookCode, state.settings.selectedBookCode]).toEqual([
      true,
      'ready',
      'ielts',
      'ielts',
    ])
    expect(content().querySelector('.spinner')).toBeNull()
  })

  it('shows the device’s copy while a newer one is on its way, and keeps the place', async () => {
    await loadLibrary()
    state.quick.page = 2
    let arrive = (_: object[]) => {}
    failing(() => new Promise(resolve => (arrive = resolve)))
    // Comes back as soon as the device's copy is shown; the newer rows are still held open by the
    // mock.
    await loadLibrary(true, { refresh: true })
    expect([WORDS.length > 100, libraryCacheState]).toEqual([true, 'refreshing'])
    await expect.poll(() => vi.mocked(getWordbookEntries).mock.calls.length).toBe(1)
    arrive([row])
    await expect.poll(() => WORDS.map(({ word }) => word)).toEqual(['isle'])
    // The page number stays 2 because the new rows belong to the same key. For another book it
    // would go back to 0.
    expect([libraryCacheState, state.quick.page]).toEqual(['fresh', 2])
  })

  it('takes over the copy of an older version, and replaces it when it is damaged', async () => {
    const older = { contentType: 'word', bookCode: 'older', sequenceMode: 'smart', books: [], savedAt: 1 }
    const open = async (rows: unknown[]) => {
      localStorage.setItem('quillora_vocab_cache_v1', JSON.stringify({ ...older, rows }))
      // The second value shows whether the old entry is gone from the text storage: null means it
      // was moved or dropped.
      return [await hydrateLibraryFromCache(), localStorage.getItem('quillora_vocab_cache_v1')]
    }
    state.library.selectedBookCode = 'older'
    expect([await open([row]), WORDS.length]).toEqual([[true, null], 1])

    // Saved just now, so age can't be the reason why this copy is replaced below.
    Object.assign(older, { bookCode: 'cet4', savedAt: Date.now() })
    state.library.selectedBookCode = 'cet4'
    // The list isn't empty, so it is carried over and the old entry removed. Its null row then
    // makes readRows give up, and nothing is shown.
    expect(await open([null])).toEqual([false, null])
    await loadLibrary(true)
    expect([libraryStatus, WORDS.length > 100]).toEqual(['ready', true])
  })

  it('opens only the book that was chosen last', async () => {
    const first = selectStudyBook('word', 'cet4')
    // The second choice is made while the first is still loading, and must win whichever answer
    // comes first.
    await Promise.all([first, selectStudyBook('word', 'ielts')])
    expect([state.route, WORDS[0].bookCode, state.settings.selectedBookCode]).toEqual(['quick', 'ielts', 'ielts'])
  })

  it('leaves alone the own book that was taken up while another one was on its way', async () => {
    await loadLibrary()
    let arrive = (_: object[]) => {}
    failing(() => new Promise(resolve => (arrive = resolve)))
    const opening = selectStudyBook('word', 'postgrad')
    await expect.poll(() => vi.mocked(getWordbookEntries).mock.lastCall?.[0]?.code).toBe('postgrad')
    const own = { activeUserWordbookId: 'own', activeUserRevisionId: 'r1' }
    // Takes up an own book while postgrad is still loading. The late answer must not clear these
    // two ids.
    Object.assign(state.library, own)
    arrive([row])
    await opening
    expect(state.library).toMatchObject(own)
  })

  it('reads the own books again when the history begins anew under the open list', async () => {
    const none = () => expect.poll(text).toContain('还没有我的词书')
    state.library.wordbookSection = 'personal'
    renderBooks()
    await none()
    // Resets the learning state while the list is on the page; the next drawing has to load the
    // list again and not wait for an earlier load.
    runLearningResets()
    renderBooks()
    await none()
  })

  it('shows the published books also where a word book of the learner was there before them', async () => {
    openTestPage({ books: pages.books })
    state.route = 'books'
    // An empty catalogue with the status ready is what an own book leaves when it is shown first.
    // The status alone must not pass for a loaded catalogue.
    setBooks([])
    setLibraryStatus('ready')
    render()
    expect(text()).not.toContain('雅思核心词汇')
    await expect.poll(text).toContain('雅思核心词汇')
  })

  it('has the published books of the day before while the line is silent', async () => {
    await loadLibrary()
    // Without this ensureBookCatalog would return at once, as there are books already.
    setBooks([])
    const tomorrow = Date.now() + 4 * CATALOG_TTL
    vi.spyOn(Date, 'now').mockReturnValue(tomorrow)
    // A promise that never settles stands for the silent line. The stored catalogue, four times
    // its allowed age, has to be used once the wait for news runs out.
    vi.mocked(getPublishedWordbooks).mockReturnValue(new Promise(() => {}))
    expect([await ensureBookCatalog('word'), BOOKS.length > 1]).toEqual([true, true])
  })
})

describe('a guest', () => {
  // Keyed by the part of the address after guest-library/. The phrase book is in the index but has
  // no file of its own.
  const files: Record<string, unknown> = {
    'index.json': { books: [book('cet4', { id: 'b1' })], phraseBooks: [book('phrase_cet4_core', { id: 'b2' })] },
    'word-cet4.json': { rows: [{ word_id: 'w1', lemma: 'isle' }] },
  }

  it('reads the books beside the page, and without a network those from the last time', async () => {
    clearAccountState()
    openTestPage({ books: { draw: renderBooks } })
    const network = vi.spyOn(window, 'fetch').mockImplementation(async url => Response.json(files[String(url).split('guest-library/')[1]]))
    await loadGuestLibrary()
    expect([libraryStatus, WORDS[0].word, state.library.selectedBookCode]).toEqual(['ready', 'isle', 'cet4'])

    network.mockRejectedValue(new TypeError('Failed to fetch'))
    await loadGuestLibrary(true)
    expect(libraryStatus).toBe('ready')
    // This book was not read while the network was there, so opening it fails, and the word book
    // stays in use.
    await selectStudyBook('phrase', 'phrase_cet4_core')
    expect([libraryStatus, WORDS[0].word, document.getElementById('toast')?.textContent]).toEqual([
      'ready',
      'isle',
      '词书加载失败：网络连接失败，请检查网络后重试',
    ])
  })
})
