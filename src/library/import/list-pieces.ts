import { PART_OF_SPEECH } from '../../engine/rare-meanings.ts'
import { CHINESE, HAN, MAX_MEANING } from './vocabulary-rows.ts'

/**
 * What an entry of a word list is made of: “abandon [əˈbændən] v. 放弃” is English, its sound, a part of speech and Chinese. Each kind of
 * piece has a letter, so that patterns can tell how an entry is built: `e` English, `c` Chinese, `l` a part of speech, `f` another form or
 * spelling as in “(began, begun)” and “= bike”, `n` a number, `t` a tab, and `-` any other sign.
 */
type Kind = 'e' | 'c' | 'l' | 'f' | 'n' | 't' | '-'

/** Chinese words that begin with letters, and what is counted: 1990年代, 12个. */
const LETTER_WORD = '(?:AA制|B超|IC卡|IP[地电]|K歌|SIM卡|T[恤形型]|U盘|X光|X射线|\\d+(?:世纪|年(?!级)|[月天个岁至到]|小时|分钟))'
const FIRST_CHINESE = new RegExp(`(?<![A-Za-z\\d])${LETTER_WORD}|[${HAN}]`)
/** Where a text becomes Chinese; -1 when it never does. */
export const chineseAt = (text: string) => text.search(FIRST_CHINESE)

/** A longer text is a paragraph, and no entry: the patterns below would take their time over it. */
export const LONGEST_ENTRY = 4 * MAX_MEANING

// Parts of speech

const inAnyCase = (names: string) =>
  [names, names.replace(/(?<=^|\|)[a-z]/g, letter => letter.toUpperCase()), names.toUpperCase()].join('|')
const DOTTED = `(?:v\\.t|v\\.i|link(?:ing)?\\s?v|(?:modal|aux) v|${inAnyCase(`${PART_OF_SPEECH}|interj|excl|quant|phr|pl|ad`)}|a)\\s?\\.`
/** Some lists leave the dot away; no headword ends in one of these. */
const PLAIN = '(?:link(?:ing)? ?v|aux v|n|vt|vi|v|adj|adv|prep|conj|pron|num|aux|interj|int|det|quant|abbr)'
const NAME = '(?:noun|verb|adjective|adverb|preposition|conjunction|pronoun)'
/** “ability noun 能力”, but not “proper noun 专有名词” */
const WRITTEN_OUT = `${NAME}(?=[\\s:：=)）–—-]*[(（]?[${HAN}])(?![^A-Za-z]{0,12}词)`
/** One or several, as in “vt. & n.” and “adj/adv”; without dots only where Chinese follows. */
const LABEL = `(?:(?:${DOTTED}(?:(?![A-Za-z])|(?=${DOTTED}|${LETTER_WORD}))[\\s/&,]*)+|${PLAIN}(?:\\s*[/&,]\\s*${PLAIN}){0,3}(?=[\\s:：=–—-]*(?:[${HAN}(（]|$))|${WRITTEN_OUT})`
/** Also before a meaning like “（使）平静” and “……的”. */
const ONLY_LABEL = new RegExp(`^[\\s(（[【]*(?:${LABEL}\\s*)+[)）\\]】:：]*\\s*[(（“…]*$`)
export const isLabel = (text: string) => text.length < 80 && ONLY_LABEL.test(text)
const ONLY_NAMES = new RegExp(`^${NAME}(?:[\\s,/&]+${NAME})*$`, 'i')
/** What stands in brackets may be written out, as AI chats do: “Abandon (verb) – 放弃”. */
export const isLabelInside = (bracket: string) => isLabel(bracket) || ONLY_NAMES.test(bracket)
const FIRST_NAMES = new RegExp(`^(?:${NAME}[\\s,/&]*)+`, 'i')
/** “v. 放弃” for “verb 放弃”, as all other meanings are written. */
export const withShortLabel = (meaning: string) =>
  meaning.replace(FIRST_NAMES, names =>
    names.replace(/(n|v|ad[jv]|prep|conj|pron)[a-z]+/gi, (_, short: string) => `${short.toLowerCase()}.`),
  )

// Sounds

