/*
 * Checks which requests answerFor takes on and under which kind, by folding each answer into a
 * text such as "kept icon.svg", or null where the request goes its usual way.
 */
import { expect, test } from 'vitest'
import { answerFor } from './shell-rules.ts'

/**
 * The digests can stay empty because answerFor looks only at the paths.
 */
const files = Object.fromEntries(
  ['index.html', 'answers.html', 'configuration.js', 'icon.svg', 'assets/study-1.js', 'Quillora_grammar_content.json'].map(path => [
    path,
    '',
  ]),
)

test('answers only for the files of the application, and only to those who could read them anyway', () => {
  const answer = (path: string, mode = 'cors', headers = {}, method = 'GET') => {
    // A plain object stands in for the request, since the Request constructor refuses the mode
    // "navigate".
    const request = { method, mode, url: new URL(path, 'https://q.example/app/').href, headers: new Headers(headers) } as Request
    const found = answerFor(request, 'https://q.example/app/', { build: '', files })
    return found && `${found.kind} ${found.path}`
  }
  const page = (path: string) => answer(path, 'navigate')
  for (const path of ['./', 'index.html', 'books', '#dictation=code']) expect(page(path)).toBe('page index.html')
  for (const path of ['answers.html#code', 'answers#code']) expect(page(path)).toBe('page answers.html')
  // In turn: a query, a document not in the list, a name with a dot, a backend path, and an
  // address above the scope, as "/" resolves to the root and not to /app/.
  for (const path of ['?token=1', 'gone.html', 'manifest.webmanifest', 'functions/v1/dictation-answer', '/']) expect(page(path)).toBeNull()

  expect(answer('icon.svg')).toBe('kept icon.svg')
  // Not in the list, but the assets/ prefix is enough.
  expect(answer('assets/of-an-earlier-build.js')).toBe('kept assets/of-an-earlier-build.js')
  for (const path of ['configuration.js', 'Quillora_grammar_content.json']) expect(answer(path)).toBe(`renewed ${path}`)
  for (const path of ['icon.svg?refresh=1', 'other.svg', 'rest/v1/words', 'https://other.example/app/icon.svg'])
    expect(answer(path)).toBeNull()
  expect(answer('icon.svg', 'cors', { authorization: 'Bearer x' })).toBeNull()
  expect(answer('icon.svg', 'cors', {}, 'HEAD')).toBeNull()
})
