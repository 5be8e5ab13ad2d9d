import type { Language } from '../article.ts'

const count = (text: string, sign: RegExp) => text.match(sign)?.length ?? 0

/** The language of a line or of a whole text. Names and numbers of the other one don't change it. */
export function detectLanguage(text: string): Language | 'und' {
  const line = text.trim()
  let letters = 0
  let han = 0
  for (let i = 0; i < line.length; i += 1) {
    const code = line.charCodeAt(i)
    if (code >= 0x3400 && code <= 0x9fff) han += 1
    else if ((code >= 65 && code <= 90) || (code >= 97 && code <= 122)) letters += 1
  }
  // How a text begins and ends says nothing of its other lines.
  const isChineseLine = () => !line.includes('\n') && (/^[\u3400-\u9fff]/.test(line) || /[。！？]["'”’）)]*$/.test(line))
  const isChinese = han > 0 && (han * 3 >= letters || isChineseLine())
  return isChinese ? 'zh' : letters > 0 ? 'en' : 'und'
}

/** English words and Chinese characters. */
export function countWords(text: string): number {
  const composed = text.normalize('NFC')
  return count(composed, /\p{Script=Latin}+(?:['’-]\p{Script=Latin}+)*/gu) + count(composed, /\p{Script=Han}/gu)
}
