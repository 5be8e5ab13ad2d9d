import { withoutWord } from './asked-meaning.ts'
import { bounded, type Distractor, type DistractorOptions, distractorsFor, isPersonal, weightedDistractorSelection } from './distractors.ts'
import {
  meaningGroups,
  meaningsConflict,
  representativeMeaning,
  type SynonymGroup,
  synonymMeaningsConflict,
  withoutFillers,
  withoutParts,
  withoutRareMarks,
} from './meaning.ts'
import { QUESTION_OPTIONS } from './options.ts'
import { poolOf, type QuestionItem } from './pool.ts'
import type { ContentType, QuestionDirection, StudyQuestion } from './types.ts'
import { exampleLookupVariants } from './word-forms.ts'

export interface QuestionOptions extends DistractorOptions {
  /** With a seeded source the same target, pool and options give the same question. */
  random?(): number
  /** The target's synonyms, which are no wrong options. */
  synonymGroups?: readonly SynonymGroup[] | null
  /** Share of the personal questions that try out another distractor. */
  explorationRate?: number
}
interface GeneratedOption<Item = QuestionItem> {
  content: Item
  contentType: ContentType
  contentId: string
  /** The text on the option. */
  label: string
  /** The option's meaning, whatever the direction. */
  meaningLabel: string
  correct: boolean
}
export interface GeneratedQuestion<Item = QuestionItem> {
  contentType: ContentType
  contentId: string
  direction: QuestionDirection
  prompt: string
  options: GeneratedOption<Item>[]
  distractorIds: string[]
  optionGeneratorVersion: 'personalized-static-v1' | 'legacy-static-v1'
}

const DISTRACTORS = QUESTION_OPTIONS - 1
/** As many fair distractors as a personal question draws from. */
const SAFE_LIST = 24
const EXPLORATION_RATE = 0.16

/** Numbers from 0 to 1; the same seed gives the same ones on every machine. */
export function seededRandom(seed?: unknown): () => number {
  const text = String(seed ?? 'quillora')
  let state = 2166136261
  for (let index = 0; index < text.length; index += 1) state = Math.imul(state ^ text.charCodeAt(index), 16777619)
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296
  }
}

/** A label as it is compared. */
const labelKey = (label: string) => withoutFillers(label.toLowerCase().replace(/[\s\p{P}\p{S}]/gu, ''))

function ambiguousLabels(left: string, right: string): boolean {
  return !left || !right || left === right || (left.length >= 4 && right.length >= 4 && (left.includes(right) || right.includes(left)))
}

/** A multiple-choice question: hard to guess, and with only one right answer. */
export function generateQuestion<Item extends QuestionItem>(
  item: Item,
  pool: readonly Item[],
  wantedDirection: QuestionDirection,
  options: QuestionOptions = {},
): GeneratedQuestion<Item> {
  const { random = Math.random, synonymGroups } = options
  const direction = wantedDirection === 'zh_to_en' ? 'zh_to_en' : 'en_to_zh'
  const { contentType: type, contentId } = item
  const labelOf = (content: QuestionItem) =>
    direction === 'zh_to_en' ? content.word : withoutWord(representativeMeaning(content), content.word)
  const correctLabel = labelOf(item)
  const prompt = direction === 'zh_to_en' ? withoutWord(meaningGroups(item).join('\n'), item.word) : item.word
  if (!contentId || !correctLabel || !prompt) {
    throw new Error(type === 'phrase' ? '当前词组缺少可用于出题的内容' : '当前词缺少可用于出题的内容')
  }

  const personal = isPersonal(item, options)
  const strict = type === 'word'
  const correctKey = labelKey(correctLabel)
  // “provided” is 提供, too, though a book teaches 只要.
  const formOf = direction === 'en_to_zh' ? exampleLookupVariants(item.word) : []
  const safe: (Distractor & { label: string; labelKey: string })[] = []
  for (const distractor of distractorsFor(item, poolOf(pool), direction, options, random)) {
    // What has nothing in common with the target is for books that hold little else.
    if (safe.length >= DISTRACTORS && distractor.score === 0) break
    const content = distractor.candidate.item
    if (formOf.includes(distractor.candidate.lower)) continue
    if (meaningsConflict(item, content, strict) || (strict && synonymMeaningsConflict(item, content, synonymGroups))) continue
    const label = labelOf(content)
    const key = labelKey(label)
    if (ambiguousLabels(key, correctKey)) continue
    if (safe.some(other => ambiguousLabels(key, other.labelKey) || meaningsConflict(content, other.candidate.item, strict))) continue
    safe.push({ ...distractor, label, labelKey: key })
    if (safe.length === SAFE_LIST) break
  }
  if (!safe.length) throw new Error('当前词暂时无法生成无歧义选项')

  const rate = Math.min(1, Math.max(0, options.explorationRate ?? EXPLORATION_RATE))
  const distractors = personal ? weightedDistractorSelection(safe, DISTRACTORS, random, rate) : safe
  const shown: GeneratedOption<Item>[] = [
    {
      content: item,
      contentType: type,
      contentId,
      label: correctLabel,
      meaningLabel: representativeMeaning(item),
      correct: true,
    },
    ...distractors.map(({ candidate, label }) => ({
      content: candidate.item as Item,
      contentType: candidate.item.contentType,
      contentId: candidate.item.contentId,
      label,
      meaningLabel: representativeMeaning(candidate.item),
      correct: false,
    })),
  ]
  // Beside words without a rare sense, the mark of one would tell the answer; beside people's own entries, a part of speech would.
  for (const unmarked of direction === 'en_to_zh' ? [withoutRareMarks, withoutParts] : []) {
    const labels = shown.map(({ label }) => unmarked(label))
    if (shown.some(({ label }, i) => label === labels[i])) for (const [i, label] of labels.entries()) shown[i].label = label
  }
  for (let last = shown.length - 1; last > 0; last -= 1) {
    const other = Math.floor(bounded(random()) * (last + 1))
    ;[shown[last], shown[other]] = [shown[other], shown[last]]
  }
  return {
    contentType: type,
    contentId,
    direction,
    prompt,
    options: shown,
    distractorIds: distractors.map(({ candidate }) => candidate.item.contentId),
    optionGeneratorVersion: personal ? 'personalized-static-v1' : 'legacy-static-v1',
  }
}

/** The question as a session keeps it, for an entry of its queue. */
export function askedQuestion(generated: GeneratedQuestion, itemId: string, clientOptionGeneratorVersion: string): StudyQuestion {
  const { contentType, contentId, direction, prompt, optionGeneratorVersion } = generated
  const options = generated.options.map(({ content, contentType, contentId, label, meaningLabel }) => ({
    contentType,
    contentId,
    label,
    meaningLabel,
    word: content.word,
  }))
  return { itemId, contentType, contentId, direction, prompt, options, optionGeneratorVersion, clientOptionGeneratorVersion }
}
