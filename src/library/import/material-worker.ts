import '../../core/page/older-browsers.ts'
import type { MaterialVocabularyRow } from '../../core/files/open-file.ts'
import { readStaticData } from '../../core/static-data.ts'
import { serveCalls } from '../../core/worker-calls.ts'
import { analyzeText, analyzeVocabularyRows, type Limits } from './material-analysis.ts'
import { createMatcher, type MaterialMatcher, type MaterialMatchIndex } from './material-match.ts'
import { wordListIn } from './pasted-list.ts'
import { MOST_ENTRIES } from './vocabulary-rows.ts'

/** Reads material beside the page: the word lists are large, and the page stays quick. */

let matcher: Promise<MaterialMatcher> | null = null

/** The lists are loaded once; after a failure the next call tries again. */
function openMatcher(url: string) {
  matcher ??= readStaticData(url, '本地词库')
    .then(index => createMatcher(index as MaterialMatchIndex))
    .catch(error => {
      matcher = null
      throw error
    })
  return matcher
}

const work = {
  /** What a photographed list, a word list or a text has to offer. `url` is where our own lists lie. */
  async analyze(url: string, text: string, rows?: readonly MaterialVocabularyRow[] | null, limits?: Partial<Limits>) {
    const words = await openMatcher(url)
    return analyzeVocabularyRows(rows, words, limits) ?? wordListIn(text, MOST_ENTRIES) ?? analyzeText(text, words, limits)
  },
  async misspelt(url: string, words: readonly string[]) {
    const { isMisspelt } = await openMatcher(url)
    return [...new Set(words)].filter(isMisspelt)
  },
  resolve: async (url: string, spelling: string) => (await openMatcher(url)).resolve(spelling),
}
export type MaterialWork = typeof work

serveCalls(work)
