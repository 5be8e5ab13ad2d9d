/*
 * Checks conventions of the code under `src/` by searching its text with regular expressions,
 * without running it. The files are read once and shared by the tests, which gather the offenders
 * and compare them with an empty list, so that a failure names them all.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'

/** The rooms of `src/`, lowest first: code imports from its own room and from lower ones. */
const ROOMS = [
  'engine',
  'cloud',
  'core',
  'learning',
  'private_library',
  'library',
  'study',
  'sync',
  'dictionary',
  'courses',
  'practice',
  'articles',
  'dictation',
  'classroom',
  'account',
  'platform',
  'teaching',
  'assistant',
  'app',
]

/** These name types of higher rooms: the calls upward, the rooms' doors and what `state` keeps for them. */
const LOOK_UP = ['core/features.ts', 'core/rooms.ts', 'core/state.ts']

/** Tests, their fixtures and measurements may start the whole application. */
const forTests = (name: string) => /\.(test|fixture|bench)\.ts$|\.bench-page\.ts$/.test(name)

/**
 * The path is relative, so the tests must start in the project's root. Backslashes become slashes
 * because rooms are split off at `/`.
 */
const sources = readdirSync('src', { recursive: true, encoding: 'utf8' })
  .map(name => name.replaceAll('\\', '/'))
  .filter(name => name.endsWith('.ts') && !forTests(name))
  .map(file => ({ file, text: readFileSync(`src/${file}`, 'utf8') }))

test('no room imports from a higher one', () => {
  const wrong: string[] = []
  for (const { file, text } of sources) {
    // A file directly in `src/` yields its own name here and is reported as having no room.
    const room = file.split('/')[0]
    if (!ROOMS.includes(room)) wrong.push(`src/${file}: no such room`)
    for (const [statement, , target] of text.matchAll(/(?:^|\n)\s*(import|export)\b[^'"\n;]*(?:\{[^}]*\}[^'"\n;]*)?['"](\.[^'"]+)['"]/g)) {
      if (LOOK_UP.includes(file) && /^\s*import type\b/.test(statement)) continue
      // From `study/advance.ts`, `../core/page/render.ts` resolves to `/core/page/render.ts`,
      // hence `core`: 2 against 6 for `study`, which is allowed.
      const other = new URL(target, `file:///${file}`).pathname.split('/')[1]
      if (ROOMS.indexOf(other) > ROOMS.indexOf(room)) wrong.push(`src/${file} imports ${target}`)
    }
    for (const [, target] of text.matchAll(/\bimport\(\s*['"](\.[^'"]+)['"]\s*\)/g)) {
      // The pattern also matches `typeof import(...)`, which loads nothing; the exemption covers
      // the listed files alone.
      if (LOOK_UP.includes(file) && text.includes(`typeof import('${target}')`)) continue
      const other = new URL(target, `file:///${file}`).pathname.split('/')[1]
      if (ROOMS.indexOf(other) > ROOMS.indexOf(room)) wrong.push(`src/${file} loads ${target}`)
    }
  }
  expect(wrong).toEqual([])
})

test('every page, every set of commands and every tool of the assistant is handed on to where it is looked for', () => {
  const forgotten: string[] = []
  for (const { file, text } of sources) {
    for (const [, name] of text.matchAll(/^export const (\w+)(?:: (?:Page|Command)\b| = tool\()/gm)) {
      const named = new RegExp(`\\b${name}\\b`)
      // A mention as a whole word anywhere in another file is enough, even in a comment.
      if (!sources.some(other => other.file !== file && named.test(other.text))) forgotten.push(`src/${file}: ${name}`)
    }
  }
  expect(forgotten).toEqual([])
})

test('no selector of the code is unknown to older browsers: asked for it, they fail', () => {
  // Finds `:has(` just where it follows the call or `on: ` on the same line.
  const asksWithHas = /(\b(querySelector(All)?|closest|matches)\(|\bon: )[^\n]*:has\(/
  expect(sources.filter(({ text }) => asksWithHas.test(text)).map(({ file }) => file)).toEqual([])
})
