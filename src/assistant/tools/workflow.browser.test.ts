/*
 * Runs the article import and study story workflows against stubbed part tools, to check what they
 * ask for, in which order, and what they report. `answer` replaces `execute` on the shared tool
 * objects and notes each call in `asked`, which is emptied before each test along with a new page
 * and account. Reusing one call context stands for a retry, and `newCall()` for a separate
 * request.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { makeAccount } from '../../../tests/support/accounts.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { extractMaterial, getArticle, importArticle } from './articles/articles.ts'
import { importArticleWorkflow } from './articles/import-article.ts'
import { generateMemoryStory } from './articles/stories.ts'
import { generateStudyStory } from './articles/study-story.ts'
import { translateArticle } from './articles/translation.ts'
import { assistantOf, newCall } from './context.fixture.ts'
import { getStudyItems } from './studying/day-history.ts'
import type { ToolResult } from './tool.ts'

// With `spy: true` the module keeps its real functions but wraps them, so a test can replace
// `getStudyItems` alone.
vi.mock('./studying/day-history.ts', { spy: true })

const TOOLS = { extractMaterial, getArticle, importArticle, translateArticle, generateMemoryStory }
/** What is asked of the parts of a workflow, in its order. */
let asked: string[] = []
function answer(answers: Partial<Record<keyof typeof TOOLS, (args: Record<string, unknown>) => ToolResult>>) {
  for (const [name, give] of Object.entries(answers)) {
    vi.spyOn(TOOLS[name as keyof typeof TOOLS], 'execute').mockImplementation(async args => {
      // Noted before the answer is made, so a call that throws is recorded too.
      asked.push(name)
      return give(args)
    })
  }
}

beforeEach(async () => {
  openTestPage()
  assistantOf(await makeAccount())
  asked = []
})

it('imports a long file once, though its translation failed halfway', async () => {
  // 125,000 characters, more than one read brings: the three reads expected below need a limit of
  // at least 41,667 if it stays the same.
  const text = 'word '.repeat(25_000)
  // Stands for the connection: translation fails until it is set to true.
  let line = false
  const article = { articleId: 'a', title: 'My Book', contentCharacters: text.length, translationCharacters: 9, revision: 2 }
  answer({
    extractMaterial({ offset, limit }) {
      const end = Math.min(text.length, Number(offset) + Number(limit))
      const more = end < text.length
      const page = { content: text.slice(Number(offset), end), offset, totalCharacters: text.length, hasMore: more }
      return { ...page, filename: 'a.pdf', nextOffset: more ? end : undefined }
    },
    // Saved only if the pieces join to exactly the original text and the spaces around the title
    // are gone.
    importArticle: ({ content, title }) => ({ saved: content === text && title === 'My Book', articleId: 'a', revision: 1 }),
    translateArticle() {
      if (!line) throw new TypeError('Failed to fetch')
      return { saved: true, articleId: 'a', revision: 2 }
    },
    getArticle: () => article,
  })
  const args = { title: ' My Book ', attachmentId: 'file', translate: true }
  const context = newCall()
  expect(await importArticleWorkflow.execute(args, context)).toMatchObject({ ok: false })
  line = true
  expect(await importArticleWorkflow.execute(args, context)).toMatchObject({
    verified: true,
    translated: true,
    summary: '已导入《My Book》并保存全文翻译',
  })
  const reading = ['extractMaterial', 'extractMaterial', 'extractMaterial', 'importArticle']
  // The second run adds only a translation and the final reading. Extraction and import occur
  // once, so the retry went on from the saved article.
  expect(asked).toEqual([...reading, 'translateArticle', 'translateArticle', 'getArticle'])
  // A different title within the same context is a conflict, even under a new `callId`.
  expect(await importArticleWorkflow.execute({ ...args, title: 'B' }, { ...context, callId: 'b' })).toMatchObject({
    error: { code: 'OPERATION_CONFLICT' },
  })
})

it('writes a story of the words that there are, and asks when they are too few', async () => {
  // Three items but two words, since `apple` and `Apple` count as one. The middle item also shows
  // that `lemma` serves when `word` is missing.
  const items = [{ word: 'apple', meaning: '苹果' }, { lemma: 'Apple' }, { word: 'pear' }]
  vi.mocked(getStudyItems).mockImplementation(async () => ({ items }))
  answer({
    generateMemoryStory: ({ words }) => ({
      saved: true,
      articles: (words as string[]).slice(0, 1).map(() => ({ articleId: 's', saved: true })),
    }),
    getArticle: () => ({ originalChars: 5, translatedChars: 5 }),
  })
  const context = newCall()
  const args = { scope: 'today-new' }
  expect(await generateStudyStory.execute(args, context)).toMatchObject({
    question: '当前范围只有2个词，记忆文章需要至少3个，请选择更多词汇',
    goalCompleted: false,
  })
  // The mock returns this same array, so the next run sees three words: apple, pear and plum.
  items.push({ word: 'plum' })
  expect(await generateStudyStory.execute(args, context)).toMatchObject({
    verified: true,
    summary: '已用今日新学的3个词生成并保存1篇记忆文章',
  })
  // An item with no usable text fails the whole request instead of being skipped, though three
  // good words remain.
  items.push({ lemma: '' })
  expect(await generateStudyStory.execute(args, newCall())).toMatchObject({ error: { code: 'STUDY_CONTENT_INCOMPLETE' } })
  // The incomplete item is still there, so this error shows that the student is looked up before
  // the words are checked.
  expect(await generateStudyStory.execute({ ...args, studentId: '别人' }, newCall())).toMatchObject({
    error: { code: 'ACCOUNT_NOT_FOUND' },
  })
})
