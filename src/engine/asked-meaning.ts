import { isWrittenAs } from './american.ts'
import { exampleLookupVariants } from './word-forms.ts'

const ENGLISH = /[A-Za-z][A-Za-z'’-]*/g

/** “v. (~, ~) 开始”, “(美 ~) n. 中心”: how the word is written. */
const OWN_FORMS = /\s*[(（](?:[英美]|[^()（）\u4e00-\u9fff])*~[^()（）\u4e00-\u9fff]*[)）]/g
/** “~ ~ 开始”, “~；~ 躺；~ ~ 说谎”: forms of the word that stood before one of its meanings. */
const FIRST_FORMS = /(?<=^|；)[\s=~,，;；/—–-]*~[\s,，;；/—–-]+(?=(?:[a-z]+\. ?)*[\u4e00-\u9fff])(?!的)/g

const isForm = (text: string, word: string) => exampleLookupVariants(text).includes(word) || isWrittenAs(text.toLowerCase(), word)

/** What an example has other words for, or none: “prevent sb. from doing sth.”, “make up one's mind”, “be good at” in “I'm good at it.” */
const STANDS_FOR =
  /^\(?be\)? (?=[a-z])|\b(?:(?:sb\.?|some(?:body|one))(?:['’]s)?|one['’]s|oneself|(?:do(?:ing)? )?(?:sth|something)|doing|an?)\b/g
/** As many words can stand between two of a phrase: “Take your new coat off.” */
const MOST_BETWEEN = 4

/** A meaning that asks for its word: where it says that itself, as an example, a phrase or its other spelling does, it has a ~, as dictionaries have. */
export function withoutWord(meaning: string, word: string): string {
  const phrase = word.toLowerCase()
  const [first = '', ...others] = phrase.replace(STANDS_FOR, '').match(ENGLISH) ?? phrase.match(ENGLISH) ?? []
  // Single letters are parts of speech.
  if (first.length < 2 && others.length === 0) return meaning
  const found = [...meaning.matchAll(ENGLISH)].map(({ 0: text, index }) => ({ text, index, end: index + text.length }))
  const isPart = (text: string, part: string) =>
    // “went-gone” are two forms of “go”, and “co-operate” is another spelling.
    [text, text.replaceAll('-', '')].some(form => isForm(form, part)) || text.split('-').every(form => isForm(form, part))
  /** The words from this one on that are the wanted ones, in one sentence; none when one of them is missing. */
  function partsFrom(at: number) {
    const parts = isPart(found[at].text, first) ? [found[at]] : []
    let next = at + 1
    for (const part of parts.length > 0 ? others : []) {
      const near = found.slice(next, next + MOST_BETWEEN + 1)
      const place = near.findIndex(({ text }) => isPart(text, part))
      if (place < 0 || /[^A-Za-z\s,'’-]/.test(meaning.slice(parts[parts.length - 1].end, near[place].index))) return []
      parts.push(near[place])
      next += place + 1
    }
    return parts
  }
  let asked = ''
  let rest = 0
  for (let at = 0; at < found.length; at += 1) {
    if (found[at].index < rest) continue
    for (const [i, { index, end }] of partsFrom(at).entries()) {
      const between = meaning.slice(rest, index)
      if (i === 0 || between.trim()) asked += `${between}~`
      rest = end
    }
  }
  return asked ? (asked + meaning.slice(rest)).replace(OWN_FORMS, '').replace(FIRST_FORMS, '').trim() : meaning
}
