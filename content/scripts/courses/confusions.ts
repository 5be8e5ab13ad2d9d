/*
 * Makes two files from the words that learners confuse: the groups with their questions, and an
 * index of which word may be offered as a wrong option for which. Both read the same checked text
 * of groups; the index adds the near-synonyms and confusions written elsewhere. Reading also
 * completes the questions, since wrong options that a question doesn't give are taken from the
 * other words of its group.
 */
import { sensesAreTooSimilar } from '../../../src/engine/meaning.ts'
import { spellingSimilarity } from '../../../src/engine/spelling.ts'
import { correctBooks } from '../books.ts'
import { type Fault, faultsIn, refuseFaults } from '../faults.ts'
import { degreeForms, nounForms, verbForms } from '../forms.ts'
import { readGroups } from '../relations.ts'
import { readText } from '../texts.ts'
import { checkQuestion, chinese, placeOptions, type Question, readQuestionLine, withBlank } from './questions.ts'

interface Group {
  line: number
  words: { word: string; pos: string; meaning: string; tip: string }[]
  questions: Question[]
}

/** `public/easy_confusion_questions.json` */
export default function confusions(): string {
  const groups = correctGroups().map(({ words, questions }) => {
    // “look for” and “find” give “look_for-find”, and the first question “look_for-find-1”.
    // Reordering the words or questions of a group therefore changes ids.
    const id = words.map(({ word }) => word.replaceAll(' ', '_')).join('-')
    const options = placeOptions(questions, id)
    return {
      id,
      words,
      summary: summaryOf(words),
      questions: questions.map(({ stem, right, why }, at) => ({
        id: `${id}-${at + 1}`,
        stem: withBlank(stem),
        options: options[at],
        answer: right[0],
        explanation: why,
      })),
    }
  })
  return JSON.stringify({ groups })
}

/**
 * The weight repeats the last field: 1 for a word that may be a wrong option, 0 for one that may
 * not.
 */
type Relation = [candidate: string, weight: number, types: string[], direction: string, eligible: 0 | 1]

/** `public/confusion_distractor_index.json`: for each word those that it is taken for, and near-synonyms, which are never wrong options. */
export function index(): string {
  const targets = new Map<string, Map<string, Relation>>()
  // Records the pair under both words and adds the type to those it already has.
  const relate = (one: string, other: string, type: string, isWrong: boolean) => {
    for (const [target, candidate] of [one, other].map((word, at, both) => [word, both[1 - at]!])) {
      const relations = targets.get(target!) ?? new Map<string, Relation>()
      const known = relations.get(candidate!)
      // A single 0 decides for good: a pair that is a near-synonym first and a confusion later
      // keeps 0, and one that had 1 loses it when a later call says it isn't wrong.
      const eligible = isWrong && known?.[4] !== 0 ? 1 : 0
      relations.set(candidate!, [candidate!, eligible, [...new Set([...(known?.[2] ?? []), type])], 'bidirectional', eligible])
      targets.set(target!, relations)
    }
  }
  // Each two members once: a, b, c give ab, ac and bc.
  const pairs = <Member>(members: Member[]) => members.flatMap((one, at) => members.slice(at + 1).map(other => [one, other] as const))
  // One similar sense on each side is enough, however many others differ.
  const alike = (one: string, other: string) =>
    one.split('；').some(sense => other.split('；').some(another => sensesAreTooSimilar(sense, another)))
  const written = readGroups(readText('synonyms.txt'), correctBooks())
  for (const { members } of written.groups) for (const [one, other] of pairs(members)) relate(one.word, other.word, 'near_synonym', false)
  for (const { words } of written.confusions) relate(words[0].word, words[1].word, 'confusion', !alike(words[0].meaning, words[1].meaning))
  // Others that are practised together often mean nearly the same: only those that look alike are surely wrong.
  for (const [one, other] of correctGroups().flatMap(({ words }) => pairs(words))) {
    // A pair already held to be wrong stays so even if its spelling differs much. This needs the
    // written confusions to be entered before this loop.
    const isKnown = targets.get(one.word)?.get(other.word)?.[4] === 1
    relate(
      one.word,
      other.word,
      'confusion',
      isKnown || (!alike(one.meaning, other.meaning) && spellingSimilarity(one.word, other.word) > 0.5),
    )
  }
  // Words are sorted, so their order doesn't depend on which pair came first; the candidates of
  // each word keep the order in which they were added.
  return JSON.stringify({ targets: Object.fromEntries([...targets].sort().map(([word, relations]) => [word, [...relations.values()]])) })
}

