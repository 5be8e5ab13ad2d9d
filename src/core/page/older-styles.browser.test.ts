/*
 * Compares the selectors that adaptStyles rewrites with the browser's own :has(), before and after
 * the page changes, so it needs a browser that supports :has() itself. It also checks the
 * replacements for newer units and colours.
 */
import { expect, test, vi } from 'vitest'
import { html, put } from '../markup.ts'

const SELECTORS = [
  'div:has(> .bar:not([hidden]))',
  'div:has(> .bar:not([hidden])):has(.deep, em) > i',
  'section:not(:has(i))',
  'p:has(+ i)',
  'p:has(~ i, ~ em)',
  'div:has(section > .deep)',
  'div:has(> section > .deep)',
  'label:has(:checked)',
]

test('a browser without :has() finds the same elements, also when they change', async () => {
  put(
    document.body,
    html`<div><nav class="bar"></nav><i></i><section><b class="deep"></b></section></div>
      <div><nav class="bar" hidden></nav><p></p><p></p><i></i><section><i></i></section></div><label><input type="checkbox"></label>`,
  )
  // Each selector gets a rule of its own, so rule i belongs to selector i and the .a rule comes
  // last.
  const sheet = `${SELECTORS.join('{color:red}')}{color:red}.a{inline-size:50cqi;block-size:10dvh;color:color-mix(in oklab,var(--a),red 14%)}`
  const link = document.createElement('link')
  link.rel = 'stylesheet'
  link.href = `data:text/css,${encodeURIComponent(sheet)}`
  document.head.append(link)
  const supports = vi.spyOn(CSS, 'supports').mockReturnValue(false)
  // Imported after the mock is in place, so a check made while the module loads would also see an
  // old browser.
  await (await import('./older-styles.ts')).adaptStyles()
  supports.mockRestore()

  const rules = [...(link.nextElementSibling as HTMLStyleElement).sheet!.cssRules] as CSSStyleRule[]
  const same = () => {
    for (const [i, selector] of SELECTORS.entries()) {
      expect([...document.querySelectorAll(rules[i].selectorText)], selector).toEqual([...document.querySelectorAll(selector)])
    }
  }
  same()
  document.querySelector('input')!.click()
  // Swaps the two bars: with the em added below, the i in the second div starts to match the
  // second selector and the one in the first div stops.
  for (const bar of document.querySelectorAll('.bar')) bar.toggleAttribute('hidden')
  document.querySelector('p')!.after(document.createElement('em'))
  // Changes are heard of before anything is painted.
  await Promise.resolve()
  same()
  // Unchanged selectors would pass the comparison by themselves; the marks show that the rewriting
  // took place.
  expect(document.querySelectorAll('[has]').length).toBeGreaterThan(3)
  expect(rules.at(-1)!.style.cssText).toBe('inline-size: calc(50*var(--cqi,4px)); block-size: 10vh; color: var(--a);')
})
