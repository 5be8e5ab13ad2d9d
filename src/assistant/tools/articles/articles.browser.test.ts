/*
 * Runs the article tools through their execute method against the article store, with a new
 * account for each test. Confirmation is answered with yes, and calls to the model go through a
 * wrapper that records every request and can lose chosen answers after they were made. Many tests
 * turn on what a repeated call does: with the same context it goes on from the work already done,
 * with a new one it counts as a new wish. The store is read or changed directly where a test needs
 * to see or upset what the tools rely on.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { type Account, ask, makeAccount } from '../../../../tests/support/accounts.ts'
import type { ArticleInput } from '../../../articles/article.ts'
import * as store from '../../../articles/store.ts'
import type * as ai from '../../../cloud/ai/ai.ts'
import { assistantGenerate, type GenerationInput } from '../../../cloud/ai/ai.ts'
import { openTestPage } from '../../../core/page.fixture.ts'
import { confirm } from '../confirm.ts'
import { assistantOf, newCall } from '../context.fixture.ts'
import type { Attachment, ToolResult } from '../tool.ts'
import { tools } from '../tools.ts'

vi.mock('../confirm.ts', { spy: true })

vi.mock('../../../cloud/ai/ai.ts', { spy: true })
/**
 * The imported function is the spy, whose implementation is replaced below. The wrapper needs the
 * real one, or it would call itself without end.
 */
const { assistantGenerate: reallyGenerate } = await vi.importActual<typeof ai>('../../../cloud/ai/ai.ts')

let me: Account
/** What was asked of the model, and the requests whose answers are lost, by their number. */
let asked: GenerationInput[] = []
/**
 * Numbers start at 1 and run through the whole test, retries included.
 */
let lost: number[] = []

beforeEach(async () => {
  openTestPage()
  me = await makeAccount()
  assistantOf(me)
  vi.mocked(confirm).mockResolvedValue(true)
  asked = []
  lost = []
  // Set anew for each test, because the recorded requests and lost numbers start empty each time.
  vi.mocked(assistantGenerate).mockImplementation(async (request, options) => {
    asked.push(request)
    const number = asked.length
    const answer = await reallyGenerate(request, options)
    // Thrown only after the real call has finished, so the work was done and just the reply is
    // missing. That is the case in which a retry might pay twice.
    if (lost.includes(number)) throw new TypeError('Failed to fetch')
    return answer
  })
})

/**
 * Each call gets a fresh context unless one is passed in. Tests of retries and replays therefore
 * keep theirs in a variable.
 */
const call = (name: string, args: Record<string, unknown>, context = newCall()): Promise<ToolResult> =>
  tools.find(tool => tool.name === name)!.execute(args, context)
/**
 * Goes past the tools, so no operation is recorded in the context of a later call.
 */
const save = async (input: ArticleInput) => (await store.save(me.id, { title: 'Book', sourceName: 'a.txt', ...input })).id
const stored = async (id: unknown) => (await store.get(me.id, String(id)))!
/**
 * What any change with an outdated revision is expected to come back with.
 */
const conflict = { ok: false, error: { code: 'ARTICLE_REVISION_CONFLICT' }, requiresInput: true }

it('saves a text and its translation whole of which the model writes only the ends', async () => {
  const [content, translation] = ['A fox ran by.\nIt was red.\nThen it slept.', '一只狐狸跑过。\n它是红色的。\n然后它睡着了。']
  const written = { title: 'Fox', content: 'A fox ran by.【照抄】Then it slept.', translation: '一只狐狸跑过。【照抄】然后它睡着了。' }
  // The chat holds both full texts in one message, followed by the request. The omitted middle of
  // each has to be found there, in the right language.
  const { articleId } = await call('import_article', written, { ...newCall(), chat: [`${content}\n\n${translation}`, '存到文章库'] })
  expect(await stored(articleId)).toMatchObject({ content, translation })
})

