/*
 * Runs `prepare` on the example article and on inputs that it must refuse. The example also has to
 * stand in the import prompt, so that what the prompt shows can be imported.
 */
import { expect, test } from 'vitest'
import { ARTICLE_IMPORT_EXAMPLE, importPrompt } from './import-rules.ts'
import { prepare } from './prepare.ts'

test('an article with its figures', () => {
  const { article, summary } = prepare({ title: ' The umbrella ', content: ARTICLE_IMPORT_EXAMPLE, author: null })
  expect(article).toMatchObject({ title: 'The umbrella', author: '', chapters: [{ title: 'Chapter 1: The Red Umbrella' }] })
  expect(summary).toMatchObject({ chapterCount: 1, sentencePairCount: 3, paragraphCount: 2 })
  expect(importPrompt()).toContain(ARTICLE_IMPORT_EXAMPLE)
})

test('what is wrong with an article is said', () => {
  const good = { title: 'A', content: 'x' }
  // The first broken rule is the one that is told, so each case keeps the fields checked before it
  // in order. The last one is a single byte over the limit.
  const cases: [object, string][] = [
    [[], '文章参数无效'],
    [{ content: 'x' }, '请输入文章标题'],
    [{ ...good, title: 'a'.repeat(81) }, '文章标题最多 80 字符'],
    [{ ...good, author: 'a'.repeat(81) }, '文章作者最多 80 字符'],
    [{ ...good, content: ' ' }, '请粘贴文章内容'],
    [{ ...good, translation: 1 }, '中文译文必须是文字'],
    [{ ...good, sourceName: 1 }, '文件名必须是文字'],
    [{ ...good, content: 'x'.repeat(2 * 1024 * 1024 + 1) }, 'TXT 最多支持 2 MB'],
  ]
  for (const [input, message] of cases) expect(() => prepare(input, { enforceTxtBytes: true })).toThrow(message)
})
