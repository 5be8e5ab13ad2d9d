/*
 * Drives the favourites pages in a browser: the tests press the drawn buttons and read the page's
 * text, its toast and the device's records. Each one gets an account of its own, whose local data
 * is cleared afterwards. A change made through elsewhere reaches this device only with the next
 * read, and setLine decides how requests fare. Most results come after a press has returned, so
 * they are polled.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type Account, makeAccount } from '../../tests/support/accounts.ts'
import { handleClick, handleSubmit } from '../app/commands.ts'
import { content, html } from '../core/markup.ts'
import { closeDialog } from '../core/page/dialogs.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { addRoom } from '../core/rooms.ts'
import { state } from '../core/state.ts'
import { createPersonalWordbook, personalWordbooks } from './books.ts'
import { refreshFavorites } from './favourite-lists.ts'
import { elsewhere, openLibraryOf, setLine, word } from './library.fixture.ts'
import { fillList } from './long-list.ts'
import { flush } from './outbox.ts'
import * as room from './room.ts'
import { favoritesLoad, isFavorite, toggleFavorite } from './star.ts'
import { clearAccountLocalData } from './store.ts'

// The buttons have only data attributes and no handlers of their own; a press takes effect because
// it bubbles up to these two.
document.addEventListener('click', handleClick)
document.addEventListener('submit', handleSubmit)

/**
 * Takes the whole trimmed text or the aria-label. Where several buttons match, the last in the
 * document is clicked; where none does, the test fails with the text that was sought.
 */
const press = (text: string) => {
  const found = [...document.querySelectorAll<HTMLElement>('button')].filter(
    button => button.textContent?.trim() === text || button.ariaLabel === text,
  )
  expect(found, text).not.toHaveLength(0)
  found.at(-1)?.click()
}
const shown = () => content().textContent ?? ''

let ann: Account
beforeEach(async () => {
  openTestPage()
  addRoom('private_library', room)
  ann = await makeAccount()
  openLibraryOf(ann)
})
afterEach(async () => {
  closeDialog()
  // A test may end, or fail, with the line still down; the next one must not inherit that.
  setLine('good')
  await clearAccountLocalData(ann.id)
})

it('says why there are no favourites yet, and reads them when the line is back', async () => {
  await elsewhere(ann, 'PUT', 'favorites/membership', { content_type: 'word', target_key: 'apple', display_text: 'apple', action: 'add' })
  setLine('offline')
  navigateTo('favorites')
  // Title and reason stand together without a space because textContent joins the bold title and
  // the error after it.
  await expect.poll(shown).toContain('单词本读取失败网络连接失败')
  // Nobody knows yet whether there are any.
  expect(shown()).not.toContain('暂无收藏')
  // There is a book to open even though nothing was read: personalWordbooks adds the system book
  // itself. Its count is null, hence the dash below.
  document.querySelector<HTMLElement>('.shelf .book')?.click()
  expect(shown()).toContain('— 个单词')
  expect(shown()).not.toContain('还是空的')
  navigateTo('favorites')
  setLine('good')
  press('重试')
  await expect.poll(shown).toContain('apple')
  expect(shown()).not.toContain('失败')
  await expect.poll(() => favoritesLoad.status).toBe('ready')
  // What was read once is enough without a line.
  setLine('offline')
  press('刷新')
  // With favourites on the device, a failed refresh is only a toast; the list stays, and no error
  // notice is drawn.
  await expect.poll(() => document.getElementById('toast')?.textContent).toContain('网络连接失败')
  expect(shown()).toContain('apple')
  expect(shown()).not.toContain('失败')
})

it('a book gets another name and takes the stars; when another device has deleted it, its page is left', async () => {
  const { id } = await createPersonalWordbook('考前')
  await refreshFavorites()
  state.ui.personalWordbookId = id
  navigateTo('favorites')
  navigateTo('favorite-wordbook')
  expect(shown()).toContain('这个单词本还是空的')
  press('管理单词本')
  press('设为默认收藏单词本')
  // personalWordbooks puts the default book first, so the first name shows that the choice has
  // arrived.
  await expect.poll(() => personalWordbooks()[0].name).toBe('考前')
  await toggleFavorite(word('apple'))
  await expect.poll(shown).toContain('apple')
  press('管理单词本')
  press('重命名')
  const field = document.getElementById('personalWordbookName') as HTMLInputElement
  expect(field.value).toBe('考前')
  // The spaces must be trimmed, and the tags must come out as text in the heading, not as an
  // element.
  field.value = ' <i>考后</i> '
  press('保存名称')
  await expect.poll(() => content().querySelector('h1')?.textContent).toBe('<i>考后</i>')
  // Sends the new name before the other device deletes the book, so that the two writes have a
  // fixed order.
  await flush()
  await elsewhere(ann, 'PATCH', `wordbooks/${id}`, { deleted: true })
  await refreshFavorites({ force: true })
  // Nothing is pressed here: the redraw after the read finds no such book and goes back by itself.
  await expect.poll(() => state.route).toBe('favorites')
  // Only this book held apple, so without it the word is no favourite any more.
  await expect.poll(shown).toContain('暂无收藏')
})