it('keeps sentence pairs and translated chapters when an article gets another name or one chapter changes', async () => {
  const content = '#!quillora-bilingual-v1\n## One\n[P1]\nEN: It ran.\nZH: 它跑了。\n## Two\n[P1]\nEN: It slept.\nZH: 它睡了。'
  const { articleId } = await call('import_article', { title: 'Fox', content, sourceName: 'fox.md' })
  // An ellipsis standing for left-out text is refused, and nothing is saved: the next call still
  // succeeds with revision 1.
  expect(await call('update_article', { articleId, expectedRevision: 1, content: 'A wolf.\n……\nIt slept.' })).toMatchObject({
    error: { message: expect.stringMatching('^正文可能不完整') },
  })
  expect(await call('update_article', { articleId, expectedRevision: 1, title: 'A fox' })).toMatchObject({ revision: 2, saved: true })
  const { sourceName, title, chapters, content: text } = await stored(articleId)
  // Only a name ending in .txt is kept as it is, so fox.md gains the ending.
  expect([sourceName, title]).toEqual(['fox.md.txt', 'A fox'])
  expect(chapters.map(({ sentencePairs }) => sentencePairs)).toEqual([
    [{ en: 'It ran.', zh: '它跑了。' }],
    [{ en: 'It slept.', zh: '它睡了。' }],
  ])
  // Changes one sentence in the second chapter and adds a third, leaving the first as it was.
  const change = { articleId, expectedRevision: 2, content: `${text.replace('It slept.', 'It woke.')}\n\n## Three\nIt ate.` }
  const context = newCall()
  expect(await call('update_article', change, context)).toMatchObject({ revision: 3 })
  // Same context with another callId: the change is recognised as done, and the revision stays at
  // 3 although the expected one is 2 by now outdated.
  expect(await call('update_article', change, { ...context, callId: 'again' })).toMatchObject({ revision: 3, replayed: true })
  // The untouched chapter keeps its pair, the changed one keeps its old translation, and the new
  // one starts with none.
  expect((await stored(articleId)).chapters).toMatchObject([
    { sentencePairs: [{}] },
    { content: 'It woke.', translation: '它睡了。' },
    { translation: '' },
  ])
  // The same arguments in a new context are a new operation, so the outdated revision counts this
  // time.
  expect(await call('update_article', change)).toMatchObject(conflict)
  // Deleting without a revision fails on the arguments. With an old one it is a conflict, and only
  // the current one removes the article.
  expect(await call('delete_article', { articleId })).toMatchObject({ error: { code: 'INVALID_ARGUMENTS' } })
  expect(await call('delete_article', { articleId, expectedRevision: 2 })).toMatchObject(conflict)
  expect(await call('delete_article', { articleId, expectedRevision: 3 })).toMatchObject({ deleted: true })
  expect(await call('get_article', { articleId })).toMatchObject({ error: { code: 'ARTICLE_NOT_FOUND' } })
})

it('shows what is new in a long paragraph before it takes the place of what stood there', async () => {
  // One line of 759 characters, longer than the confirmation shows. The new sentence stands at its
  // very end, where an excerpt from the start of the line would miss it.
  const content = 'The fox was walking through the wood. '.repeat(20).trim()
  const { articleId } = await call('import_article', { title: 'Fox', content })
  await call('update_article', { articleId, expectedRevision: 1, content: `${content} Then it slept.` })
  expect(vi.mocked(confirm).mock.lastCall?.[0]).toContain('wood. Then it slept.')
})

