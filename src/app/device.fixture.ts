import { sameItem, studyItemCacheKey } from '../engine/items.ts'
import './features.ts'
import { learningCommitSettled } from '../core/answer-lock.ts'
import { studyRun } from '../core/borrowed.ts'
import { features } from '../core/features.ts'
import { content } from '../core/markup.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { startupPending } from '../core/page/startup.ts'
import { syncStatusLabel } from '../core/page/sync-line.ts'
import type { Route } from '../core/routes.ts'
import { saveStudyPreferenceChanges } from '../core/settings/settings.ts'
import { SETTING_NAMES } from '../core/settings/table.ts'
import { type StudyMode, state } from '../core/state.ts'
import { COUNTERS } from '../engine/daily-sync.ts'
import { DAY_MS, getCurrentStudyDay } from '../engine/study-day.ts'
import { libraryStatus, WORDS } from '../learning/current-book.ts'
import { selectStudyBook } from '../library/book.ts'
import { activateUserWordbookStudy } from '../library/own/opened-wordbook.ts'
import { loadUserWordbookCatalog, userWordbookCatalog } from '../library/own/user-wordbooks.ts'
import { advanceStudyQuestion, enterItemStudy } from '../study/advance.ts'
import { answerCurrentQuestion } from '../study/answer.ts'
import { beginStudySession } from '../study/begin.ts'
import { localLearningHydrated } from '../study/local-state.ts'
import { toggleManualMaster } from '../study/mastery.ts'
import { setGlobalDailyTarget, setTodayTarget, todayTarget } from '../study/plan/today.ts'
import { currentStudyItem } from '../study/session.ts'
import { recordAnswer } from '../sync/answers.fixture.ts'
import { flushCloudSync } from '../sync/flush.ts'
import { toCloudProgressRow } from '../sync/progress-rows.ts'
import { settingsRow } from '../sync/settings.ts'
import { deleteBook } from '../sync/wordbook-removal.ts'
import { refreshCloudProfile } from './profile-refresh.ts'
import { start } from './start.ts'

/** One device of a learner: the real page. */

const pause = (ms = 5) => new Promise(resolve => setTimeout(resolve, ms))

/** The page is opened. `told`: it sends and asks only when a test tells it to. */
export async function open(told = true) {
  if (told) {
    features.sendAndLook = async () => {}
    features.profileRefresh = { async refreshCloudProfileIfNeeded() {} }
  }
  start()
  while (startupPending()) await pause()
}

export const refresh = () => refreshCloudProfile()
export const flush = () => flushCloudSync()
export const isReady = () => localLearningHydrated() && libraryStatus === 'ready'

/** The item of each answer that this page has taken. */
const answered: Record<string, string> = {}
export const answeredItems = () => answered

/** Answers up to so many questions, every third wrongly. Gives the answers that the page has taken: their ids, each with its study day. */
export async function study(mode: StudyMode, count: number): Promise<Record<string, string>> {
  const taken: Record<string, string> = {}
  await beginStudySession(mode)
  // Who has finished a book goes through it as a whole: those answers aren't kept one by one.
  if (studyRun()) return taken
  for (let i = 0; i < count && state.route === 'study' && currentStudyItem(); i++) {
    const { question } = state.study
    if (!question) break
    const right = Math.random() < 0.7
    const option = question.options.find(shown => sameItem(shown, question) === right)!
    const day = getCurrentStudyDay()
    await answerCurrentQuestion(studyItemCacheKey(option))
    await learningCommitSettled()
    // The question was replaced, or its word has been learned elsewhere.
    if (!state.study.feedback) continue
    const { eventId } = state.study.feedback
    taken[eventId] ??= day
    answered[eventId] ??= question.contentId
    if (state.study.phase === 'FEEDBACK') enterItemStudy()
    advanceStudyQuestion()
  }
  return taken
}

/** Looks no more at the words: no study time is counted. */
export const rest = () => navigateTo('home')

export const mark = () => toggleManualMaster(WORDS[Math.floor(Math.random() * 12)])

export async function changeSetting() {
  const choice = Math.floor(Math.random() * 5)
  const number = 5 + Math.floor(Math.random() * 30)
  if (choice === 0) setGlobalDailyTarget(number)
  else if (choice === 1) setTodayTarget(number)
  else if (choice === 2) {
    const phrases = state.library.contentType === 'phrase'
    await selectStudyBook(phrases ? 'word' : 'phrase', phrases ? state.library.selectedBookCode : state.library.selectedPhraseBookCode)
  } else {
    saveStudyPreferenceChanges(choice === 3 ? { extraBatch: number } : { accent: number % 2 ? 'en-GB' : 'en-US', themeKey: 'paper-green' })
  }
}