it('tells a name that is taken beside its field, and keeps the sheet', async () => {
  await createPersonalWordbook('考前')
  navigateTo('favorites')
  press('新建')
  const field = document.getElementById('personalWordbookName') as HTMLInputElement
  field.value = '考前'
  press('创建单词本')
  await expect.poll(() => document.getElementById('refusal')?.textContent).toBe('已存在同名单词本')
  expect(document.getElementById('toast')?.textContent).toBe('创建失败：已存在同名单词本')
})

it.each(['lost', 'crowded'] as const)('tells on a %s line that a book may still come, and makes it once', async line => {
  // createPersonalWordbook reads the books before it queues its write, so they are read here while
  // the line is good.
  await refreshFavorites()
  navigateTo('favorites')
  press('新建')
  const field = document.getElementById('personalWordbookName') as HTMLInputElement
  field.value = '考前'
  setLine(line)
  press('创建单词本')
  await expect.poll(() => document.getElementById('toast')?.textContent).toContain('单词本尚未确认创建')
  setLine('good')
  // If the first write still waits, it is found again and its book id is used once more, so a
  // second try can't make a twin.
  press('创建单词本')
  await expect.poll(() => document.getElementById('toast')?.textContent).toBe('单词本已创建')
  expect(personalWordbooks().filter(({ name }) => name === '考前')).toHaveLength(1)
})

it('a new book stays when the word that it was made for cannot be stored', async () => {
  await room.showAddToOtherPersonalWordbook(word('apple'))
  press('＋ 新建单词本')
  const field = document.getElementById('personalWordbookName') as HTMLInputElement
  field.value = '考前'
  const { put } = IDBObjectStore.prototype
  const full = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: IDBObjectStore, ...given) {
    // Only a put that mentions a favourite's record fails; the new book's own record is still
    // stored.
    if (JSON.stringify(given).includes('favorite:')) throw new DOMException('full', 'QuotaExceededError')
    return put.apply(this, given)
  })
  press('创建单词本')
  await expect.poll(() => document.getElementById('toast')?.textContent).toMatch(/^单词本已创建，但收藏失败：/)
  full.mockRestore()
  expect(document.querySelector('.modal')).toBeNull()
  expect(personalWordbooks().map(({ name }) => name)).toContain('考前')
})

it('a word moves into a book that is chosen for it, and out again', async () => {
  const { id } = await createPersonalWordbook('考前')
  const apple = word('apple')
  await toggleFavorite(apple)
  await room.showAddToOtherPersonalWordbook(apple)
  // The star has put the word into the default book, which therefore can't be chosen again.
  expect(document.querySelector('.keep [disabled]')?.textContent).toContain('收藏单词')
  document.querySelector<HTMLElement>(`.keep [data-wordbook-id="${id}"]`)?.click()
  await expect.poll(() => document.querySelector('.modal')).toBeNull()
  state.ui.personalWordbookId = id
  navigateTo('favorite-wordbook')
  press('从考前移除apple')
  // This message, and not the one about other books, shows that the word had moved: the default
  // book no longer held it.
  await expect.poll(() => document.getElementById('toast')?.textContent).toBe('已取消收藏')
  expect(isFavorite(apple)).toBe(false)
})

it('a long list grows, and keeps the rows that stay', async () => {
  const list = document.body.appendChild(document.createElement('div'))
  const items = Array.from({ length: 95 }, (_, i) => ({ text: `${i}` }))
  const fill = (all: typeof items) => fillList(list, all, ({ text }) => html`<div class="row">${text}</div>`)
  fill(items)
  const rows = () => [...list.querySelectorAll('.row')]
  await expect.poll(() => rows().length).toBe(95)
  const [kept] = rows().slice(50)
  // One row comes in at the front and item 20 goes, so there are 95 again. Item 50 lands at 1 + 20
  // + 29 = 50, its old place, and must keep its element.
  const changed = [{ text: 'new' }, ...items.slice(0, 20), ...items.slice(21)]
  fill(changed)
  expect(rows().map(row => row.textContent)).toEqual(changed.map(({ text }) => text))
  expect(rows()[50]).toBe(kept)
  // The rows lie in parts of ten: nine full ones and one of five make 95.
  expect([...list.children].map(part => part.childElementCount)).toEqual([10, 10, 10, 10, 10, 10, 10, 10, 10, 5])
  fill([])
  expect(list.childElementCount).toBe(0)
  list.remove()
})
