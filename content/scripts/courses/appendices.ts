/*
 * Turns the texts of the appendices into one JSON document. Each text is read line by line into
 * sections, and a line always belongs to the section opened last. Faults don't stop the reading:
 * they are gathered over all files and handed over together before any JSON is made.
 */
import { type Fault, faultsIn, refuseFaults } from '../faults.ts'
import { verbForms } from '../forms.ts'
import { readText, textsIn } from '../texts.ts'
import { chinese } from './questions.ts'

interface Section {
  title: string
  paragraphs: string[]
  columns: string[]
  rows: string[][]
  notes: string[]
}
interface Appendix {
  id: string
  title: string
  sections: Section[]
}

/** `public/common-appendices.json`. The files' numbers say in which order the appendices stand. */
export default function appendices(): string {
  const faults: string[] = []
  const categories = textsIn('courses/appendices').map(name => {
    // Takes the folder, the number and the ending away: “courses/appendices/02-verbs.txt” gives
    // “verbs”. The number can thus change without changing the id.
    const read = readAppendix(name.replace(/^.*\/\d+-|\.txt$/g, ''), readText(name))
    faults.push(...faultsIn(name, read.faults))
    return read.appendix
  })
  refuseFaults(faults)
  return JSON.stringify({ schema_version: 1, categories })
}

/**
 * Only the outer bars are removed, so an empty cell within a row stays and can be refused.
 */
const cellsOf = (line: string) =>
  line
    .replace(/^\||\|$/g, '')
    .split('|')
    .map(cell => cell.trim())

/** `# title`, then for each section `## title`, paragraphs, a table whose first row is its heading, and notes with `!`. */
export function readAppendix(id: string, text: string): { appendix: Appendix; faults: Fault[] } {
  const appendix: Appendix = { id, title: '', sections: [] }
  const faults: Fault[] = []
  text.split(/\r?\n/).forEach((line, index) => {
    const refuse = (reason: string) => faults.push({ line: index + 1, reason })
    const section = appendix.sections.at(-1)
    if (!line) return
    if (line.startsWith('# ')) appendix.title = line.slice(2)
    else if (line.startsWith('## ')) appendix.sections.push({ title: line.slice(3), paragraphs: [], columns: [], rows: [], notes: [] })
    else if (!section) refuse('belongs to no section')
    else if (line.startsWith('! ')) section.notes.push(line.slice(2))
    else if (line.startsWith('|')) {
      const cells = cellsOf(line)
      // The first row sets the number of cells that all later rows of the section need.
      if (!section.columns.length) section.columns = cells
      else {
        if (cells.length !== section.columns.length || cells.includes('')) refuse(`a row needs ${section.columns.length} cells`)
        if (section.rows.some(row => row.join() === cells.join())) refuse('this row stands there twice')
        // The heading of the second column decides whether a table lists verbs, so rewording it
        // would switch this check off.
        if (section.columns[1] === '过去式' && !areVerbForms(cells)) refuse(`these are no forms of “${cells[0]}”`)
        section.rows.push(cells)
      }
    } else if (chinese.test(line)) section.paragraphs.push(line)
    else refuse('a paragraph without Chinese')
  })
  if (!appendix.title || !appendix.sections.length) faults.push({ line: 1, reason: 'no title or no section' })
  return { appendix, faults }
}

/**
 * A cell may give several forms, as “learned / learnt”, and each has to be known. An empty cell or
 * a verb without known forms fails.
 */
function areVerbForms([verb = '', past = '', participle = '']: string[]): boolean {
  const known = verbForms(verb)
  return (
    past.split(' / ').every(form => known.past?.includes(form)) && participle.split(' / ').every(form => known.participle?.includes(form))
  )
}
