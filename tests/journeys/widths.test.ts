/*
 * Walks through the application's pages in a browser as a student, a teacher and an admin, and
 * gathers faults as lines of text, so that the one assertion at the end shows them together.
 * `visit` uses one browser page per account and takes each route through the same steps: enter it
 * in a wide window, read where its head stood, draw it again, then resize it and look for faults
 * at each width. `followHeads`, `redrawFaults` and `faults` run inside the browser, so they can't
 * use anything from this module; `heads` keeps its state there between the calls.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { type Route, routes } from '../../src/core/routes.ts'
import { type Account, ask, makeAccount } from '../support/accounts.ts'
import { goTo, settled, startPage } from '../support/page.ts'
import { whole } from '../support/whole.ts'

const site = startPage()

const PHONE = [390, 844]
const DESKTOP = [1280, 800]
/**
 * Pairs of width and height. Without `whole` just the phone and the desktop are tried; with it
 * there are five windows.
 */
const WIDTHS = whole ? [PHONE, [640, 900], [820, 1180], DESKTOP, [1920, 1080]] : [PHONE, DESKTOP]

/** Pages that show something only after it was chosen on another one. */
const CHOSEN: Partial<Record<Route, [from: Route, control: string]>> = {
  'grammar-learning-detail': ['grammar-learning', '[data-grammar-point]'],
  'grammar-learning-practice': ['grammar-learning-detail', '[data-action="grammar-start-practice"]'],
  'knowledge-class-detail': ['knowledge-class', '[data-knowledge-category]'],
  'knowledge-class-item': ['knowledge-class-detail', '[data-knowledge-item]'],
  'common-appendix-detail': ['common-appendices', '[data-appendix-category]'],
  'favorite-wordbook': ['favorites', '[data-action="open-personal-wordbook"]'],
  'student-detail': ['people', '[data-user-dashboard]'],
  'learning-records': ['student-detail', '[data-route="learning-records"]'],
  reports: ['student-detail', '[data-action="open-report-center"]'],
  'weekly-report': ['reports', '[data-report-tab="weekly"]'],
}

/**
 * `var` makes the name a property of `globalThis`; with `let` or `const`, `globalThis.heads` would
 * have no type.
 */
declare global {
  /** Where the page's head has stood since the last click, and how wide the page was. */
  var heads: Set<string>
}
/**
 * Each change below `#content` adds the title's rounded left edge and the content's width, such as
 * `24 of 1265`. The set swallows equal entries, so a head that stays put leaves one and a head
 * that moves leaves several. `#content` itself has to remain the same element, because the
 * observer hangs on it.
 */
function followHeads() {
  const content = document.getElementById('content')!
  globalThis.heads = new Set()
  new MutationObserver(() => {
    const title = content.querySelector('h1:not(.visually-hidden)')
    if (title) heads.add(`${Math.round(title.getBoundingClientRect().left)} of ${content.clientWidth}`)
  }).observe(content, { childList: true, subtree: true })
  // What the last page drew until then isn't the next one's.
  addEventListener('click', () => heads.clear(), true)
}

/**
 * Climbs `CHOSEN` until a route has no entry there, opens that one directly and clicks its way
 * back. `weekly-report` goes up over `reports` and `student-detail` to `people`. A circle in
 * `CHOSEN` would never end.
 */
async function enter(page: Page, route: Route): Promise<void> {
  const chosen = CHOSEN[route]
  if (chosen) {
    await enter(page, chosen[0])
    const control = page.locator(chosen[1]).first()
    // The control may be missing until a folded part is opened. `count()` doesn't wait, so one of
    // the two must be visible before it is asked. Just the first folded part is opened, so the
    // control has to be in that one.
    const folded = page.locator('#content [aria-expanded="false"]')
    await control.or(folded).first().waitFor()
    if (!(await control.count())) await folded.first().click()
    await control.click()
  } else {
    await goTo(page, route)
  }
  await settled(page)
}

