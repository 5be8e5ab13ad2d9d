import type { DictionaryEntry } from './dictionary.ts'
import { countOf } from './dictionary-words.ts'
import { degreeForms, nounForms, stressedEnd, verbForms, withSingleL } from './forms.ts'
import { keyOf } from './words.ts'

/** What the dictionary says of forms: “went | v. 去（go的过去式）”. */
const formOfAnother = /(?:过去式|过去分词|现在分词|复数|人称单数|比较级|最高级)）/

export const sensesOf = (entry?: DictionaryEntry) => entry?.meanings.flatMap(meaning => meaning.senses) ?? []

/** What a form of another word means besides that: “found” is 建立 as well. */
export function ownMeanings({ meanings }: DictionaryEntry) {
  const own = meanings.map(({ pos, senses }) => ({ pos, senses: senses.filter(sense => !formOfAnother.test(sense)) }))
  return own.filter(({ senses }) => senses.length > 0)
}

/** Every regular and irregular form that a word has as one of its parts of speech. */
export function formsOf({ word, us, meanings }: DictionaryEntry): string[] {
  const own = meanings.filter(({ senses }) => !senses.every(sense => formOfAnother.test(sense)))
  const is = (name: string) => own.some(({ pos }) => pos === name)
  const key = keyOf(word)
  const forms = [is('v.') && verbForms(key, us), is('n.') && nounForms(key), is('adj.') && degreeForms(key, us)]
  const texts = forms.flatMap(found => Object.values(found || {})).flat()
  return /[aeiou]l$/.test(key) && !stressedEnd(key, us) ? [...texts, ...texts.map(withSingleL)] : texts
}

/** So much of a verb's use falls to its past forms, and to its -ing form. */
const PAST = 0.4
const ING = 0.1
/** A book teaches a regular form for its own sake: “interested”. Only what is hardly ever that, like “used”, counts as a form. */
const TAUGHT = 10
/** Of a verb that texts have more seldom, “jogging” can be newer than they are. */
const KNOWN = 30
/** Whoever looks these up doesn't think of the verb. */
const others = new Set(['born', 'drunk', 'rose'])

/**
 * The words that a text has mostly as a form of a verb, though they are adjectives or nouns as well: “left”, “thought”, “discovered”, but
 * not “building” or “tired”; and plurals that mean what their word means: “works”, but not “goods”. The dictionary says so
 * of some: “felt | v. 感觉（feel的过去式） n. 毛毡”.
 */
export function mostlyForms(dictionary: readonly DictionaryEntry[], isTaught: (word: string) => boolean): Set<string> {
  const entries = new Map(dictionary.map(entry => [keyOf(entry.word), entry]))
  const forms = new Set(dictionary.flatMap(formsOf))
  const found = new Set([...entries].flatMap(([key, entry]) => (forms.has(key) && formOfAnother.test(sensesOf(entry)[0]!) ? [key] : [])))
  for (const [word, { meanings }] of entries) {
    if (word.includes(' ') || !meanings.some(({ pos }) => pos === 'n.')) continue
    for (const form of nounForms(word).plural ?? []) {
      const own = entries.get(form)?.meanings[0]
      const isOther = form === word || own?.pos !== 'n.' || isTaught(form)
      if (!isOther && own.senses.some(sense => meanings.some(({ senses }) => senses.includes(sense)))) found.add(form)
    }
  }
  for (const [verb, { us, meanings }] of entries) {
    if (verb.includes(' ') || !meanings.some(({ pos }) => pos === 'v.')) continue
    const { past = [], participle = [], ing = [] } = verbForms(verb, us)
    for (const form of [...past, ...participle, ...ing]) {
      const own = entries.get(form)?.meanings[0]?.pos
      if (form === verb || others.has(form) || (own !== 'adj.' && own !== 'n.')) continue
      if (ing.includes(form) && !countOf(form) && countOf(verb, 'v') < KNOWN) continue
      const weight = isTaught(form) && /(?:ed|ing)$/.test(form) ? TAUGHT : 1
      if (countOf(verb, 'v') * (ing.includes(form) ? ING : PAST) > countOf(form) * weight) found.add(form)
    }
  }
  return found
}
