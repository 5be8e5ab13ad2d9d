import { meaningOf, PART_OF_SPEECH, RARE_MARKER, splitOutsideBrackets, type WordedItem } from './rare-meanings.ts'

/** Synonyms of a word in one of its senses. */
export interface SynonymGroup {
  meaning?: string | null
  /** Full names or abbreviations, joined by `+` or `/`. */
  partOfSpeech?: string | null
  items?: readonly { word?: string | null; meaning?: string | null }[] | null
}

const NAME = `(?:${PART_OF_SPEECH})`
// An abbreviation ends with a dot or before a blank: "NBA" or "n次方" at the beginning of a sense is no label.
const PREFIX = new RegExp(`^(?:${NAME}(?:\\.|(?=[\\s/+&]|$))(?:\\s*[/+&]\\s*)?)+\\s*`, 'i')
/** “a. 能干的”, “ad. 大约”: so many lists for exams write “adj.” and “adv.”, but not in “a.m.”, “a.d.”, “a.k.a.” and “p.a.” */
const SHORTEST = /(?<![A-Za-z]|\b[kp]\.)a(d?)\.(?![dkm]\b)/g
/** “n. 记录；/rɪˈkɔːd/ v. 录音”, as textbooks have it: the sound would be asked for, and tells the word. */
const SOUND = /[/[][^\][/ˈəɪʊɔæʌɑɒɜθðʃʒŋː\u3400-\u9fff]*[ˈəɪʊɔæʌɑɒɜθðʃʒŋː][^\][/\u3400-\u9fff]*[\]/]/g
/** What may divide two parts of speech. It begins at one place only: in every other way, a meaning of many empty lines is read for minutes. */
const GAP = new RegExp(`(?<![;；\\s])[;；\\s]+(?=${NAME}\\.)`, 'gi')
/** What some books say before the part of speech: “(美)”, “[复数]”. */
const NOTE = /^\s*[(（[【][^)）\]】]*[)）\]】]$/
const FIRST = new RegExp(`(?:^|[;；\\n])\\s*(${NAME})\\.`, 'i')
const ABBREVIATIONS = new RegExp(NAME, 'gi')

/** Forms of characters that some documents carry in place of the characters themselves. */
const RADICALS: Record<string, string> = Object.fromEntries(
  '⺠民 ⺟母 ⻅见 ⻆角 ⻉贝 ⻋车 ⻓长 ⻔门 ⻘青 ⻚页 ⻛风 ⻜飞 ⻝食 ⻢马 ⻣骨 ⻤鬼 ⻥鱼 ⻦鸟 ⻨麦 ⻩黄 ⻬齐 ⻮齿 ⻰龙 ⻁虎 ⻙韦 ⻧卤 ⺒巳 ⻑長 ⻱龜 ⼾户'
    .split(' ')
    .map(pair => [...pair]),
)

/** The text with the ordinary characters in their place. */
export const withoutRadicals = (text: string) =>
  text.replace(/[\u2e80-\u2fdf]/g, character => RADICALS[character] ?? character.normalize('NFKC'))

/** Without what only leads to a meaning; where nothing else stands, as in “mean 意思是”, it is the meaning. */
export const withoutFillers = (text: string) => text.replace(/表示|指的是|意思是/g, '') || text

/** Senses that contain one of a row's words mean the same; the first row that fits counts. */
const CONCEPTS = [
  ['边界', '国界', '边境', '国境', '疆界', '边疆', '边陲'],
  ['开始', '开端', '起始', '着手'],
  ['结束', '完成', '终止', '完毕'],
  ['购买', '买', '购置'],
  ['影响', '作用'],
  ['帮助', '协助', '援助'],
  ['选择', '挑选', '选取'],
  ['改变', '变化', '变更'],
  ['基础', '基本'],
  ['惊讶', '惊奇', '吃惊', '大吃一惊', '震惊', '惊愕', '诧异'],
  ['疲惫', '筋疲力尽', '精疲力竭', '精疲力尽', '疲惫不堪', '疲倦', '劳累', '耗尽'],
  ['奖项', '奖', '奖品', '奖赏', '奖励'],
]