/** What somebody would see at once: texts that are cut off, stick out or lie over each other, words broken in two, a page that slides sideways. */
function faults(): string[] {
  const { scrollWidth, clientWidth } = document.documentElement
  // One pixel is left for rounding: 1281 of 1280 passes, 1282 is reported.
  const found = scrollWidth > clientWidth + 1 ? [`slides sideways: ${scrollWidth} of ${clientWidth}`] : []
  const scrolls = (element: Element | null): boolean =>
    element !== null && (/auto|scroll/.test(getComputedStyle(element).overflowX) || scrolls(element.parentElement))
  /** Bars that stay while the page scrolls lie over it. */
  const stays = (element: Element | null): boolean =>
    element !== null && (/fixed|sticky|absolute/.test(getComputedStyle(element).position) || stays(element.parentElement))
  const texts: { says: string; box: DOMRect }[] = []
  /** Letters may stick out of their element at the side. Lines are higher than their letters, and may share that room. */
  const lettersOf = (element: Element) => {
    // Half of the line's spare height goes at the top and half at the bottom. With a font size of
    // 16 and a line height of 24, `room` is 4, and the box of a single line shrinks from 24 to 16.
    const { top, height } = element.getBoundingClientRect()
    const letters = document.createRange()
    letters.selectNodeContents(element)
    // Where the overflow is visible, the range measures the letters themselves. Otherwise letters
    // beyond the element aren't seen, so its own box counts.
    const { left, width } = (getComputedStyle(element).overflowX === 'visible' ? letters : element).getBoundingClientRect()
    const room =
      Math.max(0, Number.parseFloat(getComputedStyle(element).lineHeight) - Number.parseFloat(getComputedStyle(element).fontSize)) / 2
    return new DOMRect(left, top + room, width, height - 2 * room)
  }
  for (const element of document.querySelectorAll<HTMLElement>('#app *:not(svg *, .visually-hidden)')) {
    if (!element.checkVisibility({ visibilityProperty: true, contentVisibilityAuto: true })) continue
    const { overflowX, textOverflow } = getComputedStyle(element)
    const { left, right, width } = element.getBoundingClientRect()
    const says = `“${element.textContent?.trim().slice(0, 30)}”`
    // The quotation marks alone make a length of 2, so anything longer has text. Elements with
    // children are left out, or a text would be compared with its own ancestors.
    const isText = element.children.length === 0 && says.length > 2
    // An ellipsis shows the reader that something was shortened, so it doesn't count as cut off.
    if (isText && /hidden|clip/.test(overflowX) && textOverflow !== 'ellipsis' && element.scrollWidth > element.clientWidth + 1) {
      found.push(`${says} is cut off`)
    }
    if (isText && width > 0 && (left < -1 || right > innerWidth + 1) && !scrolls(element)) found.push(`${says} sticks out`)
    if (isText && !stays(element)) texts.push({ says, box: lettersOf(element) })
    for (const node of element.childNodes) {
      // Chinese characters and hyphens don't match, so a line may break there: `well-being` is
      // checked as `well` and `being`. An element looks at its own text nodes alone, which keeps a
      // word from being measured again for each ancestor.
      for (const word of node instanceof Text ? node.data.matchAll(/[\w.@']{3,}/g) : []) {
        const range = document.createRange()
        range.setStart(node, word.index)
        range.setEnd(node, word.index + word[0].length)
        const pieces = [...range.getClientRects()].filter(({ width }) => width > 0)
        const length = pieces.reduce((sum, { width }) => sum + width, 0)
        // A word on two lines gives pieces with different tops. That is a fault if the pieces
        // together are narrower than the element, since the word would have fitted on one line.
        if (new Set(pieces.map(({ top }) => Math.round(top))).size > 1 && length < element.clientWidth) found.push(`“${word[0]}” is broken`)
      }
    }
  }
  for (const [i, { says, box }] of texts.entries()) {
    for (const other of texts.slice(i + 1)) {
      // Boxes from 100 to 200 and from 197 to 300 share 200 - 197 = 3 pixels across, which is more
      // than the 2 allowed. Boxes that don't meet give a negative number. Both directions must
      // exceed their limit.
      const across = Math.min(box.right, other.box.right) - Math.max(box.left, other.box.left)
      const down = Math.min(box.bottom, other.box.bottom) - Math.max(box.top, other.box.top)
      if (across > 2 && down > 6) found.push(`${says} and ${other.says} lie over each other`)
    }
  }
  return [...new Set(found)]
}

/**
 * Draws the page again, and once more from scratch, and tells what is no longer as it was. What somebody has typed and opened stays only the
 * first time.
 */
async function redrawFaults(): Promise<string[]> {
  const content = document.getElementById('content')!
  // The button hangs in `#app` and not in `#content`, so `look` doesn't list it and emptying the
  // content doesn't remove it before the second click.
  const button = Object.assign(document.createElement('button'), { hidden: true })
  button.dataset.action = 'retry-page'
  document.getElementById('app')!.append(button)
  const isField = (part: Element) => part.matches('input:not([type="file"]), textarea, select')
  /** Each part with all that it shows. What the browser measures first comes a frame later. */
  const look = () =>
    [...content.querySelectorAll<HTMLInputElement & HTMLDetailsElement>('*')].map(part => {
      // `value` and `open` are compared as properties in `state`: a field's `value` attribute
      // doesn't follow what is typed.
      const names = part.getAttributeNames().filter(name => !['style', 'value', 'open'].includes(name))
      const text = [...part.childNodes].map(node => (node instanceof Text && !isField(part) ? node.data.trim() : '')).join('')
      const state = [part.disabled, part.open, isField(part) && part.value, part.checked]
      return `<${[part.localName, ...names.map(name => `${name}="${part.getAttribute(name)}"`).sort()].join(' ')}>${text} ${state}`
    })
  // Compares by content, not by position: parts that merely change places, or equal parts whose
  // number changes, make no difference here.
  const differences = (before: string[], now: string[]) => [
    ...before.filter(line => !now.includes(line)).map(line => `lost ${line}`),
    ...now.filter(line => !before.includes(line)).map(line => `got ${line}`),
  ]
  const asDrawn = look()
  for (const field of content.querySelectorAll<HTMLInputElement>('input:is(:not([type]), [type="text"]), textarea')) field.value += ' typed'
  for (const list of content.querySelectorAll('details')) list.open = !list.open
  // The first round is measured against this state, with typed text and toggled details. It is
  // compared in the same task as the click, so a redraw that finishes later counts as a fault.
  const asLeft = look()
  button.click()
  const found = differences(asLeft, look()).map(line => `again: ${line}`)
  content.replaceChildren()
  button.click()
  let late = differences(asDrawn, look())
  // The second round is measured against `asDrawn`, from before the typing, and may take up to 40
  // × 50 ms, two seconds, until nothing differs.
  for (let tries = 0; late.length > 0 && tries < 40; tries++) {
    await new Promise(resolve => setTimeout(resolve, 50))
    late = differences(asDrawn, look())
  }
  button.remove()
  return [...found, ...late.map(line => `from scratch: ${line}`)].slice(0, 4)
}

/** Opens every page of an account at every width, in the dark and with the largest text. */
async function visit(account: Account, pages: readonly Route[]) {
  const page = await site.open({ viewport: { width: 1280, height: 800 }, account })
  await page.locator('#bottomNav button').first().waitFor()
  await page.evaluate(followHeads)
  await page.evaluate(() => {
    document.documentElement.dataset.theme = 'night-study'
    document.documentElement.style.setProperty('--app-text-scale', '1.2')
  })
  const seen: string[] = []
  for (const route of pages) {
    // The route before this one ended at the last of `WIDTHS`. Each route is entered at the same
    // width, so the places of its head can be compared.
    await page.setViewportSize({ width: 1280, height: 800 })
    await enter(page, route)
    // Must be read before `redrawFaults`: its clicks run through the listener that clears `heads`.
    const places = await page.evaluate(() => [...heads])
    if (places.length > 1) seen.push(`${route} moves its head: ${places.join(', ')}`)
    seen.push(...(await page.evaluate(redrawFaults)).map(fault => `${route}, drawn ${fault}`))
    for (const [width, height] of WIDTHS) {
      await page.setViewportSize({ width, height })
      seen.push(...(await page.evaluate(faults)).map(fault => `${route} at ${width}: ${fault}`))
    }
  }
  await page.context().close()
  return seen
}

test('every page fits into every window, and stays as it is when it is drawn again', async () => {
  const teacher = await makeAccount('teacher')
  const student = await makeAccount('student', { displayName: 'Alexandra Montgomery-Featherstonehaugh', teacher })
  for (const word of ['institutionalization', 'counterproductive', 'internationally']) {
    const body = {
      content_type: 'word',
      target_key: word,
      display_text: word,
      meaning_zh: 'n. 制度化；机构化；使（某人）适应机构生活',
      action: 'add',
      operation_id: crypto.randomUUID(),
    }
    await ask(student, '/functions/v1/private-library/v1/favorites/membership', { method: 'PUT', body })
  }
  // Ten dates in UTC, from today back to nine days ago.
  const days = Array.from({ length: 10 }, (_, i) => new Date(Date.now() - i * 86_400_000).toISOString().slice(0, 10))
  const studied = { user_id: student.id, target_new: 25, new_words: 25, reviewed_words: 148, correct_answers: 210, wrong_answers: 13 }
  // One row per day. 36,300 seconds are 10 hours and 5 minutes, so the pages have to find room for
  // large numbers too.
  await ask('service', '/rest/v1/study_daily', { body: days.map(study_date => ({ ...studied, study_date, study_seconds: 36_300 })) })
  // These lead a student elsewhere.
  const others = ['student-detail', 'learning-records', 'reports', 'weekly-report', 'user-wordbook']
  // Taken from `routes` itself, so a new route is visited as a student without being added here.
  const all = (Object.keys(routes) as Route[]).filter(route => !others.includes(route))
  const seen = await Promise.all([
    visit(student, all),
    visit(teacher, ['people', 'student-detail', 'learning-records', 'reports', 'weekly-report', 'teacher-dictations', 'word-coaching']),
    visit(await makeAccount('admin'), ['people', 'word-corrections', 'admin-ai-config']),
  ])
  expect(seen.flat()).toEqual([])
})
