/*
 * Prints, for each word-formation category, the wrong quiz options that the dictionary also has as
 * words, with their meanings, so that a person can compare them with what is asked.
 */
import { mixedQuizzes } from '../../../src/courses/word-formation-quiz.ts'
import { correctDictionary } from '../dictionary.ts'
import { correctCategories } from './word-formation.ts'

/** Lists wrong options of the word-formation quizzes that are real words: none may mean what is asked. */
export default function formationOptions() {
  const words = new Map(correctDictionary().map(({ word, meanings }) => [word, meanings.flatMap(({ senses }) => senses).join('；')]))
  for (const { id, items } of correctCategories()) {
    // Quizzes are made from the whole category and from each of its groups; the set drops lines
    // that both give.
    const groups = [...new Set(items.map(({ groupId }) => groupId))].map(group => items.filter(({ groupId }) => groupId === group))
    const found = new Set(
      [items, ...groups].flatMap(scope =>
        mixedQuizzes(scope, id).flatMap(({ question, answer, options }) =>
          options.filter(option => option !== answer && words.has(option)).map(option => `${question}: ${option} ${words.get(option)}`),
        ),
      ),
    )
    console.log([`# ${id}`, ...found].join('\n'))
  }
}
