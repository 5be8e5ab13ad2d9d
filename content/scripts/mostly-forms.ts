import type { DictionaryEntry } from './dictionary.ts'
import { countOf } from './dictionary-words.ts'
import { nounForms, verbForms } from './forms.ts'
import { keyOf } from './words.ts'

/** So much of a verb's use falls to its past forms, and to its -ing form. */
const PAST = 0.4
const ING = 0.1
/** A book teaches a regular form for its own sake: “interested”. Only what is hardly ever that, like “used”, counts as a form. */
const TAUGHT = 10
/** Whoever looks these up doesn't think of the verb. */
const others = new Set(['born', 'rose'])

/**
 * The words that a text has mostly as a form of a verb, though they are adjectives or nouns as well: “left”, “thought”, “discovered”, but
 * not “building” or “tired”; and plurals that mean what their word means: “works”, but not “goods”.
 */
export function mostlyForms(dictionary: readonly DictionaryEntry[], isTaught: (word: string) => boolean): Set<string> {
  const entries = new Map(dictionary.map(entry => [keyOf(entry.word), entry]))
  const found = new Set<string>()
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
      // Newer than the texts: “jogging”.
      if (ing.includes(form) && !countOf(form)) continue
      const weight = isTaught(form) && /(?:ed|ing)$/.test(form) ? TAUGHT : 1
      if (countOf(verb, 'v') * (ing.includes(form) ? ING : PAST) > countOf(form) * weight) found.add(form)
    }
  }
  return found
}
