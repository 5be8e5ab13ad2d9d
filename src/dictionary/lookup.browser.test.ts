/*
 * Runs the lookup of a word from the tapped button or the typed text to the opened entry, in a
 * real page with a learner whose book holds a few words. The cloud, the backend search and the
 * offline pack are spied on, and before each test they are set to know nothing, so a test states
 * only the answers it needs. The tests share those spies, the open book in `WORDS` and the global
 * `state`, all of which the setup prepares anew. Results are read from returned items, from the
 * sheet's markup or from the recorded calls.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import * as ai from '../cloud/ai/ai.ts'
import * as content from '../cloud/content.ts'
import { AppError } from '../cloud/errors.ts'
import { element, html } from '../core/markup.ts'
import { followPresses } from '../core/page/press.ts'
import { state } from '../core/state.ts'
import type { StudyItem } from '../engine/types.ts'
import { WORDS } from '../learning/current-book.ts'
import { exampleSentenceMarkup } from '../study/card/word-markup.ts'
import { studyContentForQueueItem } from '../study/content/content.ts'
import { currentStudyItem } from '../study/session.ts'
import { openLearner } from '../study/study.fixture.ts'
import { exampleLookupCommands, showExampleWordLookup } from './example-lookup.ts'
import { lookupExampleWord } from './find-word.ts'
import type { DictionarySearchResult } from './hits.ts'
import { lookupHistory, rememberLookup } from './lookup-history.ts'
import { open, steadyRows } from './lookup-sheet.ts'
import { isCapital, isName } from './names.ts'
import { resolveGlobalDictionaryResult } from './resolve.ts'
import * as search from './search.ts'
import * as searchPack from './search-pack.ts'
import { offerTranslation, translationCommands } from './word-translation.ts'

// With `spy` the modules keep their exports, wrapped so that a test can replace one answer or
// count its calls. Vitest lifts these calls above the imports, so the code under test gets the
// wrapped modules too.
vi.mock('../cloud/ai/ai.ts', { spy: true })
vi.mock('../cloud/content.ts', { spy: true })
vi.mock('./search.ts', { spy: true })
vi.mock('./search-pack.ts', { spy: true })

/**
 * A word from the pack that no book is linked to. `more` is spread last and wins, but `result_key`
 * isn't derived again: a test that changes `content_type` must give a fitting key itself if the
 * key matters.
 */
const hit = (display_text: string, meaning_zh: string, more: Partial<DictionarySearchResult> = {}): DictionarySearchResult => ({
  result_key: `pack:word:${display_text}`,
  content_type: 'word',
  word_id: null,
  phrase_id: null,
  target_key: display_text,
  display_text,
  meaning_zh,
  ipa_us: '',
  ipa_uk: '',
  source_label: '词典',
  match_score: 0,
  ...more,
})
/**
 * The cast hides that most fields are absent. The id follows from the word, so `id-lamp` in a
 * result proves that the book's item was taken, while `pack:lamp` would mean the dictionary's.
 */
const item = (word: string, meaning: string): StudyItem =>
  ({ contentType: 'word', contentId: `id-${word}`, word, normalizedLemma: word, meaning, sourceOrder: 1 }) as StudyItem

beforeEach(async () => {
  // The reset has to come first, as it would wipe the answers given below.
  vi.resetAllMocks()
  vi.mocked(content.getLearningItemByTargetKey).mockResolvedValue(null)
  vi.mocked(searchPack.search).mockResolvedValue([])
  vi.mocked(searchPack.metadata).mockResolvedValue({ installed: false, metadataOnly: true })
  vi.mocked(search.searchGlobalDictionary).mockResolvedValue({ results: [] })
  await openLearner({ book: [item('go', 'v. 去'), item('lamp', 'n. 灯')] })
})

it('keeps rows and their meanings in place while sources answer, but lets a better match go up', () => {
  // The map is what `steadyRows` remembers from one call to the next, so all calls in this test
  // must share it.
  const rows: Parameters<typeof steadyRows>[0] = new Map()
  const shown = (...hits: DictionarySearchResult[]) => steadyRows(rows, hits).map(row => `${row.hit.display_text} ${row.meaning}`)
  const [wander, wand] = [hit('wander', '漫步', { match_score: 10 }), hit('Wand', '', { match_score: 10 })]
  expect(shown(wander, wand)).toEqual(['wander 漫步', 'Wand '])
  // Now `wander` comes last and with another meaning. It still keeps its place and its first
  // meaning; `Wand` had none and may fill it in; `wanderer` has the same score of 10 and goes to
  // the end.
  const late = [hit('wanderer', '漫游者', { match_score: 10 }), { ...wand, meaning_zh: '魔杖' }, { ...wander, meaning_zh: '徘徊' }]
  expect(shown(...late)).toEqual(['wander 漫步', 'Wand 魔杖', 'wanderer 漫游者'])
  // Lower scores are better: 0 beats the 10 of the rows already shown.
  expect(shown(...late, hit('wan', '苍白的'))[0]).toBe('wan 苍白的')
  // Both go from 10 to 5, so their new order counts. `wand` has an empty meaning here, yet the row
  // keeps 魔杖 from before, and hits that are no longer among the answers lose their rows.
  const better = [wand, wander].map(row => ({ ...row, match_score: 5 }))
  expect(shown(...better)).toEqual(['Wand 魔杖', 'wander 漫步'])
})

