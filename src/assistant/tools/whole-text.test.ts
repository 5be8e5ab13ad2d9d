/*
 * Runs `wholeText` and `wholeList` on texts that a model has written in full or in part. One table
 * holds rows with an exact expected result, the other rows that must throw, and both draw on the
 * same sample texts, so one story is accepted with the closing mark and refused without it. The
 * last test does the same for word lists, where dots within a phrase are no reason to refuse.
 */
import { expect, test } from 'vitest'
import { wholeList, wholeText } from './whole-text.ts'

const LETTER = `Dear Mike,

I'm glad to hear from you. On the eve, we go to grandma's. Thank you!

I hope you can come.
Yours,
Li Hua`
const ESSAY = 'My hobby is reading. I was very moving by a book. I read every night. I hope to write one.'
/**
 * Differs from ESSAY in one word and its bold marks, so a chat with both holds two versions of the
 * same passage.
 */
const CORRECTED = ESSAY.replace('moving', '**moved**')
const STORY = 'Tom came home late. "Well... I missed the bus," he said. She smiled. "I know... I know."'
/**
 * “Row, row.” stands three times, so it can't tell a place by itself; the lines about the river
 * and the moon can.
 */
const SONG = 'Row, row.\nThe river runs to the sea.\nRow, row.\nThe moon is up.\nRow, row.'
const PAGE = 'It’s hard to say when\nthe habit began. By spring there were ten chairs. Don’t ask her why.'
/**
 * About 42,000 characters without the end of a sentence, far more than the 300 beside a mark that
 * are looked at.
 */
const WORDS = 'and then we ran home '.repeat(2000).trim()
const NOTES = 'that 指人或物（作宾语时可省略）\nsheep、deer（单复数不变）\n引导词 that 省略'
/**
 * Each text shares its message with a request, so a copy that ran on to the end of the source
 * would show.
 */
const chat = (...texts: string[]) => ['好的', ...texts.map(text => `${text}\n\n帮我存到文章库`)]

// Results are compared to the letter. Spaces and line breaks around a copied part must come from
// the source, as those beside the mark are trimmed.
test.each([
  // What is written, what stands in the chat or in the article, and what is stored.
  ['Dear Mike,【照抄】Yours,\nLi Hua', chat(LETTER), LETTER],
  [
    `Dear Lucy,\n\nI'm glad to hear from you.\n【照抄中间部分】\nI hope you can come.\nYours,\nAmy`,
    [LETTER],
    LETTER.replace('Mike', 'Lucy').replace('Li Hua', 'Amy'),
  ],
  [
    "Dear Mike,【照抄】On the eve, we go to grandma's. Mr. Lin comes, too. Thank you!【照抄】Yours,\nLi Hua",
    [LETTER],
    LETTER.replace('Thank', 'Mr. Lin comes, too. Thank'),
  ],
  ['My hobby is reading.\n\n[[照抄]]\n\nI hope to write one. It was... fun.【全文完整】', [ESSAY], `${ESSAY} It was... fun.`],
  ['My hobby is reading. I was very moved by a book.【照抄】I hope to write one.', chat(ESSAY, CORRECTED), CORRECTED.replaceAll('**', '')],
  ["It's hard to say when the habit began. 【照抄】Don't ask her why.", [PAGE], PAGE.replaceAll('’', "'").replace('\n', ' ')],
  ['My hobby is reading.【照抄】I was very moving by a book.【照抄】I hope to write one.', [ESSAY], ESSAY],
  ['Row, row.\nThe river runs to the sea.【照抄】The moon is up.\nRow, row.', chat(SONG), SONG],
  ['Dear Mike,\n【照抄原文第二段至倒数第二段的全部内容】\nYours,\nLi Hua', chat(LETTER), LETTER],
  [`${WORDS}. I was late.【照抄】The end.`, [`${WORDS}. I was late. It rained. The end.`], `${WORDS}. I was late. It rained. The end.`],
  [`${STORY}\n【全文完整】。`, chat(STORY), STORY],
  [`\`\`\`\n${STORY}\n**【译文完整】**\n\`\`\``, chat(STORY), STORY],
  ['【范文，请勿照抄】\nIt was late.【全文完整】', [], '【范文，请勿照抄】\nIt was late.'],
  ['Dear ……,\nI am writing to ……\nYours,\nLi Hua【全文完整】', chat(LETTER), 'Dear ……,\nI am writing to ……\nYours,\nLi Hua'],
  [CORRECTED, [], CORRECTED.replaceAll('**', '')],
  [NOTES, [], NOTES],
])('%j is certain', (written, sources, stored) => {
  expect(wholeText(written, sources)).toBe(stored)
})

// A refusal is the only right result here. With ESSAY and CORRECTED both in the chat, the gap
// could be filled with “moving” or “moved”, which makes two versions where exactly one is needed.
test.each([
  // Dots and notes may leave something out.
  ['Dear Mike,……Li Hua', chat(LETTER)],
  ['Dear Mike,\n...\nLi Hua', chat(LETTER)],
  ['……\n\nIt was good.', [LETTER]],
  ['Dear Mike,（中间三段省略）Li Hua', chat(LETTER)],
  ['Dear Mike,\n其余内容不变。\nLi Hua', chat(LETTER)],
  ['Dear Mike,\n[rest of the letter unchanged]\nLi Hua', chat(LETTER)],
  ['Dear Mike,\n[保留原文]\nLi Hua', chat(LETTER)],
  [STORY, chat(STORY)],
  // Marks that are half right.
  ['Dear Mike,\n《照抄》\nLi Hua', chat(LETTER)],
  [`${ESSAY}\n【全文已完整】`, chat(ESSAY)],
  // Nobody knows which version is meant.
  ['My hobby is reading.【照抄】I hope to write one.', chat(ESSAY, CORRECTED)],
  // The words beside the mark stand nowhere, or in several places.
  ['Dear Lucy,【照抄】Li Hua', [LETTER, '已保存：Dear Lucy,……Li Hua', 'Dear Lucy,（中间略）Li Hua']],
  [
    'My hobby is reading. I was【照抄】a book. I read every night. I hope to write one.',
    ['I was seven. My hobby is reading. I was very moving by a book.'],
  ],
  ['We sang.【照抄】Mr. Lin came, too. Bye.', ['We sang. Mr. Green danced. We ate. Bye.']],
  ['Row, row.【照抄】Row, row.', chat(SONG)],
  ['【照抄】', [LETTER]],
])('%j is asked about', (written, sources) => {
  // Both the check for dots and notes and a failed copy throw this message, so a row doesn't show
  // which of them refused it.
  expect(() => wholeText(written, sources)).toThrow('正文可能不完整')
})

test('dots in a list of words are those of a phrase, but for a line of them', () => {
  const list = 'so...that 如此……以至于\ntake … for granted 认为……理所当然\nkeep ... from 阻止……做某事'
  expect(wholeList(`${list}\n【全文完整】`, [])).toBe(list)
  const short = 'so...that 如此……以至于\n……\nkeep ... from 阻止……做某事'
  // The line of dots becomes a copy mark, and the phrases above and below it find the missing
  // “take … for granted” in the chat.
  expect(wholeList(short, chat(list))).toBe(list)
  // Without a source there are no versions at all, which is refused just as two are.
  expect(() => wholeList(short, [])).toThrow('正文可能不完整')
})
