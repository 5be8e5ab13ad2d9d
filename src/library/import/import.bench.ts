/*
 * Measures in a page how long five changes to a preview of 1000 entries take, and holds the median
 * of nine rounds against one frame at 60 Hz. The book is opened once, and the rounds follow each
 * other on it.
 */
import { onSourcePage, within } from '../../../tests/support/measure.ts'

const ENTRIES = 1000
const ROUNDS = 9
const FRAME_MS = 1000 / 60

/**
 * The keys must be the names under which the page returns its times.
 */
const LABELS = {
  open: 'opening the preview',
  remove: 'removing an entry at its beginning',
  grow: 'adding a sense',
  type: 'typing a letter',
  scroll: 'scrolling on',
}

const measure = () =>
  onSourcePage(async page => {
    const run = <T>(call: string) =>
      page.evaluate(`import('/src/library/import/import.bench-page.ts').then(book => book.${call})`) as Promise<T>
    await run(`openFullBook(${ENTRIES})`)
    const rounds: Record<string, number>[] = []
    for (let i = 0; i < ROUNDS; i++) rounds.push(await run('changeFullBook()'))
    return Object.entries(LABELS).map(([name, label]) => ({
      label: `${label}, median`,
      value: within(
        0.5,
        rounds.map(times => times[name]),
      ),
      limit: FRAME_MS,
      unit: 'ms',
    }))
  })

export const benches = [{ name: `A full word book of ${ENTRIES} entries before it is saved`, run: measure }]