it('translates the chapters that are meant, and the article can still be named anew', async () => {
  const { articleId } = await call('import_article', { title: 'Three', content: '## A\nOne fox.\n## B\nTwo foxes.\n## C\nThree foxes.' })
  const which = { question: '请选择实际章节或全文翻译。', options: [{ label: 'A' }, { label: 'B' }, { label: 'C' }] }
  // One unknown id is enough to ask, even beside a valid one. The question offers the real
  // chapters by title.
  expect(await call('translate_article', { articleId, chapterIds: ['chapter-002', 'x'] })).toMatchObject(which)
  expect(await call('translate_article', { articleId, scope: 'D' })).toMatchObject(which)
  expect(await call('translate_article', { articleId, direction: 'en' })).toMatchObject({ question: '原文已经是英文，要译成中文吗？' })
  // None of the three questions above may have cost a request to the model.
  expect(asked).toEqual([])
  // A scope can be the chapter's position, counted from 1, so "2" means chapter-002.
  expect(await call('translate_article', { articleId, scope: '2' })).toMatchObject({ saved: true, translatedChapterIds: ['chapter-002'] })
  // Some models fill every field in.
  const renamed = { articleId, expectedRevision: 2, title: 'Foxes', content: '', translation: '' }
  expect(await call('update_article', renamed)).toMatchObject({ revision: 3 })
  const { chapters, translation } = await call('get_article', { articleId })
  // The empty content and translation sent along with the new title took nothing away: chapter B
  // is still translated, the others still are not.
  expect(chapters).toMatchObject([{ translatedChars: 0 }, { title: 'B', index: 2 }, { translatedChars: 0 }])
  expect(translation).toContain('Two foxes.')
  // The query is trimmed and compared without regard to case.
  expect(await call('list_articles', { query: ' FOXES ' })).toMatchObject({ total: 1, items: [{ articleId, title: 'Foxes' }] })
})

it('pays for no piece of a translation twice, and asks when the text has changed', async () => {
  // Each paragraph has 2001 characters, which makes one part of the translation each, three in
  // all.
  const paragraphs = ['甲', '乙', '丙'].map(sign => `${sign.repeat(2000)}。`)
  const id = await save({ content: paragraphs.join('\n') })
  const context = newCall()
  // The first part is answered, the second is lost, and the third isn't asked for.
  lost = [2]
  expect(await call('translate_article', { articleId: id }, context)).toMatchObject({ ok: false })
  // A star changes nothing of the text.
  await store.toggleFavorite(me.id, id)
  expect(await call('translate_article', { articleId: id }, context)).toMatchObject({ saved: true, verified: true })
  // The first run asked for 1 and 2, the second for 2 and 3. Part 1 was kept from the failed run.
  expect(asked.map(({ input }) => (input as { partIndex: number }).partIndex)).toEqual([1, 2, 2, 3])
  // The repeated request equals the lost one in every field, not just in its part number.
  expect(asked[2]).toEqual(asked[1])
  const { content, translation, translatedFromLanguage, favorite } = await stored(id)
  expect([content.split('\n\n').length, translation, translatedFromLanguage, favorite]).toEqual([3, paragraphs.join('\n'), 'zh', true])
  // Once the translation is finished, a repeat in the same context asks the model for nothing.
  await call('translate_article', { articleId: id }, { ...context, callId: 'again' })
  expect(asked).toHaveLength(4)

  const other = await save({ content: paragraphs.join('\n') })
  const second = newCall()
  // Four requests were made so far, so 5 and 6 are the first two parts of the second article, and
  // again the second part is lost.
  lost = [6]
  await call('translate_article', { articleId: other }, second)
  // The text changes between the failed run and its retry, so the parts already translated no
  // longer belong to it.
  await store.save(me.id, { ...(await stored(other)), content: '丁。' })
  // The first retry reports the conflict. The one after it translates the text as it now stands.
  expect(await call('translate_article', { articleId: other }, second)).toMatchObject(conflict)
  expect(await call('translate_article', { articleId: other }, second)).toMatchObject({ saved: true })
})

it('writes a story for each sixty words, none of them twice', async () => {
  // 130 words make groups of 60, 60 and 10, so three stories.
  const words = Array.from({ length: 130 }, (_, i) => `word${i}`)
  // Trimmed and without duplicates these are two words, which is too few. Three are accepted at
  // the end of this test.
  expect(await call('generate_memory_story', { words: ['a', 'a ', 'b'], title: '' })).toMatchObject({
    error: { code: 'ASSISTANT_STORY_WORDS' },
  })
  expect(await call('generate_memory_story', { words, title: 'x'.repeat(81) })).toMatchObject({ error: { code: 'INVALID_INPUT' } })
  expect(asked).toEqual([])
  const context = newCall()
  // The request for the last ten words is the third, so two stories are already saved when the
  // call fails.
  lost = [3]
  expect(await call('generate_memory_story', { words, title: '我的故事' }, context)).toMatchObject({ ok: false })
  const [first] = await store.list(me.id)
  // The user deletes one of the saved stories before the retry, which must not write it again.
  await store.remove(me.id, first.id)
  const { articles, links } = await call('generate_memory_story', { words, title: '我的故事' }, context)
  expect([articles, links]).toMatchObject([
    [{ title: '我的故事' }, { title: '我的故事' }],
    [{ label: '查看文章《我的故事》' }, {}],
  ])
  // Only the group of ten is asked for a second time.
  expect(asked.map(({ input }) => (input as { words: string[] }).words.length)).toEqual([60, 60, 10, 10])
  expect(await call('generate_memory_story', { words: ['a', 'b', 'c'], title: '', save: false })).toMatchObject({ saved: false })
  // The story made with save set to false was returned but not stored, so two remain.
  expect(await store.list(me.id)).toHaveLength(2)
})

