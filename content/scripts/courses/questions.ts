import { seededRandom } from '../../../src/engine/question.ts'

/** A question of a course. Without wrong options the answer is typed. */
export interface Question {
  stem: string
  right: string[]
  wrong: string[]
  why: string
}
export type Refuse = (reason: string) => void

export const chinese = /\p{Script=Han}/u
export const listOf = (text: string) => text.split('|').map(part => part.trim())

const signs = { '=': 'right', '-': 'wrong', '!': 'why' } as const

/** Reads `? stem`, `= right answers`, `- wrong options` and `! why`. Says whether the line is one of these. */
export function readQuestionLine(questions: Question[], line: string, refuse: Refuse): boolean {
  const sign = line[0]!
  const text = line.slice(2).trim()
  if (line[1] !== ' ' || !'?=-!'.includes(sign)) return false
  if (sign === '?') questions.push({ stem: text, right: [], wrong: [], why: '' })
  else {
    const question = questions.at(-1)
    const field = signs[sign as keyof typeof signs]
    if (!question) refuse('belongs to no question')
    else if (question[field].length) refuse('stands there twice')
    else if (field === 'why') question.why = text
    else question[field] = listOf(text)
  }
  return true
}

/** As answers are compared: neither capitals nor a closing mark make a difference. */
const compared = (text: string) => text.toLowerCase().replace(/[。！？!?,.;:，；：]+$/, '')

const soundsLikeVowel = (text: string) =>
  /^(?:[aeio]|u(?!ni|se|su|ti|s-)|hour|honest|honour|heir)/i.test(text) && !/^(?:one|once|eu)/i.test(text)

/** What can't be right in a question. */
export function checkQuestion({ stem, right, wrong, why }: Question, refuse: Refuse) {
  const options = [...right, ...wrong]
  const isChoice = wrong.length > 0
  if (!stem.includes('___') && !chinese.test(stem)) refuse('a question without a blank must say in Chinese what it asks')
  if (/____|[^ (“"'-]___|___[^ ,.?!;:’')”"-]/.test(stem)) refuse('a blank is “___”, with a space around it')
  if (!right.length || options.some(option => !option)) refuse('an answer is missing')
  if (isChoice && (right.length > 1 || options.length > 4)) refuse('a choice has one right option and one to three wrong ones')
  if (!isChoice && /['’]/.test(right[0] ?? '')) refuse('a typed answer must not need an apostrophe')
  if (new Set(options.map(compared)).size < options.length) refuse('two answers are the same')
  if (!chinese.test(why) || !/[。！？）”]$/.test(why)) refuse('no Chinese sentence says why')
  if (isChoice && /\ban? ___/i.test(stem) && new Set(options.map(soundsLikeVowel)).size > 1)
    refuse('the article before the blank tells the answer')
  if (/^___|[.?!] ___/.test(stem) && options.some(option => /^[a-z]/.test(option))) refuse('a sentence begins with a capital')
}

export const withBlank = (stem: string) => stem.replaceAll('___', '______')

/**
 * The options of each question, in order. The right one stands equally often in each place; where it stands depends only on the
 * questions before it, so that new ones at the end change nothing.
 */
export function placeOptions(questions: readonly Question[], seed: string): string[][] {
  const random = seededRandom(seed)
  const places: number[][] = []
  return questions.map(({ right, wrong }) => {
    if (!wrong.length) return []
    const left = (places[wrong.length] ??= [])
    if (!left.length) left.push(...right.concat(wrong).map((_, place) => place))
    const [place] = left.splice(Math.floor(random() * left.length), 1)
    return wrong.toSpliced(place!, 0, right[0]!)
  })
}
