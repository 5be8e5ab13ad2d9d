import type { DistinctionRequest, DistinctionWord } from '../../cloud/ai/ai.ts'
import { keyOf } from '../../engine/items.ts'
import { QUESTION_OPTIONS } from '../../engine/options.ts'
import type { QuestionDirection } from '../../engine/types.ts'
import type { WordRelations } from '../card/word-relations.ts'
import { meaningParts, meaningScore, partsOfSpeech, sensesOf, senseText } from './meanings.ts'

/** What tells a word from the one that was taken for it, from what we have written ourselves. */

type Pair = readonly [DistinctionWord, DistinctionWord]

interface Comparison {
  /** The right word, then the one that was chosen. */
  words: Pair
  /** What tells them apart; empty when nothing is written about them. */
  difference: string
  /** Where that was found. A group tells of each word by itself, the others compare the two. */
  source: 'confusion' | 'relation' | 'book' | 'group' | 'dictionary'
}

/** An option of the question, compared with the right one. */
interface ComparedOption extends DistinctionWord {
  difference: string
  source: Comparison['source']
}

export interface Distinction extends Comparison {
  /** The question's options, the two words first. */
  options: readonly ComparedOption[]
  direction: DistinctionRequest['direction']
  prompt: string
  /** Names the two words, their meanings and the question: what is kept under it answers these alone. */
  key: string
  /** Only an AI answer has these. */
  examples: readonly { word: string; en: string; zh: string }[]
  usage: string
}

/** Words that are easily mixed up. In the summary each stands with "=" before what is said of it. */
export interface ConfusionGroup {
  words: readonly { word: string; pos?: string; meaning: string; tip?: string }[]
  summary: string
}

/** What a word book says of some words together. */
interface BookDistinction {
  related_words: readonly string[]
  paragraphs: readonly string[]
}

export interface DistinctionInput {
  target: DistinctionWord
  selected: DistinctionWord
  options: readonly DistinctionWord[]
  direction: QuestionDirection
  prompt: string
  relations?: readonly WordRelations[]
  groups?: readonly ConfusionGroup[]
  bookDistinctions?: readonly BookDistinction[]
}

export const sameWord = (one: { word: string }, other: { word: string }) => keyOf(one.word) === keyOf(other.word)
const comparesBoth = ({ source }: { source: Comparison['source'] }) => source !== 'group' && source !== 'dictionary'

/** Null when both words are the same. */
export function buildPreset(input: DistinctionInput): Distinction | null {
  const { target, selected, prompt } = input
  if (sameWord(target, selected)) return null
  const pair = compare(input, selected)
  const options: ComparedOption[] = pair.words.map(word => ({ ...word, difference: pair.difference, source: pair.source }))
  for (const option of input.options) {
    if (options.length === QUESTION_OPTIONS || options.some(known => sameWord(known, option))) continue
    const { words, difference, source } = compare(input, option)
    options.push({ ...words[1], difference, source })
  }
  const direction = input.direction === 'zh_to_en' ? 'zh-to-en' : 'en-to-zh'
  const [right, chosen] = pair.words
  const key = JSON.stringify([keyOf(right.word), keyOf(chosen.word), target.meaning, selected.meaning, direction, prompt])
  return { ...pair, options, direction, prompt, key, examples: [], usage: '' }
}

/** The other options of the question of which there is something else to say. */
export const extraWords = ({ words, options, difference }: Distinction) =>
  options.filter(
    option => !words.some(word => sameWord(word, option)) && comparesBoth(option) && option.difference && option.difference !== difference,
  )

// The best of what is written about two words

interface Candidate extends Comparison {
  score: number
}
const HAN = /[\u3400-\u9fff]/

function compare(input: DistinctionInput, selected: DistinctionWord): Comparison {
  const { target, direction, prompt, relations = [], groups = [], bookDistinctions = [] } = input
  // A Chinese question asks for the word in one of its meanings.
  const asked = direction === 'zh_to_en' && HAN.test(prompt) ? prompt : target.meaning
  const pair: Asked = { target, selected, asked }
  const bestOf = (candidates: Candidate[]) => candidates.filter(({ score }) => score).sort((a, b) => b.score - a.score)[0]
  const fromGroups = bestOf(groups.flatMap(group => inGroup(group, pair)))
  const best = bestOf([
    ...relations.flatMap(entry => inRelations(entry, pair)),
    ...bookDistinctions.flatMap(block => inBook(block, pair)),
    ...(fromGroups ? [fromGroups] : []),
  ])
  if (!best) return { words: [target, selected], difference: '', source: 'dictionary' }
  const { words, difference, source } = best
  const filled = (i: 0 | 1): DistinctionWord => ({
    ...words[i],
    partOfSpeech: words[i].partOfSpeech || fromGroups?.words[i].partOfSpeech || '',
    collocation: words[i].collocation || fromGroups?.words[i].collocation,
  })
  return { words: comparesBoth(best) ? [filled(0), filled(1)] : words, difference, source }
}

interface Asked {
  target: DistinctionWord
  selected: DistinctionWord
  /** The meaning in which the question asks for the target. */
  asked: string
}

