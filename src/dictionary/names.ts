/** First names that are other words as well. */
const NAMES = new Set(
  `basil bill bob buck carol cliff daisy dawn dean dolly don drew eve faith frank ginger glen grace grant harry heath heather herb holly hope
  iris ivy jack james jasmine jimmy john joy ken kitty lance lily mark mason meg merry miles nick norm pat penny ray rob rose ruby sage sally
  sue victor violet will`.split(/\s+/),
)

/** Whether a word in a text is a person's name: its capital letter isn't that of a sentence. */
export function isName(word: string, { previousSibling }: Node): boolean {
  return /^[\s,-]+$/.test(previousSibling?.textContent ?? '') && /^[A-Z][a-z]+$/.test(word) && NAMES.has(word.toLowerCase())
}
