/*
 * Makes up a learner's stored state in Node, then writes it into the page's localStorage and
 * IndexedDB in one call. Session, profile and state share one new id, and the cached rows belong
 * to the book that the settings select. Both stores belong to an origin, so the page has to be on
 * the site before this runs.
 */
import type { Page } from 'playwright'
import { sampleBook } from '../../src/engine/book.fixture.ts'

/** A book of made-up words, as the backend sends it. */
const bookRows = (count: number) =>
  sampleBook(count).map(({ contentId, word, meaning, sourceOrder }) => ({
    wordbook_code: 'ielts',
    sequence_order: sourceOrder,
    source_order: sourceOrder,
    word_id: contentId,
    word_key: word,
    lemma: word,
    raw_word: word,
    raw_meaning: meaning,
    ipa_us: `ˈ${word}ər`,
    ipa_uk: `ˈ${word}ə`,
  }))

export interface Learner {
  /** How many words the book has. */
  words: number
  dailyNew: number
  /** How many of its last words were learnt on earlier days. */
  learnt?: number
}

/**
 * Leaves in the browser what an earlier visit of a signed-in learner would have left there: the account, a book, old progress.
 * The page must show some file of the site, not the application.
 */
export async function leaveLearner(page: Page, { words, dailyNew, learnt = 0 }: Learner) {
  const owner = crypto.randomUUID()
  const encoded = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url')
  // `exp` counts seconds, unlike the millisecond times below, and lies far ahead so that the
  // session doesn't look expired.
  const token = encoded({ sub: owner, exp: 4_102_444_800 })
  const profile = { id: owner, role: 'user', email: 'lin@example.com', display_name: '林晓', avatar_url: null }
  const before = Date.now() - 5 * 86_400_000
  const progress = Object.fromEntries(
    Array.from({ length: learnt }, (_, i) => {
      // Counts back from the end: with 10 words and 3 learnt, these are word-9, word-8 and word-7,
      // and the first seven stay new.
      const wordId = `word-${words - 1 - i}`
      const passed = { day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true }
      const clocks = { firstStudied: before, lastReviewed: before, lastAttemptAt: before, updatedAt: before }
      // 9e9 ms is about 104 days, so none of these words is due for review yet.
      return [
        `id:${wordId}`,
        { contentId: wordId, contentType: 'word', ...passed, ...clocks, reviewStage: 4, nextDue: Date.now() + 9e9, reviewCount: 5 },
      ]
    }),
  )
  const book = { id: 'ielts', code: 'ielts', name: '雅思词汇', unique_count: words, metadata: {}, is_active: true, sort_order: 1 }
  const data = { contentType: 'word', bookCode: 'ielts', sequenceMode: 'smart', books: [book], phraseBooks: [], rows: bookRows(words) }
  // The function runs in the browser and can't see variables from here: all it needs goes in as
  // its argument.
  await page.evaluate(
    async ({ session, state, record }) => {
      localStorage.quillora_supabase_session_v1 = JSON.stringify(session)
      localStorage.quillora_state = JSON.stringify(state)
      // The stores are made only if the database is missing or older than version 3.
      const opening = indexedDB.open('quillora_content_v6', 3)
      const database = await new Promise<IDBDatabase>((done, fail) => {
        opening.onupgradeneeded = () => {
          for (const [store, keyPath] of [
            ['word_details', 'wordId'],
            ['study_items', 'cacheKey'],
            ['public_content', 'cacheKey'],
          ]) {
            opening.result.createObjectStore(store, { keyPath })
          }
        }
        opening.onsuccess = () => done(opening.result)
        opening.onerror = () => fail(opening.error)
      })
      const transaction = database.transaction('public_content', 'readwrite')
      transaction.objectStore('public_content').put(record)
      // `put` only queues the record. Without this wait, the caller could leave the page before it
      // is stored.
      await new Promise(done => {
        transaction.oncomplete = done
      })
      // A connection left open would block a later upgrade or deletion of the database.
      database.close()
    },
    {
      session: { access_token: `e30.${token}.x`, refresh_token: 'r', user: { id: owner } },
      state: {
        accessMode: 'auth',
        cloudProfile: profile,
        cloudOwnerId: owner,
        progress,
        settings: { dailyNew, selectedBookCode: 'ielts' },
        ui: { lastFullSyncAt: Date.now() },
      },
      record: { cacheKey: 'book:word:ielts:smart', schemaVersion: 1, contentVersion: 'v1', cachedAt: Date.now(), data },
    },
  )
  return owner
}
