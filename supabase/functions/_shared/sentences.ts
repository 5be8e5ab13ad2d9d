/** Sentences: the reader cuts a text as the gateway does when it translates them one by one. */

/** Stands for a full stop that ends no sentence. */
const STOP = '\ue000'
const TITLES = /(?<![A-Za-z\d_])(Mr|Mrs|Ms|Dr|Prof|Sr|Jr|St)\.(?=\s+[A-Za-z])/gi
const SHORT_FORMS = /(?<![A-Za-z\d_])(vs|etc|[A-Z])\./g
const SENTENCE = /[^.!?。！？]*[.!?。！？]+["'”’»)]*|[^.!?。！？]+$/g

const segmenters: Partial<Record<'en' | 'zh', Intl.Segmenter>> = {}

/** The sentences of a paragraph as they are written there, line breaks included. */
export function splitSentences(text: string, language: 'en' | 'zh' = 'en'): string[] {
  const source = text.trim()
  if (!source) return []
  // Every place in the copy is the same place in the text.
  let copy = source.replace(/[\r\n]/g, ' ')
  if (language === 'en') copy = copy.replace(TITLES, `$1${STOP}`)
  let ends: number[]
  if (Intl.Segmenter) {
    segmenters[language] ??= new Intl.Segmenter(language, { granularity: 'sentence' })
    ends = Array.from(segmenters[language].segment(copy), ({ index, segment }) => index + segment.length)
  } else {
    if (language === 'en') copy = copy.replace(SHORT_FORMS, `$1${STOP}`)
    ends = Array.from(copy.matchAll(SENTENCE), ({ index, 0: sentence }) => index + sentence.length)
  }
  return ends.map((end, i) => source.slice(ends[i - 1] ?? 0, end).trim()).filter(Boolean)
}
