/*
 * Exercises the checks that a model's word book answer passes through: form, repair, material and
 * merging. Entries built here are plain objects that stand in for model output, and small changes
 * to them show what each check tolerates, trims or rejects. The tests need no model or storage and
 * no order among themselves, but the entries share one example object, so a test that alters an
 * example has to clone first.
 */
import { expect, test } from 'vitest'
import type { CompleteEntry } from '../../../engine/complete-vocabulary.ts'
import { assertPreserved, assess, fromMaterial, MergedEntries } from './generation-checks.ts'

const note = { review_note: '' }
const sound = { ipa_uk: '', ipa_us: '' }
const example = { sentence_en: 'They adopted a cat.', sentence_zh: '他们领养了一只猫。', ...note }
const entry = (lemma: string, meaning_zh = '领养') => ({
  lemma,
  display: lemma,
  lexical_type: 'word',
  ...sound,
  forms_in_material: ['adopted'],
  phrases: [],
  ...note,
  senses: [{ part_of_speech: 'v.', meaning_zh, ...sound, examples: [example], ...note }],
})
const full = (lemma: string, meaning?: string) => entry(lemma, meaning) as unknown as CompleteEntry
const answer = (...entries: unknown[]) => ({ schema: 'quillora.personal-vocabulary.v1', title: '动词', entries, exhausted: false })
const asked = { title: '动词', quantity: 2 }

test('an answer is judged entry by entry', () => {
  const { review_note: _, phrases: __, ...brief } = entry('adopt')
  // Entries are parsed one at a time, so the parser reports entries[0] for the second one too; the
  // path must come back as entries[1]. The first passes although review_note and phrases are left
  // out.
  expect(assess(answer(brief, entry('adapt', 'adapt')), asked)).toMatchObject({
    invalid: [1],
    issues: [{ path: 'entries[1].senses[0].meaning_zh' }],
  })
  // An unknown lexical_type is removed before parsing, so it costs no repair.
  expect(assess({ entries: [{ ...brief, lexical_type: 'verb' }] }, asked).issues).toEqual([])
  expect(assess({ entries: [brief] }, asked)).toMatchObject({ issues: [], answer: { title: '动词', exhausted: false } })
  expect(assess({ entries: [] }, asked).answer?.exhausted).toBe(true)
  expect(assess('Sorry', asked).issues).toMatchObject([{ path: '', message: '返回内容不是有效JSON' }])
  // One more than was asked for is no fault.
  const most = assess({ ...answer(entry('a'), entry('b'), entry('c')), exhausted: true }, asked)
  // The third entry is cut off at quantity 2, and that overrides the model's exhausted: true;
  // otherwise the cut word would never be asked for again.
  expect([most.issues, most.entries?.length, most.answer?.exhausted]).toEqual([[], 2, false])
})

test('a repair may change the form and nothing else', () => {
  const before = entry('adopt')
  assertPreserved({ ...before, lexical_type: 'Verb' }, { ...before, review_note: '已核对' })
  // A spread would share the nested example, and the change below would then alter `before` as
  // well.
  const told = structuredClone(before)
  told.senses[0].examples[0].sentence_en = 'They adopted a dog.'
  const failure = { details: { path: 'senses[0].examples[0].sentence_en' } }
  expect(() => assertPreserved(before, told)).toThrow(expect.objectContaining(failure))
  expect(() => assertPreserved(before, { ...before, forms_in_material: [] })).toThrow('格式修复丢失了材料原词形')
})

test('nothing passes for the material that does not stand in it', () => {
  const material = 'When they  adopted a cat.\nThey adopted\na cat. “Don’t go,” he said. Readapting takes time.'
  const kept = (changes: object, allow = false) => fromMaterial([{ ...full('adopt'), ...changes }], material, allow)[0]
  expect(kept({})).toEqual(full('adopt'))
  const strange = { ...full('adapt'), forms_in_material: [] }
  // Words are compared whole, so “Readapting” doesn't vouch for adapt. With no entry left this
  // throws; beside a good entry, the stray is dropped silently.
  expect(() => kept(strange)).toThrow('生成词条adapt未在所选材料中找到')
  expect(fromMaterial([strange, full('adopt')], material, false)).toEqual([full('adopt')])
  // Neither lemma nor display stands in the text as such; “adopted” is recognised as a form of
  // adopt.
  expect(kept({ forms_in_material: [] })).toMatchObject({ lemma: 'adopt' })
  const mars = { ...full('Mars', '火星'), forms_in_material: ['Mars'] }
  expect(fromMaterial([mars], 'Nobody lives on Mars.', true)).toEqual([mars])
  expect(kept({ forms_in_material: ['adopted', 'adopts'] }).forms_in_material).toEqual(['adopted'])
  const senses = structuredClone(full('adopt').senses)
  senses[0].examples.push({ ...senses[0].examples[0], sentence_en: 'They adopted the cat.' })
  expect(kept({ senses }).senses).toEqual(full('adopt').senses)
  const phrases = [
    { text: 'adopt a child', sentence_en: '' },
    { text: '"don\'t go," he said', sentence_en: 'Go away!', sentence_zh: '走开！' },
  ]
  // The unfound phrase goes entirely. The other matches despite its different quotation marks, but
  // loses its invented sentence together with the translation.
  expect(kept({ phrases }).phrases).toEqual([{ ...phrases[1], sentence_en: '', sentence_zh: '' }])
  expect(kept({ phrases }, true).phrases).toEqual(phrases)
})

test('batches are joined by headword', () => {
  const merged = new MergedEntries()
  const [adopt, other] = [full('adopt'), full('Adopt', '采纳')]
  // Adopt joins adopt and adds its sense, while polish and Polish stay apart, so the second call
  // counts 2. The repeated adopt adds no second copy of its sense.
  expect([merged.add([adopt]), merged.add([adopt, other, full('polish', '擦亮'), full('Polish', '波兰语')])]).toEqual([1, 2])
  expect(merged.list.map(({ lemma, senses }) => [lemma, senses.length])).toEqual([
    ['adopt', 2],
    ['polish', 1],
    ['Polish', 1],
  ])
})
