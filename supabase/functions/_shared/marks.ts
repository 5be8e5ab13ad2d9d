/** Marks of Markdown that models put around what they write, where it is read as plain text. */

/** The text that stands in one block of code, without the block. */
export function withoutFence(text: string): string {
  const [begin = '', fence = ''] = /^\s*(`{3,})[^\n`]*\n/.exec(text) ?? []
  const whole = text.trimEnd()
  if (!fence || whole.length < begin.length + fence.length || !whole.endsWith(fence)) return text
  const inner = whole.slice(begin.length, -fence.length)
  return inner.includes(fence) ? text : inner.trimEnd()
}

/** Target words come in bold or italics. Blanks of exercises are no marks, as in “He __1__ his leg”, nor are signs that stand alone. */
export const withoutEmphasis = (text: string) =>
  text.replace(/(\*{1,3})(?=[^\s*])([^*\n]*[^\s*])\1/g, '$2').replace(/(?<!\w)__(?=[^\s_\d])([^_\n]*[^\s_])__(?!_)/g, '$1')
