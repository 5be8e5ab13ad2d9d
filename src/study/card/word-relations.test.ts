/*
 * Runs one raw entry through readWordRelations and asks topicsFor for the titles of a three-point
 * course.
 */
import { expect, it } from 'vitest'
import type { StudyItem } from '../../engine/types.ts'
import { readWordRelations, topicsFor } from './word-relations.ts'

const point = (id: string, ...words: string[]) => ({ id, title: id, type: 'prefix', examples: words.map(to => ({ from: 'happy', to })) })
const course = {
  categories: [{ id: 'prefix', items: [point('dis', 'dislike'), point('un', 'Unhappy ', 'unkind'), point('in', 'inactive')] }],
}
const unhappy: StudyItem = { contentType: 'word', contentId: '1', word: 'unhappy', normalizedLemma: 'unhappy', meaning: '', sourceOrder: 1 }

it('leads from a word to the knowledge points that its entry names and to those that have it as an example', () => {
  const lessonRefs = ['in', 'gone', 'un'].map(itemId => ({ categoryId: 'prefix', itemId }))
  const roots = { parts: [], meaning: '', lessonRefs }
  const data = readWordRelations({
    schemaVersion: '1.0',
    entries: [{ word: 'Unhappy', reviewStatus: 'agent_checked', synonyms: [], roots }],
  })
  // The explicit null matters: undefined would make topicsFor fall back to the loaded data.
  const titles = (item: StudyItem, entry = data.get('unhappy') ?? null) => topicsFor(course, item, entry).map(({ title }) => title)
  // The entry's order wins over the course's, so “in” comes before “un”; “gone” matches no point
  // and drops out.
  expect(titles(unhappy)).toEqual(['in', 'un'])
  expect(titles({ ...unhappy, word: 'unkind', normalizedLemma: 'unkind' }, null)).toEqual(['un'])
  // The entry is still passed here, so the empty result comes from the item itself.
  expect(titles({ ...unhappy, userEntryId: 'own' })).toEqual([])
})
