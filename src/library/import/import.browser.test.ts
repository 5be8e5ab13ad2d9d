/*
 * Drives the making of word books as a reader does: clicks, typing and submits reach the app's own
 * handlers, and the outcome is read from the sheet, the toast and the draft. Where a test needs a
 * certain answer from the cloud, it replaces that call; some hold the answer back to see what
 * happens in between. Before each test the account state is cleared, the page is opened anew and
 * another profile is set, since drafts belong to an account.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { handleChange, handleClick, handleInput, handleSubmit } from '../../app/commands.ts'
import { QUILLORA_SUPABASE } from '../../cloud/configuration.ts'
import { createPersonalWordbook, previewUserVocabularyMatches, type UserWordbook } from '../../cloud/wordbooks.ts'
import type { HostFile } from '../../core/files/open-file.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { addRoom } from '../../core/rooms.ts'
import { type CloudProfile, clearAccountState, state } from '../../core/state.ts'
import type { StudyItem } from '../../engine/types.ts'
import { getSettings, patchSettings } from '../../private_library/settings.ts'
import { fullBook } from '../full-book.fixture.ts'
import { setOpenedWordbook } from '../own/wordbook-items.ts'
import * as room from '../room.ts'
import { beginNextVersion, beginWordbook, saidOf } from './begin-wordbook.ts'
import { parseCompleteVocabularyJson } from './complete-document.ts'
import { emptyDraft, wordbookDraft } from './import-draft.ts'
import { importEntries, linkOf, savedEntry } from './import-entry.ts'
import { normalizePreviewMatches } from './vocabulary-rows.ts'

// With `spy` the modules keep their real code, and a test replaces just the calls whose answers it
// needs.
vi.mock('../../cloud/wordbooks.ts', { spy: true })
vi.mock('../../private_library/settings.ts', { spy: true })

beforeAll(() => {
  QUILLORA_SUPABASE.url = location.origin
  addRoom('library', room)
  // They listen on the document, so they also serve elements that are drawn later, such as the
  // sheets.
  document.addEventListener('click', handleClick)
  document.addEventListener('input', handleInput)
  document.addEventListener('change', handleChange)
  document.addEventListener('submit', handleSubmit)
})
beforeEach(() => {
  clearAccountState()
  openTestPage()
  state.cloudProfile = { id: crypto.randomUUID(), role: 'user' } as CloudProfile
  // The two ways in: a list of one's own, and a material from which words are chosen.
  document.getElementById('content')!.innerHTML =
    '<button data-action="create-user-wordbook"></button><button data-action="import-material"></button>'
})
afterEach(() => vi.restoreAllMocks())

const ENTRY = {
  sourceOrder: 1,
  lineNumber: 1,
  inputText: 'apple',
  normalizedText: 'apple',
  lexicalType: 'word',
  meaningZh: '苹果',
} as const

type Field = HTMLInputElement
/**
 * The rejection makes `waitFor` try again, so a sheet that is still being drawn is awaited, and an
 * element that never comes fails the test.
 */
const find = <E extends HTMLElement = HTMLElement>(selector: string) =>
  vi.waitFor(() => document.querySelector<E>(selector) ?? Promise.reject())
const press = async (selector: string) => (await find(selector)).click()
/**
 * `left` adds the change event that a browser sends when the reader leaves the field. The tests
 * need it where a corrected word is to be looked up again; typing alone doesn't ask.
 */
async function write(selector: string, text: string, { left = false } = {}) {
  const field = await find<Field>(selector)
  field.value = text
  field.dispatchEvent(new Event('input', { bubbles: true }))
  if (left) field.dispatchEvent(new Event('change', { bubbles: true }))
}
const notice = () => document.getElementById('toast')?.textContent
const status = () => document.querySelector('.import .status')?.textContent