/** A sense as it is compared. */
interface SenseKey {
  key: string
  concept: string
  /** Without the words that only make a verb or an adjective of it. */
  concise: string
  characters: Set<string>
}
interface Sense extends SenseKey {
  text: string
  /** Without signs: what stands there twice is shown once. */
  written: string
  /** Behind a meaning, what has English may be an example's (“快乐的；高兴的 I'm happy.”), or only explain the word (“去，过去式went”). */
  unsure: boolean
}
interface MeaningEntry {
  label: string
  /** Its senses are marked as rare: they stay apart from the ordinary ones of the same part of speech. */
  rare: boolean
  senses: Sense[]
}
interface Meaning {
  raw: string
  entries: MeaningEntry[]
  senses: SenseKey[]
  /** Without the unsure ones. */
  sure: SenseKey[]
  representative?: string
}

/** Beside Chinese, not as in “go的过去式” */
const ENGLISH = /[a-z]{2}(?![a-z]|的)/
const CHINESE = /[^\sA-Za-z]*\p{Script=Han}[^\sA-Za-z]*/u
/** “（过去式 went）”, and the “sb.” of “和sb.聊天” */
const ASIDE = /[(（][^()（）]*[a-z]{2}[^()（）]*[)）]|\s?\b(?:sb|sth)\b\.?\s?/g

export function normalizedSense(text: string): string {
  const sense = withoutRadicals(text.normalize('NFKC'))
    .toLowerCase()
    .replace(PREFIX, '')
    .replace(RARE_MARKER, '')
    .replace(/[\s\p{P}\p{S}]/gu, '')
  return withoutFillers(sense)
}

/** In lists of one's own, English stands beside what a word means: “said said 说”, “大的 a big house”. The first Chinese tells it. */
function senseKeyOf(text: string): SenseKey {
  const sense = text.replace(ASIDE, '').trim()
  const key = normalizedSense((ENGLISH.test(sense) && CHINESE.exec(sense)?.[0]) || sense || text)
  const concise = key.replace(/^(?:使人|使|令人|令|让人|让|感到|变得)/, '').replace(/的$/, '')
  return {
    key,
    concept: CONCEPTS.find(words => words.some(word => key.includes(word)))?.[0] ?? key,
    concise,
    characters: new Set(concise),
  }
}

/** An item whose meaning is read. */
export interface MeaningItem extends WordedItem {
  meaning?: string
}

/** The item's meaning as its book has it, with the usual parts of speech, without sounds, and with the rare senses of listed words. */
export function rawMeaningOf(item: MeaningItem): string {
  const text = (item.meaning ?? '')
    .replace(SOUND, '')
    .replace(SHORTEST, (_, adverb) => (adverb ? 'adv.' : 'adj.'))
    .trim()
  return meaningOf(item, text) || text
}

const labelOf = (prefix: string) => (prefix.toLowerCase().match(ABBREVIATIONS) ?? []).map(name => `${name}.`).join('/')

/** Letters, digits and blanks in their usual forms; Chinese punctuation and the numbers of senses stay as the book has them. */
const normalized = (text: string) => text.replace(/[^，；：！？（）…\u2460-\u249b]+/g, part => part.normalize('NFKC'))

function entriesOf(raw: string): MeaningEntry[] {
  const entries: MeaningEntry[] = []
  const text = normalized(raw).replace(/\r/g, '\n').trim()
  // “vi. vt. 改变” and “(美) n. 汽油” have one meaning, “n. 书 v. 预订” has two.
  const isSecond = (at: number) => {
    const [before] = text
      .slice(0, at)
      .split(/[;；\n]/)
      .slice(-1)
    return /[^\s\w./&+]$/.test(before) && !NOTE.test(before)
  }
  const lines = text.replace(GAP, (gap, at: number) => (/[;；\n]/.test(gap) || isSecond(at) ? '\n' : gap)).split(/\n+/)
  for (const part of lines) {
    const line = part.trim().replace(/^[;；，,、/]+/, '')
    const prefix = PREFIX.exec(line)?.[0] ?? ''
    const label = labelOf(prefix)
    const body = line.slice(prefix.length)
    const rare = RARE_MARKER.test(body)
    const known = label ? entries.find(entry => entry.label === label && entry.rare === rare) : undefined
    const senses = known?.senses ?? []
    for (const piece of splitOutsideBrackets(body, ';；，,、/').filter(Boolean)) {
      const text = piece
        .trim()
        .replace(PREFIX, '')
        .replace(/^[。；，,、/]+|(?<![。；，,、/])[。；，,、/]+$/g, '')
        .trim()
      const written = normalizedSense(text)
      if (!written || senses.some(sense => sense.written === written)) continue
      const unsure = ENGLISH.test(text.replace(ASIDE, '')) && senses.some(({ key }) => CHINESE.test(key))
      senses.push({ text, written, unsure, ...senseKeyOf(text) })
    }
    if (!known && senses.length) entries.push({ label, rare, senses })
  }
  return entries
}