/** Each word with “=” and what is said of it. */
const summaryOf = (words: Group['words']) => words.map(({ word, tip }) => `${word}=${tip}`).join('；')

function correctGroups(): Group[] {
  const { groups, faults } = readConfusions(readText('courses/confusions.txt'))
  refuseFaults(faultsIn('courses/confusions.txt', faults))
  return groups
}

/**
 * “rise v. 上升 | 自己上升” gives the word, “v.”, the meaning and the tip. The word may contain spaces
 * and ends before the first part of speech that fits; the meaning may not contain any.
 */
const wordOf = /^([A-Za-z][A-Za-z' -]*?) ((?:[a-z]+\.)(?:\/[a-z]+\.)*) (\S+) \| (\S.*)$/

/** Groups of words with their questions, and what can't be right in them. */
export function readConfusions(text: string): { groups: Group[]; faults: Fault[] } {
  const groups: Group[] = []
  const faults: Fault[] = []
  // An empty line or a comment closes the group, and the next other line opens one, so several
  // empty lines in a row make no empty groups.
  let isOpen = false
  text.split(/\r?\n/).forEach((line, index) => {
    const refuse = (reason: string) => faults.push({ line: index + 1, reason })
    if (!line || line.startsWith('#')) {
      isOpen = false
      return
    }
    if (!isOpen) groups.push({ line: index + 1, words: [], questions: [] })
    isOpen = true
    const { words, questions } = groups.at(-1)!
    if (readQuestionLine(questions, line, refuse)) return
    const [, word = '', pos = '', meaning = '', tip = ''] = wordOf.exec(line) ?? []
    // A tip with “=” would blur the summary, which joins each word to its tip with that sign.
    if (!word || !chinese.test(meaning) || /=/.test(tip)) refuse('not “word pos. 意思 | 区别”')
    words.push({ word, pos, meaning, tip })
  })
  const ids = new Set<string>()
  for (const { line, words, questions } of groups) {
    const refuse = (reason: string) => faults.push({ line, reason })
    const names = words.map(({ word }) => word)
    // Sorted, so that the same words in another order count as a repeat.
    const id = [...names].sort().join(' / ')
    if (ids.has(id)) refuse(`“${id}” stands there twice`)
    ids.add(id)
    if (names.length < 2 || names.length > 4) refuse('a group has two to four words')
    const summary = summaryOf(words)
    const starts = names.map(name => summary.toLowerCase().indexOf(`${name.toLowerCase()}=`))
    if (starts.some((start, at) => at && start <= starts[at - 1]!)) refuse('a word must not stand before one whose end it is')
    if (questions.length < 3) refuse('fewer than 3 questions')
    for (const question of questions) {
      const answer = question.right[0] ?? ''
      // Has to come before the check, which looks at the wrong options too. With four words and
      // one of them as the answer the other three remain; an answer such as “rose” equals no
      // headword, so “rise” itself can become a wrong option.
      if (!question.wrong.length) question.wrong = names.filter(name => name !== answer).slice(0, 3)
      checkQuestion(question, reason => refuse(`${reason}: ${question.stem}`))
      // Options may be inflected, but each has to be a form of some word of the group, whatever
      // its capitals.
      for (const option of [answer, ...question.wrong])
        if (!names.some(name => formsOf(name).has(option.toLowerCase()))) refuse(`“${option}” is no form of these words: ${question.stem}`)
    }
    // Otherwise one could answer the whole group without reading it.
    if (new Set(questions.map(({ right }) => right[0]?.toLowerCase())).size < 2) refuse('every question has the same answer')
  }
  return { groups, faults }
}

/** All forms of a word, or of a phrase whose first word changes. */
function formsOf(text: string): Set<string> {
  const [first = '', ...rest] = text.toLowerCase().split(' ')
  // “stop” gives “stopped” and “stopping”. These are added for every word, doubled or not, so the
  // set may hold spellings that nobody writes; it serves to recognise forms, not to produce them.
  const doubled = first + first.at(-1)
  const forms = [verbForms(first), nounForms(first), degreeForms(first)].flatMap(forms => Object.values(forms).flat())
  // The rest of a phrase is put back unchanged: “give up” also yields “gave up”.
  return new Set([first, `${doubled}ed`, `${doubled}ing`, ...forms].map(form => [form, ...rest].join(' ')))
}
