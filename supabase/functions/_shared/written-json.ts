/** JSON as models write it: with words around it, in a block of code, and with the slips of somebody who writes by hand. */

const CLOSES: Record<string, string> = { '{': '}', '[': ']' }
const MEANT: Record<string, string> = {
  ...{ '：': ':', '，': ',', '｛': '{', '｝': '}', '［': '[', '］': ']' },
  ...{ true: 'true', false: 'false', null: 'null', True: 'true', False: 'false', None: 'null' },
}

/** A text with any kind of quotation marks, a word without, or one sign. What ends a text is followed by what may come after one: else it is a quotation in it. */
const PIECE =
  /"((?:\\.|(?!"\s*(?:[,:}\]]|$)).)*)("?)|[“”]((?:\\.|(?![“”]\s*(?:[,:}\]，：｝］]|$)).)*)([“”]?)|'(?<=[{[,:]\s*')((?:\\.|(?!'\s*(?:[,:}\]]|$)).)*)('?)|([A-Za-z_]\w*)|./gs

/** No answer has records in records in records so often. */
const DEEPEST = 50

/** A text's signs as JSON has them: line breaks and quotation marks may stand there bare. */
const escaped = (text: string) =>
  text.replace(/\\.|["\u0000-\u001f]/gs, sign => (sign === "\\'" ? "'" : sign.length > 1 ? sign : JSON.stringify(sign).slice(1, -1)))

/** The first record in the text, without commas that lead nowhere, and with the brackets that it lacks. Empty when it is cut off within a text. */
function mended(written: string): string {
  const signs: string[] = []
  const open: string[] = []
  const close = () => {
    while (/^[\s,]$/.test(signs.at(-1) ?? '')) signs.pop()
    signs.push(open.pop()!)
  }
  for (const [piece, plain, end, round, roundEnd, single, singleEnd, word] of written.matchAll(PIECE)) {
    const sign = MEANT[piece] ?? piece
    const text = plain ?? round ?? single ?? (MEANT[piece] ? undefined : word)
    if ((text !== undefined && !(end || roundEnd || singleEnd || word)) || open.length > DEEPEST) return ''
    if (text !== undefined) {
      signs.push(`"${escaped(text)}"`)
    } else if (CLOSES[sign]) {
      open.push(CLOSES[sign])
      signs.push(sign)
    } else if (open.includes(sign)) {
      while (open.at(-1) !== sign) close()
      close()
      if (!open.length) break
    } else if (/[\w\s.,:+-]/.test(sign)) signs.push(sign)
  }
  while (open.length) close()
  return signs.join('')
}

/** The record in what a model has written; undefined when there is none. `read` may change its values. */
export function writtenRecord(text: string, read?: (name: string, value: unknown) => unknown): unknown {
  // Whoever thinks aloud before it may use brackets as well.
  const from = text.search(/\{\s*(?:["“'}]|\w+"?\s*:)/)
  if (from < 0) return undefined
  const fence = text.indexOf('\n```', from)
  for (const json of [() => text.slice(from, text.lastIndexOf('}') + 1), () => mended(text.slice(from, fence < 0 ? undefined : fence))]) {
    try {
      return JSON.parse(json(), read)
    } catch {}
  }
  return undefined
}