it('changes no row while it is being pressed, and takes no focus from it', async () => {
  followPresses()
  const [lamp, lamb] = [hit('lamp', 'n. 灯', { match_score: 10 }), hit('lamb', 'n. 小羊')]
  // Holds the sheet's own `onUpdate`, so that the test decides when the second answer arrives;
  // `pending` announces that one.
  let tell = (_: search.DictionarySearchResponse) => {}
  vi.mocked(search.searchGlobalDictionary).mockImplementation(async (_, { onUpdate } = {}) => {
    tell = onUpdate!
    return { results: [lamp], pending: true }
  })
  open('lam')
  const row = await vi.waitFor(() => document.querySelector<HTMLElement>('[data-lookup-result]')!.closest('button')!)
  row.focus()
  // The event must bubble to reach listeners further up the page.
  row.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }))
  // `lamb` scores 0 against 10 and belongs above `lamp`, which would push the row away from under
  // the pointer.
  tell({ results: [lamb, lamp] })
  // Gives a redraw one turn to happen; without it the next check would pass before anything could
  // have moved.
  await new Promise(resolve => setTimeout(resolve))
  expect(row.textContent).toContain('lamp')
  row.dispatchEvent(new MouseEvent('mouseup', { bubbles: true }))
  // The held-back answer is shown after the release. `row` is still the same element, moved or
  // left in place but not rebuilt, or it would have lost the focus.
  await vi.waitFor(() => expect(row.previousElementSibling?.textContent).toContain('lamb'))
  expect([row.querySelector('b')?.textContent, document.activeElement]).toEqual(['lamp', row])
})

it('keeps the last ten entries of each account, every one once', () => {
  // Each meaning has 4000 characters, of which 2000 are kept, and the book's item isn't stored
  // with the entry.
  for (let i = 0; i < 12; i++) rememberLookup(hit(`word${i}`, '意思'.repeat(2000), { local_item: item('x', '') }))
  // Twelve words are known by now. Looking up `word5` again moves it to the front instead of
  // adding a row, so `word1` and `word0` are the two that drop out.
  rememberLookup(hit('word5', '新'))
  const rows = lookupHistory()
  expect(rows.map(row => row.display_text).join()).toBe('word5,word11,word10,word9,word8,word7,word6,word4,word3,word2')
  expect([rows[1].meaning_zh.length, rows[1].local_item]).toEqual([2000, undefined])
  // Another account id is enough to get another, empty history.
  state.cloudProfile!.id = 'bob'
  expect(lookupHistory()).toEqual([])
})

it('opens the book’s own item for a hit, and never changes it', async () => {
  // The book's meaning stays the main one, and the fuller one of the dictionary is put beside it.
  const found = await resolveGlobalDictionaryResult(hit('lamp', 'n. 灯；台灯'))
  expect(found).toMatchObject({ contentId: 'id-lamp', meaning: 'n. 灯', dictionaryMeaning: 'n. 灯；台灯' })
  // `local_item` is the very object in the book. The result shows the hit's older wording, so it
  // must be a copy, which the check of `WORDS[1]` confirms.
  const own = { ...hit('lamp', '旧的说法', { result_key: 'user:1', content_type: 'unmatched' }), local_item: WORDS[1] }
  expect(await resolveGlobalDictionaryResult(own)).toMatchObject({ meaning: '旧的说法' })
  expect(WORDS[1]).toEqual(item('lamp', 'n. 灯'))
  // Neither the book nor the cloud knows this word, so the entry is built from the hit alone and
  // marked as unresolved.
  const unknown = await resolveGlobalDictionaryResult(hit('umami', 'n. 鲜味'))
  expect(unknown).toMatchObject({ contentId: 'pack:umami', packPreviewUnresolved: true, meaning: 'n. 鲜味' })
  // Without a key or an item of its own there is nothing to open, and that is an error, not null.
  const nameless = hit('x', '', { content_type: 'unmatched', target_key: '' })
  await expect(resolveGlobalDictionaryResult(nameless)).rejects.toThrow('该词条暂时无法打开')
  // Not awaited yet: the reader leaves for another page while the entry is being resolved, and
  // null tells the caller to open nothing.
  const left = resolveGlobalDictionaryResult(hit('ramen', 'n. 拉面'))
  state.route = 'books'
  expect(await left).toBeNull()
})

