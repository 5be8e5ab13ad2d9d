/** First names that are other words as well. */
const NAMES = new Set(
  `basil bill bob buck carol cliff daisy dawn dean dolly don drew faith frank ginger glen grace grant harry heath heather herb holly hope
  iris ivy jack james jasmine jimmy john joy ken kitty lance lily mark mason meg merry miles nick norm pat penny ray rob rose ruby sage sally
  sue victor violet will`.split(/\s+/),
)

/** In a headline, nearly all words have capital letters. */
function isHeadline(text: string): boolean {
  const words = text.match(/\b[A-Za-z]{4,}/g) ?? []
  return words.length > 2 && words.filter(word => /^[a-z]/.test(word)).length * 5 < words.length
}

/** “WHO IS WHO”: such capital letters tell nothing. */
const isShouted = (text: string) => /[A-Z] [A-Z]/.test(text) && !/[a-z]/.test(text)

/** Whether a word in a text has a capital letter of its own, not that of a sentence. */
export const isCapital = (word: string, { parentNode, previousSibling }: Node): boolean =>
  !isShouted(parentNode?.textContent ?? '') &&
  (/^[A-Z]{2,}$/.test(word) || (/^[A-Z]/.test(word) && /^[\s,-]+$/.test(previousSibling?.textContent ?? '')))

/** Whether a word in a text is a person's name. */
export const isName = (word: string, tapped: Node): boolean => {
  const [, name] = /^([A-Z][a-z]+)(?:['’]s)?$/.exec(word) ?? []
  return !!name && isCapital(word, tapped) && NAMES.has(name.toLowerCase()) && !isHeadline(tapped.parentNode?.textContent ?? '')
}
