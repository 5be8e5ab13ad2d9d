import { expect, test } from 'vitest'
import { meaningMarkup } from './meanings.ts'

test('nobody waits for a meaning, whatever somebody has written into it', () => {
  // With two ways for each label, or each line, these would take hours.
  expect(meaningMarkup(`${'n. '.repeat(60)}中\u2028`).text).toContain('中')
  expect(meaningMarkup(`中${'\n'.repeat(1000).repeat(3)}文`).text).toBe('<span>中</span><span>文</span>')
})