test('a link belongs to the word for which it was found, and a meaning that has nothing in common with it is to be checked', async () => {
  const found = { matched_word_id: 'w1', matched_phrase_id: null, matched_display: 'glimpse', official_meaning_zh: 'v. 瞥见' }
  const match = { ...found, match_status: 'inflection' as const, match_confidence: 0.9 }
  vi.mocked(previewUserVocabularyMatches).mockResolvedValue([
    { ...match, source_order: 1, input_text: 'glimpsed', user_entry_id: null, candidates: [match] },
  ])
  await press('[data-action="create-user-wordbook"]')
  await write('[name="title"]', '生词')
  await write('[name="source"]', 'glimpsed 瞥见')
  await press('[type="submit"]')
  // The element is fetched once and read throughout, so the row must update this very select
  // instead of drawing another.
  const choice = await find<HTMLSelectElement>('[data-user-wordbook-match]')
  const shown = () => choice.selectedOptions[0].text
  const english = '[data-user-wordbook-english]'
  expect(shown()).toBe('glimpse · 词形匹配')
  // “glimpses” is not the word that was asked about, so the choice falls back to the reader's own
  // entry and nothing is linked.
  await write(english, 'glimpses')
  expect([shown(), linkOf(wordbookDraft()!.items[0])]).toEqual(['保留为用户词条 · 暂无详细资料', undefined])
  // Case and outer spaces don't count: this is “glimpsed” again, and its link returns although no
  // change event was sent.
  await write(english, ' Glimpsed')
  expect([shown(), linkOf(wordbookDraft()!.items[0])?.targetId]).toEqual(['glimpse · 词形匹配', 'w1'])
  const doubt = () => document.querySelector('[data-action="show-doubtful-entry"]')?.textContent
  expect(doubt()).toBeUndefined()
  // The official meaning is “v. 瞥见”. The new one shares only the part of speech with it, which is
  // not enough to pass as the same meaning.
  await write('[data-user-wordbook-meaning]', 'v. 使了解的')
  expect(doubt()).toBe('1 个释义待核对')
  // With several words the entry becomes a phrase. The link no longer applies, so there is no
  // official meaning left to differ from.
  await write(english, 'catch a glimpse')
  expect([wordbookDraft()!.items[0].lexicalType, doubt()]).toEqual(['phrase', undefined])
  // What it was corrected into may be official as well.
  const other = { ...match, matched_word_id: 'w2', matched_display: 'glance', match_status: 'exact' as const }
  vi.mocked(previewUserVocabularyMatches).mockResolvedValue([
    { ...other, source_order: 1, input_text: 'glance', user_entry_id: null, candidates: [other] },
  ])
  // The meaning is still the one written above, so the newly found word brings the doubt back.
  await write(english, 'glance', { left: true })
  await expect.poll(shown).toBe('glance · 精确匹配')
  expect(doubt()).toBe('1 个释义待核对')
  // Rare words, and words of our dictionary that no book teaches, are none.
  vi.mocked(previewUserVocabularyMatches).mockResolvedValue([])
  await write(english, 'a laconic snowman', { left: true })
  // The answer is awaited by its mark on the entry. Read earlier, the missing doubt would prove
  // nothing.
  await expect.poll(() => wordbookDraft()!.items[0].asFound).toBe(true)
  expect(doubt()).toBeUndefined()
  // Only the misspelt word of the phrase is quoted, not the whole phrase.
  await write(english, 'take a glanse', { left: true })
  await expect.poll(doubt).toBe('1 个拼写待核对')
  expect(document.querySelector('.result em')!.textContent).toContain('“glanse”')
})

