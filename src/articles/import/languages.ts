import type { Language } from '../article.ts'

const count = (text: string, sign: RegExp) => text.match(sign)?.length ?? 0

/** The language of a line. Names and numbers of the other one don't change it. */
function languageOfLine(line: string): Language | 'und' {
  let letters = 0
  let han = 0
  for (let i = 0; i < line.length; i += 1) {
    const code = line.charCodeAt(i)
    if (code >= 0x3400 && code <= 0x9fff) han += 1
    else if ((code >= 65 && code <= 90) || (code >= 97 && code <= 122)) letters += 1
  }
  const isChinese = han > 0 && (han * 3 >= letters || /^[\u3400-\u9fff]/.test(line) || /[。！？]["'”’）)]*$/.test(line))
  return isChinese ? 'zh' : letters > 0 ? 'en' : 'und'
}

/** An English text has a word for so many Chinese signs: the explanations of a paper are far longer than what they explain. */
const SIGNS_FOR_WORD = 8

/** The language of a line or of a whole text. */
export function detectLanguage(text: string): Language | 'und' {
  const lines = text.trim().split('\n')
  if (lines.length === 1) return languageOfLine(lines[0])
  let [words, signs] = [0, 0]
  for (const line of lines.map(line => line.trim())) {
    const language = languageOfLine(line)
    if (language === 'en') words += line.split(' ').length
    if (language === 'zh') signs += line.length
  }
  return signs > words * SIGNS_FOR_WORD ? 'zh' : words > 0 ? 'en' : 'und'
}

/** English words and Chinese characters. */
export function countWords(text: string): number {
  const composed = text.normalize('NFC')
  return count(composed, /\p{Script=Latin}+(?:['’-]\p{Script=Latin}+)*/gu) + count(composed, /\p{Script=Han}/gu)
}
