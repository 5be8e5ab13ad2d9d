/*
 * Drives the quick list in a browser page: filters, search, paging, marking, and a row's swipes
 * and keys. Clicks and typing reach the commands through listeners on the document, while pointer
 * and key handlers are called directly with hand-made events. Expectations come from the drawn
 * rows and from the shared state, which is set up before each test.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { type Command, match } from '../../core/commands.ts'
import { content } from '../../core/markup.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { state } from '../../core/state.ts'
import { sampleBook } from '../../engine/book.fixture.ts'
import type { ContentMark, ProgressEntry } from '../../engine/types.ts'
import { setLibraryStatus, setStudyItems } from '../../learning/current-book.ts'
import { handleQuickKey, type QuickFilter, quickChanges, quickCommands, quickInputs, quickPage, renderQuick } from './quick-page.ts'
import { beginQuickSwipeGesture, finishQuickSwipeGesture, moveQuickSwipeGesture, swipeClickCommands } from './quick-swipe.ts'

const tables: Record<string, Command[]> = { click: [...swipeClickCommands, ...quickCommands], input: quickInputs, change: quickChanges }
// Registered once for the whole module: inside beforeEach the listeners would pile up, and a
// toggle pressed once would run several times.
for (const [type, commands] of Object.entries(tables)) {
  document.addEventListener(type, event => {
    const found = match(commands, event)
    found?.command.run(found.element, event)
  })
}

/**
 * With 30 rows to a page, 61 items make three pages, the last with a single row.
 */
const book = sampleBook(61)
book[3].word = 'Apple'
book[4].meaning = 'n. 苹果'

beforeEach(() => {
  // Undoes the fixed date of the filter test, so that it doesn't reach the tests after it.
  vi.useRealTimers()
  openTestPage({ quick: { draw: renderQuick } })
  state.route = 'quick'
  setStudyItems(book)
  setLibraryStatus('ready')
  renderQuick()
})

const find = <E extends HTMLElement>(selector: string) => content().querySelector<E>(selector) as E
const words = () => [...content().querySelectorAll('.quick-row b')].map(word => word.textContent)
const summary = () => find('.quick-summary').textContent
const type = (selector: string, text: string, event: string) => {
  // Setting a value by script fires no event, so one is sent by hand; it has to bubble to reach
  // the document.
  find<HTMLInputElement>(selector).value = text
  find(selector).dispatchEvent(new Event(event, { bubbles: true }))
}

it.each<[QuickFilter, number[]]>([
  ['learned', [0, 1, 2, 3, 5, 7]],
  ['today-new', [0, 3]],
  ['today-review', [1]],
  // Sunday before four o'clock is still Saturday; Monday before four is last week's Sunday.
  ['week', [0, 1, 2, 3]],
])('shows what belongs to the filter %s', (filter, shown) => {
  // A Sunday.
  vi.useFakeTimers({ now: new Date(2026, 2, 8, 12), toFake: ['Date'] })
  const at = (day: number, hour: number) => new Date(2026, 2, day, hour).getTime()
  const passed = { day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true }
  const studied = (times: Partial<ProgressEntry>) => times as ProgressEntry
  // The latest time of an entry decides its week. For word-2 that is March 8 at three, which
  // counts as March 7 and lies within March 2 to 8; for word-5 it is March 2 at three, which
  // counts as March 1 and falls outside.
  state.progress = {
    'id:word-0': studied({ firstStudied: at(8, 5) }),
    'id:word-1': studied({ firstStudied: at(1, 9), actualReviewedAt: at(8, 9) }),
    'id:word-2': studied({ firstStudied: at(1, 9), actualReviewedAt: at(8, 3) }),
    // Begun a day earlier, and finished today.
    'id:word-3': studied({ ...passed, firstStudied: at(7, 9), lastReviewed: at(8, 9), nextDue: at(9, 4) }),
    'id:word-5': studied({ firstStudied: at(1, 9), lastReviewed: at(2, 3) }),
  }
  // Known without having been studied.
  state.marks.words = { 'word-7': { isMasteredOverride: true } as ContentMark }
  find(`[data-quick-filter="${filter}"]`).click()
  expect(words()).toEqual(shown.map(index => book[index].word))
})