test('lines that could not be read stay above the others until they are mended or dismissed', async () => {
  vi.mocked(previewUserVocabularyMatches).mockResolvedValue([])
  await press('[data-action="create-user-wordbook"]')
  await write('[name="title"]', '生词')
  // No line has a meaning, so this is no word list: the form stays and points to the material
  // import.
  await write('[name="source"]', '第三课\napple\npear')
  await press('[type="submit"]')
  await expect.poll(status).toContain('材料导入')
  // The fence is never closed and there are no entries, yet the text is recognised as a document
  // and the reader is sent to the other mode.
  await write('[name="source"]', '```json\n{\n  "title": "高二生词",\n  "entries": []\n}')
  await press('[type="submit"]')
  await expect.poll(status).toContain('完整词条')
  await write('[name="source"]', 'apple 苹果\n24 hours 全天\n第三课\npear 梨')
  await press('[type="submit"]')
  const entries = () => wordbookDraft()!.items.map(({ inputText }) => inputText)
  await find('.unread')
  expect([entries(), document.querySelectorAll('[data-unread]').length]).toEqual([['apple', 'pear'], 2])
  await press('[data-action="edit-user-wordbook-import"]')
  // Going back shows the text as it was typed, with the unread lines, so that submitting it again
  // gives the same sheet.
  expect((await find<HTMLTextAreaElement>('[name="source"]')).value).toBe('apple 苹果\n24 hours 全天\n第三课\npear 梨')
  await press('[type="submit"]')
  await find('.unread')
  await press('#userWordbookPreviewForm [type="submit"]')
  expect(notice()).toBe('还有没有读懂的内容，请先加入或忽略')
  await write('[data-unread="0"] input', 'twenty-four hours 全天')
  await press('[data-unread="0"] [data-action="take-unread-line"]')
  // The mended line goes where it stood in the text, between its neighbours, and not to the end.
  await vi.waitFor(() => expect(entries()).toEqual(['apple', 'twenty-four hours', 'pear']))
  // The line that is left has moved up to place 0. Its word is in the list already, so the second
  // meaning joins “梨” instead of making a fourth entry.
  await write('[data-unread="0"] input', 'pear 雪梨')
  await press('[data-unread="0"] [data-action="take-unread-line"]')
  await vi.waitFor(() => expect(wordbookDraft()!.items.at(-1)!.meaningZh).toBe('梨；雪梨'))
  expect(document.querySelector('.unread')!.textContent!.trim()).toBe('')
})

test('a book that is saved on a silent line can soon be saved again, and is made once', async () => {
  vi.mocked(previewUserVocabularyMatches).mockResolvedValue([])
  // A promise that never settles is the silent line: only the time limit can end the attempt.
  const save = vi.mocked(createPersonalWordbook).mockImplementation(() => new Promise(() => {}))
  await press('[data-action="create-user-wordbook"]')
  await write('[name="title"]', '生词')
  await write('[name="source"]', 'apple 苹果')
  await press('[type="submit"]')
  await write('[data-user-wordbook-english]', 'apples')
  // Just these two are faked; animation frames and promises go on by themselves.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const attempt = async (times: number) => {
    document.querySelector<HTMLElement>('#userWordbookPreviewForm [type="submit"]')!.click()
    await expect.poll(() => save.mock.calls.length).toBe(times)
    // The limit is 20,000 ms and 20 more for each entry, so 20,020 ms for this book. The call is
    // awaited first, or the clock would move before the request is out.
    await vi.advanceTimersByTimeAsync(21_000)
    await expect.poll(status).toBe('网络太慢，请稍后重试')
  }
  try {
    await attempt(1)
    // The sheet has been released after the failure, and the correction made before it is still in
    // the draft.
    expect([document.querySelector('.import [inert]'), wordbookDraft()!.items[0].inputText]).toEqual([null, 'apples'])
    await attempt(2)
  } finally {
    // Without real timers the waits of the following tests could hang.
    vi.useRealTimers()
  }
  const [[first], [second]] = save.mock.calls
  // Both attempts hold the single text “apples”. One text in common is enough for a list of one,
  // so the id of the first attempt is used again.
  expect(second.requestId).toBe(first.requestId)
})

test('entries that were corrected into the same word are saved as one, with both meanings and the official word', async () => {
  const save = vi.mocked(createPersonalWordbook).mockImplementation(() => new Promise(() => {}))
  const target = { matched_word_id: 'w1', matched_phrase_id: null, matched_display: 'planet', official_meaning_zh: 'n. 行星' }
  const match = {
    ...target,
    match_status: 'exact' as const,
    match_confidence: 1,
    source_order: 2,
    input_text: 'planet',
    user_entry_id: null,
  }
  const texts = ['plannet 星球', 'planet 行星', 'orbit 轨道'].map(text => text.split(' '))
  const entries = texts.map(([inputText, meaningZh]) => ({ ...ENTRY, inputText, normalizedText: inputText, meaningZh }))
  const none = { ...match, matched_word_id: null, match_status: 'unmatched' as const, candidates: [] }
  // Only the second entry has an official word. The misspelt first one has neither candidates nor
  // a link.
  const items = importEntries(normalizePreviewMatches(entries, [none, { ...match, candidates: [match] }, none]))
  beginWordbook({ ...emptyDraft('book'), title: '太空', items })
  // Now the first and the second entry are the same but for the capital, which plays no part in
  // the comparison.
  await write('.entry:nth-child(1) [data-user-wordbook-english]', 'Planet')
  await press('#userWordbookPreviewForm [type="submit"]')
  const sent = () => save.mock.lastCall?.[0].items.map(({ input_text, meaning_zh, word_id }) => [input_text, meaning_zh, word_id ?? ''])
  // The first entry stays, with its own spelling. It gains the meaning of the second and, having
  // no link, takes over its official word as well.
  await expect.poll(sent).toEqual([
    ['Planet', '星球；行星', 'w1'],
    ['orbit', '轨道', ''],
  ])
})

