import { homeFigures } from '../../../account/home.ts'
import { state } from '../../../core/state.ts'
import { studyItemCacheKey } from '../../../engine/items.ts'
import { currentStudyDay } from '../../../learning/study-day.ts'
import { studyContentForQueueItem } from '../../../study/content/content.ts'
import { leftToday, plannedTarget } from '../../../study/plan/today.ts'
import { namedToday } from '../keys.ts'
import { getPreferences } from './memory.ts'
import { currentSettings } from './settings.ts'

/** The word that the learner is being asked, or whose answer they look at, and the one before: what they mean by “这个词” and “刚才那个词”. */
function wordsInStudy() {
  const { queue = [], cursor = 0 } = state.study.session ?? {}
  const [studying, studiedBefore] = [queue[cursor], queue[cursor - 1]].map(item => {
    const { word, meaning } = studyContentForQueueItem(item ?? null) ?? {}
    return word && { word, meaning }
  })
  const { question, feedback } = state.study
  const mistake = feedback && !feedback.correct && question?.options.find(option => studyItemCacheKey(option) === feedback.viewed[0])
  return {
    ...(studying && { studying }),
    ...(mistake && { choseWrongly: { word: mistake.word, meaning: mistake.meaningLabel } }),
    ...(studiedBefore && { studiedBefore }),
  }
}

/** The word book and today's task, in the figures of the home page. */
function figures() {
  const told = homeFigures()
  if (!told) return {}
  const { book, bookTitle, task, taskSource, beside, weakCount, backlogCount } = told
  return {
    book: bookTitle,
    wholeBook: { total: book.total, learned: book.learned, mastered: book.mastered },
    todaysTask: {
      new: { total: task.target, done: task.newCount },
      reviews: { total: task.reviewTarget, done: task.reviewCompletedCount, overdue: task.overdue },
      left: leftToday(task),
    },
    // What every day begins with stands among the settings.
    targetOfToday: plannedTarget(),
    newInAllBooks: task.newInAll,
    weakWords: weakCount,
    backlog: backlogCount,
    ...(taskSource && { setBy: taskSource }),
    ...(beside && { alsoGivenToday: beside }),
  }
}

/**
 * How things stand with the user at this moment. The model is told it with every question: what it has read earlier in the chat may be different by
 * now, and nobody asks for what they don't know of.
 */
export function presentState() {
  const remembered = getPreferences().map(({ content }) => content)
  return {
    today: namedToday(),
    studyDay: currentStudyDay(),
    settings: currentSettings(),
    ...figures(),
    ...wordsInStudy(),
    ...(remembered.length > 0 && { remembered }),
  }
}
