/*
 * Acts as an AI client that works on a learner's articles, word books and notes over MCP while
 * that learner's page is open in a browser. Each test makes a key on the page, reads the key and
 * the address from its fields and hands both to `connect`, whose `call` runs a tool and returns
 * the parsed reply. The effects are checked from both sides: what the client changes has to appear
 * on the page, and revoking the key there has to stop the client.
 */
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import axe from 'axe-core'
import { expect, test } from 'vitest'
import { makeAccount } from '../support/accounts.ts'
import { button, DESKTOP, notice, startPage } from '../support/page.ts'

const site = startPage()

/**
 * The caller closes the `client`. `call` adds the common prefix to the tool's name and reads the
 * first piece of content as JSON. A refusal by the tool, such as a revision conflict, comes back
 * as a value to compare, while a refused request rejects.
 */
async function connect(url: string, key: string) {
  const client = new Client({ name: 'journey', version: '1' })
  // The key travels as a header with each request, not just the first, which is why a revoked key
  // shows without connecting anew.
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers: { Authorization: `Bearer ${key}` } } }))
  const call = async (name: string, given: object = {}) => {
    const { content } = (await client.callTool({ name: `quillora_${name}`, arguments: { ...given } })) as CallToolResult
    return JSON.parse((content[0] as { text: string }).text)
  }
  return { client, call }
}

test('an AI client brings, changes and opens an article with a key made on the page, until the key is revoked', async () => {
  const page = await site.open({ ...DESKTOP, account: await makeAccount() })
  await button(page, '我的').click()
  await button(page, '外部工具').click()
  // A row counts as a key by its revoke button, so other rows of the page stay out.
  const keys = page.locator('.row', { has: page.getByRole('button', { name: '撤销' }) })
  await page.getByText('暂无密钥').waitFor()

  // The line breaks after the key was made: the next try gives the same key, whatever the form says by then.
  await page.route('**/rpc/create_external_api_key', async route => route.fetch().then(() => route.abort()), { times: 1 })
  await page.getByLabel('名称').fill('论文助手')
  await page.getByLabel('读取词书').uncheck()
  await button(page, '创建密钥').click()
  await notice(page, '创建结果尚未确认，可在此页重试；重试将使用同一密钥和权限')
  await page.getByLabel('名称').fill('另一个')
  await button(page, '创建密钥').click()
  await notice(page, '密钥已创建，请保存')
  // The list holds one entry under the first name: the second try repeated the first request
  // instead of making a key named 另一个.
  expect(await keys.allInnerTexts()).toEqual([expect.stringContaining('论文助手')])
  const key = await page.getByLabel('新建 API Key').inputValue()
  const url = await page.getByLabel('MCP 地址').inputValue()
  // axe has to run inside the page. Evaluating its source as text defines `window.axe` there,
  // which the next step calls.
  await page.evaluate(axe.source)
  expect(await page.evaluate(async () => (await (window as unknown as { axe: typeof axe }).axe.run(document)).violations)).toEqual([])

  const { client, call } = await connect(url, key)
  // The page reports itself as a device some time after it opens, hence the poll. A new account
  // with one open page has exactly one.
  await expect.poll(async () => (await call('list_article_devices')).devices).toHaveLength(1)
  const [{ deviceId }] = (await call('list_article_devices')).devices
  const article = { deviceId, title: 'The rain', content: 'It was raining.\n\nNobody came.' }
  expect(await call('preview_article', article)).toMatchObject({ status: 'preview', paragraphCount: 2 })
  const operationId = crypto.randomUUID()
  const { articleId, revision } = await call('import_article', { ...article, operationId })
  // The same operation id a second time returns the first article, marked as replayed, where a new
  // id would stand for a new import.
  expect(await call('import_article', { ...article, operationId })).toMatchObject({ articleId, replayed: true })

  // Based on the revision the import returned. The first update uses that revision up, so the same
  // change under a new operation id is refused as a conflict.
  const change = { ...article, articleId, expectedRevision: revision, content: 'The sun came out.', translation: '' }
  expect(await call('preview_article_update', change)).toMatchObject({ status: 'preview' })
  expect(await call('update_article', { ...change, operationId: crypto.randomUUID() })).toMatchObject({ status: 'saved' })
  expect(await call('update_article', { ...change, operationId: crypto.randomUUID() })).toMatchObject({ code: 'ARTICLE_REVISION_CONFLICT' })
  // Arrays are compared by length too: one item means that the repeated import left no second
  // article.
  expect((await call('list_articles', { deviceId })).items).toMatchObject([{ articleId, title: 'The rain' }])
  expect(await call('get_article', { deviceId, articleId })).toMatchObject({ content: 'The sun came out.', translation: '' })
  expect(await call('get_import', { deviceId, operationId })).toMatchObject({ articleId, status: 'saved' })
  await call('open_import', { deviceId, operationId })
  // The import is opened by its operation id but shows the article's present text, not the one
  // first brought.
  await page.locator('.reading').getByText('The sun came out.').first().waitFor()

  // The key was shown only once.
  await button(page, '返回').click()
  // This waits for a single row and would fail with two, so one key is still listed before its
  // text is searched for.
  await keys.waitFor()
  expect(await page.content()).not.toContain(key)
  await button(page, '撤销').click()
  await notice(page, '密钥已撤销')
  await expect(client.listTools()).rejects.toMatchObject({ code: 403 })
  await expect(call('get_article', { deviceId, articleId })).rejects.toMatchObject({ code: 403 })
  await client.close()
})

