/*
 * Checks the markup made from replies as strings, without a browser: which marks format, which
 * stay text, and that long input is read quickly.
 */
import { expect, test } from 'vitest'
import { replyMarkup } from './reply-markup.ts'

/**
 * `contentReply` is what turns formatting on; without it the text would go through `replyText`.
 */
const reply = (content: string) => replyMarkup({ role: 'assistant', content, contentReply: true }).text

const HEAD = '<div class="ai-assistant-reply-table"><table><thead><tr><th scope="col">词</th><th scope="col">义</th></tr></thead><tbody>'

test.each([
  ['a **b** __c__ *d* `*e*` **', 'a <strong>b</strong> <strong>c</strong> <em>d</em> <code>*e*</code> '],
  ['***x***', 'x'],
  ['I ___ your gift. He (__1__) his (__2__)\n____\nA __ b __ c', 'I ___ your gift. He (__1__) his (__2__)\n____\nA __ b __ c'],
  ['<img src=x onerror=alert(1)> `<b>`', '&lt;img src=x onerror=alert(1)&gt; <code>&lt;b&gt;</code>'],
  // Nothing leads or reaches outside.
  ['![图](https://a.example/x.png) [b](javascript:x)', '![图](https://a.example/x.png) [b](javascript:x)'],
  ['###### A b ##\r\n#c', '<h2 class="ai-assistant-reply-heading">A b</h2>\n#c'],
  ['a\n---\n\n****\n- b', 'a\n\nb'],
  ['``` ts\n**a** <b>\n\n```\nc', '<pre class="ai-assistant-reply-code"><code>**a** &lt;b&gt;\n</code></pre>\nc'],
  ['~~~\n```\na', '<pre class="ai-assistant-reply-code"><code>```\na</code></pre>'],
  [
    '| 词 | 义 |\n|---|:---:|\n| a \\| b | `x|y` |\n丨c丨**d**丨\n| 1 | 2 | 3 |',
    `${HEAD}<tr><td>a | b</td><td><code>x|y</code></td></tr><tr><td>c</td><td><strong>d</strong></td></tr></tbody></table></div>\n1 · 2 · 3`,
  ],
  ['| 词 | 义 |', '词 · 义'],
])('%s', (content, expected) => {
  // In "***x***" no pair of marks fits, so each run of asterisks is dropped and "x" remains.
  expect(reply(content)).toBe(expected)
})

test('only a reply in the model’s own words is formatted', () => {
  expect(replyMarkup({ role: 'user', content: '**a** <b>' }).text).toBe('**a** &lt;b&gt;')
  expect(replyMarkup({ role: 'assistant', content: '**已保存** id: 3f2a-11' }).text).toBe('已保存')
})

test('a long reply of nothing but marks takes no time', () => {
  const begun = process.cpuUsage()
  // Each text has about 64,000 signs. `repeat` cuts fractions off, so " | " comes 21,333 times.
  for (const mark of ['`', '*', '_', '|', '# ', ' #', '~~~\n', '`a', '\\|', '* a', ' | ']) reply(mark.repeat(64_000 / mark.length))
  // `cpuUsage` counts microseconds, so this allows 3 seconds for all the marks together. Processor
  // time is measured because waiting for other programs doesn't add to it.
  expect(process.cpuUsage(begun).user / 1000).toBeLessThan(3000)
})
