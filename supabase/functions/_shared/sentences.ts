/** Sentences: the reader cuts a text as the gateway does when it translates them one by one. */

/** Stands for a full stop that ends no sentence. */
const STOP = '\ue000'
const TITLES = /(?<![A-Za-z\d_])(Mr|Mrs|Ms|Dr|Prof|Sr|Jr|St)\.(?=\s+[A-Za-z])/gi

const segmenters: Partial<Record<'en' | 'zh', Intl.Segmenter>> = {}

/** The sentences of a paragraph as they are written there, line breaks included. */
export const splitSentences = (text: string, language: 'en' | 'zh' = 'en'): string[] => sentencesOfEach([text], language)[0]

/** Those of each paragraph. All are cut at once: to begin takes the segmenter longer than to go through a page. */
export function sentencesOfEach(texts: readonly string[], language: 'en' | 'zh' = 'en'): string[][] {
  const sources = texts.map(text => text.trim())
  // Every place in the copy is the same place in the texts; a line ends where a paragraph does.
  let copy = sources.map(source => source.replace(/[\r\n]/g, ' ')).join('\n')
  if (language === 'en') copy = copy.replace(TITLES, `$1${STOP}`)
  segmenters[language] ??= new Intl.Segmenter(language, { granularity: 'sentence' })
  const ends = Array.from(segmenters[language].segment(copy), ({ index, segment }) => index + segment.length)
  let from = 0
  let next = 0
  return sources.map(source => {
    const sentences: string[] = []
    for (let at = 0; at < source.length; ) {
      while (ends[next] <= from + at) next += 1
      const end = Math.min(ends[next] - from, source.length)
      sentences.push(source.slice(at, end).trim())
      at = end
    }
    from += source.length + 1
    return sentences.filter(Boolean)
  })
}
