/*
 * Checks the text and order of what the card shows, without rendering it: meanings, example
 * sentences, phrases, forms, derived words and the remarks of a learner's own entry. The tests
 * vary one sample word and hand its details over either through `wordDetailCache` or directly to
 * `itemStudyDetailRows`. The cache is shared by the whole module, so it is emptied before each
 * test. The last cases pin down the limits of the upward swipe.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { sampleBook } from '../../engine/book.fixture.ts'
import { COMPLETE_VOCABULARY_SCHEMA } from '../../engine/items.ts'
import type { StudyItem } from '../../engine/types.ts'
import { type WordDetailRecord, wordDetailCache } from '../../learning/word-details.ts'
import { parseCompleteVocabularyJson } from '../../library/import/complete-document.ts'
import { isUpwardSwipe } from '../screen/swipe.ts'
import { viewFor } from '../source-materials.ts'
import { entryRemarks, shownExamples } from './examples.ts'
import { detailMeaning } from './meaning.ts'
import { itemStudyDetailRows } from './rows.ts'

vi.mock('../source-materials.ts', { spy: true })

const [word] = sampleBook(1)
const item = (more: Partial<StudyItem>): StudyItem => ({ ...word, ...more })
/**
 * Fills the lists that a test doesn't name with empty ones, because the code under test reads them
 * without checking that they exist. The loose value type lets a test give rows with just the
 * fields it needs.
 */
const details = (record: { [Kind in keyof WordDetailRecord]?: unknown }) => {
  const empty = { phrases: [], inflections: [], derivations: [], families: [], examples: [], senses: [] }
  return { wordId: word.contentId, ...empty, ...record } as WordDetailRecord
}
const sense = (part_of_speech: string, meaning_zh: string, id = meaning_zh) => ({ id, part_of_speech, meaning_zh })
// The tests use the same `contentId`, so details left by one would add senses or examples to the
// next.
beforeEach(() => wordDetailCache.clear())

// Columns: name, the book's meaning, senses from the details, changes to the item, expected text.
// In the second row `vlink.` is compared as `v.`, so 跑 counts as seen and only 变得 gets a line,
// under its own label. A sense without a label takes the book's label when the book has exactly
// one. With both `n.` and `v.` it stays unlabelled, and is dropped if seen under either.
it.each<[string, string, ReturnType<typeof sense>[], Partial<StudyItem>, string]>([
  ['a sense that the book has too', 'n. 漫步', [sense('noun', '漫步；闲逛')], {}, 'n. 漫步\nn. 闲逛'],
  ['a verb is a verb', 'v. 走；跑', [sense('verb', '走'), sense('linking_verb', '跑；变得')], {}, 'v. 走；跑\nvlink. 变得'],
  ['no part of speech, where the book has one', 'adj. 明亮的', [sense('', '聪明的')], {}, 'adj. 明亮的\nadj. 聪明的'],
  ['no part of speech, seen under another', 'n. 光\nv. 照亮', [sense('', '光、照亮')], {}, 'n. 光\nv. 照亮'],
  ['signs within brackets', 'n. （产品、服务的）质量、品质', [], {}, 'n. （产品、服务的）质量；品质'],
  ['a book that is shown verbatim', 'n. 漫步', [sense('noun', '闲逛')], { sourceMeaningOnly: true }, 'n. 漫步'],
  ['an entry of the learner', 'n. 漫步', [sense('noun', '闲逛')], { userWordbookId: 'mine' }, 'n. 漫步'],
])('adds to the meaning what the details know: %s', (_, meaning, senses, more, expected) => {
  wordDetailCache.set(word.contentId, details({ senses }))
  expect(detailMeaning(item({ meaning, ...more }))).toBe(expected)
})

