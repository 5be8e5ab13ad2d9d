/*
 * Derives the inflected forms of verbs, nouns and adjectives from their spelling and, where there
 * is one, their American transcription. The tables of irregular words are asked first, and
 * spelling rules fill in the rest. The transcription settles what letters can't: where the stress
 * lies, and so whether a consonant is doubled, and how many syllables an adjective has.
 */
import { irregularDegrees, irregularPlurals, irregularVerbs, prefixes } from '../../src/engine/word-forms.ts'
import { syllables } from './ipa.ts'

export const formTypes = ['third', 'ing', 'past', 'participle', 'plural', 'comparative', 'superlative'] as const
export type FormType = (typeof formTypes)[number]
/**
 * A missing key means that the word has no such form; a list holds all spellings of one form.
 */
export type Forms = Partial<Record<FormType, string[]>>

/**
 * A final e is taken as silent: “make” is counted as “mak” and gives 1. Where no vowel is left, as
 * in “the”, it is 1 too.
 */
const spelledVowelGroups = (word: string) => word.replace(/e$/, '').match(/[aeiouy]+/g)?.length ?? 1

/** Doubled though their end is not stressed. */
const doubled = new Set('kidnap worship handicap program format hobnob zigzag leapfrog babysit output offset'.split(' '))

/** Whether the last consonant is doubled before -ed, -ing, -er: stop, prefer, travel, but not open. */
function doubles(word: string, stressedEnd: boolean): boolean {
  // Has to come before the pattern below, which turns down “dial” or “fuel” for their two vowels
  // in a row.
  if (/^(?:kidnap|handicap|worship|program|input|dial|fuel|duel|initial|cruel)$/.test(word)) return true
  // Without this the rule for a final l would give “parallelled”.
  if (/^(?:parallel|combat)$/.test(word)) return false
  // One vowel letter, then one consonant other than w, x or y: “stop”, but not “rain” or “show”.
  // The u of “qu” doesn't count as a vowel, so “quit” passes.
  if (!/(?:^|[^aeiou]|qu)[aeiouy][^aeiouwxy]$/.test(word)) return false
  return stressedEnd || doubled.has(word) || /(?:[^aeiou]|qu)[aeiou]l$/.test(word)
}

/** Whether the main stress is on the last syllable; without a transcription, whether there is only one. */
export function stressedEnd(word: string, ipa?: string): boolean {
  if (!ipa) return spelledVowelGroups(word) === 1
  // The second count starts at the stress mark: prɪˈfɜːr leaves ˈfɜːr, one syllable, so true;
  // ˈoʊpən leaves two, so false. The first is for words of one syllable, which may have no mark.
  return syllables('us', ipa) === 1 || syllables('us', ipa.slice(ipa.indexOf('ˈ'))) === 1
}

/**
 * The ch of “stomach”, “epoch” and “monarch” is a k and takes a plain s. “quiz” doubles its z:
 * “quizzes”.
 */
const withS = (word: string) =>
  /(?:s|x|z|(?<!stoma|epo|monar)ch|sh)$/.test(word)
    ? `${word.replace(/iz$/, 'izz')}es`
    : /[^aeiou]y$/.test(word)
      ? `${word.slice(0, -1)}ies`
      : `${word}s`

function withEnding(word: string, ending: 'ed' | 'ing' | 'er' | 'est', stressed: boolean): string {
  if (ending === 'ing') {
    if (/ie$/.test(word)) return `${word.slice(0, -2)}ying`
    // “make” loses its e, but “see”, “shoe” and “dye” keep it. The length spares “be”, which would
    // become “bing”.
    if (/[^eoy]e$/.test(word) && word.length > 2) return `${word.slice(0, -1)}ing`
  } else {
    // The word brings the e along, so only “d”, “r” or “st” is added.
    if (/e$/.test(word)) return word + ending.slice(1)
    if (/[^aeiou]y$/.test(word)) return `${word.slice(0, -1)}i${ending}`
  }
  if (/ic$/.test(word) && ending !== 'er' && ending !== 'est') return `${word}k${ending}`
  return doubles(word, stressed) ? word + word.at(-1) + ending : word + ending
}

/**
 * A word's own row wins over one found by cutting off a prefix, so a row can overrule what the
 * prefix would give. In the second case the prefix is put back before each form.
 */
const fromTable = (rows: Map<string, string[][]>, word: string): string[][] | undefined => {
  const own = rows.get(word)
  if (own) return own
  const prefix = prefixes.exec(word)?.[0]
  const base = prefix && rows.get(word.slice(prefix.length))
  return base ? base.map(forms => forms.map(form => prefix + form)) : undefined
}