it('searches words and meanings while one types, and keeps the field', () => {
  // Each search redraws the page. The same element must survive this, or the learner would lose
  // focus and cursor while typing.
  const field = find('#quickSearch')
  type('#quickSearch', 'aPPle ', 'input')
  expect(words()).toEqual(['Apple'])
  type('#quickSearch', '苹果', 'input')
  expect([words(), summary(), find('#quickSearch') === field]).toEqual([[book[4].word], '全部 · 1 单词', true])
})

it('turns pages, and takes only numbers that exist', () => {
  const page = () => [find<HTMLInputElement>('#quickPage').value, words().length]
  // Page indexes start at 0, so 5 lies beyond the last index, 2. Drawing pulls it back, and the
  // field shows 3.
  state.quick.page = 5
  renderQuick()
  expect([page(), find<HTMLButtonElement>('[data-action="quick-next"]').disabled]).toEqual([['3', 1], true])
  // The rows build on each other: 0 is raised to 1, the empty field keeps the page reached just
  // before, and 99 is cut to the field's max of 3.
  for (const [typed, shown] of [
    ['0', '1'],
    ['2', '2'],
    ['', '2'],
    ['99', '3'],
  ]) {
    type('#quickPage', typed, 'change')
    expect(page()[0]).toBe(shown)
  }
  find('[data-action="quick-prev"]').click()
  expect(page()).toEqual(['2', 30])
})

it('reveals a meaning and marks a word as known', () => {
  for (const revealed of [true, false]) {
    find('[data-action="quick-reveal"]').click()
    expect(find('.reveal .meaning') !== null).toBe(revealed)
  }
  for (const label of ['已掌握', '掌握']) {
    find('[data-action="quick-toggle-master"]').click()
    expect(find('[data-action="quick-toggle-master"]').textContent).toBe(label)
  }
})

it('keeps a marked word in its place until a filter is chosen, so that no other one moves under the finger', () => {
  const names = book.map(({ word }) => word)
  find('[data-quick-filter="unseen"]').click()
  // The first word no longer passes the filter, but its id is among the marked ones, so it still
  // takes up a row and page two starts at index 30.
  find('[data-action="quick-toggle-master"]').click()
  expect([words(), find('.master').textContent]).toEqual([names.slice(0, 30), '已掌握'])
  find('[data-action="quick-next"]').click()
  expect(words()).toEqual(names.slice(30, 60))
  // Choosing even the same filter forgets the marked words, so the list now begins at index 1.
  find('[data-quick-filter="unseen"]').click()
  expect(words()).toEqual(names.slice(1, 31))
})

it('goes on where it was left, and skips none of the words that are still to be looked at', () => {
  const names = book.map(({ word }) => word)
  // Leaving forgets the marked words; preparing then works out the page anew from the first row
  // drawn last, before anything is rendered.
  const visit = () => {
    quickPage.leave?.()
    quickPage.prepare?.()
    renderQuick()
  }
  find('[data-quick-filter="unseen"]').click()
  for (const button of content().querySelectorAll<HTMLElement>('[data-action="quick-toggle-master"]')) button.click()
  find('[data-action="quick-next"]').click()
  find('[data-action="quick-toggle-master"]').click()
  visit()
  // Words 0 to 30 are known by now. No unseen word is left before word 30, the first row of then,
  // so the page becomes 0 and starts at word 31.
  expect(words()).toEqual(names.slice(31))
  find('[data-quick-filter="all"]').click()
  find('[data-action="quick-next"]').click()
  visit()
  // Under this filter 30 items still precede word 30, and 30 / 30 keeps page index 1.
  expect(words()).toEqual(names.slice(30, 60))
})

