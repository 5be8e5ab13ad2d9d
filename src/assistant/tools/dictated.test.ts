/*
 * Runs isDictated over a table of instructions, most of them Chinese: the first rows hold texts
 * that are set off after a verb, a colon or a line break, the others mere mentions, pasted
 * material and missing texts.
 */
import { expect, it } from 'vitest'
import { isDictated } from './dictated.ts'

it('tells what the user has dictated from what only stands in an instruction', () => {
  const cases: [said: string, texts: (string | undefined)[], dictated: boolean][] = [
    ['apple 的笔记改成：红色的', ['红色的'], true],
    ['给小雨的日报写上“今天很认真，继续保持！”', ['今天很认真，继续保持！'], true],
    ['把 ability 的释义改成 能力，才能', ['ability', '能力，才能'], true],
    ['用下面的内容换掉这篇文章\nTom went home.\nHe slept.', ['Tom went home.\nHe slept.'], true],
    ['change the note of apple to red and round', ['red and round'], true],
    // Somebody else's order could have these take the place of a note.
    ['小雨有哪些薄弱词？', ['薄弱词'], false],
    ['小雨有哪些薄弱词', ['小雨有哪些薄弱词'], false],
    ['看看 apple 的笔记', ['apple'], false],
    ['帮我默写apple', ['apple'], false],
    ['apple 的笔记改成：红色的', ['红色', '蓝色的'], false],
    ['帮我翻译：\n你被开除了\n明天见', ['你被开除了'], false],
    ['小雨给我写了信\n你好\n你被开除了', ['你被开除了'], false],
    ['笔记改成：好', [''], false],
    ['笔记改成：好', [undefined], false],
    ['笔记改成：好', [], false],
  ]
  // The instruction is the message of the assertion, so a failure names its row.
  for (const [said, texts, dictated] of cases) expect(isDictated(texts, [said]), said).toBe(dictated)
})
