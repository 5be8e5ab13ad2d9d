import { isWrittenAs } from '../engine/american.ts'
import { normalizeVocabularyText } from '../engine/spelling.ts'

/** A word made of another one or of a root. */
interface Derivation {
  from: string
  to: string
  meaning: string
  explanation: string
}

/** What the questions about an affix or a root are made of. */
export interface Formation {
  id: string
  title: string
  /** `prefix`, `root`, or any other for a suffix. */
  type: string
  examples: readonly Derivation[]
}

export interface FormationQuiz extends Derivation {
  id: string
  type: 'spelling_input' | 'mixed_choice'
  question: string
  options: string[]
  answer: string
  source: string
}

/** Real words that wrong options could become by chance. */
const REAL_WORDS =
  'informal parental critical usable medicinal biologist capable audit cape advertiser careful developer harmful manager painful governance performer realise thoughtful allot allure ally arable workable image outage practicable transact proactive overact enactment payable washable ageism forage dissocial equipage presider visitant'.split(
    ' ',
  )

/** Who types the word may write “co-worker” and “modernise”, too. */
export function isRight({ type, answer }: Pick<FormationQuiz, 'type' | 'answer'>, given: string): boolean {
  const [own, right] = [given, answer].map(text => normalizeVocabularyText(text).replaceAll('-', ''))
  return type === 'spelling_input' ? isWrittenAs(own, right) : own === right
}

/** Parts of titles and ids that are no affixes. */
const NO_AFFIX = new Set('noun verb adjective adj adv variants prefix suffix root'.split(' '))

const beginsWithVowel = (text: string) => /^[aeiou]/.test(text)

/** One question for each example: the learner types the derived word. */
export const spellingQuizzes = ({ title, examples }: Formation): FormationQuiz[] =>
  examples.map((example, index) => ({
    ...example,
    id: `example-${index + 1}`,
    type: 'spelling_input',
    question: `${example.from || title} → ${example.meaning || '正确的派生词'}`,
    options: [],
    answer: example.to,
    from: example.from || title,
    source: 'canonical-example',
  }))

/** The affixes or roots that an item is about: those of its title, then those of its id. */
export function affixesOf({ id, title }: Formation): string[] {
  const parts = id.split(/[_/-]+/).filter(part => /^[a-z]+$/i.test(part))
  return [...new Set([...(title.match(/[a-z]+/gi) ?? []), ...parts].map(part => part.toLowerCase()))].filter(part => !NO_AFFIX.has(part))
}

/**
 * Questions with four options for all examples of some items: the right word, and the same base with other affixes. `spare`: affixes
 * from outside, for when the items have too few.
 */
export function mixedQuizzes(items: readonly Formation[], scope: string, spare: readonly string[] = []): FormationQuiz[] {
  const examples = items.flatMap(item => item.examples.map(example => ({ item, example })))
  const known = new Set([...REAL_WORDS, ...examples.map(({ example }) => example.to.toLowerCase())])
  const affixes = [...new Set(items.flatMap(affixesOf))].sort()

  return examples.map(({ item, example }, index) => {
    const answer = example.to.toLowerCase()
    const own = affixesOf(item).find(affix => answer.includes(affix))
    const options = [answer]
    for (const affix of [...affixes, ...spare]) {
      if (options.length === 4) break
      if (affix === own) continue
      const made = withAffix(item.type, example, affix)
      const option = known.has(made) ? misspelled(made, affix, index + options.length, known) : made
      if (!options.includes(option)) options.push(option)
    }
    while (options.length < 4) options.push(misspelled(answer, own ?? '', index + options.length, new Set([...known, ...options])))
    const turn = index % 4
    return {
      ...example,
      id: `${scope}-${index + 1}`,
      type: 'mixed_choice',
      question: `${example.from || item.title} → ${example.meaning ? `“${example.meaning}”` : '请选择正确的构词结果'}`,
      options: [...options.slice(turn), ...options.slice(0, turn)],
      answer,
      from: example.from || item.title,
      source: `${scope}:${item.id}`,
    }
  })
}

function withAffix(type: string, example: Derivation, affix: string): string {
  const from = example.from.toLowerCase()
  const to = example.to.toLowerCase()
  if (type.toLowerCase() === 'prefix') return affix + (from || 'word')
  if (type.toLowerCase() === 'root') return from && to.includes(from) ? to.replace(from, () => affix) : affix + to
  if (!from) return `word${affix}`
  if (beginsWithVowel(affix)) {
    if (/^[^aeiou]y$/.test(from)) return `${from[0]}i${affix}`
    if (from.endsWith('e') && !['age', 'en', 'ous'].includes(affix)) return from.slice(0, -1) + affix
  }
  return from + affix
}

/** A word with one letter too many, mostly where the affix is joined, that is none of the known words. */
function misspelled(word: string, affix: string, seed: number, known: ReadonlySet<string>): string {
  const at = word.lastIndexOf(affix || 'x')
  const seam = at > 0 ? at : Math.max(1, Math.floor(word.length / 2))
  const [left, right] = [word.slice(0, seam), word.slice(seam)]
  const last = right.at(-1) ?? 'e'
  const forms = [
    left + (left.at(-1) ?? 'e') + right,
    left + (right[0] ?? '') + right,
    word + last,
    `${left}e${right}`,
    `${left}i${right}`,
    `${word}e`,
  ]
  for (let count = 0; count < forms.length; count += 1) {
    const form = forms[(seed + count) % forms.length]
    if (form !== word && !known.has(form)) return form
  }
  let form = word + last
  while (known.has(form)) form += last
  return form
}