const IPA = `[^\\x00-\\x7f${HAN}，、；]`
const PHONETIC = 'ˈˌəɪʊɔæʌɑɒɜθðʃʒŋː'
const SOUND = `(?:${[
  `\\[[^\\][\\x80-\\uffff]*${IPA}[^\\][${HAN}]*\\]`,
  `/[^/\\x80-\\uffff]*${IPA}[^/${HAN}]*/`,
  // “[n]” is a part of speech, but “[det]” how debt sounds.
  `\\[(?!${DOTTED}|(?!det)${PLAIN}\\])[a-z:']*\\]`,
  // “[E5bAndEn]”, for a font that nobody has any more
  `\\[(?!N?AmE|BrE)[A-Za-z:;^{}().,]{0,30}(?:5[A-Za-z]|[a-z][A-Z])[\\w:;^{}().,]{0,30}\\]`,
  `(?<=^|[\\s,])/[a-z:']+/`,
  `\\[(?:[英美]\\s*[^\\][${HAN}]+)+\\]`,
  // In a column of its own
  `(?<=[\\s,])[a-z(']*[${PHONETIC}][a-z()ɡɛ'.:${PHONETIC}]*(?=[\\s,]|$)`,
].join('|')})`
/** Whose sound it is. “US” and “UK” are words, too. */
const COUNTRY = `(?:(?:[英美]式?|KK|DJ)[:：]?|(?:UK|US)(?:[:：]|(?=\\s*${SOUND}\\s*(?:UK|US))|(?<=[/\\]]\\s*(?:UK|US))))`
/** How a headword sounds, in one or several countries. What stands in the next column isn't joined to the word. */
const SOUNDS = new RegExp(`(?:(?:${COUNTRY}\\s*)?${SOUND}[ ,，;；]*)+`, 'g')
const LAST_SOUND = new RegExp(`(?:${COUNTRY}\\s*)?${SOUND}\\s*$`)

/** An entry without the sounds that stand before its meaning, or at its end. Those of other parts of speech stay with them. */
export function withoutSounds(entry: string): string {
  if (entry.length > LONGEST_ENTRY) return entry
  const silent = entry.replace(SOUNDS, sounds => ' '.repeat(sounds.length))
  const chinese = silent.search(CHINESE)
  const [english, meaning] = chinese < 0 ? [silent, ''] : [silent.slice(0, chinese), entry.slice(chinese)]
  return (english.replace(/ {2,}/g, ' ') + meaning.replace(LAST_SOUND, '')).trim()
}

/** For lines that begin in Chinese: there, a sound may stand anywhere behind the meaning. */
export const withoutAnySounds = (line: string) => line.replace(SOUNDS, ' ')

/** How a word sounds, or its part of speech, on a line of its own. */
export const isBetween = (text: string) => withoutSounds(text) === '' || isLabel(text) || CHINESE_LABEL.test(text)
/** “动词 (v.)” */
const CHINESE_LABEL = /^(?:名|动|形容|副|介|连|代)词(?: ?[(（][^()（）]*[)）])?$/

/** These are words, too: “prep 准备”, “link v. 连接”. */
const WORD_LIKE_LABEL = /^(?:prep|link)\s/

/** Whether a text belongs to the entry above it: a part of speech with its meaning, for which textbooks and dictionaries begin a line. */
export function goesOn(line: string): boolean {
  const text = withoutSounds(line)
  const chinese = chineseAt(text)
  return chinese > 0 && isLabel(text.slice(0, chinese)) && !WORD_LIKE_LABEL.test(text)
}

// Pieces

/** A bracket is what it holds. */
function kindOfBracket(bracket: string, text: string, at: number): Kind {
  const inside = bracket.slice(1, -1).trim()
  if (/^\d+$/.test(inside)) return 'n'
  if (/^[英美]式?$/.test(inside)) return 'f'
  if (CHINESE.test(inside) || CHINESE.test(text.charAt(at - 1))) return 'c'
  if (isLabelInside(inside)) return 'l'
  if (!/[A-Za-z.…]/.test(inside)) return '-'
  return /^[(（]/.test(bracket) && !/[,，;；:：=]|^(?:N?AmE|BrE|also|pl\.) /.test(inside) ? 'e' : 'f'
}

/**
 * Letters right before Chinese end the English, unless that has them already: VIP客户 is a VIP, T恤 a T-shirt or t-shirt, MP3播放器 an mp3, and
 * the B of “把A比作B” stands for what it does in “compare A to B”. In “went go的过去式” they belong to the meaning.
 */
function kindOfLetters(letters: string, text: string, at: number): Kind {
  if (/^的(?:过去|现在|复数|比较级|最高级)/.test(text.slice(at + letters.length)) && /[A-Za-z]/.test(text.slice(0, at))) return 'c'
  const other = letters.toLowerCase() + (letters.length > 1 ? '\\b' : '-')
  return /[A-Z\d]/.test(letters) && new RegExp(`\\b(?:${letters}|${other})`).test(text.slice(0, at)) ? 'c' : 'e'
}

/** In “the + 比较级” they stand for a word, as “adj.” does in “be + adj. + of sb.” */
const GRAMMAR = '(?:动词|动名词|名词|形容词|副词|代词|比较级|最高级|不定式|从句|宾语|过去分词|现在分词|原形)[^\\s,，]*(?=[\\s,，])'

/** Each is tried where the piece before it ends. */
const PIECES: readonly (readonly [kind: Kind | typeof kindOfLetters, pattern: RegExp])[] = [
  ['t', /[^\S\t]*\t\s*/y],
  ['-', /\s+/y],
  [kindOfBracket, /\([^()]*\)|（[^（）]*）|\[[^\][]*\]|【[^【】]*】|[{<〔〈《「][^{}<>〔〕〈〉《》「」]*[}>〕〉》」]/y],
  // A sound is no word, also behind the meaning, in a column of its own.
  ['-', new RegExp(SOUND, 'y')],
  ['e', new RegExp(`(?<=\\+\\s*)(?:${GRAMMAR}|${DOTTED})|${DOTTED}(?=\\s*\\+)`, 'y')],
  ['l', new RegExp(`(?<=[^A-Za-z\\d.'])${LABEL}`, 'y')],
  // What a meaning like ……的数量 or ……之一 leaves open belongs to it.
  ['c', new RegExp(`“?(?:(?<![….])(?:…+|\\.{3,})(?=的(?!确)|之))?(?:(?<![A-Za-z\\d])${LETTER_WORD}|[${HAN}])[${HAN}]*…*`, 'y')],
  [kindOfLetters, new RegExp(`(?<![A-Za-z\\d.'-])[A-Za-z\\d]{1,20}(?=[${HAN}])|(?<=[${HAN}] ?)(?!A [a-z])[A-HJ-Z](?![\\w'.、-])`, 'y')],
  [
    'n',
    new RegExp(`(?<![A-Za-z\\d.])(?:[\\u2460-\\u249b]|\\d{1,4}[.、)）](?!\\d)|[A-Z][.、](?=\\s?[a-z]{2})(?<=[${HAN}][\\s;；]*..))`, 'y'),
  ],
  ['f', /[([（【]|=(?=\s?[A-Za-z])|\+(?=[A-Za-z])/y],
  [
    'e',
    new RegExp(
      `[\\p{Script=Latin}\\p{M}\\d]+(?:(?!-${DOTTED})['’.-][\\p{Script=Latin}\\p{M}\\d]+)*(?:\\.(?!\\.)|['’]|\\+\\+|_+(?=[\\sA-Za-z]))?|(?<=[\\w.)）])[!?]+`,
      'uy',
    ),
  ],
]

function pieceAt(text: string, at: number): readonly [kind: Kind, end: number] {
  for (const [kind, pattern] of PIECES) {
    pattern.lastIndex = at
    const [piece] = pattern.exec(text) ?? []
    if (piece) return [typeof kind === 'string' ? kind : kind(piece, text, at), at + piece.length]
  }
  return ['-', at + 1]
}

/** The pieces of a text: the kind of each, and where each begins and the last one ends. */
export function piecesOf(text: string): { kinds: string; at: readonly number[] } {
  const at = [0]
  let kinds = ''
  while (at[kinds.length] < text.length) {
    const [kind, end] = pieceAt(text, at[kinds.length])
    kinds += kind
    at.push(end)
  }
  return { kinds, at }
}
