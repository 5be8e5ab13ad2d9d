import { aiStoryEnglishSection } from '../../../supabase/functions/_shared/story.ts'
import { exampleLookupVariants, normalizeExampleWord } from '../../engine/word-forms.ts'

/** The words of memory stories: how they are shared out, and which of them a story really uses. */

/** One story can't hold more words naturally. */
const WORDS_IN_STORY = 60

export const partitionAiStoryWords = (words: readonly string[]): string[][] =>
  Array.from({ length: Math.ceil(words.length / WORDS_IN_STORY) }, (_, i) => words.slice(i * WORDS_IN_STORY, (i + 1) * WORDS_IN_STORY))

/** So many words may be missing before another story is written for them. */
export const aiStoryMissingLimit = (words: readonly string[]) => Math.min(25, Math.ceil(words.length * 0.05))

const wordsOf = (text: string) => normalizeExampleWord(text).match(/[\p{L}\p{N}]+(?:'\p{L}+)*|…/gu) ?? []
/** “take … into account”: so many words may stand there. */
const LONGEST_GAP = 6

/** Those that no story has in its English text, in any of their forms. */
export function aiStoryMissingWords(stories: readonly string[], words: readonly string[]): string[] {
  const places = new Map<string, Set<number>>()
  const english = stories.map(aiStoryEnglishSection).join('\n…\n')
  wordsOf(english).forEach((word, at) => {
    for (const form of [...exampleLookupVariants(word), word.split("'")[0]]) {
      const found = places.get(form)
      if (found) found.add(at)
      else places.set(form, new Set([at]))
    }
  })
  return words.filter(word => {
    const [first = '', ...rest] = wordsOf(word)
    // Where the word that comes next may stand.
    let after = Array.from(places.get(first) ?? [], at => at + 1)
    for (const next of rest) {
      after =
        next === '…'
          ? [...new Set(after.flatMap(at => Array.from({ length: LONGEST_GAP }, (_, i) => at + i + 1)))]
          : after.filter(at => places.get(next)?.has(at)).map(at => at + 1)
    }
    return after.length === 0
  })
}