test('what is written while a list is being matched is not lost to the answer', async () => {
  let arrive = () => {}
  // Each request leaves its resolver in `arrive`, so the test decides when the answer comes.
  vi.mocked(previewUserVocabularyMatches).mockImplementation(() => new Promise(done => (arrive = () => done([]))))
  const answer = async () => {
    await vi.waitFor(() => expect(document.querySelector('.import [type="submit"]')?.textContent).toBe('正在匹配...'))
    await vi.waitFor(() => {
      // The button can show that it is busy before the request is made. Then this call does
      // nothing, or settles an earlier promise again, and the next try reaches the right one.
      arrive()
      expect(status()).toBe('内容已修改，请重新匹配')
    })
  }
  await press('[data-action="create-user-wordbook"]')
  await write('[name="title"]', '生词')
  await write('[name="source"]', 'apple 苹果')
  await press('[type="submit"]')
  // The request left with one line and the field now has two. Drawing the answer would drop the
  // second.
  await write('[name="source"]', 'apple 苹果\npear 梨')
  await answer()
  await press('[data-action="modal-close"]')

  await press('[data-action="import-material"]')
  await write('#materialImportForm [name="source"]', 'A citywalk.')
  await press('#materialImportForm [type="submit"]')
  // Without a meaning it isn't chosen.
  await write('[data-material-meaning]', '漫步')
  await press('#materialCandidateForm [type="submit"]')
  await write('[data-material-meaning]', '城市漫步')
  await answer()
})

test('the lists of a full entry grow up to their limits, and its lemma goes with its name until it has one of its own', async () => {
  vi.mocked(previewUserVocabularyMatches).mockResolvedValue([])
  await press('[data-action="create-user-wordbook"]')
  await press('[data-wordbook-import-mode="complete"]')
  await write('[name="title"]', '课文')
  await write('[name="source"]', JSON.stringify(fullBook(1)))
  await press('[type="submit"]')
  // The sense begins with at least one example, so the tenth addition at the latest meets the
  // limit of 10.
  for (let i = 1; i <= 10; i++) await press('[data-complete-preview-list="senses.0.examples"]:not([data-complete-preview-remove])')
  expect(notice()).toBe('最多 10 项')
  // Two of the three senses go. The last one has no button to remove it, since an entry needs a
  // sense.
  for (let i = 0; i < 2; i++) await press('[data-complete-preview-list="senses"][data-complete-preview-remove]')
  expect(document.querySelector('[data-complete-preview-list="senses"][data-complete-preview-remove]')).toBeNull()
  const [entry] = wordbookDraft()!.items
  expect([entry.completeEntry?.senses.length, entry.meaningZh]).toEqual([1, 'n. 天气'])
  const lemma = '[data-complete-preview-field="lemma"]'
  // The lemma hasn't been touched yet, so it follows the name, without the outer spaces.
  await write('[data-user-wordbook-english]', ' Run ', { left: true })
  expect((await find<Field>(lemma)).value).toBe('Run')
  await write(lemma, 'running')
  // The name passes through the very text of the lemma. Being equal for a moment must not tie them
  // again: “runs” leaves the lemma at “running”, and the normalised text comes from the lemma.
  for (const text of ['running', 'runs']) await write('[data-user-wordbook-english]', text)
  expect([entry.inputText, entry.normalizedText]).toEqual(['runs', 'running'])
})

