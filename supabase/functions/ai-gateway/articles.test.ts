/*
 * Builds an aligned translation job from a short Chinese text, answers it in place of a model and
 * reads the result back. No request is sent.
 */
import { expect, test } from 'vitest'
import { articleJob } from './articles.ts'

/** What becomes of an answer in which each sentence is translated so. */
function read(translation: (number: string) => string) {
  // With line breaks as borders these are two paragraphs of one sentence each, numbered 1 and 2.
  const { job } = articleJob({ content: '“走！”他说。\n他走了。', target_language: 'en', alignment: 'sentence-v1', line_breaks: true })
  const { sentences } = JSON.parse(String(job.question.messages[1]!.content)).input as { sentences: Record<string, string> }
  const text = JSON.stringify(Object.fromEntries(Object.keys(sentences).map(number => [number, translation(number)])))
  return job.read({ text, end: 'stop' } as Parameters<typeof job.read>[0], { provider: '', model: '' }).content
}

test('a translated sentence stays on one line, as lines can be paragraphs', () => {
  expect(read(number => `Line\n${number}.`).split('\n')).toHaveLength(2)
})

test('an answer of spaces is refused before anybody has waited for it', () => {
  const started = performance.now()
  // Two translations of 200,002 characters are far beyond the 24,000 that isTranslation allows.
  expect(() => read(() => `a${' '.repeat(200_000)}b`)).toThrow('未返回完整逐句对照译文')
  expect(performance.now() - started).toBeLessThan(5000)
})
