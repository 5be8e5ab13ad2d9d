/*
 * Measures in a real page how long reading an article takes and how long the page is blocked
 * meanwhile. It builds the content first, makes a text from the exam sentences, and compares the
 * slowest run and the longest pause with their limits.
 */
import buildContent from '../../../content/scripts/build.ts'
import { readTables } from '../../../content/scripts/tables.ts'
import { onSourcePage, within } from '../../../tests/support/measure.ts'

const CHARACTERS = 30_000
const RUNS = 10

/** Reads a text again and again, and notes the longest time for which the page could do nothing else. */
const measure = (text: string) =>
  onSourcePage(page =>
    page.evaluate(
      async ({ text, runs }) => {
        const { prepareMaterial, readMaterial }: typeof import('./material-reader.ts') = await import(
          '/src/library/import/material-reader.ts' as string
        )
        // The two ports send a message back and forth without end. Each arrival notes the time
        // since the one before, so a task that holds the thread for 80 ms shows up as a gap of at
        // least 80. Preparation falls within this watch, but not within `times`.
        let [last, blocked] = [performance.now(), 0]
        const { port1, port2 } = new MessageChannel()
        port1.onmessage = () => {
          const now = performance.now()
          blocked = Math.max(blocked, now - last)
          last = now
          port2.postMessage(null)
        }
        port2.postMessage(null)
        await prepareMaterial()
        const times: number[] = []
        for (let run = 0; run < runs; run += 1) {
          const began = performance.now()
          await readMaterial(text)
          times.push(performance.now() - began)
        }
        return { times, blocked }
      },
      { text, runs: RUNS },
    ),
  )

export const benches = [
  {
    name: `The words of an article of ${CHARACTERS} characters`,
    async run() {
      await buildContent()
      const sentences = readTables().exam_sentences.map(row => row.sentence_en)
      // An article says most of its words more than once.
      const half = sentences.join(' ').slice(0, CHARACTERS / 2)
      // 15,000 characters said twice make the 30,000.
      const { times, blocked } = await measure(half + half)
      return [
        { label: 'analysing it, slowest of ten', value: within(1, times), limit: 300, unit: 'ms' },
        { label: 'longest time for which the page stood still', value: blocked, limit: 50, unit: 'ms' },
      ]
    },
  },
]
