import { beforeEach, expect, test, vi } from 'vitest'
import { saveFile } from '../core/files/save-file.ts'
import type { AndroidHost } from '../core/host.ts'
import { content } from '../core/markup.ts'
import { render } from '../core/page/render.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { type CloudProfile, defaultState, state } from '../core/state.ts'
import type { LearningEvent, ProgressEntry, StudyItem } from '../engine/types.ts'
import { setLibraryStatus, setStudyItems } from '../learning/current-book.ts'
import { makeDue } from '../learning/due.fixture.ts'
import { captureDictationDraft, changeDictationDraft, currentDictationDraft } from './draft.ts'
import { exportChanges, exportCommands, exportPage } from './export-page.ts'
import { recordsText, webLearningRecordsExport } from './records-export.ts'
import { setCustomSelection, setTeacherDictationSource } from './source.ts'

// With `spy` the module keeps its functions but records the calls. `beforeEach` then makes
// `saveFile` answer true, so the exports count as saved and no file is written.
vi.mock('../core/files/save-file.ts', { spy: true })

/**
 * Holds what these tests need of an item and is cast for the rest. `more` comes last, so it can
 * replace any of the defaults.
 */
const item = (i: number, more: Partial<StudyItem> = {}) =>
  ({
    contentType: 'word',
    contentId: `w${i}`,
    word: `word${i}`,
    normalizedLemma: `word${i}`,
    meaning: `n. 词${i}`,
    sourceOrder: i,
    ...more,
  }) as StudyItem

/**
 * Runs of white space become one space, so the layout of the markup doesn't matter. A missing
 * element gives undefined.
 */
const text = (selector: string) => content().querySelector(selector)?.textContent?.replace(/\s+/g, ' ').trim()
/**
 * Calls the handler directly instead of sending an event, so the selector in `exportChanges` isn't
 * tried. The cast lets it serve lists and fields alike.
 */
function choose(id: string, value: string) {
  const field = document.getElementById(id) as HTMLInputElement
  field.value = value
  exportChanges[0].run(field, new Event('change'))
}
/**
 * Takes the first command whose selector fits the button and returns its result, so that a test
 * can wait for the export. A command's `when` isn't asked.
 */
const press = (action: string) => {
  const button = content().querySelector<HTMLElement>(`[data-action="${action}"]`)!
  return exportCommands.find(({ on }) => button.matches(on))!.run(button, new Event('click'))
}

beforeEach(() => {
  openTestPage({ export: exportPage })
  state.cloudProfile = { id: 'ann', role: 'user' } as CloudProfile
  state.route = 'export'
  // More than the 500 that fit on one paper, so the limit shows.
  setStudyItems(Array.from({ length: 600 }, (_, i) => item(i + 1)))
  setLibraryStatus('ready')
  vi.mocked(saveFile).mockReset()
  vi.mocked(saveFile).mockReturnValue(true)
})

test('part of a large book goes onto a paper', () => {
  render()
  // Without a source or favourites a new draft starts with the weak words, and there are none yet.
  expect(text('#dictationSelectionCount')).toBe('共 0 题')
  choose('exportStatus', 'all')
  expect(text('#dictationSelectionCount')).toBe('共 500 题')
  choose('dictationRangeStart', '50')
  // An open end goes as far as a paper can hold: 50 + 500 − 1 = 549.
  expect(text('.paper')).toContain('第 50—549 项')
  choose('dictationRangeStart', '3')
  choose('dictationRangeEnd', '62')
  choose('dictationDirection', 'zh_to_en')
  expect(text('#dictationSelectionCount')).toBe('共 60 题')
  // Items 3 to 8 are the six of the preview, three to a side. The words are the answers here, so
  // their columns are blank.
  expect(text('.paper')).toBe('Quillora全部词汇 · 第 3—62 项 · 中译英 WordMeaningn. 词3n. 词4n. 词5WordMeaningn. 词6n. 词7n. 词8')
  // An end beyond the 600 items gives an empty selection; it isn't cut back to 600.
  choose('dictationRangeEnd', '601')
  expect(text('#dictationSelectionCount')).toBe('共 0 题')
})

test('a day’s words that are chosen once more are what the form says', () => {
  const chooseDay = () => {
    setCustomSelection({ ownerId: 'ann', items: [item(7)], day: '2026-03-13', source: 'new' })
    changeDictationDraft({ range: 'custom' })
    render()
  }
  chooseDay()
  choose('exportStatus', 'all')
  chooseDay()
  // Reads the range back out of the list on the page. It is `custom` again just when the second
  // drawing has selected that option.
  captureDictationDraft()
  expect(currentDictationDraft().range).toBe('custom')
  exportPage.leave!()
})

