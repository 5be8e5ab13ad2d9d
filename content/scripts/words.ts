/*
 * Reads lists of words or phrases into entries and gathers faults with their line numbers instead
 * of stopping at the first. `readEntries` cuts the text into blocks at blank lines, and
 * `readEntry` sorts the lines of a block by the sign they begin with. Inflected forms are worked
 * out once all lines are read, since they need the parts of speech and the pronunciation; examples
 * are checked after that, since `usedForm` needs the forms.
 */
import type { Fault } from './faults.ts'
import {
  degreeForms,
  type Forms,
  type FormType,
  formTypes,
  irregularDegreeForms,
  isIrregularVerb,
  nounForms,
  verbForms,
  withSingleL,
} from './forms.ts'
import { ipaFault } from './ipa.ts'

export type Meaning = { pos: string; senses: string[] }
export type Pair = { en: string; zh: string }
export type Derived = { word: string; pos: string; meaning: string }
export type Sound = { pos: string; us: string; uk: string }
export type Entry = {
  line: number
  text: string
  us: string
  uk: string
  /** Parts of speech that sound otherwise. */
  sounds: Sound[]
  meanings: Meaning[]
  /** By a book's code, what it teaches in place of all meanings. */
  own: Map<string, Meaning[]>
  examples: Pair[]
  collocations: Pair[]
  /** Every inflected form, by the part of speech that has it. */
  forms: { pos: 'noun' | 'verb' | 'adjective' | 'adverb'; type: FormType; text: string; irregular: boolean }[]
  derived: Derived[]
  /** The words that it is made from. */
  from: Derived[]
  synonyms: string[]
  parts: { form: string; meaning: string }[]
}

export const posNames = 'n v adj adv prep conj pron num art int aux det'.split(' ')
/**
 * One or more parts of speech joined by “/”, then the senses: “n./v. 工作” gives “n./v.” and “工作”.
 * Each label needs its point.
 */
const posRun = new RegExp(`^((?:${posNames.join('|')})\\.(?:/(?:${posNames.join('|')})\\.)*) +(.+)$`)
const chinese = /\p{Script=Han}/u
/**
 * “…” may stand for an object as a word of its own, but not at the beginning.
 */
const english = /^[A-Za-z][A-Za-z'’.-]*(?: (?:[A-Za-z'’.-]+|…))*$/

/** “# name: 中考核心词汇” */
export const aboutOf = (line: string) => /^# *(\w+): *(.+)$/.exec(line)?.slice(1) as [string, string] | undefined

/** Entries as they were written, a blank line between them, with everything in them that can't be right. */
export function readEntries(kind: 'word' | 'phrase', text: string): { about: Record<string, string>; entries: Entry[]; faults: Fault[] } {
  const about: Record<string, string> = {}
  const entries: Entry[] = []
  const faults: Fault[] = []
  const seen = new Map<string, number>()
  let block: { line: number; text: string }[] = []
  // Ends the current entry. With several blank lines in a row the block is empty and nothing
  // happens.
  const close = () => {
    const [head] = block
    if (!head) return
    // The whole block is dropped here, so a stray blank line inside an entry gives one fault, not
    // one for each line after it.
    if (!english.test(head.text)) {
      faults.push({ line: head.line, reason: `“${head.text}” is no English headword; an entry has no blank line in it` })
      block = []
      return
    }
    const entry = readEntry(kind, block, (line, reason) => faults.push({ line, reason }))
    const key = keyOf(entry.text)
    // Line numbers count from 1, so a found line is never 0 and can be tested as it is.
    const first = seen.get(key)
    if (first) faults.push({ line: entry.line, reason: `“${entry.text}” stands here already, in line ${first}` })
    else seen.set(key, entry.line)
    entries.push(entry)
    block = []
  }
  text.split(/\r?\n/).forEach((raw, index) => {
    const line = raw.trim()
    // Lines that begin with “#” don't end an entry; only blank ones do.
    const told = aboutOf(line)
    if (told) about[told[0]] = told[1]
    else if (!line) close()
    else if (!line.startsWith('#')) block.push({ line: index + 1, text: line.normalize('NFC') })
  })
  // The last entry may have no blank line after it.
  close()
  return { about, entries, faults }
}