/** Studies an official book, or a user's one by its title. */
export async function openBook(kind: 'word' | 'phrase' | 'own', title = '') {
  // Whoever is studying goes on with the old one.
  rest()
  if (kind !== 'own') return selectStudyBook(kind, kind === 'word' ? state.library.selectedBookCode : state.library.selectedPhraseBookCode)
  const found = () => [...userWordbookCatalog.personal.books, ...userWordbookCatalog.assigned.books].find(book => book.title === title)
  // A history that is taken anew meanwhile empties the list. Given books come after the own ones: who reads again at once drops them.
  while (!found()) {
    await loadUserWordbookCatalog(true)
    for (let left = 200; left > 0 && !found(); left--) await pause()
  }
  await activateUserWordbookStudy(found()!)
}

/** Deletes an own word book. */
export const removeBook = (id: string) => deleteBook(id)

/** Asks for so many new words on top of today's. */
export const learnMore = (count: number) => setTodayTarget(todayTarget() + count)

/** Opens a page and waits until it tells everything that is asked for. Gives the numbers in it. */
export async function read(route: Route, patterns: string[], studentId: string | null = null): Promise<number[]> {
  state.ui.studentId = studentId
  navigateTo(route, { recordParent: false })
  for (let left = 6_000; left > 0; left--) {
    const text = content().textContent?.replace(/\s+/g, '') ?? ''
    const found = patterns.map(pattern => new RegExp(pattern).exec(text))
    if (found.every(Boolean)) return found.flatMap(match => match!.slice(1).map(Number))
    if (left === 1) throw new Error(`${route} tells ${text}`)
    await pause()
  }
  return []
}

/** What the assistant finds out about a learner. */
export async function ask(tool: 'getWeakWords' | 'getLearningData', studentId: string): Promise<unknown> {
  const tools = await import('../assistant/tools/studying/learning-data.ts')
  const { newCall } = await import('../assistant/tools/context.fixture.ts')
  return (await tools[tool].execute({ studentId }, newCall())).modelResult
}

const DISTINCT = {
  newLearned: 'new_words',
  reviewActions: 'reviewed_words',
  newPhrases: 'new_phrases',
  phraseReviewActions: 'reviewed_phrases',
}

/** What the device knows, in the backend's columns. */
export function view() {
  const { progress, marks, activity, pendingSync } = state
  const days = Object.entries(activity).map(([day, record]) => {
    const counts = [...COUNTERS, ...Object.entries(DISTINCT)].map(([name, column]) => [column, record[name as 'newLearned']])
    return [day, Object.fromEntries(counts)] as const
  })
  return {
    progress: Object.fromEntries(Object.keys(progress).map(key => [key, toCloudProgressRow(key)])),
    marks: Object.fromEntries(
      Object.entries({ ...marks.words, ...marks.phrases }).map(([id, { isMasteredOverride, updatedAt }]) => [
        id,
        [isMasteredOverride, updatedAt],
      ]),
    ),
    settings: settingsRow(SETTING_NAMES.filter(name => state.settings.changedAt[name])),
    plans: Object.fromEntries(
      Object.entries(activity).flatMap(([day, { plannedAt }]) => (plannedAt ? [[day, [state.dailyPlans[day], plannedAt]]] : [])),
    ),
    // The page makes an empty record for a day on which it only looks.
    days: Object.fromEntries(days.filter(([, counts]) => Object.values(counts).some(Boolean))),
    waiting: structuredClone(pendingSync),
    status: syncStatusLabel().split(' ')[0],
  }
}

// Measurements

/** Leaves so many answers unsent, over some words and the last five days. */
export function answerOffline(count: number, words: string[]) {
  const now = Date.now()
  for (let i = 0; i < count; i++) recordAnswer(words[i % words.length], now - (i % 5) * DAY_MS - i)
}

/** The time of a refresh, until everything is there, and the longest time for which it holds the page. */
export async function timeRefresh(entries: number) {
  const began = performance.now()
  let last = began
  let longest = 0
  const watch = setInterval(() => {
    longest = Math.max(longest, performance.now() - last)
    last = performance.now()
  }, 4)
  await refreshCloudProfile()
  clearInterval(watch)
  const found = Object.keys(state.progress).length
  if (found !== entries) throw new Error(`${found} entries came`)
  return { total: performance.now() - began, longest }
}
