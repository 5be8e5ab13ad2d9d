import { dictionary } from 'cmu-pronouncing-dictionary'

const known = dictionary as Record<string, string>
/** The dictionary has remarks behind some words: “# abbrev”. */
const soundsOf = (text: string) => known[text]?.replace(/ *#.*/, '')

const consonants: Record<string, string> = {
  B: 'b',
  CH: 'tʃ',
  D: 'd',
  DH: 'ð',
  F: 'f',
  G: 'ɡ',
  HH: 'h',
  JH: 'dʒ',
  K: 'k',
  L: 'l',
  M: 'm',
  N: 'n',
  NG: 'ŋ',
  P: 'p',
  R: 'r',
  S: 's',
  SH: 'ʃ',
  T: 't',
  TH: 'θ',
  V: 'v',
  W: 'w',
  Y: 'j',
  Z: 'z',
  ZH: 'ʒ',
}
const vowels: Record<string, string> = {
  AA: 'ɑː',
  AE: 'æ',
  AH: 'ʌ',
  AO: 'ɔː',
  AW: 'aʊ',
  AY: 'aɪ',
  EH: 'e',
  ER: 'ɜːr',
  EY: 'eɪ',
  IH: 'ɪ',
  IY: 'iː',
  OW: 'oʊ',
  OY: 'ɔɪ',
  UH: 'ʊ',
  UW: 'uː',
}

/** Groups of consonants with which an English syllable can begin. */
const onsets = new Set(
  'pl pr bl br tr tw dr dw kl kr kw ɡl ɡr ɡw fl fr θr θw ʃr sp st sk sm sn sl sw spl spr str skr skw pj bj fj vj mj kj ɡj hj spj skj'.split(
    ' ',
  ),
)

type Sound = { sign: string; vowel: boolean; stress: number }

function sounds(word: string, entry: string): Sound[] {
  const names = entry.split(' ')
  const letters = word.replace(/(?<=[^aeiouy])e(?=s?$)/, '').match(/[aeiouy]+/g) ?? []
  const aligned = letters.length === names.filter(name => /\d/.test(name)).length
  let syllable = -1
  return names.flatMap((name, at): Sound | Sound[] => {
    const sound = name.replace(/\d/, '')
    if (sound in consonants) return { sign: consonants[sound]!, vowel: false, stress: 0 }
    syllable++
    const stress = Number(name.at(-1))
    const [before = '', next = ''] = [names[at - 1], names[at + 1]]
    const rest = names.slice(at + 1).join(' ')
    let sign = vowels[sound]!
    if (sound === 'IY' && (next === 'R' || (!stress && at === 1 && /^[rdbp]e[^aeiou]/.test(word)))) sign = 'ɪ'
    else if (sound === 'IY' && stress !== 1 && (/^[ZD]?$/.test(rest) || /\d/.test(next))) sign = 'i'
    // “bodyguard”
    else if (sound === 'IY' && !stress && aligned && rest !== 'N' && /^(?:e?y|ie?)$/.test(letters[syllable]!)) sign = 'i'
    if (sound === 'AY' && next === 'R') sign = 'aɪə'
    if (!stress) {
      if (sound === 'ER' && /\d/.test(next)) return [...sounds('', 'AH0'), ...sounds('', 'R')]
      if (sound === 'ER') sign = 'ər'
      if (sound === 'UW' && /\d/.test(next)) sign = 'u'
      if (sound === 'EH' && !at && /^e[nmx]/.test(word)) sign = 'ɪ'
      if (sound === 'AH') {
        const letter = aligned ? letters[syllable]! : ''
        if (!at && /^u[np]/.test(word)) sign = 'ʌ'
        else if (before === 'Y' && next !== 'R' && letter === 'u') sign = 'u'
        else if (rest === 'L' && !/^(?:[LRWY]|NG|.*\d)$/.test(before)) sign = ''
        else if (/^N (?:T|S)$|^N S IY0$/.test(rest) && /^(?:SH|S|Z)$/.test(before)) sign = ''
        else if (rest === 'N' && (/^(?:SH|ZH|S|Z)$/.test(before) || (/^[TD]$/.test(before) && /[\dR]$/.test(names[at - 2] ?? ''))))
          sign = ''
        else sign = isShortI(word, at, rest, letter) ? 'ɪ' : 'ə'
      }
    }
    return { sign, vowel: true, stress }
  })
}

/** The dictionary writes the weak vowels of “village”, “return” and “wanted” like that of “about”. */
const isShortI = (word: string, at: number, rest: string, letter: string) =>
  (/^[iy]$/.test(letter) && !/^(?:B|L|T IY0$)/.test(rest)) ||
  (at === 1 && /^(?:re|de|be)/.test(word)) ||
  (at === 2 && word.startsWith('pre')) ||
  (rest === 'JH' && word.endsWith('ge')) ||
  (/^D(?: L IY0| N AH0 S)?$/.test(rest) && /ed(?:ly|ness)?$/.test(word)) ||
  (rest === 'Z' && word.endsWith('es')) ||
  (rest === 'T' && word.endsWith('et')) ||
  (rest === 'S T' && word.endsWith('est'))

/** The stress marks stand before their syllables; a word of one syllable has none, and secondary stress is marked before the main one only. */
function withStress(signs: Sound[]): string {
  const main = signs.findIndex(sound => sound.stress === 1)
  const marks = new Map<number, string>()
  if (signs.filter(sound => sound.vowel).length > 1 || signs.some(sound => sound.sign === 'aɪə')) {
    signs.forEach(({ vowel, stress }, at) => {
      if (!vowel || !stress || at > main) return
      let start = at
      const onset = (from: number) =>
        signs
          .slice(from, at)
          .map(sound => sound.sign)
          .join('')
      if (stress === 2 && !signs.slice(at + 1, main).some(sound => sound.vowel)) return
      while (start && !signs[start - 1]!.vowel && onset(start - 1) !== 'ŋ' && (start === at || onsets.has(onset(start - 1)))) start--
      if (!signs.slice(0, start).some(sound => sound.vowel)) start = 0
      marks.set(start, stress === 1 ? 'ˈ' : 'ˌ')
    })
  }
  return signs.map(({ sign }, at) => (marks.get(at) ?? '') + sign).join('')
}

const endings: [string, string[], string][] = [
  ['ically', ['ic', 'ical'], 'ɪkli'],
  ['ably', ['able'], 'əbli'],
  ['ibly', ['ible'], 'əbli'],
  ['ly', ['', 'le'], 'li'],
  ['ness', [''], 'nəs'],
  ['less', [''], 'ləs'],
  ['ment', [''], 'mənt'],
  ['ful', [''], 'fəl'],
  ['able', ['', 'e'], 'əbəl'],
  ['ism', ['', 'e'], 'ɪzəm'],
  ['ist', ['', 'e'], 'ɪst'],
  ['ish', ['', 'e'], 'ɪʃ'],
  ['ing', ['', 'e'], 'ɪŋ'],
  ['er', ['', 'e'], 'ər'],
  ['or', ['', 'e'], 'ər'],
  ['y', ['', 'e'], 'i'],
  ['en', [''], 'ən'],
  ['ship', [''], 'ʃɪp'],
  ['ion', [''], 'ʃn'],
]
/** The end of a word's sounds that an ending takes the place of. */
const overlap: Record<string, RegExp> = { ically: /ɪk(?:ə?l)?$/, ably: /ə?bə?l$/, ibly: /ə?bə?l$/, ly: /(?<=[^ɪ])l$/, ion: /t$/ }
const beginnings: Record<string, string> = {
  un: 'ʌn',
  non: 'nɑːn',
  re: 'riː',
  dis: 'dɪs',
  mis: 'mɪs',
  in: 'ɪn',
  im: 'ɪm',
  over: 'ˌoʊvər',
  under: 'ˌʌndər',
  out: 'ˌaʊt',
  anti: 'ˌænti',
  inter: 'ˌɪntər',
  super: 'ˌsuːpər',
  counter: 'ˌkaʊntər',
}

/** The names of the letters. */
const letters: Record<string, string> = Object.fromEntries(
  `A eɪ,B biː,C siː,D diː,E iː,F ef,G dʒiː,H eɪtʃ,I aɪ,J dʒeɪ,K keɪ,L el,M em,N en,O oʊ,P piː,Q kjuː,R ɑːr,S es,T tiː,U juː,V viː,W dʌbljuː,X eks
  Y waɪ,Z ziː`
    .split(/[,\n]/)
    .map(letter => letter.trim().split(' ')),
)
/** Read letter by letter: “GDP”, “PhD”, “p.m.”. Those that are read as words, like NASA, have their pronunciation written down. */
const isSpelled = (word: string) => /^(?:[A-Z]{2,6}s?|PhD|(?:[A-Za-z]\.){2,})$/.test(word)
function spelled(word: string): string {
  const names = [...word.replace(/[.s]/g, '').toUpperCase()].map(letter => letters[letter]!)
  return `ˌ${names.slice(0, -1).join('')}ˈ${names.at(-1)}`
}

/** Words that sound otherwise as part of a compound than the dictionary has them first. */
const inCompounds: Record<string, string> = {
  wind: 'wɪnd',
  tear: 'tɪr',
  bow: 'boʊ',
  live: 'laɪv',
  lead: 'led',
  close: 'kloʊz',
  use: 'juːs',
}
/** Other short words at the end of one are endings: “glut-ton”, “corn-ice”. */
const shortEnds = new Set(
  'bag bar bed box boy bug bus car cup cut day dog end fly hat hen jam lid lip map mix net pad pan pen pie pig pin pit pot run saw sun tax tie tin top toy war wax way web'.split(
    ' ',
  ),
)

/**
 * The American pronunciation of a word, as the CMU dictionary has it or as its parts give it. Of a word that is stressed
 * differently as a noun and as a verb, that of its first part of speech. Nothing where neither is known.
 */
export function pronounce(word: string, part = '', isWord = (text: string) => text in known): string {
  if (isSpelled(word)) return spelled(word)
  const text = word.toLowerCase()
  if (text.includes('-')) return hyphened(text.split('-'), part, isWord)
  const entries = ['', '(2)', '(3)', '(4)']
    .flatMap(number => soundsOf(text + number)?.match(/.*1.*/) ?? [])
    .map(entry => sounds(text, entry))
  if (entries.length) {
    const stressAt = (signs: Sound[]) => signs.filter(sound => sound.vowel).findIndex(sound => sound.stress === 1)
    const size = (signs: Sound[]) => signs.filter(sound => sound.vowel).length
    const same = entries.filter(signs => size(signs) === size(entries[0]!))
    // “record” and “present”. Longer words have other reasons for a second entry.
    if (size(same[0]!) === 2 && part === 'n') same.sort((a, b) => stressAt(a) - stressAt(b))
    if (size(same[0]!) === 2 && part === 'v') same.sort((a, b) => stressAt(b) - stressAt(a))
    const ipa = withStress(same[0]!)
      // The th of “southeast” belongs to “south”, and there is no w in “sensual” and “impetuous”.
      .replace(/(?<=^.?(?:saʊ|nɔːr))ˈθ/, 'θˈ')
      .replace(/(?<=[ʃʒj])[əʌ]?(ˈ?)w(?=ə)/, 'u$1')
    // To overdo and to outwit are stressed on what is done.
    return part === 'v' && !/^out(?:fit|law|line|source)/.test(text)
      ? ipa.replace(/^ˈ(oʊvər|ʌndər|aʊt)(?=[^aeiouæɑɔɜɪʊʌə]*[aeiouæɑɔɜɪʊʌ])/, 'ˌ$1ˈ')
      : ipa
  }
  return fromParts(text, text => text in known && isWord(text))
}

/** Little words inside others: “matter-of-fact”. */
const weakWords: Record<string, string> = { a: 'ə', and: 'ən', of: 'əv', the: 'ðə', to: 'tə' }
/** “check-in” and “life-saving” are stressed at their beginning, “well-known”, “self-control” and “long-lasting” at their end. */
function hyphened(parts: string[], part: string, isWord: (text: string) => boolean): string {
  const isFirst =
    !/^(?:self|semi|mid)$/.test(parts[0]!) &&
    (part === 'n' || (/ing$/.test(parts.at(-1)!) && !/^(?:well|long|far|wide|ever)$/.test(parts[0]!)))
  const sounds = parts.map((word, at) => (at && weakWords[word]) || inCompounds[word] || pronounce(word, 'n', isWord))
  if (!sounds.every(Boolean)) return ''
  const plain = (ipa: string) => ipa.replace(/[ˈˌ]/g, '')
  const [first = '', ...rest] = sounds
  if (isFirst) return stressed(first) + rest.map(plain).join('')
  return (
    stressed(first).replace('ˌ', '').replace('ˈ', 'ˌ') + rest.slice(0, -1).map(plain).join('') + stressed(rest.at(-1)!).replace('ˌ', '')
  )
}

function fromParts(word: string, isWord: (text: string) => boolean): string {
  for (const [ending, bases, sound] of endings) {
    if (!word.endsWith(ending) || word.length < ending.length + 3) continue
    const stem = word.slice(0, -ending.length)
    for (const base of [...bases.map(base => stem + base), stem.replace(/i$/, 'y'), stem.replace(/(.)\1$/, '$1')]) {
      const ipa = isWord(base) && pronounce(base)
      if (ipa) return stressed(ipa.replace(overlap[ending] ?? /$^/, '')) + sound
    }
  }
  for (const [beginning, sound] of Object.entries(beginnings)) {
    const base = word.startsWith(beginning) ? word.slice(beginning.length) : ''
    const ipa =
      base.length > 2 && (isWord(base) ? pronounce(base) : endings.some(([ending]) => base.endsWith(ending)) && fromParts(base, isWord))
    if (ipa) return sound + stressed(ipa)
  }
  for (let at = word.length - 3; at > 2; at--) {
    const [first, second] = [word.slice(0, at), word.slice(at)]
    if (!isWord(first) || !isWord(second) || (second.length < 4 && !shortEnds.has(second))) continue
    const [start, end] = [first, second].map(half => inCompounds[half] ?? pronounce(half))
    return stressed(start!) + end!.replace(/[ˈˌ]/g, '')
  }
  return ''
}

const stressed = (ipa: string) => (ipa.includes('ˈ') ? ipa : `ˈ${ipa}`)
