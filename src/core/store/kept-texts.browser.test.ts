/*
 * Simulates a crash by putting an earlier copy of localStorage back over newer writes, then checks
 * which texts the database returns.
 */
import { expect, it, vi } from 'vitest'
import { keepText, restoreTexts } from './kept-texts.ts'

it('brings back what a browser that crashed had not written to the disk, and nothing older than what is there', async () => {
  keepText('ann', 'run:ann', 'first')
  const onDisk = { ...localStorage }
  keepText('ann', 'run:ann', 'second')
  keepText('ann', 'stars:ann', 'both')
  keepText('bob', 'run:bob', 'his')
  localStorage.clear()
  Object.assign(localStorage, onDisk)
  await vi.waitFor(async () => {
    await restoreTexts('ann')
    expect([localStorage['run:ann'], localStorage['stars:ann'], localStorage['run:bob']]).toEqual(['second', 'both', undefined])
  })

  // This one was closed before its copy was there.
  localStorage['run:ann'] = 'third'
  // The last restore moved the stamp up to the newest copy's time, so no copy counts as newer now.
  await restoreTexts('ann')
  expect(localStorage['run:ann']).toBe('third')
})
