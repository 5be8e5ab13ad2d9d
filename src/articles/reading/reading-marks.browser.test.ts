/*
 * Runs reading marks from the device store to the backend and back, with a new account signed in
 * before each test. A text has to go through `open` first, because `complete` and `askBackend`
 * look for the row that it writes; `sync` then sends what is pending. The last test drives the
 * same store through the completion button.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { type Account, makeAccount } from '../../../tests/support/accounts.ts'
import { signInAs } from '../../cloud/cloud.fixture.ts'
import { completeArticleReadingProgress, getArticleReadingProgress } from '../../cloud/settings.ts'
import { features } from '../../core/features.ts'
import { sha256Hex } from '../../core/files/digest.ts'
import { type CloudProfile, clearAccountState, state } from '../../core/state.ts'
import { completionCommands, completionMarkup, mountReadingCompletion } from './completion.ts'
import { askBackend, clearMarks, complete, open, type ReadText, readingKey, sync } from './reading-marks.ts'

// With `spy` the real functions still run, so one call can be made to fail while the others reach
// the backend.
vi.mock('../../cloud/settings.ts', { spy: true })

let ann: Account
const section = { content: 'One.\r\nTwo.', translation: '', translatedFromLanguage: '' } as const
const text: ReadText = { articleId: 'article:1', chapterId: 'chapter-002', sections: [{ ...section, content: 'Zero.' }, section], index: 1 }

beforeEach(async () => {
  features.sendAndLook = async () => {}
  clearAccountState()
  ann = await makeAccount()
  signInAs(ann)
  state.cloudProfile = { id: ann.id, role: 'user' } as CloudProfile
})

test('what was read offline reaches the account’s other devices', async () => {
  const { key, completedAt } = await open(text)
  expect(key).toBe(await sha256Hex('["article-reading-v2","article:1","chapter-002"]'))
  expect(completedAt).toBeNull()
  const first = await complete(key)
  expect(first).toMatchObject({ pending: true })
  expect(await complete(key)).toEqual(first)

  // The failure comes before `sync` clears `pending`, so the mark must still be waiting, with its
  // first time, for the next attempt.
  vi.mocked(completeArticleReadingProgress).mockRejectedValueOnce(new TypeError('Failed to fetch'))
  await expect(sync()).rejects.toThrow()
  expect(await open(text)).toEqual(first)
  await sync()
  expect(await open(text)).toEqual({ ...first, pending: false })

  // Another device.
  await clearMarks(ann.id)
  // The row is gone, so `open` writes an unread one. Without it `askBackend` would return null.
  expect(await open(text)).toMatchObject({ completedAt: null })
  const there = await askBackend(key)
  expect(Date.parse(there?.completedAt ?? '')).toBe(Date.parse(first.completedAt!))
  expect(there?.pending).toBe(false)
})

test('a mark that was made of the text itself goes on under the new key', async () => {
  // The older key digests all chapters joined by a blank line, the index, and the chapter itself,
  // with `\r\n` as `\n`.
  const earlier = await sha256Hex(JSON.stringify(['article-reading-v1', 'Zero.\n\nOne.\nTwo.', 1, 'One.\nTwo.']))
  await completeArticleReadingProgress([{ reading_key: earlier, completed_at: '2026-01-02T03:04:05.000Z' }])
  const translated = { ...section, content: 'Translated.', translation: section.content, translatedFromLanguage: 'zh' } as const
  const { key } = await open({ ...text, sections: [text.sections[0], translated] })
  // The backend answers under the alias, not under the present key, so the mark has to go out once
  // more.
  expect(await askBackend(key)).toMatchObject({ pending: true })
  await sync()
  expect((await getArticleReadingProgress([key]))[0]).toMatchObject({ reading_key: key })
})

test('the button tells what is known, and takes a click once', async () => {
  document.body.innerHTML = `<div id="content">${completionMarkup().text}</div>`
  const button = document.querySelector<HTMLButtonElement>('[data-reader-complete]')!
  mountReadingCompletion(text)
  expect(button.textContent).toBe('已经阅读')
  const click = () => completionCommands[0].run(button, new Event('click'))
  // The second click starts before the first has finished.
  await Promise.all([click(), click()])
  await vi.waitFor(() => expect(button).toMatchObject({ textContent: '已读', disabled: true }))
  expect((await open(text)).key).toBe(await readingKey(text))
  expect(completionMarkup().text).toContain('已读')
})
