/*
 * Times the printing of two papers and a list in a real page, and reports the results with their
 * limits.
 */
import { onSourcePage } from '../../tests/support/measure.ts'

interface Printing {
  time: number
  standstill: number
}

const measure = () =>
  onSourcePage(async page => {
    // The code runs inside the page, so it is passed as text. `size` is joined with commas there:
    // `500, 5` arrives as the arguments `count` and `length`.
    const print = (kind: string, ...size: number[]) =>
      page.evaluate(
        `import('/src/dictation/printing.bench-page.ts').then(async printing => printing.timePrinting(await printing.documentOf('${kind}', 'word-cet4', ${size})))`,
      ) as Promise<Printing>
    const paper = await print('zh_to_en', 100)
    const list = await print('list', 100)
    // The heaviest case, with meanings repeated five times; only its standstill is reported, not
    // its time.
    const long = await print('zh_to_en', 500, 5)
    return [
      { label: 'a paper of 100 words, until the file is there', value: paper.time, limit: 3000, unit: 'ms' },
      { label: 'a list of 100 words', value: list.time, limit: 3000, unit: 'ms' },
      {
        label: 'longest standstill of the page meanwhile',
        value: Math.max(paper.standstill, list.standstill, long.standstill),
        limit: 300,
        unit: 'ms',
      },
    ]
  })

export const benches = [{ name: 'printing', run: measure }]