test('the next version of a full book begins with its corrections, and each sense keeps its own examples', () => {
  const [completeEntry] = parseCompleteVocabularyJson(fullBook(1)).document!.entries
  // Marks the first example of each sense, to see afterwards where it has gone.
  completeEntry.senses.forEach(({ examples }, i) => {
    examples[0].sentence_en = `Sentence ${i}.`
  })
  const item = { contentType: 'unmatched', contentId: 'e1', word: 'Weather', completeEntry } as StudyItem
  const meaning = 'n. 气候\nadj. 经受住；挺过\n天气预报'
  const { inputText, meaningZh, completeEntry: whole } = savedEntry({ ...item, meaning }, 0)
  expect([inputText, whole!.lemma, meaningZh]).toEqual(['Weather', 'Weather', meaning])
  // Examples go with their sense and not with its place: the first line gets those of the third
  // sense, the second those of the first. A line without a part of speech starts with none.
  expect(whole!.senses.map(({ part_of_speech, examples }) => [part_of_speech, examples[0]?.sentence_en])).toEqual([
    ['n.', 'Sentence 2.'],
    ['adj.', 'Sentence 0.'],
    ['', undefined],
  ])
  // A meaning in one line makes one sense, and that keeps all three examples.
  const inOne = savedEntry({ ...item, meaning: '天气；经受住' }, 0).completeEntry!
  expect(inOne.senses.map(({ examples }) => examples.length)).toEqual([3])
  // The corrected word goes into a copy; the entry that was handed in keeps its name.
  expect(completeEntry.display).toBe('weabebib')
})

test('the host reads pictures, and a late or foreign answer changes nothing', async () => {
  const asked: string[] = []
  // Stands in for the Android host: it notes the id of each request, and the test sends the
  // answers itself.
  vi.stubGlobal('QuilloraAndroid', { chooseMaterialFile: (id: string) => asked.push(id) })
  const answer = (detail: Partial<HostFile>) => dispatchEvent(new CustomEvent('quillora:material-import-result', { detail }))
  await press('[data-action="import-material"]')
  await press('[data-action="choose-material-file"]')
  // Nobody asked with this id, so its text must not open the next step. The cancelled answer after
  // it has the right id and just clears the status.
  answer({ requestId: 'x', ok: true, text: 'Nothing.' })
  answer({ requestId: asked[0], cancelled: true })
  await vi.waitFor(() => expect(status()).toBe(''))
  await press('[data-action="choose-material-file"]')
  answer({ requestId: asked[1], error: '图片太暗' })
  await vi.waitFor(() => expect(status()).toBe('图片太暗'))
  await press('[data-action="choose-material-file"]')
  const vocabularyRows = [
    { english: 'the', chinese: '这' },
    { english: 'citywalk', chinese: '城市漫步' },
  ]
  // The picture brought its own pairs of words and meanings. Both have a meaning, so both are
  // chosen, even a word as common as “the”, and the book gets a title for pictures.
  answer({ requestId: asked[2], ok: true, ocrUsed: true, sourceType: 'image_ocr', text: 'the citywalk', vocabularyRows })
  const title = await find<Field>('#materialCandidateForm [name="title"]')
  const meanings = [...document.querySelectorAll<Field>('[data-material-meaning]')].map(({ value }) => value)
  expect([title.value, meanings, document.querySelector('.note b')?.textContent]).toEqual(['图片阅读生词', ['这', '城市漫步'], '2 个已选'])
  vi.unstubAllGlobals()
})

test('a list that was begun outlives a material, whether that is given up or becomes a book first', async () => {
  vi.mocked(previewUserVocabularyMatches).mockResolvedValue([])
  const source = '#userWordbookComposerForm [name="source"]'
  const beginsWith = async () => {
    await press('[data-action="create-user-wordbook"]')
    return (await find<Field>(source)).value
  }
  await beginsWith()
  await write(source, 'apple 苹果')
  await press('[data-action="modal-close"]')
  const analysed = '#materialImportForm [name="source"]'
  await press('[data-action="import-material"]')
  await write(analysed, 'A harbour.')
  // Giving up the material must drop its own draft only; the list lies in another one.
  await press('#materialImportForm [data-action="give-up-import"]')
  expect(await beginsWith()).toBe('apple 苹果')
  await press('[data-action="modal-close"]')
  await press('[data-action="import-material"]')
  await write(analysed, 'A harbour.')
  await press('#materialImportForm [type="submit"]')
  await press('#materialCandidateForm [type="submit"]')
  // By now the material has become a word book and uses the same composer as the list. Giving it
  // up there must bring the list back and not an empty form.
  await press('[data-action="edit-user-wordbook-import"]')
  await press('#userWordbookComposerForm [data-action="give-up-import"]')
  expect(await beginsWith()).toBe('apple 苹果')
})

