import { navigateTo } from '../core/page/navigate.ts'
import { onAccountSwitch } from '../core/state.ts'
import { type GrammarPoint, type GrammarQuestion, grammarCourse } from './grammar-data.ts'
import { openAt, openPractice } from './practice.ts'
import { restoreRun } from './run.ts'
import { favoriteIds, storedRun } from './run-store.ts'

export const STAGES = { all: '全部', junior: '初中', senior: '高中', favorites: '收藏' }
export type Stage = keyof typeof STAGES
export const stageLabel = (stage: string) => (stage === 'senior' ? '高中' : stage === 'junior' ? '初中' : '全部')

/** What the learner looks at in the course. */
export const view = {
  stage: 'all' as Stage,
  /** The open categories of the catalogue. */
  categories: new Set<string>(),
  pointId: '',
  rulesOpen: false,
}
onAccountSwitch(() => {
  view.pointId = ''
})

export const FAVORITES = '__favorites__'

export const currentPoint = (): GrammarPoint | undefined => grammarCourse.value?.pointById.get(view.pointId)

/** The point's run, as it is kept. */
export const pointProgress = ({ id, questions }: GrammarPoint) => restoreRun(storedRun('grammar', id), questions)

/** Makes a point the current one, with its run: an unfinished one goes on, a finished one begins anew. */
export function choosePoint(id: string): boolean {
  const point = grammarCourse.value?.pointById.get(id)
  if (!point) return false
  if (view.pointId !== id) view.rulesOpen = false
  view.pointId = id
  openPractice('grammar', id, point.questions, 'completed')
  return true
}

/** A favourite with its point, in the order of the course. */
export function favoriteRows(): { point: GrammarPoint; question: GrammarQuestion }[] {
  const ids = favoriteIds('grammar')
  const points = grammarCourse.value?.points ?? []
  return points.flatMap(point => point.questions.filter(({ id }) => ids.has(id)).map(question => ({ point, question })))
}

/** Practises the favourites, from the given one on. */
export function startFavorites(id?: string, afresh: 'completed' | 'always' = 'completed') {
  const questions = favoriteRows().map(({ question }) => question)
  if (questions.length === 0 || (id && !questions.some(question => question.id === id))) return
  openPractice('grammar', FAVORITES, questions, afresh)
  if (id) openAt(id)
  navigateTo('grammar-learning-practice')
}
