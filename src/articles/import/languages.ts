import type { Language } from '../article.ts'

const count = (text: string, sign: RegExp) => text.match(sign)?.length ?? 0

/** How many letters and how many Chinese signs a line has, and whether these say more: names and numbers of the other language don't count. */
function signsIn(line: string) {
  let letters = 0
  let han = 0
  for (let i = 0; i < line.length; i += 1) {
    const code = line.charCodeAt(i)
    if (code >= 0x3400 && code <= 0x9fff) han += 1
    else if ((code >= 65 && code <= 90) || (code >= 97 && code <= 122)) letters += 1
  }
  return { letters, han, isMostlyChinese: han > 0 && han * 3 >= letters }
}

/** An English text has a word for so many Chinese signs: the explanations of a paper, which name its words, are far longer than what they explain. */
const SIGNS_FOR_WORD = 8

/** The language of a line or of a whole text. */
export function detectLanguage(text: string): Language | 'und' {
  const lines = text.trim().split('\n')
  if (lines.length === 1) {
    const [line] = lines
    const { letters, han, isMostlyChinese } = signsIn(line)
    if (isMostlyChinese || (han > 0 && (/^[\u3400-\u9fff]/.test(line) || /[。！？]["'”’）)]*$/.test(line)))) return 'zh'
    return letters > 0 ? 'en' : 'und'
  }
  let [words, signs] = [0, 0]
  for (const line of lines) {
    const { letters, han, isMostlyChinese } = signsIn(line)
    if (isMostlyChinese) signs += /[a-z]{2}/.test(line) ? han : 2 * han
    else if (letters > 0) words += line.trim().split(' ').length
  }
  return signs > words * SIGNS_FOR_WORD ? 'zh' : words > 0 ? 'en' : 'und'
}

/** English words and Chinese characters. */
export function countWords(text: string): number {
  const composed = text.normalize('NFC')
  return count(composed, /\p{Script=Latin}+(?:['’-]\p{Script=Latin}+)*/gu) + count(composed, /\p{Script=Han}/gu)
}
