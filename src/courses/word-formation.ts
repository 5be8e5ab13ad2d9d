import { onAccountSwitch } from '../core/state.ts'
import { change } from '../engine/change.ts'
import { recordOf } from '../engine/loose.ts'
import { type KnowledgeItem, knowledgeClass, knowledgeClassCategory, knowledgeClassItem } from '../study/word-formation.ts'
import { storedRun, storeRun } from './run-store.ts'
import { affixesOf, type FormationQuiz, isRight, mixedQuizzes, spellingQuizzes } from './word-formation-quiz.ts'

/** What a quiz asks about: one lesson, or all of a group or a category. */
type Scope = 'item' | 'group' | 'category'

const noQuiz = () => ({
  scope: 'item' as Scope,
  groupId: '',
  index: 0,
  /** The chosen option, or what was typed. */
  selected: '',
  answered: false,
  correct: 0,
})

/** What the learner looks at in the course, and the quiz. */
export const view = { categoryId: '', itemId: '', openGroups: new Set<string>(), quiz: noQuiz() }
onAccountSwitch(() => change(view, { categoryId: '', itemId: '', quiz: noQuiz() }))

/** Begins a quiz, or goes on where it was left. */
export function resetKnowledgeClassQuiz(scope: Scope = 'item', groupId = '') {
  view.quiz = { ...noQuiz(), scope, groupId }
  change(view.quiz, placeIn(currentQuizzes(), scope, groupId))
}

/** Under it the device keeps how far the learner is. */
const keyOf = (scope: Scope, groupId = '') => [scope, view.categoryId, scope === 'item' ? view.itemId : groupId].join('/')

/** The first question that wasn't answered, and how many were right until then. Once all were answered it begins anew. */
export function placeIn({ length }: readonly unknown[], scope: Scope, groupId?: string) {
  const { index, correct } = recordOf(storedRun('word_formation', keyOf(scope, groupId)))
  return Number(index) < length ? { index: Number(index), correct: Number(correct) } : { index: 0, correct: 0 }
}

export const currentCategory = () => knowledgeClassCategory(view.categoryId)
export const currentItem = () => knowledgeClassItem(view.categoryId, view.itemId)

/** Lessons are never changed: their questions are made once. */
const made = new WeakMap<readonly KnowledgeItem[], FormationQuiz[]>()

/** The questions about some lessons, whose wrong options have affixes of all lessons of the same kind. */
export function quizzesAbout(items: readonly KnowledgeItem[], scope: string): FormationQuiz[] {
  let quizzes = made.get(items)
  if (!quizzes) {
    const kind = items[0]?.type
    const others = knowledgeClass.value?.categories.flatMap(category => category.items).filter(({ type }) => type === kind) ?? []
    quizzes = mixedQuizzes(items, scope, [...new Set([...(currentCategory()?.items ?? []), ...others].flatMap(affixesOf))])
    made.set(items, quizzes)
  }
  return quizzes
}

/** The questions of the running quiz. */
export function currentQuizzes(): FormationQuiz[] {
  const category = currentCategory()
  const { scope, groupId } = view.quiz
  if (scope === 'item') {
    const item = currentItem()
    return item ? spellingQuizzes(item) : []
  }
  if (scope === 'category') return category ? quizzesAbout(category.items, 'category') : []
  const group = category?.groups.find(({ id }) => id === groupId)
  return group ? quizzesAbout(group.items, `group-${group.id}`) : []
}
export const currentQuiz = (): FormationQuiz | undefined => currentQuizzes()[view.quiz.index]

/** Returns whether it was right. */
export function answerQuiz(quiz: FormationQuiz, answer: string): boolean {
  const correct = isRight(quiz, answer)
  change(view.quiz, { selected: answer, answered: true, correct: view.quiz.correct + Number(correct) })
  const { scope, groupId, index } = view.quiz
  storeRun('word_formation', keyOf(scope, groupId), { index: index + 1, correct: view.quiz.correct })
  return correct
}
export const answeredRight = (quiz: FormationQuiz) => isRight(quiz, view.quiz.selected)