it('has a row of its own for each entry of a book that stands for the same word', () => {
  const [go] = sampleBook(1)
  // The three entries share one identity and differ in revisionItemId, which is part of the row's
  // key. Revealing and opening go by that key and touch one row; mastery goes by the word, so all
  // three rows change.
  setStudyItems(['go', 'went', 'gone'].map((word, i) => ({ ...go, word, meaning: `${word}的意思`, revisionItemId: `entry-${i}` })))
  renderQuick()
  const rows = () => [...content().querySelectorAll<HTMLElement>('.quick-row')]
  const press = (action: string) => rows()[1].querySelector<HTMLElement>(`[data-action="${action}"]`)!.click()
  press('quick-reveal')
  expect(rows().map(row => row.querySelector('.meaning')?.textContent)).toEqual([undefined, 'went的意思', undefined])
  press('quick-toggle-actions')
  expect(rows().map(row => row.hasAttribute('data-open'))).toEqual([false, true, false])
  press('quick-toggle-master')
  expect(rows().map(row => row.querySelector('.master')!.textContent)).toEqual(['已掌握', '已掌握', '已掌握'])
})

describe('a row’s actions', () => {
  const row = (index = 0) => content().querySelectorAll<HTMLElement>('.quick-row')[index]
  // Both signs have to agree: the mark on the row, and a rail that isn't inert, since inert
  // buttons can be neither focused nor pressed.
  const isOpen = () => row().hasAttribute('data-open') && !row().querySelector('.rail')?.hasAttribute('inert')
  const pointer = (target: Element, clientX: number, clientY = 0) =>
    ({ isPrimary: true, pointerId: 1, button: 0, clientX, clientY, target }) as unknown as PointerEvent
  const swipe = (dx: number, dy = 0, target = row().querySelector('.word') as Element) => {
    beginQuickSwipeGesture(pointer(target, 0))
    moveQuickSwipeGesture(pointer(target, dx, dy))
    finishQuickSwipeGesture(pointer(target, dx, dy))
  }
  beforeEach(() => {
    // The real method throws when the id belongs to no active pointer, which can be so for the
    // made-up id 1.
    vi.spyOn(Element.prototype, 'setPointerCapture').mockReturnValue()
  })

  // Thirty pixels to the left open a row and thirty to the right close it, while 29 change
  // nothing. A move of 40 across and 60 down counts as scrolling.
  it.each([
    [false, -29, 0, false],
    [false, -30, 0, true],
    [false, -40, 60, false],
    [true, 29, 0, true],
    [true, 30, 0, false],
  ])('open: %s, swiped by %i and %i: open: %s', (before, dx, dy, after) => {
    if (before) swipe(-112)
    swipe(dx, dy)
    expect(isOpen()).toBe(after)
  })

  it('don’t open from the speaker, and close when something else is pressed', () => {
    swipe(-60, 0, row().querySelector('[data-speak]') as Element)
    expect(isOpen()).toBe(false)
    swipe(-60)
    // A press without any movement, begun outside the row.
    swipe(0, 0, find('.page-title'))
    expect(isOpen()).toBe(false)
  })

  it('swallow the click that ends a swipe, but not that of a key', () => {
    swipe(-60)
    const reveal = find('[data-action="quick-reveal"]')
    // A click made by a pointer has a detail of at least 1, one made by a key has 0. That tells
    // the click a swipe leaves behind from a wanted one.
    reveal.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
    expect(state.quick.revealed).toEqual({})
    swipe(-60)
    reveal.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 0 }))
    expect(Object.keys(state.quick.revealed)).toHaveLength(1)
  })

  it('open and close by keys', () => {
    const press = (key: string) => handleQuickKey({ key, target: row() } as unknown as KeyboardEvent)
    // The keys run in order on one row: left opens, right closes, then Enter and space each
    // toggle. An unrelated key returns false, which leaves it to others.
    const after = ['ArrowLeft', 'ArrowRight', 'Enter', ' '].map(key => press(key) && isOpen())
    expect([after, press('a')]).toEqual([[true, false, true, false], false])
  })
})