test('official phrases are printed, but no online paper holds them', () => {
  setStudyItems([item(1), item(2, { contentType: 'phrase' })])
  render()
  choose('exportStatus', 'all')
  // Two items are in the range and one is supported online, so the count is 1 and the text says
  // why.
  expect(text('#dictationSelectionCount')).toBe('可生成 1 题；当前范围中的官方词组暂不进入联网试卷。')
  choose('dictationOutputMode', 'offline')
  expect([text('#dictationSelectionCount'), text('.action-bar .primary')]).toEqual(['共 2 题', '导出离线普通 PDF'])
})

test('a paper of many reviews names the last one that is on it', async () => {
  makeDue(...Array.from({ length: 600 }, (_, i) => `w${i + 1}`))
  render()
  choose('exportStatus', 'review')
  // The reviews are read asynchronously and drawn afterwards, hence the wait.
  await vi.waitFor(() => expect(text('#dictationSelectionCount')).toBe('共 500 题'))
  // The label ends with the last item on the paper, 500, and not with the 600 that are due.
  expect(text('.paper')).toContain('第 1—500 项')
})

test('reviews whose content can’t be read are missed, not left out', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  // `elsewhere` is no id among the study items, so its content can't be found: 2 expected, 1
  // missing.
  makeDue('w1', 'elsewhere')
  render()
  choose('exportStatus', 'review')
  await vi.waitFor(() => expect(text('#dictationSelectionCount')).toBe('已读取 1/2 个今日复习词，请联网后重试'))
  await press('export-csv')
  expect(document.getElementById('toast')?.textContent).toBe('还有 1 个今日复习词尚未读取，请联网后重试')
  // The export is refused as a whole; a table with one of the two words would pass for complete.
  expect(saveFile).not.toHaveBeenCalled()
})

test('a table keeps texts whole, and none of them becomes a formula', async () => {
  // A leading `=` or `-` can make a spreadsheet calculate. The other traps of the format are here
  // too: quotation marks, and a line break within a cell.
  setStudyItems([item(1, { word: '=1+1', meaning: 'n. "引号",\nv. 逗号' }), item(2, { word: '-ment' })])
  render()
  choose('exportStatus', 'all')
  await press('export-csv')
  const [name, type, table] = vi.mocked(saveFile).mock.lastCall!
  expect([name, type]).toEqual([expect.stringMatching(/^Quillora_\w+_all_\d{4}-\d\d-\d\d\.csv$/), 'text/csv'])
  // An apostrophe goes before `=` and `-`, and quotation marks are doubled. The line break in the
  // meaning stays `\n` while rows end with `\r\n`. The mark at the start tells spreadsheets that
  // the text is UTF-8.
  expect(table).toBe(`\ufeffNo.,Word,Meaning,Stage\r\n1,"'=1+1","n. ""引号"",\nv. 逗号","未学习"\r\n2,"'-ment","n. 词2","未学习"`)
})

test('a teacher’s book brings its own settings, and takes them away again', () => {
  state.cloudProfile = { id: 'ann', role: 'teacher' } as CloudProfile
  render()
  choose('dictationTitle', '自己的周测')
  // Kept for the comparison at the end, which includes the title typed just before.
  const own = currentDictationDraft()
  exportPage.leave!()
  setTeacherDictationSource({
    ownerId: 'ann',
    wordbookId: 'b',
    revisionId: 'r',
    versionNo: 2,
    title: '第三单元',
    items: [item(7), item(8)],
  })
  render()
  // None of the learner's own settings come through. The end is 2, the smaller of the limit and
  // the number of items, and a teacher with a source starts with `manual`.
  expect(currentDictationDraft()).toMatchObject({ title: '第三单元默写', range: 'all', rangeEnd: 2, answerPolicy: 'manual' })
  expect(text('.page-head')).toBe('默写试卷第三单元 · v2')
  exportPage.leave!()
  // Also the words of a lesson from the book that the teacher studies.
  const lesson = { ownerId: 'ann', coaching: true, wordbookId: 'b', revisionId: null, code: own.bookCode, title: '雅思', items: [item(7)] }
  // This lesson has the book code of the learner's own draft, so the code alone can't tell the two
  // drafts apart. The new title must still not reach the learner's own.
  setTeacherDictationSource(lesson)
  render()
  choose('dictationTitle', '小雨第一课')
  expect(currentDictationDraft()).toMatchObject({ title: '小雨第一课', range: 'all' })
  exportPage.leave!()
  expect(currentDictationDraft()).toEqual(own)
})