/**
 * Splitting at any run of white space also removes the line break and its indent, which leaves 30
 * words. Their order matters: the study below starts with `attention`, followed by `baseline` and
 * `benchmark`.
 */
const PAPER = `attention baseline benchmark bias corpus dataset decoder dropout embedding encoder entropy epoch feature gradient heuristic
  inference kernel latency layer metric model network optimizer overfitting parameter perplexity pretraining sampling tokenization transformer`
  .split(/\s+/)
  .map(text => ({ text, meaning: `${text}的中文释义` }))

test("an AI client makes a word book and notes of a paper's words, and changes it while the learner is studying it", async () => {
  const page = await site.open({ ...DESKTOP, account: await makeAccount() })
  await button(page, '我的').click()
  await button(page, '外部工具').click()
  await page.getByText('暂无密钥').waitFor()
  await page.getByLabel('名称').fill('论文助手')
  await button(page, '创建密钥').click()
  const { client, call } = await connect(await page.getByLabel('MCP 地址').inputValue(), await page.getByLabel('新建 API Key').inputValue())
  const operationId = () => crypto.randomUUID()
  const book = { operationId: operationId(), title: '论文生词', entries: PAPER }
  const { wordbookId, revisionId } = await call('create_wordbook', book)
  const note = (word: string) => `In this paper, ${word} matters.\n出处：论文第 3 节`
  // Thirty notes are sent at the same time, each with an operation id of its own; under a shared
  // id they would look like repeats of one save.
  await Promise.all(PAPER.map(({ text }) => call('save_word_note', { operationId: operationId(), word: text, text: note(text) })))
  expect((await call('get_wordbook', { wordbookId })).items).toEqual(PAPER)
  // Each note ends with the same source, so the search has to return all 30 in one reply.
  expect((await call('find_word_notes', { query: '论文第 3 节' })).items).toHaveLength(30)

  await button(page, '返回上一级').click()
  await button(page, '词书').click()
  await page.getByRole('tab', { name: '我的词书' }).click()
  await page.locator('.row', { hasText: '论文生词' }).click()
  await page.locator('.row', { hasText: 'tokenization' }).click()
  await page.getByRole('tab', { name: '笔记' }).click()
  await expect.poll(() => page.locator('[data-word-note-input]').inputValue()).toBe(note('tokenization'))
  await button(page, '完成查看').click()
  await button(page, '开始学习').click()
  // The phase is part of the selector, so a word whose answer is already showing doesn't count.
  const current = (word: string) => page.locator(`[data-study-phase="QUESTION"] [data-current-word="${word}"]`).waitFor()
  await current('attention')

  // One update removes the second word and corrects the first, which is on the learner's screen at
  // that moment.
  const change = { wordbookId, expectedRevision: revisionId, operationId: operationId(), remove: ['baseline'] }
  await call('update_wordbook', { ...change, correct: [{ text: 'attention', meaning: '注意力机制' }] })
  await page.reload()
  await button(page, '新学').click()
  // The run goes on with `attention`, now offering the corrected meaning. After it comes
  // `benchmark`, since `baseline` between them is gone.
  await page.locator('[data-study-option]', { hasText: '注意力机制' }).click()
  await button(page, '下一词').click()
  await current('benchmark')
  await client.close()
})
