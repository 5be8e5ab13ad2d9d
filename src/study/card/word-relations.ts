import { AppError } from '../../cloud/errors.ts'
import { readStaticData, sharedData } from '../../core/static-data.ts'
import { keyOf } from '../../engine/items.ts'
import type { SynonymGroup } from '../../engine/meaning.ts'
import type { StudyItem } from '../../engine/types.ts'
import { isPrivateStudyContent, wordKeyOf } from '../../learning/progress.ts'

/** What is known of an official word beyond its book: near-synonyms by sense, the parts it is made of, words it is taken for. */
export interface WordRelations {
  /** In lower case. */
  word: string
  synonyms: (Omit<SynonymGroup, 'items'> & { items: { word: string; meaning: string; distinction: string }[] })[]
  roots?: {
    parts: { form: string; meaning: string }[]
    meaning: string
    relatedWords?: { word: string; meaning: string }[]
    lessonRefs?: { categoryId: string; itemId: string }[]
  }
  confusions?: { word: string; distinction: string; ownMeaning: string; meaning: string }[]
}
type WordRelationsData = ReadonlyMap<string, WordRelations>

const DATA_URL = 'Quillora_word_relations.json'

/** Entries that were checked, by their words. One that is not refuses the whole file. */
export function readWordRelations(raw: unknown): WordRelationsData {
  const { schemaVersion, entries } = (raw ?? {}) as { schemaVersion?: unknown; entries?: unknown }
  const invalid = () => new AppError('词条资料格式无效')
  if (schemaVersion !== '1.0' || !Array.isArray(entries)) throw invalid()
  const data = new Map<string, WordRelations>()
  for (const entry of entries) {
    const word = keyOf(entry?.word)
    if (!word || data.has(word) || entry.reviewStatus !== 'agent_checked' || !Array.isArray(entry.synonyms)) throw invalid()
    data.set(word, { ...entry, word })
  }
  return data
}

const relations = sharedData(async force => readWordRelations(await readStaticData(DATA_URL, '词条资料', force)))

/** Loads the data once for all callers. `force`: anew, past the browser's cache. After a failure the next call tries again. */
export const loadWordRelations = relations.load

/** The key of an official word; empty for everything else. */
export const publicWordKey = (item: StudyItem): string =>
  item.contentType !== 'word' || item.completeEntry || isPrivateStudyContent(item) ? '' : wordKeyOf(item)

/** What the loaded data say of the item; null while there are none. */
export const wordRelationsOf = (item: StudyItem): WordRelations | null => relationsOfWord(publicWordKey(item))
export const relationsOfWord = (word: string): WordRelations | null => relations.value?.get(keyOf(word)) ?? null

// The way to the word-formation course

/** As much of the course as a word's way to it needs. */
interface Course {
  categories: readonly {
    id: string
    items: readonly { id: string; title: string; type: string; examples: readonly { from: string; to: string }[] }[]
  }[]
}

/** A knowledge point of the course. */
interface WordRelationTopic {
  categoryId: string
  itemId: string
  title: string
  type: string
}

const indexes = new WeakMap<Course, { topics: Map<string, WordRelationTopic>; ofWord: Map<string, Set<WordRelationTopic>> }>()

function indexOf(course: Course) {
  let index = indexes.get(course)
  if (index) return index
  index = { topics: new Map(), ofWord: new Map() }
  for (const { id: categoryId, items } of course.categories) {
    for (const { id: itemId, title, type, examples } of items) {
      const topic = { categoryId, itemId, title, type }
      index.topics.set(`${categoryId}/${itemId}`, topic)
      for (const word of examples.flatMap(({ from, to }) => [keyOf(from), keyOf(to)])) {
        if (word) index.ofWord.set(word, (index.ofWord.get(word) ?? new Set()).add(topic))
      }
    }
  }
  indexes.set(course, index)
  return index
}

/** The knowledge points that explain the item: first those that its entry names, then those with the word among their examples. */
export function topicsFor(course: Course | null, item: StudyItem, entry = wordRelationsOf(item)): WordRelationTopic[] {
  const word = publicWordKey(item)
  if (!course || !word) return []
  const { topics, ofWord } = indexOf(course)
  const named = entry?.roots?.lessonRefs?.flatMap(({ categoryId, itemId }) => topics.get(`${categoryId}/${itemId}`) ?? []) ?? []
  return [...new Set([...named, ...(ofWord.get(word) ?? [])])]
}