test('a paper has the name of what it is made from, unless it was given another', () => {
  setCustomSelection({ ownerId: 'ann', items: [item(7)], day: '2026-03-13', source: 'favorite', label: '考前看', bookCode: 'favorite_1' })
  render()
  const names = () => [text('.page-head p'), currentDictationDraft().title]
  expect(names()).toEqual(['考前看', '考前看默写'])
  choose('exportStatus', 'all')
  // The book's name isn't fixed here; it matters that the favourites' name is gone and that the
  // title follows the book.
  const [book] = names()
  expect(names()).toEqual([expect.not.stringContaining('考前看'), `${book}默写`])
  choose('dictationTitle', '周测')
  choose('exportStatus', 'custom')
  // `周测` is no default title, so it survives the change of range, while the heading follows the
  // source.
  expect(names()).toEqual(['考前看', '周测'])
  exportPage.leave!()
})

test('the learner’s own records hold the newest of each, nothing of others, and no secrets', () => {
  const entry = (time: number, more = {}) =>
    ({ contentType: 'word', contentId: 'a', clientStateUpdatedAt: time, ...more }) as unknown as ProgressEntry
  const event = (event_id: string, more = {}) => ({ event_id, ...more }) as LearningEvent
  const record = { ...defaultState(), cloudProfile: { id: 'ann' } as CloudProfile, cloudOwnerId: 'ann' }
  // Newer than the stored entry, 2 against 1, so this one is to win. The keys test the filter:
  // `accessToken` and `Api-Key` have to go, `token` may stay.
  record.progress = { 'id:a': entry(2, { accessToken: 'x', 'Api-Key': 'x', token: 'kept' }) }
  // Event 1 is in the outbox as well, without a mode. The result must hold it once, with the mode.
  record.pendingSync.learningEvents = [event('1', { mode: 'new' })]
  const stored = {
    ownerId: 'ann',
    progress: { 'id:a': entry(1) },
    activity: {},
    outbox: [event('1'), event('2')],
    runtime: null,
    runtimeUpdatedAt: 0,
  }
  // A function, so that it reads `stored` afresh after the change below and `expect` can catch
  // what it throws.
  const written = () => JSON.parse(recordsText(webLearningRecordsExport('ann', stored, record, {} as never)))
  const { progress, outbox, format } = written()
  expect(format).toBe('quillora-learning-records')
  expect(progress).toEqual({
    words: { a: { contentType: 'word', contentId: 'a', clientStateUpdatedAt: 2, token: 'kept' } },
    phrases: {},
    unmatched: {},
  })
  expect(outbox).toEqual([{ event_id: '1', mode: 'new' }, { event_id: '2' }])

  // A single event that names another user is enough to refuse the whole export.
  stored.outbox = [event('3', { user_id: 'bob' })]
  expect(written).toThrow('学习记录与当前账号不匹配')
  // Here the stored data agree with the account asked for, but the state in memory belongs to
  // `ann`.
  expect(() => webLearningRecordsExport('bob', { ...stored, ownerId: 'bob', outbox: [] }, record, {} as never)).toThrow('不匹配')
})

test('the phone’s application writes lists and papers itself', async () => {
  const written: unknown[][] = []
  const write = (...what: unknown[]) => written.push(what) > 0
  // `push` returns the new length, which is above 0, so the host reports success with every call.
  vi.stubGlobal('QuilloraAndroid', {
    saveVocabularyPdf: write,
    saveDictationPdf: write,
    printCoachingHtml: () => false,
  } satisfies AndroidHost)
  setStudyItems([item(1), item(2)])
  render()
  choose('exportStatus', 'all')
  choose('dictationOutputMode', 'offline')
  await press('export-dictation')
  const name = expect.stringMatching(/^Quillora_ielts_all_.*\.pdf$/)
  // Offline and without a lesson the result is a list, so the items arrive as text in the fourth
  // argument.
  expect(written.pop()).toEqual([name, expect.any(String), expect.any(String), expect.stringContaining('"word":"word2"'), 'clear-blue'])

  const items = [item(7), item(8, { contentType: 'phrase' })]
  const lesson = { ownerId: 'ann', coaching: true, wordbookId: 'b', revisionId: null, title: '第三单元', items }
  state.cloudProfile = { id: 'ann', role: 'teacher' } as CloudProfile
  setTeacherDictationSource({ ...lesson, printType: 'zh_to_en' })
  render()
  choose('dictationOutputMode', 'offline')
  // Both count, as the phrase is left out of online papers alone.
  expect(text('#dictationSelectionCount')).toBe('共 2 题')
  await press('export-dictation')
  const paper = { direction: 'zh_to_en', offline: true, items: [{ sortOrder: 1 }, { promptText: 'n. 词8' }] }
  // With a lesson the same choice gives a paper with questions. For `zh_to_en` the prompt is the
  // meaning, `n. 词8` for the phrase.
  expect(JSON.parse(String(written.pop()?.[1]))).toMatchObject(paper)
  // Both calls have been taken off the list, so neither export wrote twice.
  expect(written).toEqual([])
  vi.unstubAllGlobals()
})
