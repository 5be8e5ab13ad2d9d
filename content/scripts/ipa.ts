const consonants = 'tʃ dʒ p b t d k ɡ f v θ ð s z ʃ ʒ h m n ŋ l r j w'.split(' ')
const vowels = {
  us: 'iː ɑː ɔː uː ɜː eɪ aɪ ɔɪ oʊ aʊ i ɪ e æ ʊ u ʌ ə'.split(' '),
  uk: 'iː ɑː ɔː uː ɜː eɪ aɪ ɔɪ əʊ aʊ ɪə eə ʊə i ɪ e æ ɒ ʊ u ʌ ə'.split(' '),
}

export type Accent = keyof typeof vowels

/** The signs of a transcription in order, stress marks and blanks included, or the first text that is no sign of the accent. */
export function ipaSigns(accent: Accent, ipa: string): string[] | { unknown: string } {
  const known = [...vowels[accent], ...consonants, 'ˈ', 'ˌ', ' '].sort((a, b) => b.length - a.length)
  const signs: string[] = []
  for (let at = 0; at < ipa.length; ) {
    const sign = known.find(sign => ipa.startsWith(sign, at))
    if (!sign) return { unknown: ipa.slice(at, at + 2) }
    signs.push(sign)
    at += sign.length
  }
  return signs
}

export const isVowel = (sign: string) => vowels.us.includes(sign) || vowels.uk.includes(sign)

/** Vowels, and the l, m or n that is a syllable of its own, as in ˈbɜːrdn. */
export function syllables(accent: Accent, ipa: string): number {
  const signs = ipaSigns(accent, ipa)
  if (!Array.isArray(signs)) return 0
  /** m and n can't stand alone after a consonant that is like them, but l can: ˈfaɪnl, ˈfɔːrml. */
  const carries = (sign: string, before = '') =>
    /^[pbtdkɡfvszθðʃʒ]|^tʃ|^dʒ/.test(before) ? /[lmn]/.test(sign) : /[mn]/.test(before) && sign === 'l'
  const isSyllable = (sign: string, at: number) =>
    isVowel(sign) || (at > 1 && carries(sign, signs[at - 1]) && !isVowel(signs[at + 1] ?? ''))
  return signs.filter(isSyllable).length
}

/** What is wrong with a transcription, or nothing. */
export function ipaFault(accent: Accent, ipa: string): string | undefined {
  const signs = ipaSigns(accent, ipa)
  if (!Array.isArray(signs)) return `“${signs.unknown}” is no ${accent.toUpperCase()} sound`
  const count = signs.filter(isVowel).length
  if (!count) return 'no vowel'
  if (count > 1 && !signs.includes('ˈ')) return 'no main stress'
  for (let at = 0; at < signs.length; at++) {
    const next = signs[at + 1]
    if ('ˈˌ'.includes(signs[at]!) && (!next || !signs.slice(at).some(isVowel))) return 'a stress mark without a syllable'
    const following = signs.slice(at + 1).find(sign => !'ˈˌ '.includes(sign))
    if (accent === 'uk' && signs[at] === 'r' && !(following && isVowel(following))) return 'an r that British English does not speak'
    if (accent === 'us' && signs[at] === 'ɜː' && next !== 'r') return 'ɜː without r'
  }
}
