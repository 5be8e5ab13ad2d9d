/*
 * Tests what a program outside the page can do with the learner's articles, using the real store
 * and one service for all tests. Importing returns an article id and a revision, and an update has
 * to name the revision it started from. Operation ids tie a repeated request to its first outcome.
 * Each test signs in a new account, so articles left by earlier ones belong to somebody else.
 */
import { beforeEach, expect, test } from 'vitest'
import { type Account, makeAccount } from '../../../tests/support/accounts.ts'
import { signInAs } from '../../cloud/cloud.fixture.ts'
import { type CloudProfile, clearAccountState, state } from '../../core/state.ts'
import { articleList, load } from '../list.ts'
import { get, save } from '../store.ts'
import { createExternalArticleService } from './outside-tools.ts'

let ann: Account
let active = true
/**
 * The function reads `active` each time it is asked, so a test can end the caller's right to go on
 * with a service that exists already.
 */
const service = createExternalArticleService(() => active)

beforeEach(async () => {
  clearAccountState()
  ann = await makeAccount()
  signInAs(ann)
  state.cloudProfile = { id: ann.id, role: 'user' } as CloudProfile
  active = true
})

test('an article from outside comes in once, and can be changed by who has read it', async () => {
  await load()
  // The id is sent in capitals and comes back in small letters, so its spelling makes no second
  // operation.
  const request = { title: 'A fox', content: 'It ran.', operationId: crypto.randomUUID().toUpperCase() }
  expect(await service.preview(request)).toMatchObject({ status: 'preview', chapterCount: 1, originalChars: 7 })
  const first = await service.import(request)
  expect(first).toMatchObject({ operationId: request.operationId.toLowerCase(), status: 'saved', replayed: false, revision: 1 })
  expect(first).not.toHaveProperty('payloadHash')
  // The import reaches the list in memory too, without another load.
  expect(articleList.articles).toHaveLength(1)
  // The same id with the same text gives the first result again, marked as replayed. With another
  // title it is a conflict, since the id already stands for something else.
  expect(await service.import(request)).toEqual({ ...first, replayed: true })
  await expect(service.import({ ...request, title: 'Another' })).rejects.toMatchObject({ code: 'OPERATION_CONFLICT' })

  const { articleId } = first
  expect(await service.get({ articleId })).toMatchObject({ title: 'A fox', content: 'It ran.', sourceName: 'external-article.txt' })
  const change = { articleId, title: 'A fox', content: 'It slept.', expectedRevision: 1, operationId: crypto.randomUUID() }
  // A preview stores nothing: the revision is still 1, while the 9 characters are those of the new
  // text.
  expect(await service.previewUpdate(change)).toMatchObject({ revision: 1, originalChars: 9 })
  expect(await service.update(change)).toMatchObject({ revision: 2, replayed: false })
  // The article is at revision 2 by now, but a known operation is answered from its first result.
  // Under a new id, the same expected revision 1 is out of date.
  expect(await service.update(change)).toMatchObject({ revision: 2, replayed: true })
  await expect(service.update({ ...change, operationId: crypto.randomUUID() })).rejects.toMatchObject({ code: 'ARTICLE_REVISION_CONFLICT' })
  expect(await service.getOperation(change.operationId)).toMatchObject({ articleId, status: 'saved' })
})

test('who corrects a text from outside leaves its translation as it was', async () => {
  // Does what a client would: reads the article, replaces the first occurrence of `from`, and
  // sends title, text and translation back with the revision it read. The result comes from the
  // store, because it has pairs and chapters that the request didn't carry.
  const change = async (articleId: string, from: string, to: string) => {
    const { title, content, translation, revision } = await service.get({ articleId })
    const text = { title, translation, content: content.replace(from, to) }
    await service.update({ ...text, articleId, expectedRevision: revision, operationId: crypto.randomUUID() })
    return (await get(ann.id, articleId))!
  }
  const sentencePairs = [
    { en: 'He came. Nobody was their.', zh: '他来的时候，一个人也没有。' },
    { en: 'He left.', zh: '他走了。' },
  ]
  const paragraphPairs = [sentencePairs[1]]
  const content = 'He came. Nobody was their.\n\nHe left.'
  const sentenceTranslations = { p1s0: { en: 'He left.', zh: '他走了。', operationId: '', provider: '', model: '' } }
  const one = await save(ann.id, { content, translation: '他走了。', sentencePairs, paragraphPairs, sentenceTranslations })
  // The pairs stay exactly as they were, so the first still says "their" although the text now
  // says "there".
  expect(await change(one.id, 'their', 'there')).toMatchObject({ sentencePairs, paragraphPairs, sentenceTranslations })

  // What a PDF brought in has lines of its own by now.
  const said = ['He never came back to the island.', 'She never asked anybody about him.', 'I did.']
  const page = await save(ann.id, { content: said[0], sourceName: 'page.pdf.txt' })
  // Lines sent with single breaks are stored as paragraphs with an empty line between them.
  expect((await change(page.id, said[0], said.join('\n'))).content).toBe(said.join('\n\n'))

  const chapters = [
    { title: 'Chapter 1 Snwo', content: 'It snowed.', translation: '下雪了。' },
    { title: 'Chapter 2 Thaw', content: 'It thawed.', sentenceTranslations },
  ]
  // The text repeats the chapters as sections, each under a heading with ##, and that is where the
  // corrections below are made.
  const book = await save(ann.id, { content: chapters.map(({ title, content }) => `## ${title}\n${content}`).join('\n\n'), chapters })
  // The heading has changed but the text beneath it hasn't, which is enough to keep the chapter's
  // translation.
  expect((await change(book.id, 'Snwo', 'Snow')).chapters).toMatchObject([
    { title: 'Chapter 1 Snow', translation: '下雪了。' },
    { title: 'Chapter 2 Thaw', translation: '' },
  ])
  // Under its name a chapter is known as read: a new one before it changes nothing.
  expect((await change(book.id, '## Chapter 1', '## To the reader\nHello!\n\n## Chapter 1')).chapters).toMatchObject([
    { id: 'chapter-003', content: 'Hello!', translation: '' },
    { id: 'chapter-001', translation: '下雪了。' },
    { id: 'chapter-002', sentenceTranslations },
  ])
})

test('stories and other accounts’ articles are out of reach', async () => {
  // The account's own story is found but may not be edited, whereas an article of another account
  // is reported as not existing.
  const story = await save(ann.id, { content: 'A story', sourceType: 'ai' })
  const other = await save('ben', { content: 'Not mine' })
  expect(await service.list()).toEqual({ items: [], total: 0, limit: 20, offset: 0 })
  await expect(service.get({ articleId: story.id })).rejects.toMatchObject({ code: 'ARTICLE_NOT_EDITABLE' })
  await expect(service.get({ articleId: other.id })).rejects.toMatchObject({ code: 'ARTICLE_NOT_FOUND' })
  await expect(service.import({ title: 'A', content: 'x', sourceName: 'a.md' })).rejects.toThrow('外部文章导入仅接受 TXT 文字')
  // The account is still signed in, but the request no longer counts, so nothing may be imported.
  active = false
  await expect(service.import({ title: 'A', content: 'x', operationId: crypto.randomUUID() })).rejects.toMatchObject({
    code: 'ACCOUNT_CHANGED',
  })
  // `active` is still false here, yet what the caller is told is that nobody is signed in.
  signInAs(null)
  await expect(service.list()).rejects.toMatchObject({ code: 'AUTH_REQUIRED' })
})
