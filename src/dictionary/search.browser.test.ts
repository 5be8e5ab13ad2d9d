/*
 * Runs the real lookup over a small loaded book, while each test decides what the backend and the
 * offline dictionary answer. Most expectations concern the one merged list: its order, which entry
 * stands for a word, and whose meaning it shows. Others concern the `offline` mark, the error when
 * nothing is found, and the lists that follow one another while somebody types. Book and answers
 * are set anew before each test, so a test only states where it differs.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import * as content from '../cloud/content.ts'
import type { StudyItem } from '../engine/types.ts'
import { setStudyItems } from '../learning/current-book.ts'
import type { DictionarySearchResult } from './hits.ts'
import { type DictionarySearchResponse, mergeDictionaryResults, searchGlobalDictionary } from './search.ts'
import * as searchPack from './search-pack.ts'

vi.mock('../cloud/content.ts', { spy: true })
vi.mock('./search-pack.ts', { spy: true })
const server = vi.mocked(content.searchDictionary)
const pack = vi.mocked(searchPack.search)

const hit = (word: string, match_score: number, more: Partial<DictionarySearchResult> = {}): DictionarySearchResult => ({
  result_key: `x:${word}`,
  content_type: 'word',
  word_id: null,
  phrase_id: null,
  target_key: word,
  display_text: word,
  meaning_zh: '词',
  ipa_us: '',
  ipa_uk: '',
  source_label: '',
  match_score,
  ...more,
})
/**
 * `search_pack` is what the merge looks at: the place of such a hit decides among equals, and its
 * meaning may replace a shorter one.
 */
const inPack = (word: string, score: number, meaning_zh = '词') =>
  hit(word, score, { result_key: `pack:word:${word}`, meaning_zh, search_pack: true })
const item = (word: string, meaning: string, more: Partial<StudyItem> = {}): StudyItem => ({
  contentType: 'word',
  contentId: word,
  word,
  normalizedLemma: word,
  meaning,
  sourceOrder: 1,
  bookName: '高考',
  ...more,
})
const words = ({ results }: DictionarySearchResponse) => results.map(found => found.display_text)

// By default both sources answer with nothing, so hits can only come from these five items.
// Warnings are silenced because a failing pack is logged and not thrown.
beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue()
  server.mockReset().mockResolvedValue([])
  pack.mockReset().mockResolvedValue([])
  setStudyItems([
    item('come', 'v. 来；来到'),
    item('abandon', 'v. 抛弃'),
    item('welcome', 'v. 欢迎'),
    item('arrive', 'v. 到达；来临'),
    item('take off', '起飞', { contentType: 'phrase', phraseKey: 'p1' }),
  ])
})

test('hits of all sources are one list, and each word is there once', async () => {
  server.mockResolvedValue([hit('come', 0), hit('comet', 10, { result_key: 'word:1', word_id: '1', meaning_zh: 'n. 彗星' })] as never)
  // “comet” keeps the backend's entry, but the pack's meaning contains the backend's “n. 彗星” and
  // says more, so that text is taken over.
  pack.mockResolvedValue([inPack('come', 0), inPack('comet', 10, 'n. 彗星；扫帚星'), inPack('comb', 80)])
  const found = await searchGlobalDictionary(' Come ')
  expect([words(found), found.offline]).toEqual([['come', 'comet', 'welcome', 'comb'], false])
  // The backend's entry with the pack's fuller meaning.
  expect(found.results[1]).toMatchObject({ result_key: 'word:1', word_id: '1', meaning_zh: 'n. 彗星；扫帚星' })
  expect(words(await searchGlobalDictionary('来'))).toContain('arrive')
  // All three have the score 80, so only their places in the pack, 0, 1 and 2, can give the
  // expected order.
  pack.mockResolvedValue([inPack('the', 80), inPack('ten', 80), inPack('eh', 80)])
  server.mockResolvedValue([])
  expect(words(await searchGlobalDictionary('teh'))).toEqual(['the', 'ten', 'eh'])
  // “LAMP” has the same target key as the first word and falls together with it, which leaves one
  // word and one phrase.
  const lamps = (meaning_zh: string) => [
    hit('lamp', 0),
    hit('lamp', 1, { content_type: 'phrase', meaning_zh }),
    hit('LAMP', 5, { target_key: 'lamp' }),
  ]
  // The phrase stays as long as its meaning differs from the word's. With “词” both rows would read
  // “lamp 词”, and the phrase is dropped.
  expect([mergeDictionaryResults(lamps('上涨')).length, mergeDictionaryResults(lamps('词')).length]).toEqual([2, 1])
  expect(mergeDictionaryResults(Array.from({ length: 40 }, (_, i) => hit(`w${i}`, i)))).toHaveLength(24)
})

