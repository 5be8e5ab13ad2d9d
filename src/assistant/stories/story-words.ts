import type { MeaningHint } from '../../cloud/ai/stories.ts'
import type { Command } from '../../core/commands.ts'
import { busyButton } from '../../core/forms.ts'
import { content } from '../../core/markup.ts'
import { toast } from '../../core/page/display.ts'
import { pinPage } from '../../core/pin.ts'
import { openedRoom } from '../../core/rooms.ts'
import { state } from '../../core/state.ts'
import { keyOf } from '../../engine/items.ts'
import { libraryStatus, WORDS } from '../../learning/current-book.ts'
import { studyItemCache } from '../../learning/item-cache.ts'
import { dailyTrainingScopeMatches } from '../../learning/training-scope.ts'
import { loadLibrary } from '../../library/book.ts'
import { parsePastedVocabularyPairs } from '../../library/import/pasted-list.ts'
import { CHINESE } from '../../library/import/vocabulary-rows.ts'

/** The words of a memory story: what was typed, what was studied, and what they mean. */

export const FEWEST_WORDS = 3
export const MOST_WORDS = 500

const listIn = (text: string) =>
  CHINESE.test(text)
    ? parsePastedVocabularyPairs(text, { maxItems: 2 * MOST_WORDS })
    : { items: [], errors: [{ lineNumber: 1, source: text }] }

/** One in a line, or between commas and semicolons. Of a list with meanings, its words. */
export function parseWords(text: string): string[] {
  const { items, errors } = listIn(text)
  // Lines without a meaning hold words alone; a heading is none.
  const others = errors
    .filter(({ source }) => !(CHINESE.test(source) && /[A-Za-z]/.test(source)))
    .flatMap(({ lineNumber, source }) => source.split(/[\n,;，；、]+/).map(word => ({ lineNumber, inputText: word.trim() })))
  const words = [...items, ...others].sort((a, b) => a.lineNumber - b.lineNumber)
  return [...new Set(words.map(({ inputText }) => inputText).filter(Boolean))]
}

/** Adds words to those in the box, as far as a story takes them. What stands there stays. */
export function fillAiStoryWordInput(words: readonly string[], nothing: string, notes = ''): boolean {
  const box = content().querySelector<HTMLTextAreaElement>('#aiStoryWords')
  if (!box) return false
  if (words.length === 0) {
    toast(nothing)
    return false
  }
  const before = parseWords(box.value)
  const all = [...new Set([...before, ...words])]
  const kept = all.slice(0, Math.max(MOST_WORDS, before.length))
  box.value = kept.join('\n')
  box.dispatchEvent(new Event('input', { bubbles: true }))
  box.focus()
  const left = all.length - kept.length
  const told = left > 0 ? `已填入前 ${kept.length} 项，另有 ${left} 项超出本次上限` : `已填入 ${words.length} 项，当前共 ${kept.length} 项`
  toast([told, notes].filter(Boolean).join('；'))
  return true
}

/** What the book in study has newly taught or asked again today. */
const aiStoryWordsForScope = (scope: string) => WORDS.filter(dailyTrainingScopeMatches(scope)).flatMap(({ word }) => word.trim() || [])

async function fillFromBook(button: HTMLElement) {
  const { scope = '' } = button.dataset
  const current = pinPage()
  const release = busyButton(button)
  // The page may have been opened before its book.
  if (libraryStatus !== 'ready') await loadLibrary().catch(() => {})
  release()
  if (!current()) return
  if (libraryStatus !== 'ready') return toast('词书资料尚未准备好')
  fillAiStoryWordInput(aiStoryWordsForScope(scope), scope === 'today-review' ? '今天还没有完成复习的词汇' : '今天还没有新学词汇')
}

const LONGEST_MEANING = 300

/** The meanings that the learner has typed, or else knows the words by. Words without one are left out. */
export function aiStoryMeaningHints(words: readonly string[], typed = ''): MeaningHint[] {
  const { marks } = state
  const known = [
    ...listIn(typed).items.map(({ inputText, meaningZh }) => [inputText, meaningZh] as const),
    ...[...WORDS, ...studyItemCache.values()].map(({ word, meaning }) => [word, meaning] as const),
    ...[marks.words, marks.phrases, marks.unmatched]
      .flatMap(bucket => Object.values(bucket))
      .map(({ displayText, meaningZh }) => [displayText, meaningZh] as const),
  ]
  const meanings = new Map<string, string>()
  for (const [word, meaning] of known) {
    const key = keyOf(word)
    const line = (meaning ?? '').trim().replace(/\s*\n\s*/g, '；')
    if (key && line && !meanings.has(key)) meanings.set(key, line.slice(0, LONGEST_MEANING))
  }
  return words.flatMap(word => {
    const meaning_zh = meanings.get(keyOf(word))
    return meaning_zh ? { word, meaning_zh } : []
  })
}

export const wordCommands: Command[] = [
  { on: '[data-action="fill-ai-story-words"]', run: fillFromBook },
  { on: '[data-action="open-ai-story-history"]', run: () => openedRoom('practice')?.showHistoryWords(fillAiStoryWordInput) },
]