/** “English | 中文” */
export function readPair(text: string, fault: (reason: string) => void): Pair {
  // A second “|” makes `more` a string, even an empty one, and that is a fault. The pair is
  // returned in any case, so reading goes on.
  const [en = '', zh = '', more] = text.split('|').map(part => part.trim())
  if (!en || !zh || more !== undefined) fault('not “English | 中文”')
  else if (chinese.test(en) || !chinese.test(zh)) fault('English stands first, its translation second')
  return { en, zh }
}

/** The form under which a word or phrase is looked up; “take … into account” without the place of its object. */
export const keyOf = (text: string) => text.replaceAll(' … ', ' ').normalize('NFKC').trim().toLowerCase()

function readEntry(kind: 'word' | 'phrase', block: { line: number; text: string }[], fault: (line: number, reason: string) => void): Entry {
  const [head, ...rest] = block as [{ line: number; text: string }, ...{ line: number; text: string }[]]
  const entry: Entry = {
    line: head.line,
    text: head.text,
    us: '',
    uk: '',
    sounds: [],
    meanings: [],
    own: new Map(),
    examples: [],
    collocations: [],
    forms: [],
    derived: [],
    from: [],
    synonyms: [],
    parts: [],
  }
  // What the `forms` line says is kept until the parts of speech are known, together with its line
  // for the faults.
  const given: Forms & { line?: number } = {}
  const pair = (line: number, text: string) => readPair(text, reason => fault(line, reason))

  for (const { line, text } of rest) {
    // A meaning such as “n. 工作” has its part of speech as the sign. It matches none of the cases
    // below and is read as a whole in the last one.
    const [, sign = '', body = ''] = /^(\S+) *(.*)$/.exec(text)!
    if (sign === '>') entry.examples.push(pair(line, body))
    else if (sign === '+') entry.collocations.push(pair(line, body))
    else if (sign === 'us') {
      // With a part of speech, as in “us v. … | uk …”, the sound is for that one alone; without,
      // it is the entry's general one. If the line doesn't fit, both stay empty and the check of
      // the IPA is passed over.
      const [, pos = '', us = '', uk = ''] = /^(?:([a-z]+\.) )?(.*?) *\| *uk +(.*)$/.exec(body) ?? []
      if (!us || !uk) fault(line, 'not “us … | uk …”')
      if (pos) entry.sounds.push({ pos, us, uk })
      else Object.assign(entry, { us, uk })
      for (const [accent, ipa] of [
        ['us', us],
        ['uk', uk],
      ] as const) {
        const reason = ipa && ipaFault(accent, ipa)
        if (reason) fault(line, `${accent} ${ipa}: ${reason}`)
      }
    } else if (sign === 'forms') {
      given.line = line
      for (const item of body.split('|')) {
        const [, type = '', text = ''] = /^(\w+) +(.+)$/.exec(item.trim()) ?? []
        // “-” says that there is no such form: it leaves an empty list, which keeps `addForms`
        // from filling in the regular one.
        const forms = text.split('/').map(form => form.trim())
        if (!formTypes.includes(type as FormType) || !text) fault(line, `“${item.trim()}” names no form`)
        else given[type as FormType] = forms.filter(form => form !== '-')
      }
    } else if (sign === 'in') {
      const [, book = '', pos = '', senses = ''] = /^(\w+) (\S+) +(.+)$/.exec(body) ?? []
      if (!posRun.test(`${pos} ${senses}`)) fault(line, 'not “in book pos. 中文”')
      // Several lines for one book add up.
      entry.own.set(book, entry.own.get(book) ?? [])
      addMeaning(entry.own.get(book)!, pos, senses, reason => fault(line, reason))
    } else if (sign === 'derived' || sign === 'from') {
      const [, word = '', pos = '', meaning = ''] = /^([A-Za-z' -]+) ([a-z./]+\.) +(.+)$/.exec(body) ?? []
      if (!posRun.test(`${pos} ${meaning}`) || !chinese.test(meaning)) fault(line, `not “${sign} word pos. 中文”`)
      entry[sign].push({ word, pos, meaning })
    } else if (sign === 'syn') {
      if (body !== '-') entry.synonyms = body.split(',').map(word => word.trim())
      for (const word of entry.synonyms) if (!english.test(word)) fault(line, `“${word}” is no English word`)
    } else if (sign === 'parts') {
      if (body !== '-') entry.parts = body.split('+').map(part => splitPart(part.trim()))
      for (const part of entry.parts) if (!part.form || !chinese.test(part.meaning)) fault(line, 'not “form 意思 + form 意思”')
    } else {
      // A phrase needs no part of speech: the whole line is then its senses.
      const [, pos = '', senses = ''] = posRun.exec(text) ?? (kind === 'phrase' ? [text, '', text] : [])
      if (!senses) fault(line, `“${text}” begins with no known sign or part of speech`)
      else addMeaning(entry.meanings, pos, senses, reason => fault(line, reason))
    }
  }

  if (!entry.meanings.length) fault(head.line, `“${head.text}” has no meaning`)
  if (!entry.examples.length) fault(head.line, `“${head.text}” has no example`)
  if (kind === 'word') {
    if (!entry.us) fault(head.line, `“${head.text}” has no pronunciation`)
    if (!entry.collocations.length) fault(head.line, `“${head.text}” has no collocation`)
    // Faults in the forms are told at the `forms` line, or at the headword if there is none.
    addForms(entry, given, reason => fault(given.line ?? head.line, reason))
  }
  for (const example of entry.examples) {
    if (!usedForm(entry, example.en)) fault(head.line, `the example “${example.en}” doesn't use “${head.text}”`)
  }
  return entry
}

const splitPart = (text: string) => {
  // “act 做” is cut before the first Chinese character or “…”. Without either, the meaning stays
  // empty, which the caller reports.
  const at = text.search(/…|\p{Script=Han}/u)
  return at < 0 ? { form: text, meaning: '' } : { form: text.slice(0, at).trim(), meaning: text.slice(at) }
}

function addMeaning(meanings: Meaning[], pos: string, text: string, fault: (reason: string) => void) {
  const senses = text.split('；').map(sense => sense.trim())
  for (const sense of senses) {
    if (!chinese.test(sense)) fault(`the meaning “${sense}” has no Chinese characters`)
    if (/[;,，]/.test(sense)) fault(`senses are divided by “；”: “${sense}”`)
  }
  if (new Set(senses).size < senses.length) fault('a sense stands there twice')
  // Meanings without a part of speech, as phrases have them, may take several lines.
  if (meanings.some(meaning => meaning.pos === pos && pos)) fault(`“${pos}” has two lines`)
  meanings.push({ pos, senses })
}

/** The forms that the list gives, checked, and the regular ones that it leaves out. */
function addForms(entry: Entry, given: Forms, fault: (reason: string) => void) {
  const word = entry.text
  const parts = new Set(entry.meanings.flatMap(meaning => meaning.pos.split('/')))
  const kinds = [
    {
      pos: 'verb',
      is: parts.has('v.') || (parts.has('aux.') && isIrregularVerb(word)),
      // Where the verb sounds otherwise, its own pronunciation counts, not the general one.
      make: () => verbForms(word, entry.sounds.find(sound => sound.pos === 'v.')?.us ?? entry.us),
    },
    { pos: 'noun', is: parts.has('n.'), make: () => nounForms(word) },
    {
      pos: 'adjective',
      is: parts.has('adj.') || parts.has('det.'),
      // A determiner that is no adjective gets only irregular degrees.
      make: () => (parts.has('adj.') ? degreeForms(word, entry.us) : irregularDegreeForms(word)),
    },
    { pos: 'adverb', is: parts.has('adv.') && !parts.has('adj.'), make: () => irregularDegreeForms(word) },
  ] as const
  // Types with at least one given form; “-” doesn't count. Each is struck out once a part of
  // speech can have it, and what remains is reported at the end.
  const unused = new Set(formTypes.filter(type => given[type]?.length))
  for (const kind of kinds) {
    if (!kind.is) continue
    const known = kind.make()
    for (const type of formTypes) {
      const right = known[type]
      const forms = given[type]
      // Skips what this part of speech can't have. Adjectives and adverbs may still be given a
      // comparative or superlative where none is made by rule.
      if (!right && !(forms && kind.pos.startsWith('ad') && /ative$/.test(type))) continue
      unused.delete(type)
      for (const form of forms ?? []) {
        // A given form must be one of those made, one of them with a single l, or “more” or “most”
        // with the word.
        if (!right?.includes(form) && !right?.map(withSingleL).includes(form) && !isLongDegree(word, type, form)) {
          fault(`“${form}” is not the ${type} form of “${word}”${right?.length ? `, “${right.join('/')}” is` : ''}`)
        }
      }
      // Forms made for an irregular verb are not taken over silently: the list has to give them.
      if (kind.pos === 'verb' && !forms && (type === 'past' || type === 'participle') && isIrregularVerb(word)) {
        fault(`“${word}” is irregular: its ${type} form must stand there`)
      }
      // Judged by the forms that were made, not by those given. All forms of one type share the
      // answer.
      const regular = regularForm(word, type, right ?? [])
      for (const text of forms ?? right ?? []) entry.forms.push({ pos: kind.pos, type, text, irregular: !regular })
    }
  }
  for (const type of unused) fault(`“${word}” has no ${type} form`)
}

const isLongDegree = (word: string, type: FormType, form: string) =>
  (type === 'comparative' && form === `more ${word}`) || (type === 'superlative' && form === `most ${word}`)

function regularForm(word: string, type: FormType, forms: string[]): boolean {
  const ending = { third: 's', ing: 'ing', past: 'ed', participle: 'ed', plural: 's', comparative: 'er', superlative: 'est' }[type]
  // “better” ends in “er” but doesn't begin like “good”, so it is irregular. So is a type with two
  // forms to choose from.
  return forms.length === 1 && forms[0]!.endsWith(ending) && forms[0]!.slice(0, 2) === word.slice(0, 2)
}

const everyVerb = new Map<string, Set<string>>()
/** A word and all forms that it can have, as a verb, a noun or an adjective. */
export function inflected(word: string): Set<string> {
  // Every caller gets the same stored Set, so it must not be changed.
  let forms = everyVerb.get(word)
  if (!forms) {
    const made = [verbForms(word), verbForms(word, 'ˈə'), nounForms(word), degreeForms(word)].flatMap(forms => Object.values(forms).flat())
    everyVerb.set(word, (forms = new Set([word, ...made, ...made.map(withSingleL)])))
  }
  return forms
}

/**
 * Words of a headword that stand for others. A word listed here is judged by its pattern alone,
 * without its inflected forms: “sb”, “sth” and “do” accept any word.
 */
const standIns: Record<string, RegExp> = {
  "one's": /^(?:my|your|his|her|its|our|their|one's|\w+'s|\w+s')$/,
  oneself: /^(?:myself|yourself|himself|herself|itself|ourselves|yourselves|themselves|oneself)$/,
  be: /^(?:be|am|is|are|was|were|been|being|'m|'s|'re|\w+'(?:m|s|re))$/,
  a: /^an?$/,
  an: /^an?$/,
  sb: /./,
  sth: /./,
  doing: /ing$/,
  do: /./,
}

/** The words of a sentence that are the headword in one of its forms; a phrase may have words between its own. */
export function usedForm(entry: Pick<Entry, 'text' | 'forms'>, sentence: string): string | undefined {
  const words = sentence.replaceAll('’', "'").match(/[A-Za-z][A-Za-z'.-]*[A-Za-z]|[A-Za-z]/g) ?? []
  // “take … into account” becomes “take”, “into”, “account”. A point at the end goes, because the
  // words of the sentence are cut after their last letter.
  const wanted = entry.text
    .replaceAll('’', "'")
    .split(' ')
    .filter(part => part !== '…')
    .map(part => part.replace(/\.$/, ''))
  const is = (wanted: string, word: string) =>
    wanted === word.toLowerCase() || (standIns[wanted]?.test(word.toLowerCase()) ?? inflected(wanted.toLowerCase()).has(word.toLowerCase()))
  if (wanted.length === 1) {
    const own = new Set([entry.text.toLowerCase(), ...entry.forms.flatMap(form => [form.text, withSingleL(form.text)])])
    // The entry's own forms are looked for in the whole sentence first; only then does any form
    // that the word might have count.
    return words.find(word => own.has(word.toLowerCase())) ?? words.find(word => is(wanted[0]!.toLowerCase(), word))
  }
  for (let start = 0; start < words.length; start++) {
    let at = start - 1
    let end = start
    const found = wanted.every((part, index) => {
      // The first part must stand right at `start`, each later one among the five words after the
      // part before it. In “take it into account”, “take” is at 0, “into” at 2 and “account” at 3,
      // so all four words are returned, “it” included.
      const near = words.slice(at + 1, index ? at + 6 : start + 1).findIndex(word => is(part, word))
      if (near < 0) return false
      end = at += near + 1
      return true
    })
    if (found) return words.slice(start, end + 1).join(' ')
  }
}