it('opens a hit with what it says itself when the line is silent, also while the session is being renewed', async () => {
  // This promise never settles, so the entry can only come from a path that stops waiting for it.
  vi.mocked(content.getLearningItemByTargetKey).mockReturnValue(new Promise(() => {}))
  expect(await resolveGlobalDictionaryResult(hit('umami', 'n. 鲜味'))).toMatchObject({ contentId: 'pack:umami', meaning: 'n. 鲜味' })
})

it('tells all that a tapped word means, in the sheet and in its detail, and leaves the book as it is', async () => {
  const power = item('power', 'n. 力量；电力')
  await openLearner({ book: [power, { ...item('party', '我的意思'), userWordbookId: '1' }] })
  // 权力 is missing from the book's meaning, so it has to be added by the lookup, and to a copy, as
  // the next check shows.
  expect((await lookupExampleWord('power'))?.item).toMatchObject({ contentId: 'id-power', meaning: expect.stringContaining('权力') })
  expect(WORDS[0].meaning).toBe('n. 力量；电力')
  // An entry from a personal word book keeps the learner's own words, with nothing added.
  expect((await lookupExampleWord('party'))?.item?.meaning).toBe('我的意思')
})

it('tells what a form means itself, nothing twice, and opens that word', async () => {
  // 著作 stands under both words. The sheet lists it once, under `work`, and leaves only 工厂 and 工程
  // for `works`.
  vi.mocked(searchPack.search).mockResolvedValue([hit('work', 'v. 工作；n. 工作；著作'), hit('works', 'n. 工厂；著作；工程')])
  const tapped = element(html`<p>${exampleSentenceMarkup('She works here.')}</p>`).querySelector<HTMLElement>(
    '[data-example-word="works"]',
  )!
  await showExampleWordLookup(tapped)
  const found = document.querySelector('.found') as HTMLElement
  expect(found.querySelector('.meaning')?.textContent).toMatch(/著作works 也指n\.工厂；工程$/)
  const itself = found.querySelector('[data-action="example-word-other"]') as HTMLElement
  // Finds the command by its selector, much as a click on the page would, so a changed attribute
  // in the markup fails here.
  await exampleLookupCommands.find(({ on }) => itself.matches(on))?.run(itself, new MouseEvent('click'))
  // The opened word has its full meaning again, with the 著作 that the sheet left out as a
  // repetition.
  expect(studyContentForQueueItem(currentStudyItem())).toMatchObject({ word: 'works', meaning: expect.stringContaining('著作') })
})

it('tells of a form that is a word of its own also what its verb means', async () => {
  // Of `open` only the verb senses may follow, since “opening” is a form of the verb; 开着的 and 户外
  // must not appear.
  vi.mocked(searchPack.search).mockResolvedValue([hit('opening', 'n. 开幕；空缺'), hit('open', 'adj. 开着的；v. 打开；开业；n. 户外')])
  const tapped = element(html`<p>${exampleSentenceMarkup('Opening the door, she saw him.')}</p>`).querySelector('button')!
  await showExampleWordLookup(tapped)
  expect(document.querySelector('.found .meaning')?.textContent).toMatch(/空缺.*也是 open 的词形v\.打开；开业$/)
})

it('takes an own entry for its own spelling only, and how it sounds from the dictionary', async () => {
  // The learner saved the form `leaves`, but its id and official key are those of `leaf`, so
  // matching by either would wrongly answer `leaf` with it.
  const leaves = { ...item('leaves', '叶子'), contentId: 'id-leaf', officialKey: 'leaf', userWordbookId: '1' }
  await openLearner({ book: [leaves] })
  vi.mocked(searchPack.search).mockImplementation(async text => [hit(text, 'n. 叶')])
  // The pack's hit has no sound here, so the transcription must come from another source of the
  // dictionary.
  expect((await lookupExampleWord('leaves'))?.item).toMatchObject({ meaning: '叶子', ipaUs: 'liːvz' })
  expect((await lookupExampleWord('leaf'))?.item?.word).toBe('leaf')
  // Even a hit that carries the entry's id opens as `leaf`.
  expect((await resolveGlobalDictionaryResult(hit('leaf', 'n. 叶', { word_id: 'id-leaf' })))?.word).toBe('leaf')
})