it('imports a file with its translation and writes a story of the day, through their workflows', async () => {
  // The emoji takes two UTF-16 units, at 13 and 14, which the paging below depends on.
  const text = 'The fox ran. 🦊\nIt slept.'
  const file = new Blob([text])
  const attachments: Attachment[] = [
    { id: 'text', name: 'fox.txt', kind: 'document', type: 'text/plain', file },
    { id: 'photo', name: 'fox.png', kind: 'image', type: 'image/png', dataUrl: 'data:image/png;base64,AAAA' },
  ]
  const context = newCall({ attachments })
  const args = { title: 'Fox', attachmentId: 'text', translate: true }
  // The article is saved before its translation is asked for, so the failed first run leaves it
  // behind. The retry has to go on with that article and not add a second.
  lost = [1]
  expect(await call('import_article_workflow', args, context)).toMatchObject({ ok: false })
  const imported = await call('import_article_workflow', args, context)
  expect(imported).toMatchObject({ translated: true, revision: 2, goalCompleted: true })
  expect(await store.list(me.id)).toMatchObject([{ id: imported.articleId, content: text, sourceName: 'fox.txt' }])
  expect(asked[1]).toEqual(asked[0])

  // Every page comes with a new context but the same attachment objects, and it is on those that
  // the extracted text is kept.
  const page = (attachmentId: string, offset: number) =>
    call('extract_material', { attachmentId, offset, limit: 1 }, newCall({ attachments }))
  // Offset 14 falls between the halves of the emoji. The start moves back to 13 and the end stays
  // at 15, so one character of two units comes back.
  expect(await page('text', 14)).toMatchObject({ content: '🦊', offset: 13, nextOffset: 15 })
  // An offset equal to the length is an empty last page, and one beyond it is an error.
  expect(await page('text', text.length)).toMatchObject({ content: '', hasMore: false })
  expect(await page('text', text.length + 1)).toMatchObject({ error: { code: 'ASSISTANT_MATERIAL_PAGE_INVALID' } })
  expect(await page('photo', 0)).toMatchObject({ filename: 'fox.png', hasMore: true })
  await page('photo', 1)
  // With two attachments and no id, the error names both, so that the model can try again.
  expect(await call('extract_material', {}, newCall({ attachments }))).toMatchObject({
    recoverable: true,
    error: { message: expect.stringContaining('photo（fox.png）') },
  })
  // Of one alone nobody has to say which is meant.
  const alone = newCall({ attachments: attachments.slice(0, 1) })
  expect(await call('extract_material', {}, alone)).toMatchObject({ filename: 'fox.txt', content: text })
  // Two pages of the photo were read, yet it was transcribed once.
  expect(asked.filter(({ kind }) => kind === 'image_transcription')).toHaveLength(1)

  const words = await ask<{ id: string }[]>('service', '/rest/v1/words?select=id&lexical_type=eq.word&limit=3')
  // Three words first studied now, which makes them the new words of today for the story.
  const learnt = words.map(({ id }) => ({ user_id: me.id, word_id: id, first_studied_at: new Date() }))
  await ask('service', '/rest/v1/user_word_progress', { body: learnt })
  expect(await call('generate_study_story', { scope: 'today-new' })).toMatchObject({ verified: true, wordCount: 3, articleCount: 1 })
})
