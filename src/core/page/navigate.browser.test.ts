/*
 * Checks where steps forward and back lead by driving navigateTo and handleNavigationBack on a
 * test page and reading the shared state. The browser history is mocked and deferBack answers
 * false, so a step back is made at once instead of waiting for a guard. Some tests set state.route
 * directly to stand on a page without having recorded a way to it.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { endStudyPreviews, lendStudyScreen, type StudyRun } from '../borrowed.ts'
import { features } from '../features.ts'
import { openTestPage } from '../page.fixture.ts'
import { state } from '../state.ts'
import { handleNavigationBack, navigateTo } from './navigate.ts'

// The browser's own history is followed through the running system; here it would leave the test's page.
vi.mock('./history.ts', () => ({ armBrowserBackGuard: vi.fn(), noteMove: vi.fn(), deferBack: () => false }))

beforeEach(() => {
  openTestPage()
})

/**
 * Gives the page reached, or 'stays' when the step back was not handled and the host could leave.
 */
const back = () => (handleNavigationBack('ui') ? state.route : 'stays')

test('a step back leads where the reader came from, then up, then home, then nowhere', () => {
  for (const route of ['review-backlog', 'quick', 'display-settings', 'theme-settings']) navigateTo(route)
  expect([back(), back(), back(), back(), back()]).toEqual(['display-settings', 'quick', 'review-backlog', 'home', 'stays'])

  // Opened without a way that led there.
  Object.assign(state, { route: 'quick' })
  // The stack is used up and the earlier steps deleted their recorded parents, so the first answer
  // comes from the parent in the route's own row.
  expect([back(), back(), back()]).toEqual(['books', 'home', 'stays'])
})

test('a main page forgets the way, and no way grows without end', () => {
  // The two routes alternate because opening the current page again records nothing; 45 real steps
  // therefore meet the limit of 40, and the oldest five drop out.
  for (let i = 0; i < 45; i++) navigateTo(i % 2 ? 'quick' : 'review-backlog')
  expect(state.ui.routeStack).toHaveLength(40)
  expect(state.ui.routeContexts).toHaveLength(40)
  navigateTo('me')
  expect(state.ui.routeStack).toEqual([])
  expect(back()).toBe('home')
})

test('the selection of a page comes back with it', () => {
  navigateTo('quick')
  state.ui.personalWordbookId = 'book-1'
  navigateTo('review-backlog')
  // Cleared by hand, so the value can come back only from the context stored with the step.
  state.ui.personalWordbookId = null
  handleNavigationBack('ui')
  expect(state.ui.personalWordbookId).toBe('book-1')
})

test('a page that is refused leaves the reader and the page where they are', () => {
  const leave = vi.fn()
  features.pages.quick!.leave = leave
  navigateTo('quick')
  navigateTo('account-profile')
  expect(state.route).toBe('quick')
  // The guest is refused before leaveRoute runs, so the old page must not have been told to clean
  // up.
  expect(leave).not.toHaveBeenCalled()
  expect(document.querySelector('#modal h2')?.textContent).toBe('登录后可使用')
  // This step back is spent on closing the dialog, hence the same page.
  expect(back()).toBe('quick')
  navigateTo('no-such-page')
  expect(state.route).toBe('home')
  expect(leave).toHaveBeenCalledOnce()
})

test('a page can use the step back itself', () => {
  let open = true
  features.pages.quick!.back = () => {
    const used = open
    open = false
    return used
  }
  navigateTo('quick')
  expect([back(), back()]).toEqual(['quick', 'home'])
})

test('the study screen is left for the page where studying began', () => {
  Object.assign(state, { route: 'study' })
  state.study.originRoute = 'review-backlog'
  expect(back()).toBe('review-backlog')
})

test('what borrowed the study screen is asked for the way back before the study room has opened', () => {
  const exit = vi.fn()
  Object.assign(state, { route: 'word-coaching' })
  // The route to the exit of a borrowed screen calls nothing but exit, so the stub has no more
  // than that.
  lendStudyScreen({ exit } as unknown as StudyRun)
  Object.assign(state, { route: 'study' })
  back()
  expect(exit).toHaveBeenCalledOnce()
  endStudyPreviews()
})