it('knows “US” from “us” by the capital letters of a text', async () => {
  // Puts the hit spelt exactly like the question first, so the answer depends on the spelling that
  // the lookup asks with.
  vi.mocked(searchPack.search).mockImplementation(async text =>
    [hit('us', 'pron. 我们'), hit('US', 'n. 美国')].sort(one => (one.display_text === text ? -1 : 1)),
  )
  const meant = async (word: string, capital: boolean) => (await lookupExampleWord(word, { capital }))?.item?.meaning
  expect([await meant('US', true), await meant('Us', false), await meant('us', false)]).toEqual(['n. 美国', 'pron. 我们', 'pron. 我们'])
  vi.mocked(searchPack.search).mockResolvedValue([hit('May', 'n. 五月'), hit('may', 'aux. 可以')])
  // “May” with a capital can be either word: both meanings are told, the capitalised entry first.
  // Once it is known to be a name, only that entry counts.
  expect(await meant('May', true)).toBe('n. 五月\naux. 可以')
  expect((await lookupExampleWord('May', { capital: true, name: true }))?.item?.meaning).toBe('n. 五月')
  vi.mocked(searchPack.search).mockResolvedValue([hit('Robin', 'n. 罗宾'), hit('robin', 'n. 知更鸟')])
  expect([await meant('robin', false), await meant('Robin', true)]).toEqual(['n. 知更鸟', 'n. 罗宾\nn. 知更鸟'])
  // A person whom the dictionary doesn't name is no other word.
  expect(await lookupExampleWord('Us', { capital: true, name: true })).toBeNull()

  // The pack knows only `it`. Two capitals lead to the learner's `IT`, while “It” at the start of
  // a sentence must not.
  await openLearner({ book: [{ ...item('IT', '信息技术'), contentType: 'unmatched', userWordbookId: '1' }] })
  vi.mocked(searchPack.search).mockResolvedValue([hit('it', 'pron. 它')])
  expect((await lookupExampleWord('IT', { capital: true }))?.item?.meaning).toBe('信息技术')
  for (const word of ['It', 'it']) expect((await lookupExampleWord(word))?.item?.word).toBe('it')
})

it('makes every word of a sentence a button, whatever letters it has', () => {
  // `<b>` is plain text here: it must be escaped, yet its letter is still a word. Digits and
  // Chinese get no button, and the text as a whole stays unchanged.
  const sentence = element(html`<p>${exampleSentenceMarkup('At 9 <b>, the café’s well-known owner didn’t come. 对吧')}</p>`)
  const words = [...sentence.querySelectorAll<HTMLElement>('button')].map(({ dataset }) => dataset.exampleWord)
  expect(words).toEqual(['At', 'b', 'the', 'café’s', 'well-known', 'owner', 'didn’t', 'come'])
  expect(sentence.textContent).toBe('At 9 <b>, the café’s well-known owner didn’t come. 对吧')
})

it('knows the name of a person by its capital letter inside a sentence', () => {
  // “Mark” opens the sentence and “Jack” follows a full stop, so their capitals prove nothing;
  // “will” has none. Only “John” comes after a mere space.
  const sentence = element(html`<p>${exampleSentenceMarkup('Mark my words, a man called John will mark it. Jack!')}</p>`)
  const names = [...sentence.querySelectorAll<HTMLElement>('button')].filter(word => isName(word.dataset.exampleWord!, word))
  expect(names.map(word => word.textContent)).toEqual(['John'])
  // “Will” is in the list of names and follows a space. But none of the four words with at least
  // four letters begins small, so the text counts as a headline.
  const headline = element(html`<p>${exampleSentenceMarkup('How Robots Will Change the Way You Work')}</p>`)
  expect([...headline.querySelectorAll<HTMLElement>('button')].some(word => isName(word.dataset.exampleWord!, word))).toBe(false)
  const capital = (text: string) => {
    const word = element(html`<p>${exampleSentenceMarkup(text)}</p>`).querySelector('button')!
    return isCapital(word.dataset.exampleWord!, word)
  }
  // Several capitals count even at the start, unless the whole text is written so: only the last
  // text has capitals on both sides of a space and no small letter.
  expect(['WHO says so.', 'WHO', 'WHO 是什么', 'WHO IS WHO?'].map(capital)).toEqual([true, true, true, false])
})