it('shows two sentences: of the exam that the book is for, first for the meaning that it teaches', () => {
  // Without a `meaning_focus` the focus comes from the sense with the id `rest`, here 休息, which
  // the book doesn't teach.
  const example = (
    key: string,
    exam_scope: string,
    meaning_focus: string | null,
    example_rank = 1,
    display_name: string | null = null,
  ) => ({
    example_key: key,
    example_rank,
    meaning_focus,
    sense_id: 'rest',
    sentence: { sentence_en: key, sentence_zh: '', source: { exam_scope, display_name } },
  })
  const examples = [
    example('cet4 other', 'cet4', '偏离', 1, '四级原创例句'),
    example('cet4 taught', 'cet4', '漫步', 3),
    example('cet4 late', 'cet4', null, 9),
    example('gaokao', 'gaokao', '漫步'),
  ]
  wordDetailCache.set(word.contentId, details({ examples, senses: [sense('verb', '休息', 'rest')] }))
  const shown = (bookCode: string) =>
    shownExamples(item({ meaning: 'v. 漫步；徘徊', bookCode })).map(({ source, english }) => [english, source])
  // No sentence is for this exam, so those with a taught focus are chosen, by rank: gaokao has 1
  // and cet4 taught 3. The untaught 偏离 is left out although its rank is 1.
  expect(shown('mba').map(([english]) => english)).toEqual(['gaokao', 'cet4 taught'])
  // Three sentences fit the exam and two are shown. The taught one leads in spite of rank 3, then
  // rank 1 comes before rank 9. A missing display name is built from the exam, and a given one
  // loses 原创.
  expect(shown('CET-4')).toEqual([
    ['cet4 taught', 'CET4风格例句 · 漫步'],
    ['cet4 other', '四级例句 · 偏离'],
  ])

  // A book with sentences of its own shows those sooner than another exam's.
  const own = { english: 'own', source_label: '补充例句', source_kind: 'supplement' }
  vi.mocked(viewFor).mockReturnValue({ status: 'ready', entry: { examples: [own], distinctions: [] } as never })
  // No sentence is for ielts, so the book's supplement is shown alone. One is for gaokao, and it
  // wins over the supplement.
  expect([shown('ielts'), shown('gaokao').length]).toEqual([[['own', '补充例句']], 1])
  // No hook in this file takes the stub off, so it must end here or later tests would see a ready
  // book.
  vi.mocked(viewFor).mockRestore()
})

it('lists phrases, forms and derived words, each once and in order', () => {
  const phrase = (display: string, role_rank: number, book_exam: string | null, item_sequence = 1) => ({
    phrase_id: display,
    display,
    meaning_zh: '',
    role_rank,
    book_exam,
    core_rank: 1,
    book_sort_order: 1,
    item_sequence,
    book_names: ['四级核心词组', '六级词组'],
  })
  const form = (form_type: string, form_text: string, is_irregular = false) => ({
    form_type,
    form_text,
    pos: 'noun',
    is_irregular,
    rule_type: is_irregular ? null : 'deterministic_rule',
  })
  // Phrase d leads although its `item_sequence` is the highest, because `postgrad` and `kaoyan`
  // count as the same exam. Phrase c comes twice and is listed once.
  const rows = itemStudyDetailRows(
    details({
      phrases: [phrase('b', 1, 'cet4'), phrase('c', 0, null, 2), phrase('d', 0, 'postgrad', 3), phrase('c', 0, null)],
      inflections: [form('plural', 'cats'), form('past', 'was', true), form('third_person_singular', 'is'), form('past', 'were', true)],
      derivations: [
        { target_word: 'quickly', target_pos: 'adverb', target_word_id: '2', meaning_zh: '快地' },
        { target_word: 'quickness', target_pos: 'noun', target_word_id: null, meaning_zh: '快' },
        { target_word: 'quicken', target_pos: 'verb', target_word_id: null, meaning_zh: ' ' },
      ],
      families: [
        { related_word: 'quickly', related_word_id: '2', meaning_zh: '' },
        { related_word: 'quick', related_word_id: '3', meaning_zh: '快的' },
      ],
    }),
    'kaoyan',
  )
  expect(rows.phrases.map(({ text }) => text)).toEqual(['d', 'c', 'b'])
  expect(rows.phrases[0].books).toBe('四级核心词组 · 六级词组')
  // A book that leaves a sense out shows no phrase with it.
  const fine = details({
    phrases: [
      { ...phrase('pay a fine', 0, null), meaning_zh: '交罚款' },
      { ...phrase('fine weather', 0, null), meaning_zh: '好天气' },
    ],
    senses: [{ meaning_zh: '好的；健康的' }, { meaning_zh: '罚款' }],
  })
  // The details know 罚款 as a sense of the word. While the taught meaning lacks it, the phrase
  // meaning 交罚款 stays hidden.
  const told = (taught: string) => itemStudyDetailRows(fine, '', undefined, taught).phrases.map(({ text }) => text)
  expect([told('adj. 好的'), told('adj. 好的\nn. 罚款')]).toEqual([['fine weather'], ['fine weather', 'pay a fine']])
  // An expression stands there once, as the phrase book has it.
  const said = ['differ from sth', 'so that', 'differ widely', 'so … that …', 'differ from', 'Fall prey to!', 'fall prey to sth']
  // The index serves as rank, and only `differ from` has a book. It therefore replaces the earlier
  // `differ from sth` but keeps its own later place. Between the two forms of `fall prey to`,
  // neither with a book, the first stays.
  const named = said.map((display, i) => ({ ...phrase(display, i, null), book_names: i === 4 ? ['雅思核心词组'] : [] }))
  const once = itemStudyDetailRows(details({ phrases: named })).phrases.map(({ text }) => text)
  expect(once).toEqual(['so that', 'differ widely', 'so … that …', 'differ from', 'Fall prey to!'])
  // The regular plural is left out while the regular third person singular stays. Both past forms
  // share one row.
  expect(rows.inflections).toEqual([
    { label: '第三人称单数', forms: ['is'] },
    { label: '过去式', forms: ['was', 'were'] },
  ])
  // `quicken` has a blank meaning and drops out; `quickly` is in both lists and appears once.
  expect(rows.derivatives.map(derived => derived.word)).toEqual(['quickness', 'quickly', 'quick'])
})

