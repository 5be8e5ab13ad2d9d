import { html, type Markup } from '../../core/markup.ts'
import type { ChatMessage } from '../conversations/parts.ts'
import { replyText } from '../conversations/texts.ts'

/**
 * Messages as the chat shows them. A reply in the model's own words is formatted by a few rules, which make no links and load nothing:
 * whatever else it holds stays text.
 */

type Said = Pick<ChatMessage, 'role' | 'content' | 'contentReply' | 'fallbackReply'>

const isFormatted = ({ role, contentReply, fallbackReply }: Said) => role === 'assistant' && Boolean(contentReply || fallbackReply)

/** The text of a message, also for copying. What tools have said is shown without their marks and ids. */
export const messageText = (message: Said): string =>
  message.role === 'user' || isFormatted(message) ? message.content : replyText(message.content)

// Within a line

/**
 * Each can begin at only so many places, so that a line of nothing but marks is read in one go. Two underscores are a mark, and more of them,
 * some that stand alone, or those around a number, the blank of an exercise.
 */
const INLINE =
  /(`{1,9})([^`\r\n]+)\1|\*\*([^*\r\n]+)\*\*|(?<!\w)__(?=[^\s_\d])([^_\r\n]*[^\s_])__(?!_)|\*([^\s*](?:[^*\r\n]*[^\s*])?)\*|\*{2,}|[丨│｜]|^\*|\*$/g

function inlineMarkup(text: string): Markup {
  const parts: (string | Markup)[] = []
  let end = 0
  for (const match of text.matchAll(INLINE)) {
    const [all, , code, strong, bold = strong, emphasis] = match
    parts.push(text.slice(end, match.index))
    if (code) parts.push(html`<code>${code}</code>`)
    else if (bold) parts.push(html`<strong>${bold}</strong>`)
    else if (emphasis) parts.push(html`<em>${emphasis}</em>`)
    end = match.index + all.length
  }
  return html`${parts}${text.slice(end)}`
}

// Cells

const BARS = /[丨│｜]/g

/** The cells of a line; none when it has no bar. Bars in code, and those behind a backslash, belong to their cell. */
function cellsOf(line: string): string[] {
  const text = line.replace(BARS, '|').trim()
  if (!text.includes('|')) return []
  const cells = ['']
  for (const [piece] of text.replace(/^\|/, '').matchAll(/`{1,9}[^`]+`+|\\\||[^`\\|]+|./g)) {
    if (piece === '|') cells.push('')
    else cells[cells.length - 1] += piece === '\\|' ? '|' : piece
  }
  if (cells.length > 1 && !cells.at(-1)) cells.pop()
  return cells.map(cell => cell.trim())
}

const isRule = (cells: readonly string[]) => cells.every(cell => /^:?-{3,}:?$/.test(cell))

function tableMarkup(head: readonly string[], rows: readonly string[][]): Markup {
  return html`<div class="ai-assistant-reply-table"><table><thead><tr>${head.map(cell => html`<th scope="col">${inlineMarkup(cell)}</th>`)}</tr></thead><tbody>${rows.map(row => html`<tr>${row.map(cell => html`<td>${inlineMarkup(cell)}</td>`)}</tr>`)}</tbody></table></div>`
}

// Lines

/** The marks that begin a block of code on this line, if it does. */
export const fenceOf = (line: string) => line.match(/^ {0,3}(`{3,}|~{3,})/)?.[1] ?? ''
export const endsFence = (fence: string, line: string) => line.trim().startsWith(fence) && !line.trim().replaceAll(fence[0], '')
const HEADING = /^ {0,3}#{1,6}[ \t]+(\S.*)$/
const LIST_MARK = /^ {0,3}[-+*][ \t]+/
/** Lines that only divide. One of underscores is to be written on. */
const DECORATION = /^(?:-+|#{1,6}|\*+|[|丨│｜\s:-]*)$/
const SEPARATED = /^[|丨│｜]|[|丨│｜]$|\s[|丨│｜]\s/

function lineMarkup(line: string): Markup {
  const text = line.replace(LIST_MARK, '')
  return inlineMarkup(SEPARATED.test(text.trim()) ? cellsOf(text).join(' · ') : text)
}

/** The blocks stand in lines of their own; the stylesheet shows line feeds as such. */
function blocksOf(lines: readonly string[]): Markup[] {
  const blocks: Markup[] = []
  for (let i = 0; i < lines.length; i += 1) {
    const line = lines[i]
    const fence = fenceOf(line)
    if (fence) {
      const begin = i + 1
      do i += 1
      while (i < lines.length && !endsFence(fence, lines[i]))
      blocks.push(html`<pre class="ai-assistant-reply-code"><code>${lines.slice(begin, i).join('\n')}</code></pre>`)
      continue
    }
    const heading = line.match(HEADING)?.[1]
    if (heading) {
      blocks.push(html`<h2 class="ai-assistant-reply-heading">${inlineMarkup(heading.replace(/(?<![ \t])[ \t]+#+[ \t]*$/, ''))}</h2>`)
      continue
    }
    if (line && DECORATION.test(line.trim())) continue
    const head = cellsOf(line)
    const rule = head.length > 1 ? cellsOf(lines[i + 1] ?? '') : []
    if (rule.length === head.length && rule.length > 1 && isRule(rule)) {
      const rows: string[][] = []
      for (let at = i + 2; at < lines.length; at += 1) {
        const row = cellsOf(lines[at])
        if (row.length !== head.length) break
        rows.push(row)
      }
      blocks.push(tableMarkup(head, rows))
      i += 1 + rows.length
      continue
    }
    blocks.push(lineMarkup(line))
  }
  return blocks
}

/** What stands in the bubble of a message. For a reply that is still being written, give it as one with `contentReply`. */
export function replyMarkup(message: Said): Markup {
  const text = messageText(message)
  if (!isFormatted(message)) return html`${text}`
  return html`${blocksOf(text.split(/\r?\n/)).flatMap((block, i) => (i ? ['\n', block] : [block]))}`
}
