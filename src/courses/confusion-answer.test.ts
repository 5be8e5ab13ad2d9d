/*
 * Checks which word of a group a right answer is traced back to, each row giving the group, the
 * options, the answer and the expected word.
 */
import { expect, test } from 'vitest'
import { memberOf } from './confusion-answer.ts'

test.each([
  ['cloth, clothes', 'cloth | clothes', 'clothes', 'clothes'],
  ['find, found', 'found | founded', 'found', 'find'],
  ['find, found', 'find | found', 'found', 'found'],
  ['carry on, carry out', 'carried on | carried out', 'carried out', 'carry out'],
  ['late, lately, later', 'late | lately | later', 'late', 'late'],
])('of %s, with the options %s, “%s” is “%s”', (words, options, answer, member) => {
  // Only `word` counts in the lookup; the other fields are blank to complete the shape.
  const group = { id: '', summary: '', words: words.split(', ').map(word => ({ word, pos: '', meaning: '', tip: '' })) }
  expect(memberOf({ group, options: options.split(' | '), acceptedAnswers: [answer] })?.word).toBe(member)
})