test('who left changes to a book that is made of something goes on with them and with what was changed there since, or begins anew', async () => {
  /** The source's entries, by what it knows them by. */
  const begin = (expectedRevisionId: string, source: Record<string, string>) => {
    const items = Object.entries(source).map(([from, text]) => {
      const [inputText, meaningZh] = text.split(' ')
      const [entry] = importEntries(normalizePreviewMatches([{ ...ENTRY, inputText, normalizedText: inputText, meaningZh }], []))
      return { ...entry, from }
    })
    // What the source said of each entry is kept beside the entries. Comparing both tells the
    // reader's changes from those made at the source.
    const said = new Map(items.map(entry => [entry.from, saidOf(entry)]))
    beginWordbook({ ...emptyDraft('book'), title: '水果', said, base: { expectedRevisionId }, items })
  }
  const entries = () => wordbookDraft()!.items.map(({ inputText, meaningZh }) => `${inputText} ${meaningZh}`)
  const asked = () => [...document.querySelectorAll('.sheet > .note')].map(({ textContent }) => textContent)
  await press('[data-action="create-user-wordbook"]')
  await write('[name="source"]', 'lemon 柠檬')
  begin('1', { a: 'appel 苹果' })
  // What was only looked at is made anew.
  const first = { a: 'appel 苹果', b: 'pear 梨', c: 'plumb 李子', d: 'date 枣', e: 'lichi 荔枝' }
  begin('1', first)
  expect([entries().length, asked()]).toEqual([5, []])
  // Changes a word, a meaning and another word, and removes an entry. The removal comes last
  // because it shifts the places of the rows below.
  await write('.entry:nth-child(1) [data-user-wordbook-english]', 'apple')
  await write('.entry:nth-child(3) [data-user-wordbook-meaning]', '梅子')
  await write('.entry:nth-child(5) [data-user-wordbook-english]', 'litchi')
  await press('.entry:nth-child(2) [data-action="delete-user-wordbook-preview"]')
  await press('[data-action="create-user-wordbook"]')
  // The list of one's own has a draft apart from that of the book and is still there.
  expect((await find<Field>('[name="source"]')).value).toBe('lemon 柠檬')

  begin('1', first)
  expect(asked()).toEqual(['“水果”有未保存的修改。'])
  // Against the first version, a has another meaning, b and c another word, d is gone and f is
  // new; only e is the same.
  const second = { a: 'appel 红苹果', b: 'pears 梨', c: 'plum 李子', e: 'lichi 荔枝', f: 'fig 无花果' }
  begin('2', second)
  expect(asked()[1]).toBe('此后原来的词条又有变动（appel、pears、plum、fig、date），继续修改时会一并更新。')
  await press('[data-action="resume-import"]')
  // Each field is merged by itself: “apple” is the reader's and “红苹果” the source's, while “plum”
  // is the source's and “梅子” the reader's. The removed b stays away although it changed, the
  // untouched d goes with the source, and f is added. The base moves on to revision 2.
  expect([entries(), wordbookDraft()!.base]).toEqual([
    ['apple 红苹果', 'plum 梅子', 'litchi 荔枝', 'fig 无花果'],
    { expectedRevisionId: '2' },
  ])

  // Back in the composer the draft is plain text, whose lines no longer tell which entry of the
  // source they came from. Later changes there can be named but not merged, so “fig” doesn't
  // become “figs”.
  await press('[data-action="edit-user-wordbook-import"]')
  begin('2', { ...second, f: 'figs 无花果' })
  expect(asked()[1]).toBe('此后原来的词条又有变动（figs），继续修改时不会包含这些变动。')
  await press('[data-action="resume-import"]')
  expect((await find<Field>('[name="source"]')).value).toBe('apple 红苹果\nplum 梅子\nlitchi 荔枝\nfig 无花果')
  begin('2', { a: 'apple 红苹果' })
  await press('[data-action="begin-import-anew"]')
  expect(entries()).toEqual(['apple 红苹果'])
})

