/*
 * Makes the clipboard refuse, so that `copyText` has to fall back on a selected field and the
 * browser's copy command.
 */
import { expect, test, vi } from 'vitest'
import { copyText } from './clipboard.ts'

test('a browser that keeps its clipboard to itself copies what is selected', async () => {
  vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValue(new DOMException('', 'NotAllowedError'))
  let copied: string | undefined
  const command = vi.spyOn(document, 'execCommand').mockImplementation(() => {
    // Read during the command, since the field is gone afterwards.
    copied = String(getSelection())
    return true
  })
  await copyText('a fox')
  expect(copied).toBe('a fox')
  command.mockReturnValue(false)
  await expect(copyText('a fox')).rejects.toThrow('复制失败，请重试')
  // The field goes even when the copy fails.
  expect(document.querySelector('textarea')).toBeNull()
})
