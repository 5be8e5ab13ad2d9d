/*
 * Checks how questions are made from small invented lessons and how typed answers are judged. The
 * expected options are written out in full, so a change to the order of affixes, the misspelling
 * or the turning of options shows up here.
 */
import { expect, test } from 'vitest'
import { affixesOf, type Formation, isRight, mixedQuizzes, spellingQuizzes } from './word-formation-quiz.ts'

/**
 * Reads “use>usable” as base and derived word, with pairs parted by blanks. Meanings stay empty,
 * so questions fall back to their general wording.
 */
const item = (title: string, pairs: string, type = '', id = title): Formation => ({
  id,
  title,
  type,
  examples: pairs.split(' ').map(pair => {
    const [from, to] = pair.split('>')
    return { from, to, meaning: '', explanation: '' }
  }),
})

test('an item’s affixes are those of its title and its id', () => {
  expect(affixesOf(item('-able / -ible', 'use>usable', '', 'suffix_adj_able'))).toEqual(['able', 'ible'])
})

// For “careful” the affix “less” would make “careless”, which is right elsewhere, so it is
// misspelled as “carelesss”. “carable” is no known word and stays.
test('the wrong options are the same base with the other affixes, and no word that is right somewhere', () => {
  const items = [item('-ful', 'care>careful hope>hopeful'), item('-less', 'care>careless'), item('-able', 'wash>washable')]
  const quizzes = mixedQuizzes(items, 'category', ['ness', 'ment'])
  expect(quizzes.map(({ options }) => options.join(' '))).toEqual([
    'careful carable carelesss careness',
    'hopable hopeless hopeness hopeful',
    'careiful careness careless carable',
    'washness washable washful washless',
  ])
  // The options are turned by the question's index modulo 4, which moves the right one from place
  // 0 to 3, 2 and 1.
  expect(quizzes.map(({ options, answer }) => options.indexOf(answer))).toEqual([0, 3, 2, 1])
  expect(quizzes[0]).toMatchObject({ id: 'category-1', source: 'category:-ful', question: 'care → 请选择正确的构词结果' })
})

test('prefixes stand before the base, roots in the place of the root', () => {
  const prefixes = ['un', 'dis', 'mis', 'pre'].map((title, at) =>
    item(title, ['fair>unfair', 'like>dislike', 'use>misuse', 'pay>prepay'][at], 'prefix'),
  )
  expect(mixedQuizzes(prefixes, 'p')[0].options).toEqual(['unfair', 'disfair', 'misfair', 'prefair'])
  const roots = ['port', 'dict', 'duct', 'tract'].map((title, at) =>
    item(title, ['port>import', 'dict>predict', 'duct>product', 'tract>attract'][at], 'root'),
  )
  expect(mixedQuizzes(roots, 'r')[0].options).toEqual(['import', 'imdict', 'imduct', 'imtract'])
})

test.each([
  ['coworker', 'co-worker', true],
  ['modernize', 'Modernise', true],
  ['modernize', 'modernice', false],
])('“%s” may be typed as “%s”: %s', (answer, given, right) => expect(isRight({ type: 'spelling_input', answer }, given)).toBe(right))

// With no other affix to use, all three wrong options are misspellings of the answer: “carefful”,
// “carefull” and “careeful”.
test('there are always four different options, also without any other affix', () => {
  const [quiz] = mixedQuizzes([item('-ful', 'care>careful')], 'category')
  expect(new Set(quiz.options).size).toBe(4)
  expect(spellingQuizzes(item('-ful', 'care>careful'))).toMatchObject([{ id: 'example-1', answer: 'careful', from: 'care' }])
})
