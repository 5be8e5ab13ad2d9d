/*
 * Tests the course texts in two ways: short made-up texts go through the readers and the question
 * check, and the real content goes through the generators, whose JSON is parsed again. The refusal
 * tests give each reader a text with a mistake and look for a piece of the reason it reports, so
 * rewording a reason in a reader can break a test here. The tests of the real content hold lower
 * bounds on its size and check that ids, categories and quiz options agree with each other.
 */
import { expect, test } from 'vitest'
import { GRAMMAR_CATEGORIES } from '../../../src/courses/grammar-categories.ts'
import { mixedQuizzes } from '../../../src/courses/word-formation-quiz.ts'
import { readText } from '../texts.ts'
import appendices, { readAppendix } from './appendices.ts'
import confusions, { index, readConfusions } from './confusions.ts'
import grammar, { catalog, questions, readPoints } from './grammar.ts'
import materials, { rare, readMaterials } from './materials.ts'
import { checkQuestion, placeOptions, type Question, readQuestionLine } from './questions.ts'
import wordFormation, { readCategories } from './word-formation.ts'

/**
 * Reads the text to its end before checking, because the answers and the reason of a question
 * stand on the lines below its stem. The result joins the reasons of both steps; an empty string
 * means that nothing was refused.
 */
const asked = (text: string) => {
  const read: Question[] = []
  const faults: string[] = []
  for (const line of text.split('\n')) readQuestionLine(read, line, reason => faults.push(reason))
  for (const question of read) checkQuestion(question, reason => faults.push(reason))
  return faults.join('; ')
}

/**
 * A valid question from which most cases are made by replacing one piece. With “Women.” in place
 * of “womans”, for instance, two answers become the same, since they are compared without capitals
 * and closing marks.
 */
const women = '? Two ___ came.\n= women\n- woman | womans\n! 复数是 women。'
test.each([
  [women, ''],
  ['? He ___ (go) home.\n= went | did go\n! 过去式。', ''],
  [women.replace('womans', 'Women.'), 'two answers are the same'],
  [women.replace('= women', '= women | wimmin'), 'one right option'],
  [women.replace('Two ___ came', 'A ___ came').replace('woman |', 'aunt |'), 'tells the answer'],
  [women.replace('Two ___ came', '___ came'), 'begins with a capital'],
  [women.replace('___', '____'), 'a blank is'],
  [women.replace(/\n!.*/, ''), 'says why'],
  ["? He ___ (not, go) home.\n= didn't go\n! 过去式。", 'apostrophe'],
])('a question that can’t be right is refused: %#', (text, reason) => {
  expect(asked(text)).toContain(reason)
  // Every string contains the empty one, so the line above proves nothing for the valid cases;
  // this one makes them fail when anything is refused.
  expect(asked(text) === '').toBe(reason === '')
})

test.each([
  [() => readPoints('# 名词与代词\n== a | 初中 | 题目\n* 规则 | 说明。').faults, 'no example'],
  [() => readConfusions('affect v. 影响 | 动词\neffect n. 影响 | 名词\n? It ___ me.\n= effects\n- infects\n! 错。').faults, 'is no form'],
  [() => readCategories('# prefix 前缀 | 说明。\n== un- 不\n> happy 高兴的 → dishappy 不高兴的').faults, "isn't made with"],
  [() => readCategories('# root 词根 | 说明。\n== spect 看\n> inspect 检查 = im- 向里 + spect 看').faults, "parts don't make"],
  [() => readAppendix('a', '# 表\n## 一\n| 原形 | 过去式 | 过去分词 |\n| go | goed | gone |').faults, 'no forms of “go”'],
  [() => readMaterials('abandon\n> 放弃 | He left. | 他走了。', true).faults, 'is no rare sense'],
])('a text that can’t be right is refused: %#', (read, reason) => {
  // Other faults may stand beside the expected one: the first text, for example, also has fewer
  // than 8 questions.
  expect(read().map(fault => fault.reason)).toContainEqual(expect.stringContaining(reason))
})

test('new questions at the end leave the options of the others as they were', () => {
  const all = Array.from({ length: 8 }, (_, at) => ({ stem: '', right: [`r${at}`], wrong: ['a', 'b', 'c'], why: '' }))
  const placed = placeOptions(all, 'seed')
  // Five questions end inside the second round of four places, so this also covers a round that is
  // cut short.
  expect(placeOptions(all.slice(0, 5), 'seed')).toEqual(placed.slice(0, 5))
  const places = placed.map((options, at) => options.indexOf(`r${at}`))
  // Eight questions with four options each make two full rounds, and a round uses each place once.
  expect(places.toSorted()).toEqual([0, 0, 1, 1, 2, 2, 3, 3])
})

test('the courses are whole and large enough', () => {
  const points = JSON.parse(grammar()).knowledge_points
  const { stages } = JSON.parse(catalog())
  expect(points.length).toBeGreaterThanOrEqual(60)
  // Comparing sets works both ways: a category without points fails, and so does a point in an
  // unknown category.
  expect(new Set([...stages.junior, ...stages.senior].map(({ category }) => category))).toEqual(new Set(GRAMMAR_CATEGORIES))
  const ids = new Set(
    questions()
      .trim()
      .split('\n')
      .map(line => JSON.parse(line).id),
  )
  for (const { question_ids } of points) for (const id of question_ids) expect(ids).toContain(id)

  const { categories } = JSON.parse(wordFormation())
  const items = (id: RegExp) =>
    categories.filter((category: { id: string }) => id.test(category.id)).flatMap(({ items }: { items: [] }) => items)
  expect(items(/fix/).length).toBeGreaterThanOrEqual(40)
  expect(items(/root/).length).toBeGreaterThanOrEqual(60)
  for (const { options, answer } of mixedQuizzes(items(/root/), 'category')) {
    expect(new Set(options).size).toBe(4)
    expect(options).toContain(answer)
  }

  expect(JSON.parse(appendices()).categories.length).toBeGreaterThanOrEqual(10)
  const { groups } = JSON.parse(confusions())
  expect(groups.length).toBeGreaterThanOrEqual(120)
  const { targets } = JSON.parse(index())
  expect(targets.rise).toContainEqual(['raise', 1, ['confusion'], 'bidirectional', 1])
  expect(targets.ability[0][4]).toBe(0)

  expect(JSON.parse(materials()).words.figure).toBeDefined()
  // The last example is taken because the examples written in the course text are appended after
  // those of the books.
  const [example] = JSON.parse(rare()).words.interest.examples.toReversed()
  expect(example).toMatchObject({ meaning_focus: '股份', source_kind: 'supplement', review_status: 'source_checked' })
})

test('no word stands with two meanings in the same word-formation quiz', () => {
  const { categories } = readCategories(readText('courses/word-formation.txt'))
  for (const { items } of categories)
    for (const { title, type, examples } of items) {
      // A root quiz shows the meaning alone, so meanings must differ within a root. With an affix
      // the base word stands before the meaning, and the same meaning may return with another
      // base.
      const prompts = examples.map(({ from, meaning }) => (type === 'root' ? meaning : `${from} ${meaning}`))
      expect(new Set(prompts).size, title).toBe(prompts.length)
    }
})