/** 0 unless both meanings fit, each to its word. */
function scoreOf(one: [string, string], other: [string, string], bonus = 0): number {
  const [first, second] = [meaningScore(...one), meaningScore(...other)]
  return first && second && first + second + bonus
}

/** Near-synonyms and mix-ups that the entry of one of the words names. */
function inRelations(entry: WordRelations, { target, selected, asked }: Asked): Candidate[] {
  const ofTarget = sameWord(entry, target)
  if (!ofTarget && !sameWord(entry, selected)) return []
  const [own, other] = ofTarget ? [target, selected] : [selected, target]
  const [ownMeaning, otherMeaning] = ofTarget ? [asked, selected.meaning] : [selected.meaning, asked]
  const synonyms = entry.synonyms.flatMap(({ meaning, partOfSpeech, items }) => {
    const its = { ...own, meaning: meaning ?? '', ...(partOfSpeech && { partOfSpeech }) }
    return items.filter(isOther).map((item): Candidate => {
      const others = { ...other, meaning: item.meaning }
      return {
        score: scoreOf([its.meaning, ownMeaning], [item.meaning, otherMeaning], 20),
        words: ofTarget ? [its, others] : [others, its],
        // It was written to stand beside the word.
        difference: `${item.word}：${item.distinction}`,
        source: 'relation',
      }
    })
  })
  const confusions = (entry.confusions ?? []).filter(isOther).map(
    (item): Candidate => ({
      score: scoreOf([item.ownMeaning, ownMeaning], [item.meaning, otherMeaning], 40),
      words: [target, selected],
      difference: item.distinction,
      source: 'confusion',
    }),
  )
  return [...confusions, ...synonyms]

  function isOther(item: { word: string; distinction: string }) {
    return sameWord(item, other) && item.distinction !== ''
  }
}

/** Where a text has the word with `next` behind it, or -1. The end of a longer word doesn't count: "source" in "resource". */
const placeOf = (word: string, text: string, next: string) =>
  text.search(new RegExp(`(?<![a-z])${keyOf(word).replace(/[^\w\s]/g, '\\$&')}${next}`, 'i'))

/** What a book says of both words, without what it says only of others. */
function inBook({ related_words, paragraphs }: BookDistinction, { target, selected, asked }: Asked): Candidate[] {
  const names = related_words.map(keyOf)
  const pair = [target, selected].map(({ word }) => keyOf(word))
  if (!pair.every(word => names.includes(word))) return []
  const texts = paragraphs.map(paragraph => paragraph.trim()).filter(Boolean)
  const whole = texts.join('\n')
  const fits = (meaning: string) => {
    const parts = meaningParts(meaning).filter(part => HAN.test(part))
    return !parts.length || parts.some(part => whole.includes(part.replace(/^有(.+?)(?:的人|的)$/, '$1').replace(/[的地]$/, '')))
  }
  if (!fits(asked) || !fits(selected.meaning)) return []
  const mentions = (text: string, words: string[]) => words.some(word => placeOf(word, text, '(?![a-z])') >= 0)
  const kept = texts.filter(text => mentions(text, pair) || !mentions(text, names))
  return kept.length ? [{ score: 100, words: [target, selected], difference: kept.join('\n'), source: 'book' }] : []
}

/** What a group of easily confused words says of each. */
function inGroup({ words, summary }: ConfusionGroup, { target, selected, asked }: Asked): Candidate[] {
  const memberFor = (word: DistinctionWord) => {
    const member = words.find(other => sameWord(other, word))
    return member && withParts({ word: word.word, partOfSpeech: member.pos ?? '', meaning: member.meaning, collocation: member.tip }, word)
  }
  const [one, other] = [memberFor(target), memberFor(selected)]
  if (!one || !other) return []
  const score = scoreOf([one.meaning, asked], [other.meaning, selected.meaning])
  return [{ score, words: [one, other], difference: summaryOf([one, other], words, summary), source: 'group' }]
}

/** A member's meaning with the parts of speech that the question's word has for the same senses, when that tells all of them. */
function withParts(member: DistinctionWord, word: DistinctionWord): DistinctionWord {
  if (partsOfSpeech(member.partOfSpeech).length === 1) return member
  const known = sensesOf(word)
  const senses = sensesOf(member).map(sense => {
    const [same, another] = sense.part ? [] : known.filter(({ text }) => text === sense.text)
    return same && !another ? same : sense
  })
  return senses.every(({ part }) => part) ? { ...member, meaning: senses.map(senseText).join('；') } : member
}

function summaryOf(pair: Pair, words: ConfusionGroup['words'], summary: string): string {
  const starts = words.map(({ word }) => placeOf(word, summary, '='))
  if (starts.includes(-1)) return pair.map(({ word, meaning }) => `${word}：${meaning}`).join('；')
  return pair
    .map(word => {
      const start = starts[words.findIndex(other => sameWord(other, word))]
      const next = Math.min(...starts.filter(other => other > start), summary.length)
      return summary
        .slice(start, next)
        .replace(/[；;\s]+$/, '')
        .replace('=', '：')
    })
    .join('；')
}