/** An item's meaning never changes once it is read. */
const meanings = new WeakMap<object, Meaning>()

function read(item: MeaningItem): Meaning {
  let meaning = meanings.get(item)
  if (!meaning) {
    const raw = rawMeaningOf(item)
    const entries = entriesOf(raw)
    const all = entries.flatMap(({ senses }) => senses)
    const once = (senses: readonly Sense[]) => [...new Map(senses.filter(({ key }) => key).map(sense => [sense.key, sense])).values()]
    meaning = { raw, entries, senses: once(all), sure: once(all.filter(({ unsure }) => !unsure)) }
    meanings.set(item, meaning)
  }
  return meaning
}

const lineOf = (label: string, senses: readonly Sense[]) => `${label} ${senses.map(({ text }) => text).join('；')}`.trim()

/** What a whole sentence means is shown as it stands: its commas part no senses. */
const isSentence = ({ raw, entries }: Meaning) => entries.length === 1 && !entries[0].label && /[。！？!?][”’"]?$/.test(raw)

/** One text for each part of speech: its label and its senses. */
export function meaningGroups(item: MeaningItem): string[] {
  const meaning = read(item)
  return isSentence(meaning) ? [meaning.raw] : meaning.entries.map(({ label, senses }) => lineOf(label, senses))
}

/** The short label that questions show for a meaning: its first parts of speech, each with evenly spread senses. */
export function representativeMeaning(item: MeaningItem, maxLines = 2, maxSenses = 4): string {
  const meaning = read(item)
  const usual = maxLines === 2 && maxSenses === 4
  if (usual && meaning.representative !== undefined) return meaning.representative
  const label = shorten(meaning, Math.max(1, maxLines), maxSenses)
  if (usual) meaning.representative = label
  return label
}

function shorten(meaning: Meaning, maxLines: number, maxSenses: number): string {
  const { raw, entries } = meaning
  if (!entries.length || isSentence(meaning)) return raw
  const shown = entries.slice(0, maxLines)
  const share = Math.max(1, Math.floor(maxSenses / shown.length))
  const picked = shown.map(({ senses }) => {
    if (senses.length <= share) return senses
    if (share === 1) return senses.slice(0, 1)
    return Array.from({ length: share }, (_, index) => senses[Math.round((index * (senses.length - 1)) / (share - 1))])
  })
  const lines = shown.map(({ label }, index) => lineOf(label, picked[index]))
  if (shown.length < entries.length || shown.some(({ senses }, index) => picked[index].length < senses.length)) {
    lines[lines.length - 1] = `${lines[lines.length - 1].replace(/(?:\.\.\.|…)+$/, '')}...`
  }
  return lines.join('\n')
}

/** The text of a meaning with no part of speech named in any line. “n. 预测 v. 预测” says it once then. */
export const withoutParts = (text: string) => [...new Set(text.split('\n').map(line => line.replace(PREFIX, '')))].join('\n')

/** The text of a meaning in which rare senses look like all others: no mark, and no line of their own beside one of the same part of speech. */
export const withoutRareMarks = (text: string) =>
  text.replace(/(?<!\p{Script=Han})僻\s*[:：]\s*/gu, '').replace(/^((?:[a-z]+\.\/?)+ )(.*)\n\1/, '$1$2；')

const shortVerb = (name: string) => (name === 'vi' || name === 'vt' || name === 'vlink' ? 'v' : name)

/** The first part of speech of an item's meaning, as an abbreviation without its dot; empty when it names none. */
export function partOfSpeech(item: MeaningItem): string {
  const raw = rawMeaningOf(item)
  const first = FIRST.exec(raw)
  // Only a text that doesn't begin with one can have it in other forms of the letters.
  const found = first?.index === 0 ? first : FIRST.exec(raw.normalize('NFKC'))
  return found ? shortVerb(found[1].toLowerCase()) : ''
}

/** Whether a learner could take one sense for the other. */
function tooSimilar(left: SenseKey, right: SenseKey): boolean {
  if (!left.key || !right.key) return false
  if (left.concept === right.concept) return true
  const [short, long] = left.concise.length <= right.concise.length ? [left, right] : [right, left]
  if (short.concise.length >= 2 && long.concise.includes(short.concise)) return true
  if (short.concise.length < 3) return false
  let shared = 0
  for (const character of short.characters) if (long.characters.has(character)) shared += 1
  return shared / Math.min(short.characters.size, long.characters.size) >= 0.8
}

export const sensesAreTooSimilar = (left: string, right: string) => tooSimilar(senseKeyOf(left), senseKeyOf(right))

const anyTooSimilar = (left: readonly SenseKey[], right: readonly SenseKey[]) => left.some(a => right.some(b => tooSimilar(a, b)))

/** Whether two items mean nearly the same. Strict: in any of their senses. What may only explain the one is held against what the other surely means. */
export function meaningsConflict(left: MeaningItem, right: MeaningItem, strictSemantic = false): boolean {
  const [a, b] = [read(left), read(right)]
  const conflict = strictSemantic ? anyTooSimilar : mostlyAlike
  return conflict(a.senses, b.sure) || conflict(a.sure, b.senses)
}

function mostlyAlike(a: readonly SenseKey[], b: readonly SenseKey[]): boolean {
  if (!a.length || !b.length) return false
  // “使某人做某事” and “让某人做某事” are one sense.
  const known = new Set(b.map(({ concise }) => concise))
  const shared = a.filter(({ concise }) => known.has(concise)).length
  if (shared && (shared / Math.min(a.length, b.length) >= 0.5 || shared / (a.length + b.length - shared) >= 0.4)) return true
  const share = (senses: readonly SenseKey[], concept: string) => senses.filter(sense => sense.concept === concept).length / senses.length
  return a.some(({ concept }) => share(a, concept) >= 0.5 && share(b, concept) >= 0.5)
}

/** Full names of parts of speech, and how word lists abbreviate them. */
export const ABBREVIATED: Record<string, string> = {
  noun: 'n',
  verb: 'v',
  adjective: 'adj',
  adverb: 'adv',
  preposition: 'prep',
  conjunction: 'conj',
  pronoun: 'pron',
  determiner: 'det',
  numeral: 'num',
  ordinal: 'ord',
  interjection: 'int',
  linking_verb: 'v',
  modal_verb: 'modal',
  prefix: 'pref',
  suffix: 'suff',
  abbreviation: 'abbr',
  usage: '',
  idiom_usage: '',
}

const partsOf = (names: string) =>
  names
    .split(/[+/]/)
    .map(name => name.trim().toLowerCase())
    .map(name => ABBREVIATED[name] ?? shortVerb(name.replaceAll('.', '')))
    .filter(Boolean)

/** Whether what a label names can be one of these parts of speech. */
function fitsLabel(label: string, parts: readonly string[]): boolean {
  const own = partsOf(label)
  return !own.length || !parts.length || own.some(part => parts.includes(part))
}

/** Whether an item has a sense of this meaning in one of these parts of speech. */
function hasSense(item: MeaningItem, meaning: string, parts: readonly string[]): boolean {
  const senses = read({ meaning }).senses
  return read(item).entries.some(entry => fitsLabel(entry.label, parts) && anyTooSimilar(entry.senses, senses))
}

/** Whether an item means all that another does: who is asked for “虽然；尽管” can say “though” as well as “although”. */
export function meansAllOf(item: MeaningItem, asked: MeaningItem): boolean {
  const { entries } = read(item)
  const wanted = read(asked).entries
  const has = ({ label, senses }: MeaningEntry) =>
    entries.some(
      entry =>
        fitsLabel(entry.label, partsOf(label)) && senses.every(({ written }) => entry.senses.some(sense => sense.written === written)),
    )
  return wanted.length > 0 && wanted.every(has)
}

/** A word as it is compared with others. */
export const wordKey = (word: string) => word.normalize('NFKC').trim().toLowerCase()

/** Whether a synonym group names the candidate as a synonym of the target, in senses that both have. */
export function synonymMeaningsConflict(
  target: MeaningItem,
  candidate: MeaningItem,
  synonymGroups?: readonly SynonymGroup[] | null,
): boolean {
  const word = wordKey(candidate.word ?? '')
  if (!word || !Array.isArray(synonymGroups)) return false
  return (synonymGroups as readonly SynonymGroup[]).some(group => {
    const members = (group.items ?? []).filter(member => wordKey(member.word ?? '') === word)
    if (!members.length) return false
    const parts = partsOf(group.partOfSpeech ?? '')
    return hasSense(target, group.meaning ?? '', parts) && members.some(member => hasSense(candidate, member.meaning ?? '', parts))
  })
}
