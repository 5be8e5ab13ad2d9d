/*
 * Answers calls that the page posts to this worker. A message names a function of work, and the
 * reply carries the same id with either its value or a failure text. The word lists are loaded on
 * the first call and shared by later ones.
 */
import { analyzeText, analyzeVocabularyRows, type Limits, type MaterialVocabularyRow } from './material-analysis.ts'
import { createMatcher, type MaterialMatcher } from './material-match.ts'

/** Reads material beside the page: the word lists are large, and the page stays quick. */

let matcher: Promise<MaterialMatcher> | null = null

async function load(url: string) {
  const response = await fetch(url, { cache: 'force-cache' })
  if (!response.ok) throw new Error(`本地词库读取失败（${response.status}）`)
  return createMatcher(await response.json())
}

const work = {
  /** What a photographed list or a text has to offer. */
  analyze: (words: MaterialMatcher, text: string, rows?: readonly MaterialVocabularyRow[] | null, limits?: Partial<Limits>) =>
    analyzeVocabularyRows(rows, words, limits) ?? analyzeText(text, words, limits),
  resolve: (words: MaterialMatcher, spelling: string) => words.resolve(spelling),
}
export type MaterialWork = typeof work
export interface MaterialCall {
  id: number
  /** Where the word lists lie. */
  url: string
  name: keyof MaterialWork
  values: unknown[]
}
export type MaterialAnswer = { id: number; value: unknown } | { id: number; failure: string }

self.addEventListener('message', async ({ data: { id, url, name, values } }: MessageEvent<MaterialCall>) => {
  let answer: MaterialAnswer
  try {
    // Calls that arrive during loading wait for the same promise. A failed load is forgotten so
    // that the next call can try again. Once a matcher is there, the url of a call is no longer
    // looked at.
    matcher ??= load(url).catch(error => {
      matcher = null
      throw error
    })
    const call = work[name] as (words: MaterialMatcher, ...values: unknown[]) => unknown
    answer = { id, value: call(await matcher, ...values) }
  } catch (error) {
    // Errors are answered too, or the caller would wait forever.
    answer = { id, failure: error instanceof Error ? error.message : '' }
  }
  self.postMessage(answer)
})
