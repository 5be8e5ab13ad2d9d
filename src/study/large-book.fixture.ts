/*
 * Leaves a large word book in the browser's database and times how fast a page opens and searches
 * it. `storeBook` has to run first; `openBook` then measures the loading in a new page, and
 * `search` types into the quick page, which needs the book that was loaded.
 */
import '../styles/rooms.css'
import { cloud } from '../cloud/cloud.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { type CloudProfile, state } from '../core/state.ts'
import { withContentStore } from '../core/store/content-cache.ts'
import { loadLibrary } from '../library/book.ts'
import { hydrateLibraryFromCache } from '../library/official/device-copy.ts'
import './browse/quick.css'
import { quickInputs, renderQuick } from './browse/quick-page.ts'

/**
 * One for each digit, all with different first letters, so different numbers give different words:
 * 12 becomes "0012", then "babacondi".
 */
const SYLLABLES = ['ba', 'con', 'di', 'fer', 'gra', 'ho', 'in', 'lo', 'men', 'tion']

function signIn() {
  openTestPage()
  state.cloudProfile = { id: 'ann', role: 'user' } as CloudProfile
}

/** Leaves a large book in the browser's database, as an earlier visit would. */
export async function storeBook(count: number) {
  const rows = Array.from({ length: count }, (_, i) => {
    const word = [...String(i).padStart(4, '0')].map(digit => SYLLABLES[Number(digit)]).join('')
    return {
      wordbook_code: 'ielts',
      sequence_order: i + 1,
      source_order: i + 1,
      word_id: crypto.randomUUID(),
      word_key: word,
      lemma: word,
      raw_word: word,
      raw_meaning: `n. 第${i}个词；名称\nv. 说出；命名`,
      ipa_us: `ˈ${word}ər`,
      ipa_uk: `ˈ${word}ə`,
    }
  })
  const book = { id: 'ielts', code: 'ielts', name: '雅思词汇', unique_count: count, metadata: {} }
  const answers: Record<string, object[]> = { wordbooks: [book], wordbook_active_sequence_items: rows }
  // The real loading and storing code runs on these rows; any other path gets an empty list.
  Object.assign(cloud, { pagedRest: async (path: string) => answers[path.split('?')[0]] ?? [], rest: async () => [] })
  signIn()
  await loadLibrary()
  // The store takes one after the other.
  await withContentStore('public_content', 'readwrite', () => undefined)
}

/** The time in which a new page has the book ready for study. */
export async function openBook() {
  signIn()
  const began = performance.now()
  // Without this a missing copy would count as a very fast opening.
  if (!(await hydrateLibraryFromCache())) throw new Error('The book was not found')
  return performance.now() - began
}

/** The time that each typed letter takes, with the new list laid out. */
export async function search(text: string) {
  state.route = 'quick'
  renderQuick()
  const field = document.getElementById('quickSearch') as HTMLInputElement
  const times: number[] = []
  // The empty field is measured too: "ba" gives three times, for "", "b" and "ba".
  for (let end = 0; end <= text.length; end++) {
    await new Promise(requestAnimationFrame)
    field.value = text.slice(0, end)
    const began = performance.now()
    quickInputs[0].run(field, new Event('input'))
    // Reading the size forces the layout at once, so its cost falls within the measured time.
    document.body.getBoundingClientRect()
    times.push(performance.now() - began)
  }
  return times
}
