/*
 * Pins down which base words are looked up for a word from a text, and in which order.
 */
import { expect, it } from 'vitest'
import { exampleLookupVariants } from './word-forms.ts'

it.each([
  ['went', 'went go'],
  ['stopped', 'stopped stopp stop stoppe'],
  ['Studies', 'studies study studi studie'],
  ['having', 'having have hav'],
  ['has', 'has have'],
  ['being', 'being be'],
  ['read', 'read'],
  ['came', 'came come'],
  ['better', 'better good well'],
  ['understood', 'understood understand'],
  ['policemen', 'policemen policeman'],
  ['using', 'using use'],
  ['It’s', "it's"],
  ['teacher’s', "teacher's teacher"],
  ['well-known', 'well-known'],
  ['cafe\u0301', 'café cafe'],
  ['résumés', 'résumés resumes resum resume'],
  [' ', ''],
])('%s may stand for %s', (word, variants) => {
  // The joined string compares the order as well; a blank word has to give an empty list.
  expect(exampleLookupVariants(word).join(' ')).toBe(variants)
})
