import { AppError } from '../../cloud/errors.ts'
import type { ToolContext } from './tool.ts'

/** What models write in the place of what they leave out. */
const GAP = /…+|\.{3,}|[（(][^（）()\n]{0,12}(?:略|omitted)[^（）()\n]{0,12}[）)]/
const LINE_OF_GAP = new RegExp(`^[ \\t]*(?:${GAP.source})[ \\t]*$`, 'm')

/** So much of a text's beginning and end tells where it stands. */
const MARK = 40

/**
 * A text that stands in the chat, whole, of which the model has written no more than its beginning and its end: to write it once more costs a
 * lot, and many leave out its middle by themselves. Whatever else has such signs stays as it is.
 */
export function wholeText(text: string, { chat }: Pick<ToolContext, 'chat'>): string {
  const parts = text.split(GAP)
  const begins = parts[0].trim().slice(0, MARK)
  const ends = parts.length > 1 ? parts.at(-1)!.trim().slice(-MARK) : ''
  if (parts.length < 2 || !begins || chat.some(said => said.includes(text.trim()))) return text
  const isCut = LINE_OF_GAP.test(text)
  for (const said of [...chat].reverse()) {
    const from = said.indexOf(begins)
    const to = ends ? said.lastIndexOf(ends) : -1
    const whole = from >= 0 && to >= from ? said.slice(from, to + ends.length) : ''
    // Dots may also be part of a text that was written anew.
    if (whole && (isCut || text.length < 0.7 * whole.length)) return whole
    if (from >= 0 && isCut) {
      const message = '正文不完整：请给出全文，或只写原文开头和结尾的原话，中间用……'
      throw new AppError(message, { code: 'INVALID_ARGUMENTS', recoverable: true })
    }
  }
  return text
}

/** Does it leave out, behind dots, what the text has that it is to replace? That would be gone. */
export function leavesOut(text: string, before: string): boolean {
  if (LINE_OF_GAP.test(text) && !LINE_OF_GAP.test(before)) return true
  return wholeText(text, { chat: [before] }) !== text
}
