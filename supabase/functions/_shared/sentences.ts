/** Sentences: the reader cuts a text as the gateway does when it translates them one by one. */

/** Stands for a full stop that ends no sentence. */
const STOP = '\ue000'
const NO_ENDS = [
  /(?<![A-Za-z\d_])(Mr|Mrs|Ms|Dr|Prof|Sr|Jr|St|Mt|Gen|Col|Capt|Lt|Sgt|Rev|Gov|Sen)\.(?=\s+[A-Za-z])/gi,
  // “J. Moore”, “the U.S. Army”, but neither “plan B. Then …” nor “So do I.”
  /(?<![A-Za-z\d_])([A-HJ-Z])\.(?=\s+[A-Z])(?!\s+(?:An?|And|As|At|But|For|He|Her|His|How|I|If|In|It|Its|My|No|Now|On|Or|Our|She|So|That|The|Their|Then|There|These|They|This|Those|To|We|What|When|Where|Who|Why|Yes|You|Your)\b)/g,
  // “on Jan. 5”, “England vs. France”
  /(?<![A-Za-z\d_])(Jan|Feb|Aug|Sept?|Oct|Nov|Dec|vs)\.(?=\s+[A-Z\d])/g,
  // “see p. 12”, “No. 1 Middle School”
  /(?<![A-Za-z\d_])(pp?|figs?|vol|ch|nos?)\.(?=\s+\d)/gi,
  // “‘Stop!’ he cried.”
  /()[!?](?=[!?]{0,9}["'”’)]{0,9}\s+[a-z])/g,
  // “21. What …”, “A. He …”
  /(?<=(?:^|\n|[.!?]["'”’)]?\s)\s{0,3})(\d{1,3}|[A-Z])\.(?=\s+\S)/g,
]

/** “… in 1844.[1][a] It …”, “… in 1844.² It …” and “… a medicine.1 It …”: what refers to a note still belongs to the sentence. */
const NOTES =
  /(?<=[A-Za-z\d\u3400-\u9fff]["'”’)]?)[.!?。！？]["'”’)]?(?:(?:\[[^[\]\n]{1,20}\])+|[¹²³⁰-⁹]+|(?<=[a-z]{2}[.!?]["'”’)]?)\d{1,2}(?=\s+["“‘]?[A-Z]))/g
/** “‘停！’他喊道。” */
const SAID = /[。！？](?=[！？]{0,9}[”」][^，。！？“”「」\n]{0,12}[说問问道喊叫答想])/g
/** No blank stands before them in Chinese: they would end the sentence before. */
const OPENINGS = /[“‘「『（《【]/g
const withEndBehind = (end: string) => STOP.repeat(end.length - 1) + end[0]

const segmenters: Partial<Record<'en' | 'zh', Intl.Segmenter>> = {}

/** The sentences of a paragraph as they are written there, line breaks included. */
export const splitSentences = (text: string, language: 'en' | 'zh' = 'en'): string[] => sentencesOfEach([text], language)[0]

/** Phones' older browsers take four times as long for a text of double length: they would cut a novel for minutes. */
const AT_ONCE = 10_000

/** Where the sentences of a text end. */
function endsOf(text: string, segmenter: Intl.Segmenter): number[] {
  const ends: number[] = []
  let from = 0
  let size = AT_ONCE
  while (from < text.length) {
    const found = Array.from(segmenter.segment(text.slice(from, from + size)), ({ index, segment }) => from + index + segment.length)
    // What follows can still change the last two.
    if (from + size < text.length) found.length = Math.max(0, found.length - 2)
    ends.push(...found)
    from = found.at(-1) ?? from
    size = found.length > 0 ? AT_ONCE : 2 * size
  }
  return ends
}

/** Those of each paragraph. All are cut together: to begin takes the segmenter longer than to go through a page. */
export function sentencesOfEach(texts: readonly string[], language: 'en' | 'zh' = 'en'): string[][] {
  const sources = texts.map(text => text.trim())
  // Every place in the copy is the same place in the texts; a line ends where a paragraph does.
  let copy = sources.map(source => source.replace(/[\r\n]/g, ' ')).join('\n')
  if (language === 'en') for (const pattern of NO_ENDS) copy = copy.replace(pattern, `$1${STOP}`)
  else copy = copy.replace(SAID, STOP).replace(OPENINGS, '字')
  copy = copy.replace(NOTES, withEndBehind)
  segmenters[language] ??= new Intl.Segmenter(language, { granularity: 'sentence' })
  const ends = endsOf(copy, segmenters[language])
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
