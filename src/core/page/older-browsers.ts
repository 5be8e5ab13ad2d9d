/**
 * What Chromium 99, Safari 16.4 and Firefox 105 lack of all that the page uses. Many devices never get a newer one: computers with Windows 7,
 * old phones, the browsers inside chat applications. Whatever a browser starts by itself imports this first.
 */

URL.canParse ??= (url, base) => {
  try {
    return Boolean(new URL(url, base))
  } catch {
    return false
  }
}

AbortSignal.timeout ??= ms => {
  const late = new AbortController()
  setTimeout(() => late.abort(new DOMException('signal timed out', 'TimeoutError')), ms)
  return late.signal
}

AbortSignal.prototype.throwIfAborted ??= function () {
  if (this.aborted) throw this.reason
}

AbortSignal.any ??= signals => {
  const either = new AbortController()
  for (const signal of signals) {
    const follow = () => either.abort(signal.reason)
    if (signal.aborted) follow()
    else signal.addEventListener('abort', follow, { once: true, signal: either.signal })
  }
  return either.signal
}

Array.prototype.toSorted ??= function (compare) {
  return [...this].sort(compare)
}

Array.prototype.toReversed ??= function () {
  return [...this].reverse()
}

// No Safari before 27 has it, and the package that reads PDF files needs it.
ReadableStream.prototype[Symbol.asyncIterator] ??= async function* (this: ReadableStream) {
  const reader = this.getReader()
  try {
    for (let next = await reader.read(); !next.done; next = await reader.read()) yield next.value
  } finally {
    await reader.cancel()
    reader.releaseLock()
  }
  return undefined
}

const LETTER = /.(?:\p{M}|\u200d.)*/gsu
/** Between its pieces a line may end, so that of Chinese each character is one. */
const WORD = /[\p{Script=Latin}\p{M}\p{N}]+|.(?:\p{M}|\u200d.)*/gsu
const SENTENCE = /[^.!?。！？]*[.!?。！？]+["'”’»)）」』】]*|[^.!?。！？]+$/g
/** Their full stops end no sentence. */
const SHORT_FORMS = /(?<![A-Za-z\d_])(vs|etc|[A-Z])\./g

/** Firefox has it from 125 on: articles are cut with it, and the package that draws papers needs it. */
function Segmenter(language: string | undefined, { granularity }: Intl.SegmenterOptions) {
  const segment = (input: string) => {
    const text = granularity === 'sentence' && language === 'en' ? input.replace(SHORT_FORMS, '$1\ue000') : input
    const pieces = text.matchAll(granularity === 'sentence' ? SENTENCE : granularity === 'word' ? WORD : LETTER)
    return Array.from(pieces, ({ index, 0: piece }) => ({ index, input, segment: input.slice(index, index + piece.length) }))
  }
  return { segment }
}
;(Intl as { Segmenter: unknown }).Segmenter ??= Segmenter

/** A property that is an attribute. */
function reflect(name: string, attribute: string, isSwitch = false) {
  if (name in HTMLElement.prototype) return
  Object.defineProperty(HTMLElement.prototype, name, {
    configurable: true,
    get(this: Element) {
      return isSwitch ? this.hasAttribute(attribute) : this.getAttribute(attribute)
    },
    set(this: Element, value: string | boolean | null) {
      if (value === null || value === false) this.removeAttribute(attribute)
      else this.setAttribute(attribute, value === true ? '' : value)
    },
  })
}

// Workers have no elements.
if (typeof Element === 'function') {
  Element.prototype.checkVisibility ??= function () {
    return this.getClientRects().length > 0 && getComputedStyle(this).visibility === 'visible'
  }

  reflect('inert', 'inert', true)
  reflect('role', 'role')
  for (const state of ['Busy', 'Expanded', 'Label', 'Pressed']) reflect(`aria${state}`, `aria-${state.toLowerCase()}`)

  // No Safari before 26.2 tells when scrolling is over.
  if (!('onscrollend' in window)) {
    let still: ReturnType<typeof setTimeout> | undefined
    const end = () => document.dispatchEvent(new Event('scrollend'))
    document.addEventListener('scroll', () => {
      clearTimeout(still)
      still = setTimeout(end, 100)
    })
  }
}

export {}
