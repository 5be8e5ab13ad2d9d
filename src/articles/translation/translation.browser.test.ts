/*
 * Runs whole translations against the store and the article list, with only the answers of the
 * model made up. Each test saves an article, loads the list, translates, and then reads the stored
 * article back. The requests are numbered from 1 within a test, and `meanwhile` uses that number
 * to let something happen while one is under way: a lost connection, an edit, a deletion or a
 * stop. `asked` records what was sent, including requests that then fail.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { type Account, makeAccount } from '../../../tests/support/accounts.ts'
import { translateArticle as ask } from '../../cloud/ai/ai.ts'
import { signInAs } from '../../cloud/cloud.fixture.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { type CloudProfile, clearAccountState, state } from '../../core/state.ts'
import type { ArticleInput } from '../article.ts'
import { articleById, load } from '../list.ts'
import { articleWork } from '../reading/works.ts'
import * as store from '../store.ts'
import { stopTranslation, translateArticle } from './translation.ts'

vi.mock('../../cloud/ai/ai.ts', { spy: true })

let ann: Account
const asked: { text: string; id: string | undefined }[] = []
/** What happens when the piece with this number is asked for; its answer comes all the same, unless this fails. */
let meanwhile: Record<number, () => unknown> = {}

beforeEach(async () => {
  openTestPage()
  clearAccountState()
  ann = await makeAccount()
  signInAs(ann)
  state.cloudProfile = { id: ann.id, role: 'user' } as CloudProfile
  asked.length = 0
  meanwhile = {}
  // Puts a made-up answer in place of the real request, which the spy alone would let through.
  vi.mocked(ask).mockImplementation(async (text, { operationId: id } = {}) => {
    asked.push({ text: text.slice(0, 1), id })
    // The request is recorded first, so its number is the length of the list, and one that fails
    // here still counts as sent.
    await meanwhile[asked.length]?.()
    const pairs = text
      .trim()
      .split(/\n+/)
      .map(en => ({ en, zh: `译${en[0]}` }))
    const content = pairs.map(({ zh }) => zh).join('\n')
    return { content, provider: 'p', model: 'm', alignment: 'sentence-v1', sentencePairs: pairs, paragraphPairs: pairs }
  })
})

/**
 * 7001 characters: two of them exceed the 8000 of one piece, so each paragraph is a request of its
 * own.
 */
const paragraph = (letter: string) => `${letter.repeat(7000)}.`
async function open(input: ArticleInput = { content: ['a', 'b', 'c'].map(paragraph).join('\n') }) {
  const { id } = await store.save(ann.id, { title: 'Three', ...input })
  await load(true)
  return id
}
/**
 * Takes the article from the loaded list, not from the store, so it can be behind what is stored.
 */
const translate = (id: string) => {
  const work = articleWork(articleById(id)!)
  return translateArticle(work, work.sections)
}
const stored = async (id: string) => (await store.get(ann.id, id))!
const lost = () => {
  throw new TypeError('Failed to fetch')
}

test('a translation that breaks off goes on where it stopped, and sends nothing twice', async () => {
  const id = await open()
  meanwhile = { 2: lost }
  expect(await translate(id)).toBe(false)
  // The piece that failed is stored too, without content, which keeps its id for the next attempt.
  expect((await stored(id)).translationBatches.map(({ content }) => content)).toEqual(['译a', ''])
  // Somebody else has written meanwhile, but not into the text.
  meanwhile = { 3: () => store.toggleFavorite(ann.id, id) }
  expect(await translate(id)).toBe(true)
  expect(asked.map(({ text }) => text)).toEqual(['a', 'b', 'b', 'c'])
  // The piece is asked for again under the same id, so four requests have three ids.
  expect(asked[2].id).toBe(asked[1].id)
  expect(new Set(asked.map(one => one.id)).size).toBe(3)
  // The pieces are gone once the translation is complete, and the change made during the third
  // request has survived.
  expect(await stored(id)).toMatchObject({ translation: '译a\n\n译b\n\n译c', translationBatches: [], favorite: true })
})

test('an answer that doesn’t fit the text is asked for anew, under another id', async () => {
  const id = await open({ content: 'One.' })
  // Pairs for another text. This single answer bypasses the usual one, so the request isn't in
  // `asked` and its id has to be read from the calls of the mock.
  vi.mocked(ask).mockResolvedValueOnce({
    content: '二',
    provider: '',
    model: '',
    alignment: 'sentence-v1',
    sentencePairs: [{ en: 'Two.', zh: '二' }],
    paragraphPairs: [{ en: 'Two.', zh: '二' }],
  })
  expect(await translate(id)).toBe(false)
  const [[, refused]] = vi.mocked(ask).mock.calls.slice(-1)
  expect(await translate(id)).toBe(true)
  // The first entry in `asked` is the second attempt.
  expect(asked[0].id).not.toBe(refused?.operationId)
})

test('what was edited, deleted or stopped meanwhile is left alone', async () => {
  const edited = await open({ content: 'One.' })
  // Numbers run on through this test: the edit comes during request 1, the deletion during 2, the
  // stop during 3.
  meanwhile = { 1: async () => store.save(ann.id, { ...(await stored(edited)), content: 'Another one.' }) }
  expect(await translate(edited)).toBe(false)
  expect(await stored(edited)).toMatchObject({ content: 'Another one.', translation: '' })

  // In another tab the learner has typed a translation before this one was asked for.
  const typed = await open({ content: 'One.' })
  // Only the store learns of this; the list still has the article without a translation.
  await store.save(ann.id, { ...(await stored(typed)), translation: '一。' })
  expect(await translate(typed)).toBe(false)
  expect(await stored(typed)).toMatchObject({ translation: '一。' })
  // Now it is on the page, with the question.
  expect(articleById(typed)).toMatchObject({ translation: '一。' })
  // Still the one request from the edited article: for the typed translation nothing was sent.
  expect(asked).toHaveLength(1)

  const deleted = await open({ content: 'One.' })
  meanwhile = { 2: () => store.remove(ann.id, deleted) }
  expect(await translate(deleted)).toBe(false)
  expect(await store.get(ann.id, deleted)).toBeNull()

  const stopped = await open()
  meanwhile = { 3: () => stopTranslation(stopped) }
  expect(await translate(stopped)).toBe(false)
  // Stopped during the first of three pieces, so the other two are never asked for.
  expect(asked).toHaveLength(3)
})

test('a chapter that is translated changes its article’s whole text and no other chapter', async () => {
  const id = await open({
    content: '…',
    chapters: [
      { title: 'I', content: '他来了。', translation: '' },
      { title: 'II', content: 'Two.', translation: '二。' },
    ],
  })
  vi.mocked(ask).mockResolvedValueOnce({
    content: 'He came.',
    provider: '',
    model: '',
    alignment: 'sentence-v1',
    sentencePairs: [{ en: 'He came.', zh: '他来了。' }],
    paragraphPairs: [{ en: 'He came.', zh: '他来了。' }],
  })
  const work = articleWork(articleById(id)!)
  // Only the first chapter is handed over.
  expect(await translateArticle(work, work.sections.slice(0, 1))).toBe(true)
  // The Chinese text has moved to the translation and the English one taken its place. The second
  // chapter keeps both its texts, and the article's own are put together from the chapters.
  expect(await stored(id)).toMatchObject({
    content: '## I\nHe came.\n\n## II\nTwo.',
    translation: '## I\n他来了。\n\n## II\n二。',
    chapters: [{ translatedFromLanguage: 'zh' }, { content: 'Two.', translatedFromLanguage: '' }],
  })
})