it('finds a tapped word on the device before it asks the backend', async () => {
  // `go` is in the book and the pack is silent, so the form is recognised without either search.
  expect((await lookupExampleWord('went'))?.item?.word).toBe('go')
  expect(search.searchGlobalDictionary).not.toHaveBeenCalled()

  // The pack knows it as a form of another word.
  vi.mocked(searchPack.search).mockImplementation(async word => (word === 'taller' ? [hit('tall', 'adj. 高的', { match_score: 2 })] : []))
  const early = vi.fn()
  expect((await lookupExampleWord('Taller', { onMatch: early }))?.item?.contentId).toBe('pack:tall')
  expect(early).toHaveBeenCalledOnce()
  expect(search.searchGlobalDictionary).not.toHaveBeenCalled()

  // A book may teach a word that a text has far more often as a form of another.
  await openLearner({ book: [item('fell', 'v. 砍倒'), item('boxing', 'n. 拳击')] })
  // Kept as a constant because the lookup must hand back this same hit as `other`.
  const fell = hit('fell', 'v. 砍倒')
  vi.mocked(searchPack.search).mockImplementation(async word => (word === 'fell' ? [hit('fall', 'v. 落下'), fell] : [hit(word, '')]))
  // It may be meant all the same.
  expect(await lookupExampleWord('fell')).toMatchObject({ result: { display_text: 'fall' }, other: fell })
  // The pack's hit has no meaning, but it has the book's spelling, so the book's item is opened.
  expect((await lookupExampleWord('boxing'))?.item?.contentId).toBe('id-boxing')
  // Without a pack, the forms of the books' words tell it.
  await openLearner({ book: [item('left', 'adj. 左边的'), item('leave', 'v. 离开')] })
  vi.mocked(searchPack.search).mockResolvedValue([])
  expect(await lookupExampleWord('left')).toMatchObject({ item: { word: 'leave' }, other: { display_text: 'left' } })

  // What only looks alike is no answer.
  vi.mocked(searchPack.search).mockResolvedValue([])
  // One wrong letter gives 70 + 10 × 1 = 80 in the pack's scoring, far from a match.
  vi.mocked(search.searchGlobalDictionary).mockResolvedValue({ results: [hit('petal', '花瓣', { match_score: 80 })] })
  expect(await lookupExampleWord('Petaj')).toBeNull()
  // A failed search must not look like a word that doesn't exist, so it throws where the case
  // above gives null.
  vi.mocked(search.searchGlobalDictionary).mockRejectedValue(new Error('offline'))
  await expect(lookupExampleWord('Petaj')).rejects.toThrow()
})

it('repeats a translation that got lost under the same id, and ends with the day’s last', async () => {
  const quota = { limit: 5, used: 4, resets_at: '' }
  const translate = vi.mocked(ai.translateWord)
  vi.mocked(ai.getWordTranslationQuota).mockResolvedValue({ quota })
  const offer = () => {
    const body = element(html`<div><p class="meaning"></p></div>`)
    offerTranslation(body, 'Umami', () => true)
    return body
  }
  const body = offer()
  const button = () => body.querySelector('button')
  // The quota arrives later than the button's place in the page: 5 − 4 leaves 1.
  await expect.poll(() => body.textContent).toContain('今日剩余 1 / 5 次')
  const press = () => translationCommands[0].run(button()!, new Event('click'))
  // After a lost connection the request may have arrived, so the second try repeats its id. The
  // conflict refuses that id, so the third try needs a new one.
  const refusals = [new TypeError('Failed to fetch'), new AppError('请重试', { data: { code: 'WORD_TRANSLATION_OPERATION_CONFLICT' } })]
  for (const refusal of refusals) {
    translate.mockRejectedValueOnce(refusal)
    await press()
    expect(button()?.disabled).toBe(false)
  }
  // The server reports 7 used of 5; the rest is shown as 0, not −2, and the button stays disabled.
  translate.mockRejectedValueOnce(
    new AppError('今天用完了', { data: { code: 'WORD_TRANSLATION_DAILY_LIMIT', quota: { ...quota, used: 7 } } }),
  )
  await press()
  expect([button()?.disabled, body.textContent?.includes('今日剩余 0 / 5 次')]).toEqual([true, true])
  const [first, second, third] = translate.mock.calls.map(([, options]) => options?.operationId)
  expect([first === second, second === third]).toEqual([true, false])

  translate.mockResolvedValueOnce({ word: 'umami', meaning_zh: 'n. 鲜味', quota })
  const again = offer()
  await translationCommands[0].run(again, new Event('click'))
  expect(again.textContent).toContain('鲜味')
  // The translation is remembered for the word: a new offer shows it at once, without a button
  // that could spend the quota again.
  expect(offer().querySelector('button')).toBeNull()
  expect(offer().textContent).toContain('鲜味')
})
