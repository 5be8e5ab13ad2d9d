import { type MeaningItem, partOfSpeech } from './meaning.ts'
import { spellingIndex } from './spelling.ts'
import type { ContentType } from './types.ts'

/** An item that a question can be made of. */
export interface QuestionItem extends MeaningItem {
  contentType: ContentType
  contentId: string
  word: string
  /** Its place in the book. */
  sourceOrder?: number
}

/** An item that a question's wrong option can be made of. */
export interface Candidate {
  item: QuestionItem
  lower: string
  /** Its place in the book. */
  order: number
}

/** What questions ask of a pool, prepared once for all of them. */
export interface Pool {
  candidates: readonly Candidate[]
  /** Room for one random number a candidate, drawn anew for every question. */
  jitters: Float64Array
  /** Positions and similarities of the candidates that look like a word. */
  similarTo: ReturnType<typeof spellingIndex>
  /** Positions of the candidates with this id or identity key. */
  byId(name: string): number[]
  /** Positions of the candidates with this lower-case text. */
  byText(text: string): number[]
  kindOf(position: number): string
  /** Positions by their distance from a place in the book; those at the same distance together. */
  outwards(order: number): Generator<number[]>
}

/** “give up (doing) sth.”, but not “colour (color)” and “plane / airplane” */
const isPhrase = (text: string) => /[^/] (?!\/)/.test(text.replace(/ ?\([^()]*\) ?/g, ' ').trim())

/** What wrong options have in common with the right one: a phrase among words would tell the answer, as would a word that is written twice. */
export const kindOf = (item: QuestionItem) =>
  isPhrase(item.word) ? `phrase ${partOfSpeech(item)}` : item.word.includes(' ') ? 'twice' : partOfSpeech(item)

/**
 * Whether an item can stand beside one of this type. A list of one's own is asked from itself, whatever is known of its entries: among phrases of
 * elsewhere, the right one would be the only one that its learner has seen.
 */
export const fitsBeside = (type: ContentType, { contentType, userWordbookId }: QuestionItem) =>
  contentType === type || type === 'unmatched' || contentType === 'unmatched' || Boolean(userWordbookId)

/** Finds the positions of equal names. */
function indexOf(names: readonly string[]): (name: string) => number[] {
  const last = new Map<string, number>()
  const before = new Int32Array(names.length)
  names.forEach((name, position) => {
    before[position] = last.get(name) ?? -1
    last.set(name, position)
  })
  return name => {
    const found: number[] = []
    for (let position = last.get(name) ?? -1; position >= 0; position = before[position]) found.push(position)
    return found
  }
}

function preparePool(items: readonly QuestionItem[]): Pool {
  const candidates = items.map((item, position) => ({ item, lower: item.word.toLowerCase(), order: item.sourceOrder ?? position }))
  const kinds: string[] = []
  const withId = indexOf(candidates.map(({ item }) => item.contentId))
  const inBookOrder = candidates.map((_, position) => position).sort((a, b) => candidates[a].order - candidates[b].order)

  return {
    candidates,
    jitters: new Float64Array(candidates.length),
    similarTo: spellingIndex(candidates.map(({ item }) => item.word)),
    byId(name) {
      const [, type, id] = /^(word|phrase|unmatched):(.*)/.exec(name) ?? []
      return [...withId(name), ...(type ? withId(id).filter(position => candidates[position].item.contentType === type) : [])]
    },
    byText: indexOf(candidates.map(({ lower }) => lower)),
    kindOf: position => (kinds[position] ??= kindOf(candidates[position].item)),
    *outwards(order) {
      const distanceOf = (place: number) =>
        place < 0 || place >= inBookOrder.length ? Number.POSITIVE_INFINITY : Math.abs(candidates[inBookOrder[place]].order - order)
      let high = 0
      for (let end = inBookOrder.length; high < end; ) {
        const middle = (high + end) >> 1
        if (candidates[inBookOrder[middle]].order < order) high = middle + 1
        else end = middle
      }
      let low = high - 1
      for (;;) {
        const distance = Math.min(distanceOf(low), distanceOf(high))
        if (distance === Number.POSITIVE_INFINITY) return
        const positions: number[] = []
        while (distanceOf(low) === distance) positions.push(inBookOrder[low--])
        while (distanceOf(high) === distance) positions.push(inBookOrder[high++])
        yield positions
      }
    },
  }
}

const prepared = new WeakMap<readonly QuestionItem[], Pool>()

/** A list that was prepared once must not change its items. */
export function poolOf(items: readonly QuestionItem[]): Pool {
  const known = prepared.get(items)
  if (known?.candidates.length === items.length) return known
  const pool = preparePool(items)
  prepared.set(items, pool)
  return pool
}

const joined = new Map<ContentType, { sources: (readonly object[])[]; items: readonly object[] }>()

const sameItems = (left: readonly object[], right: readonly object[]) =>
  left.length === right.length && left.every((item, index) => item === right[index])

/**
 * The pool of a question's options: of all sources, in order, the items that fit a target of this type, each identity once.
 * Remembered while the sources hold the same items, so that asking for it before every question costs next to nothing.
 */
export function optionPool<Item extends QuestionItem>(type: ContentType, sources: readonly (readonly Item[])[]): readonly Item[] {
  const known = joined.get(type)
  if (known?.sources.length === sources.length && sources.every((source, index) => sameItems(known.sources[index], source))) {
    return known.items as readonly Item[]
  }
  const found = new Map<string, Item>()
  for (const item of sources.flat()) {
    const { contentType: own, contentId: id } = item
    if (!fitsBeside(type, item)) continue
    const key = own === type ? id : `${own}:${id}`
    if (id && !found.has(key)) found.set(key, item)
  }
  const items = [...found.values()]
  joined.set(type, { sources: sources.map(source => [...source]), items })
  return items
}
