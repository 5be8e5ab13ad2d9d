/*
 * Runs the card's command lists against real DOM events in a browser. One test takes a learner
 * from a new session to the item card while the request for word details is rejected, then presses
 * the retry button until an answer arrives. The other only matches clicks against the answer
 * commands and runs none of them.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { getWordStudyDetails } from '../../cloud/content.ts'
import type { WordStudyDetails } from '../../cloud/content-rows.ts'
import { match } from '../../core/commands.ts'
import { addRoom } from '../../core/rooms.ts'
import { enterItemStudy } from '../advance.ts'
import { beginStudySession } from '../begin.ts'
import * as room from '../room.ts'
import { openLearner, tap } from '../study.fixture.ts'
import { studyAnswerCommands, studyCardCommands } from './commands.ts'

// With `spy` the module keeps its real functions, and the test replaces just the answer of
// `getWordStudyDetails`.
vi.mock('../../cloud/content.ts', { spy: true })

afterEach(() => {
  vi.resetAllMocks()
})

it("offers to read a word's details again as often as it fails", async () => {
  const asked = vi.mocked(getWordStudyDetails).mockRejectedValue(new Error('offline'))
  await openLearner()
  addRoom('study', room)
  document.body.addEventListener('click', event => {
    const found = match(studyCardCommands, event)
    found?.command.run(found.element, event)
  })
  await beginStudySession('new')
  await tap(false)
  enterItemStudy()
  // `:enabled` makes this null both when the button is absent and when it is busy.
  const retry = () => document.querySelector<HTMLButtonElement>('[data-action="retry-word-details"]:enabled')
  for (let tries = 0; tries < 3; tries++) {
    await vi.waitFor(() => expect(retry()).not.toBeNull())
    retry()?.click()
    // No await stands between click and check: `retryDetails` must make the button busy before its
    // first await.
    expect(retry()).toBeNull()
  }
  await vi.waitFor(() => expect(retry()).not.toBeNull())
  const phrases = [{ word_id: 'word-0', phrase_id: '1', display: 'by the way', meaning_zh: '顺便说', book_names: [] as string[] }]
  asked.mockResolvedValue({
    phrases,
    inflections: [],
    derivations: [],
    families: [],
    examples: [],
    senses: [],
  } as unknown as WordStudyDetails)
  retry()?.click()
  await vi.waitFor(() => expect(document.querySelector('.item-study-panel')?.textContent).toContain('by the way'))
})

it('takes a double tap for one', () => {
  document.body.innerHTML =
    '<main id="content"></main><button data-action="next-study-item"></button><button data-study-option="word-1"></button>'
  // Dispatching comes first because it sets the event's target, which `match` needs.
  const press = (selector: string, clientY: number, pointerType = 'touch') => {
    const event = new PointerEvent('click', { bubbles: true, pointerType, clientY })
    document.querySelector(selector)?.dispatchEvent(event)
    return match(studyAnswerCommands, event) !== undefined
  }
  const next = '[data-action]'
  const option = '[data-study-option]'
  // The option at 790 is refused so close after the tap at 800, and so is the repeat at 600. The
  // same place passes with an empty pointer type.
  expect([press(next, 800), press(option, 790), press(option, 600), press(option, 600), press(option, 600, '')]).toEqual([
    true,
    false,
    true,
    false,
    true,
  ])
})