test('the next version of a book looks anew for the official word of an entry that was corrected into another one', async () => {
  const target = { matched_word_id: 'dessert', matched_phrase_id: null, matched_display: 'dessert', official_meaning_zh: 'n. 甜点' }
  const match = { ...target, match_status: 'exact' as const, match_confidence: 1 }
  const asked = vi.mocked(previewUserVocabularyMatches)
  asked.mockResolvedValue([{ ...match, source_order: 1, input_text: 'dessert', user_entry_id: null, candidates: [match] }])
  const item = { contentType: 'word', meaning: '甜点', matchStatus: 'exact', correctionCount: 1 } as const
  // Both were corrected, but “sea” already is its official word. The second now reads “dessert”
  // while its link still leads to “desert”, so it alone is asked about.
  const items = [
    { ...item, userEntryId: '1', contentId: 'sea', word: 'sea', originalWord: 'see', officialText: 'sea' },
    { ...item, userEntryId: '2', contentId: 'desert', word: 'dessert', originalWord: 'desert', officialText: 'desert' },
  ] as StudyItem[]
  setOpenedWordbook({ revisionId: '1', items })
  await beginNextVersion({ id: 'book', title: '甜品' } as UserWordbook)
  expect(asked.mock.lastCall![0].map(({ input_text }) => input_text)).toEqual(['dessert'])
  expect(wordbookDraft()!.items.map(entry => linkOf(entry)?.targetId)).toEqual(['sea', 'dessert'])
  // Each of the two entries was corrected once, which makes the 2 that is expected when saving.
  expect(wordbookDraft()!.base).toEqual({ expectedRevisionId: '1', expectedCorrections: 2 })
})

test('a list that is being written is there again when its account comes back', async () => {
  const source = '#userWordbookComposerForm [name="source"]'
  const account = state.cloudProfile
  await press('[data-action="create-user-wordbook"]')
  await write(source, 'apple 苹果')
  // Signing out takes the sheet away with the text. The draft comes back with the same profile,
  // not with the next sheet that is opened.
  clearAccountState()
  expect(document.querySelector(source)).toBeNull()
  state.cloudProfile = account
  await press('[data-action="create-user-wordbook"]')
  expect((await find<Field>(source)).value).toBe('apple 苹果')
})

test('a prompt that is being written outlives its sheet and the one of another device', async () => {
  let arrive = () => {}
  // The stored prompt is held back until the reader has begun to write.
  vi.mocked(getSettings).mockReturnValue(
    new Promise(done => {
      arrive = () => done({ rich_wordbook_prompt: '别处的' })
    }),
  )
  vi.mocked(patchSettings).mockImplementation(async settings => settings)
  await press('[data-action="create-user-wordbook"]')
  await press('[data-wordbook-import-mode="complete"]')
  const text = '#wordbookPromptModal textarea'
  await press('[data-action="open-wordbook-prompt"]')
  await press('[data-action="edit-wordbook-prompt"]')
  // One character above the limit. The late answer, closing the sheet and the refused save must
  // all leave this text as it is.
  await write(text, '自'.repeat(6001))
  arrive()
  await press('#wordbookPromptModal [data-action="modal-close"]')
  await press('[data-action="open-wordbook-prompt"]')
  await press('[data-action="save-wordbook-prompt"]')
  expect([notice(), (await find<Field>(text)).value.length]).toEqual(['提示词不能超过 6000 个字符', 6001])
  await write(text, ' 我的 ')
  await press('[data-action="save-wordbook-prompt"]')
  await vi.waitFor(() => expect(notice()).toBe('完整词条提示词已保存'))
  // The prompt is stored without its outer spaces.
  expect(patchSettings).toHaveBeenCalledWith({ rich_wordbook_prompt: '我的' })
})
