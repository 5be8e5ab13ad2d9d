import { dictionary } from 'cmu-pronouncing-dictionary'
import { ipaSigns, isVowel } from './ipa.ts'

const sounds: Record<string, string> = {
  AA: 'ɑː',
  AE: 'æ',
  AH: 'ʌ',
  AO: 'ɔː',
  AW: 'aʊ',
  AY: 'aɪ',
  B: 'b',
  CH: 'tʃ',
  D: 'd',
  DH: 'ð',
  EH: 'e',
  ER: 'ɜː r',
  EY: 'eɪ',
  F: 'f',
  G: 'ɡ',
  HH: 'h',
  IH: 'ɪ',
  IY: 'iː',
  JH: 'dʒ',
  K: 'k',
  L: 'l',
  M: 'm',
  N: 'n',
  NG: 'ŋ',
  OW: 'oʊ',
  OY: 'ɔɪ',
  P: 'p',
  R: 'r',
  S: 's',
  SH: 'ʃ',
  T: 't',
  TH: 'θ',
  UH: 'ʊ',
  UW: 'uː',
  V: 'v',
  W: 'w',
  Y: 'j',
  Z: 'z',
  ZH: 'ʒ',
}

/** Vowels that American speech or its dictionaries don't tell apart, at all or before r. */
const sameVowels = [/^(?:ɑː|ɔː)$/, /^(?:ə|ʌ|ɜː)$/]
const sameBeforeR = [/^(?:iː|i|ɪ)$/, /^(?:uː|u|ʊ|ɔː|oʊ)$/, /^(?:æ|e)$/]

/** The consonants and the vowel of the main stress: weak vowels and glides are written in too many ways to compare. */
function plain(signs: string[], stress: number): string {
  const strong = signs.findIndex((sign, at) => at >= stress && isVowel(sign))
  return signs
    .map((sign, at) => {
      if (!isVowel(sign)) return /[ˈˌjw ]/.test(sign) ? '' : sign
      if (at !== strong) return ''
      const group = [...(signs[at + 1] === 'r' ? sameBeforeR : []), ...sameVowels].find(group => group.test(sign))
      return `<${group ?? sign}>`
    })
    .join('')
}

/** Whether an American pronunciation is one that the dictionary has; a word that it doesn't know passes. */
export function isKnownPronunciation(word: string, ipa: string): boolean {
  const entries = ['', '(2)', '(3)', '(4)'].flatMap(number => (dictionary as Record<string, string>)[word.toLowerCase() + number] ?? [])
  const known = entries.flatMap(entry => {
    const signs = entry
      .replace(/ #.*/, '')
      .split(' ')
      .flatMap(sound => [...(/[12]/.test(sound) ? ['ˈ'] : []), ...sounds[sound.replace(/\d/, '')]!.split(' ')])
    return signs.flatMap((sign, at) => (sign === 'ˈ' ? plain(signs, at) : []))
  })
  const signs = ipaSigns('us', ipa)
  return !known.length || (Array.isArray(signs) && known.includes(plain(signs, signs.indexOf('ˈ'))))
}