export const isIrregularVerb = (word: string) => !!fromTable(irregularVerbs, word)

export function verbForms(word: string, ipa?: string): Forms {
  const stressed = stressedEnd(word, ipa)
  const regular = withEnding(word, 'ed', stressed)
  const [past, participle] = fromTable(irregularVerbs, word) ?? [[regular], [regular]]
  const third = word === 'be' ? 'is' : word === 'have' ? 'has' : /(?:^|[^aeiou])o$/.test(word) ? `${word}es` : withS(word)
  // An empty list of participles in the table marks a verb that has a past and nothing else: no
  // third person and no -ing either.
  if (!participle!.length) return { past: past! }
  return { third: [third], ing: [withEnding(word, 'ing', stressed)], past: past!, participle: participle! }
}

export const nounForms = (word: string): Forms => {
  // `uncounted` is set further down, so this can be called only once the module has loaded.
  if (uncounted.has(word)) return {}
  const irregular = irregularPlurals.get(word) ?? lastPart(word)
  return { plural: irregular?.[0] ?? [withS(word)] }
}

/** Nouns that are not counted. */
const uncounted = new Set(
  `advice attention baggage blame courage decay education electricity envy equipment evidence furniture happiness health homework humour
  information knowledge luggage patience peace pollution poverty progress research safety scenery traffic violence wealth worth
  breadth chemistry darkness dust fun geography hydrogen ingenuity obedience thirst astrology cooperation crude dark dead deceased deference
  ecology fluency freezing go internet latest military plenty public remains sadness today tomorrow tonight ultimate unconscious unemployed
  utmost wounded yesterday`.split(/\s+/),
)

/** policeman, grandchild, bookshelf: the plural of the last part. */
function lastPart(word: string): string[][] | undefined {
  // Only the first hyphen is replaced: “mother-in-law” gives “mothers-in-law”.
  if (word.endsWith('-in-law')) return [[word.replace('-', 's-')]]
  const part = /(?:wo)?man$|child$|shelf$|wife$|tooth$|foot$/.exec(word)?.[0]
  // “human”, “German”, “Roman” and “Norman” only look like compounds of “man”; they fall back to a
  // plain s.
  if (!part || part === word || /^(?:hu|ger|ro|nor)man$/i.test(word)) return
  return irregularPlurals.get(part)?.map(forms => forms.map(form => word.slice(0, -part.length) + form))
}

/** Short adjectives that are not compared, or only with “more”. */
const ungraded = new Set(
  `main whole dead real right wrong own hurt worth spare blank same first last next best worst worse prime triple double single twin numb
  bronze gold base mass due joint rid chief fake rear still just back live set home down past left top cross front square lay middle only shut
  net raw waste false pop male prize folk nearby born lost known off plane void mock bass mute stray rife sheer roast fun apt
  aft fore mat plumb port up very north south east west French bound dairy daily weekly monthly yearly`.split(/\s+/),
)

/** Of two syllables, but compared with -er. */
const longGraded = new Set('clever narrow quiet'.split(' '))

export function irregularDegreeForms(word: string): Forms {
  const irregular = irregularDegrees.get(word)
  return irregular ? { comparative: irregular[0]!, superlative: irregular[1]! } : {}
}

/** Degrees with -er and -est: those of short words; longer ones take “more”. */
export function degreeForms(word: string, ipa?: string): Forms {
  if (irregularDegrees.has(word)) return irregularDegreeForms(word)
  // Participles such as “tired” are not compared with -er; “red” merely ends like one.
  if (ungraded.has(word) || (/ed$/.test(word) && word !== 'red')) return {}
  const count = ipa ? syllables('us', ipa) : spelledVowelGroups(word)
  // Two syllables pass only with a consonant before -y or -le, as in “happy” and “simple”, or by
  // the list above.
  if (count > 2 || (count === 2 && !/[^aeiou](?:y|le)$/.test(word) && !longGraded.has(word))) return {}
  // A single syllable is necessarily stressed, hence “bigger”; “clever” has two, so its r stays
  // single: “cleverer”.
  return { comparative: [withEnding(word, 'er', count === 1)], superlative: [withEnding(word, 'est', count === 1)] }
}

/** American English leaves the l of travel single, but not that of control. */
export const withSingleL = (form: string) => form.replace(/([aeiou])ll(ed|ing)$/, '$1l$2')
