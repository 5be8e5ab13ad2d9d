import { expect, test } from 'vitest'
import { articleJob } from './articles.ts'

test('a translated sentence stays on one line, as lines can be paragraphs', () => {
  const { job } = articleJob({ content: '“走！”他说。\n他走了。', target_language: 'en', alignment: 'sentence-v1', line_breaks: true })
  const { sentences } = JSON.parse(String(job.question.messages[1]!.content)).input as { sentences: Record<string, string> }
  const text = JSON.stringify(Object.fromEntries(Object.keys(sentences).map(number => [number, `Line\n${number}.`])))
  const { content } = job.read({ text, end: 'stop' } as Parameters<typeof job.read>[0], { provider: '', model: '' })
  expect(content.split('\n')).toHaveLength(2)
})
