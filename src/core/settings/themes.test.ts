/*
 * Reads the stylesheet as text and checks that the block of each theme declares at least the
 * custom properties that clear-blue declares; their values are not compared.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { APP_THEMES } from './themes.ts'

test('every theme has all colours in styles/tokens.css', () => {
  const css = readFileSync('src/styles/tokens.css', 'utf8')
  const coloursOf = (theme: string) => {
    const [, palette = ''] = css.split(`[data-theme="${theme}"] {`)
    // A theme without a block gives null here, and the comparison fails.
    return palette.split('}')[0]!.match(/--[\w-]+(?=:)/g)
  }
  const all = coloursOf('clear-blue')
  for (const theme of Object.keys(APP_THEMES)) expect(coloursOf(theme), theme).toEqual(expect.arrayContaining(all!))
})
