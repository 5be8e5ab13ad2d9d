import type { DistinctionWord } from '../../cloud/ai/ai.ts'
import { meaningLabel, sensesOf } from './meanings.ts'
import { type Distinction, extraWords } from './preset.ts'

/** What the learner takes into the note: the comparison, with the question's other words when these are shown, or the examples. */
export type NoteSection = 'comparison' | 'usage'

const lineOf = (word: DistinctionWord) => `${word.word}：${[meaningLabel(word), word.collocation].filter(Boolean).join('；')}`

/** Empty when there is nothing to take. */
export function noteText(distinction: Distinction, section: NoteSection, expanded: boolean): string {
  const { words, difference, examples, usage } = distinction
  const heading = words.map(({ word }) => word).join(' / ')
  const examplesAndUsage = () => [...examples.filter(({ en, zh }) => en && zh).map(({ en, zh }) => `${en}\n${zh}`), usage]
  const comparison = () => [
    ...words.map(lineOf),
    difference,
    ...(expanded ? extraWords(distinction).flatMap(word => [lineOf(word), word.difference]) : []),
  ]
  const lines = (section === 'usage' ? examplesAndUsage() : comparison()).filter(Boolean)
  return lines.length ? `【${heading} ${section === 'usage' ? '用法与例句' : '辨析'}】\n${lines.join('\n')}` : ''
}

/** Whether a note has it already. The parts of speech in it may have been others. */
export function noteContains(note: string, distinction: Distinction, section: NoteSection, expanded: boolean): boolean {
  const block = noteText(distinction, section, expanded)
  if (!block || note.includes(block)) return block !== ''
  if (section === 'usage') return false
  const words = [...distinction.words, ...(expanded ? extraWords(distinction) : [])].map(({ word }) => `${word}：`)
  const plain = (text: string) =>
    text
      .split('\n')
      .map(line => {
        const word = words.find(start => line.startsWith(start))
        if (!word) return line
        const senses = sensesOf({ meaning: line.slice(word.length), partOfSpeech: '' }).map(sense => sense.text)
        return word + [...new Set(senses)].join('；')
      })
      .join('\n')
  return plain(note).includes(plain(block))
}