test('a lookup tells all that a word or phrase means, whatever the book teaches', async () => {
  setStudyItems([item('power', 'n. 力量；电力'), item('make up', '化妆', { contentType: 'phrase' })])
  const told = async (query: string) => (await searchGlobalDictionary(query)).results[0].meaning_zh
  // Neither expected text is in the book; the merge puts it in from the lookup senses, for which a
  // search without streaming waits.
  expect([await told('power'), await told('make up')]).toEqual([expect.stringContaining('权力'), expect.stringContaining('编造')])
})

test('other forms find the items of the loaded book', async () => {
  expect((await searchGlobalDictionary('arrives')).results).toMatchObject([
    { result_key: 'local:word:arrive', match_score: 60, source_label: '高考' },
  ])
  // They stand before a word that is mostly their form.
  setStudyItems([item('left', 'adj. 左边的'), item('leave', 'v. 离开')])
  // “left” fits its own item exactly, yet “leave” has to come first.
  expect(words(await searchGlobalDictionary('left'))).toEqual(['leave', 'left'])
})

test('a word with a rare sense shows the same whoever found it', async () => {
  server.mockResolvedValue([hit('abandon', 0, { meaning_zh: 'v. 抛弃' })] as never)
  const { results } = await searchGlobalDictionary('abandon')
  expect(results[0]!.meaning_zh).toMatch(/^n\. 僻：放纵，狂放\nv\. 放弃；/)
})

test('without the backend the device answers, and only with nothing at all the search fails', async () => {
  server.mockRejectedValue(new Error('请重新登录'))
  pack.mockRejectedValue(new Error('本地查词超时，请重试'))
  const found = await searchGlobalDictionary('come')
  expect([words(found), found.offline]).toEqual([['come', 'welcome'], true])
  // No source has “xyz”, so the backend's failure is thrown. The pack's own error was turned into
  // an empty list before and never gets here.
  await expect(searchGlobalDictionary('xyz')).rejects.toThrow('请重新登录')
})

test('who types sees the first hits at once and every better list after them', async () => {
  let answer = (_: never) => {}
  // Holds the backend's answer back until `answer` is called, so that the lists before it can be
  // looked at.
  server.mockReturnValue(new Promise(resolve => (answer = resolve)))
  pack.mockResolvedValue([inPack('comb', 10)])
  const shown: string[][] = []
  const options = { streamLocal: true, onUpdate: (update: DictionarySearchResponse) => shown.push(words(update)) }
  const first = await searchGlobalDictionary('come', options)
  expect([words(first), first.pending]).toEqual([['come', 'welcome'], true])
  // The pack answers in a later turn, after the first list was returned, so this has to wait for
  // the update.
  await expect.poll(() => shown.at(-1)).toEqual(['come', 'comb', 'welcome'])
  answer([hit('comet', 10)] as never)
  const last = await first.followUp!
  // “comb” and “comet” both score 10; “comb” is first because the pack has it at place 0, while a
  // word that the pack lacks counts as 24.
  expect([words(last), last.offline]).toEqual([['come', 'comb', 'comet', 'welcome'], false])

  // Nothing on the device: the answer waits for the last source.
  const late = await searchGlobalDictionary('xyz', options)
  // The backend's promise is resolved by now and its turn comes before the pack's, so the first
  // list has “comet” alone; “comb” can only follow as an update.
  expect([words(late), late.pending]).toEqual([['comet'], true])
  server.mockRejectedValue(new Error('离线'))
  pack.mockResolvedValue([])
  // With no hits no list is ever shown, so the promise stays open until all sources are done and
  // then fails with the backend's error.
  await expect(searchGlobalDictionary('xyz', options)).rejects.toThrow('离线')
})
