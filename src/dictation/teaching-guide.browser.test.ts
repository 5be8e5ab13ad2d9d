/*
 * Runs buildTeachingGuide in a browser page with a signed-in teacher and a lesson of three words,
 * both made anew for each test. Each test decides which words the detail read returns examples
 * for. One test covers the text of the entries, the other the two ways in which building is
 * refused.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { getWordStudyDetails } from '../cloud/content.ts'
import type { ExampleRow, WordStudyDetails } from '../cloud/content-rows.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { type CloudProfile, state } from '../core/state.ts'
import { wordStudyItemFromRow } from '../learning/study-items.ts'
import { setTeacherDictationSource, type TeacherDictationSource } from './source.ts'
import { buildTeachingGuide } from './teaching-guide.ts'

// With `spy` the module keeps its real functions, and a test replaces just the read that it
// controls.
vi.mock('../cloud/content.ts', { spy: true })

/**
 * The sentence carries the word's id, so an entry's text shows whose example it got.
 */
const example = (word_id: string) =>
  ({
    word_id,
    example_key: word_id,
    example_rank: 1,
    meaning_focus: '',
    sense_id: null,
    sentence: { sentence_en: `A line with ${word_id}.`, sentence_zh: '一句话。', source: { exam_scope: 'cet4', display_name: '四级' } },
  }) as unknown as ExampleRow
/**
 * Everything but the examples stays empty. `details()` without ids stands for a read that finds no
 * example.
 */
const details = (...ids: string[]): WordStudyDetails => ({
  phrases: [],
  inflections: [],
  derivations: [],
  families: [],
  senses: [],
  examples: ids.map(example),
})

let source: TeacherDictationSource
beforeEach(() => {
  openTestPage()
  state.cloudProfile = { id: 'teacher', role: 'teacher' } as CloudProfile
  // The `<b>` has to come out as visible text, which shows that meanings are escaped.
  const item = (word_id: string, more = {}) => wordStudyItemFromRow({ word_id, lemma: word_id, raw_meaning: 'v. 抗议 <b>', ...more })
  // Two different pronunciations on one word: the expected text holds the British one.
  const items = [item('predictable', { ipa_uk: 'prɪˈdɪktəbl', ipa_us: 'other' }), item('lonely'), item('odd')]
  source = { ownerId: 'teacher', coaching: true, wordbookId: 'b', revisionId: null, title: '四级', studentName: '小雨', items }
  setTeacherDictationSource(source)
})

it('goes through each word, and prints what it shows', async () => {
  vi.mocked(getWordStudyDetails).mockResolvedValue(details('predictable', 'lonely'))
  // Leaves out “odd”, which gets no example here and would make the whole guide fail.
  const chosen = source.items.slice(0, 2)
  const { text } = await buildTeachingGuide(source, chosen, true)
  const entries = new DOMParser().parseFromString(text, 'text/html').querySelectorAll('.coaching-guide-entry')
  const told = [...entries].map(entry => entry.textContent?.replace(/\s+/g, ' ').trim())
  expect(told[0]).toMatch(/^1\. predictable ?\/prɪˈdɪktəbl\/ v\.抗议 <b> .*A line with predictable\. 一句话。 四级$/)
  expect(told[1]).toContain('2. lonely')
  expect(text).not.toContain('<button')
  const printed = await buildTeachingGuide(source, chosen)
  expect(printed).toContain(text)
  expect(printed).toContain('小雨 · 四级')
})

it('names the words without an example, once it has looked for them again', async () => {
  const read = vi.mocked(getWordStudyDetails).mockClear().mockResolvedValue(details())
  await expect(buildTeachingGuide(source, source.items.slice(2))).rejects.toThrow('以下词条缺少可用双语例句：odd。请补齐后重新导出。')
  // The last read asks for the word that lacked an example.
  expect(read.mock.calls.at(-1)?.[0]).toEqual(['odd'])
  // An equal copy set during the read counts as another source, because sources are compared as
  // objects.
  read.mockImplementation(async () => {
    setTeacherDictationSource({ ...source })
    return details('odd')
  })
  await expect(buildTeachingGuide(source, source.items.slice(2))).rejects.toThrow('账号或材料已切换，请重新读取')
})
