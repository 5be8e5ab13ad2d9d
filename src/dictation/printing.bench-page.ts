import { doors } from '../app/rooms.ts'
import { features } from '../core/features.ts'
import { openRoom } from '../core/rooms.ts'
import { download } from './pdf.ts'
import { dictationDocument, vocabularyDocument } from './print-documents.ts'

const LIST = { title: '四级核心词汇', themeKey: 'clear-blue' } as const

async function wordsOf(book: string, count: number) {
  const { rows } = await (await fetch(`/guest-library/${book}.json`)).json()
  return (rows as Record<string, string>[])
    .slice(0, count)
    .map(row => ({ word: row.raw_word ?? row.display, meaning: row.raw_meaning ?? row.meaning_zh }))
}

/** A list or a paper of a real book, as a document. `length`: how many times as long its meanings are. */
export async function documentOf(kind: 'list' | 'en_to_zh' | 'zh_to_en', book: string, count: number, length = 1) {
  const words = (await wordsOf(book, count)).map(({ word, meaning }) => ({ word, meaning: `${meaning} `.repeat(length) }))
  if (kind === 'list') return vocabularyDocument({ ...LIST, label: '全部词汇', items: words })
  return dictationDocument({
    ...LIST,
    schemaVersion: 1,
    bookTitle: '四级核心词汇',
    filterLabel: '全部词汇',
    createdAt: '2026-03-08T01:41:26Z',
    direction: kind,
    answerPolicy: 'immediate',
    scheduledOpenAt: '',
    accessUrl: '',
    items: words.map(({ word, meaning }, i) => ({
      sortOrder: i + 1,
      promptText: kind === 'en_to_zh' ? word : meaning.replace(/\s+/g, ' '),
    })),
  })
}

/** Prints a document; tells how long that takes, and how long the page stands still meanwhile. */
export async function timePrinting(text: string) {
  features.doors = doors
  // The page has read it while nobody asked for anything.
  await openRoom('printer')
  let [last, standstill] = [performance.now(), 0]
  const beat = () => {
    const now = performance.now()
    standstill = Math.max(standstill, now - last)
    last = now
    frame = requestAnimationFrame(beat)
  }
  let frame = requestAnimationFrame(beat)
  const began = performance.now()
  await download(text, 'paper.pdf')
  cancelAnimationFrame(frame)
  return { time: performance.now() - began, standstill }
}
