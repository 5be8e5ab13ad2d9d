import { isWrittenAs } from './american.ts'
import { exampleLookupVariants } from './word-forms.ts'

const ENGLISH = /[A-Za-z][A-Za-z'’-]*/g

/** “v. (~, ~) 开始”, “(美 ~) n. 中心”: how the word is written. */
const OWN_FORMS = /\s*[(（](?:[英美]|[^()（）\u4e00-\u9fff])*~[^()（）\u4e00-\u9fff]*[)）]/g
/** “~ ~ 开始”, “~；~ 躺”: forms of the word that stood before its meaning. */
const FIRST_FORMS = /^[\s=~,，;；/—–-]*~[\s,，;；/—–-]+(?=(?:[a-z]+\. ?)*[\u4e00-\u9fff])(?!的)/

const isForm = (text: string, word: string) => exampleLookupVariants(text).includes(word) || isWrittenAs(text.toLowerCase(), word)

/** A meaning that asks for its word: where it says that itself, as an example, a phrase or its other spelling does, it has a ~, as dictionaries have. */
export function withoutWord(meaning: string, word: string): string {
  const wanted = word.toLowerCase().match(ENGLISH) ?? []
  // Single letters are parts of speech.
  if (wanted.join('').length < 2) return meaning
  const found = [...meaning.matchAll(ENGLISH)]
  const isWord = (at: number) =>
    wanted.every((part, i) => {
      const { 0: text = '', index = 0 } = found[at + i] ?? []
      const between = i > 0 ? meaning.slice(found[at + i - 1].index + found[at + i - 1][0].length, index) : ''
      // “went-gone” are two forms of “go”, and “co-operate” is another spelling.
      const written = [text, text.replaceAll('-', '')]
      return text && !between.trim() && (written.some(form => isForm(form, part)) || text.split('-').every(form => isForm(form, part)))
    })
  let asked = ''
  let rest = 0
  for (let at = 0; at < found.length; at += 1) {
    if (found[at].index < rest || !isWord(at)) continue
    const last = found[at + wanted.length - 1]
    asked += `${meaning.slice(rest, found[at].index)}~`
    rest = last.index + last[0].length
  }
  return asked ? (asked + meaning.slice(rest)).replace(OWN_FORMS, '').replace(FIRST_FORMS, '').trim() : meaning
}