it('shows what a full entry of the learner says before the details of its word', () => {
  const { document } = parseCompleteVocabularyJson({
    schema: COMPLETE_VOCABULARY_SCHEMA,
    title: '考前',
    entries: [
      {
        lemma: 'go',
        forms_in_material: ['going'],
        review_note: '音标待核验；过去式：went；过去分词: gone/went、gone',
        senses: [
          { part_of_speech: 'v.', meaning_zh: '去', examples: [{ sentence_en: 'Go home.', sentence_zh: '回家。' }] },
          { part_of_speech: 'n.', meaning_zh: '尝试', ipa_uk: '/ɡəʊ/', review_note: '音标为 AI 标注，未经过人工核验；口语' },
        ],
        phrases: [{ text: 'go on', meaning_zh: '继续' }],
      },
    ],
  })
  const [completeEntry] = document!.entries
  const own = item({ userWordbookId: 'mine', meaning: '走开', completeEntry })
  // A correction by the learner outranks the entry: with a count of 1 the item's own meaning is
  // shown.
  expect([detailMeaning(own), detailMeaning({ ...own, correctionCount: 1 })]).toEqual(['v. 去\nn. 尝试', '走开'])
  expect(shownExamples(own)).toEqual([{ source: '词书例句 · 去', english: 'Go home.', chinese: '回家。' }])
  // The standard remark about AI transcription is cut from the second sense's note, which leaves
  // 口语. Its sound isn't told, since no other sense has a different one.
  const told = ['义项 2：口语', '音标待核验；过去式：went；过去分词: gone/went、gone']
  expect(entryRemarks(completeEntry)).toEqual(told)
  const [go, attempt] = completeEntry.senses
  // With two different sounds, both are told, ahead of the notes. Slashes in the source text
  // aren't doubled.
  const heard = { ...completeEntry, senses: [{ ...go, ipa_uk: 'ɡɒ' }, attempt] }
  expect(entryRemarks(heard)).toEqual(['义项 1：英 /ɡɒ/', '义项 2：英 /ɡəʊ/', ...told])
  const record = details({ inflections: [{ form_type: 'past', form_text: 'wended' }] })
  const { phrases, inflections } = itemStudyDetailRows(record, '', completeEntry)
  expect(phrases).toMatchObject([{ text: 'go on', meaning: '继续' }])
  // Forms written in the entry's note win over `wended` from the details, and the repeated `gone`
  // is listed once.
  expect(inflections).toEqual([
    { label: '过去式', forms: ['went'] },
    { label: '过去分词', forms: ['gone', 'went'] },
  ])
  // Without forms in the note, those of the details are used; without details, the forms found in
  // the material, under a general label.
  const plain = { ...completeEntry, review_note: '' }
  expect(itemStudyDetailRows(record, '', plain).inflections).toEqual([{ label: '过去式', forms: ['wended'] }])
  expect(itemStudyDetailRows(undefined, '', plain).inflections).toEqual([{ label: '词形变化', forms: ['going'] }])
})

// Each limit is tried on both sides: 60 px up passes and 59 doesn't, 1100 ms passes and 1101
// doesn't. With 60 px up, 49 px aside is too slanted.
it.each([
  [60, 0, 1100, true],
  [59, 0, 300, false],
  [60, 49, 300, false],
  [200, 0, 1101, false],
])('tells a swipe from a scroll: %i px up, %i aside, in %i ms', (up, aside, time, expected) => {
  expect(isUpwardSwipe({ x: 100, y: 400, at: 0 }, { x: 100 - aside, y: 400 - up, at: time })).toBe(expected)
})
