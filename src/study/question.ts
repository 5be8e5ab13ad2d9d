import { studyRun } from '../core/borrowed.ts'
import { yieldBackgroundWork } from '../core/idle.ts'
import { type AppStudySession, type StudyMode, state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import { QUESTION_OPTIONS } from '../engine/options.ts'
import { fitsBeside, optionPool, poolOf } from '../engine/pool.ts'
import { askedQuestion, type GeneratedQuestion, generateQuestion, seededRandom } from '../engine/question.ts'
import type { ContentType, StudyItem, StudyQuestion, StudyQueueItem, StudySession } from '../engine/types.ts'
import { WORDS } from '../learning/current-book.ts'
import { studyItemCache } from '../learning/item-cache.ts'
import { warmWordStudyDetails } from '../learning/word-details.ts'
import { wordRelationsOf } from './card/word-relations.ts'
import { confusionRelationsFor, confusionWordsFor } from './confusions.ts'
import { warmCandidates, wordbookOf } from './content/candidates.ts'
import { studyContentForQueueItem } from './content/content.ts'
import { personalCandidates, personalConfusionStatsFor, warmPersonalizedDistractorContext } from './personal-distractors.ts'
import { currentStudyItem, forgetPreparedQuestions, keepPreparedQuestion, OPTION_GENERATOR_VERSION, showQuestion } from './session.ts'

const isCurrent = (question: StudyQuestion | null | undefined): question is StudyQuestion =>
  question?.clientOptionGeneratorVersion === OPTION_GENERATOR_VERSION

/** The question on the screen. Null without a current entry or when its content is missing; fails when no fair question can be made. */
export function prepareCurrentQuestion(): StudyQuestion | null {
  const { study } = state
  const entry = currentStudyItem()
  if (!entry) return null
  const { question } = study
  if (studyRun()) return question
  // One that was answered stays as it was asked.
  if (question?.itemId === entry.itemId && (study.phase === 'FEEDBACK' || isCurrent(question))) return question
  const next = generateStudyQuestion(entry)
  showQuestion(next)
  if (next) saveState()
  return next
}

/** Under this key a session remembers which wrong options a target had. */
export const distractorKey = (target: StudyItem, { direction }: Pick<StudyQueueItem, 'direction'>) =>
  `${studyItemCacheKey(target)}:${direction}`

/** A book with fewer items leaves no choice of fair options. */
const ENOUGH = 24

const loaded = () => [...studyItemCache.values()]

/**
 * Where wrong options come from. New words have them from their book, and what the learner took for one of its words; only when that is
 * too little, from what else was loaded. What is reviewed comes from many books: an easy one in study would give the answer away.
 */
function optionsFor(type: ContentType, session: StudySession | null): readonly StudyItem[] {
  const own = WORDS.filter(item => fitsBeside(type, item))
  const mixedUp = type === 'word' ? personalCandidates().filter(({ contentId }) => !own.some(item => item.contentId === contentId)) : []
  const asked = session?.contentPool ?? []
  const sources = MIXED.has(session?.mode ?? 'new') ? [asked, WORDS] : own.length >= ENOUGH ? [WORDS] : [WORDS, asked]
  if (sources.length > 1) sources.push(loaded())
  return optionPool(type, [...sources, mixedUp])
}
const MIXED: ReadonlySet<string> = new Set<StudyMode>(['review', 'history', 'weak'])

/** As many words as one request asks about. */
const AHEAD = 32

/** Reads which words the learner takes for those that come next. Questions that were made without that are made anew. */
export async function warmMixUps(session: AppStudySession | null = state.study.session) {
  const coming = session?.queue.slice(session.cursor, session.cursor + AHEAD).flatMap(entry => studyContentForQueueItem(entry) ?? []) ?? []
  try {
    if (await warmPersonalizedDistractorContext(coming)) forgetPreparedQuestions()
  } catch (error) {
    console.warn('Personalized distractor context unavailable; using offline static relations', error)
  }
}

let preparedFor: readonly StudyItem[] = []

/** Looks through a newly opened book in a quiet moment: the first question of a session needs all of it. */
export async function prepareStudyOptions() {
  if (!state.cloudProfile || WORDS.length === 0 || preparedFor === WORDS) return
  preparedFor = WORDS
  if (!(await yieldBackgroundWork(state.cloudProfile.id)) || WORDS.length === 0) return
  await warmCandidates()
  if (WORDS.length === 0) return
  poolOf(optionsFor(WORDS[0].contentType, null))
}

/** By word book. A pool is prepared once for all questions, so it has to stay the same list. */
const ownPools = new WeakMap<readonly StudyItem[], Record<string, readonly StudyItem[]>>()

/** What a pool has of the target's word book, if that is somebody's own, else of the official ones. */
function ownPool(all: readonly StudyItem[], target: StudyItem): readonly StudyItem[] {
  const book = target.userWordbookId ?? ''
  const isOfBook = ({ userWordbookId }: StudyItem) => (userWordbookId ?? '') === book
  const known = ownPools.get(all) ?? {}
  ownPools.set(all, known)
  known[book] ??= all.every(isOfBook) ? all : all.filter(isOfBook)
  return known[book]
}

/**
 * Makes a question about the target. Somebody's own word book keeps to itself while it has enough, in reviews too: beside what official books
 * say of their words, “猫” would be the short one.
 */
function makeQuestion(target: StudyItem, session: StudySession, make: (options: readonly StudyItem[]) => GeneratedQuestion) {
  const all = optionsFor(target.contentType, session)
  const own = wordbookOf(target) ?? ownPool(all, target)
  if (own.length >= QUESTION_OPTIONS && own !== all) {
    try {
      const question = make(own)
      if (question.options.length === QUESTION_OPTIONS) return question
    } catch {
      // Its other words are too much like this one.
    }
  }
  try {
    return make(all)
  } catch {
    // A list may say the same of each word.
    return make(optionPool(target.contentType, [loaded()]))
  }
}

const EXPLORATION_RATE = 0.12

/** The entry's question, made once. The same session and entry give the same options. */
export function generateStudyQuestion(entry: StudyQueueItem, session: StudySession | null = state.study.session): StudyQuestion | null {
  if (!session) return null
  const made = session.preGeneratedQuestions?.[entry.itemId]
  if (isCurrent(made)) return made
  const target = studyContentForQueueItem(entry)
  if (!target) return null
  const key = distractorKey(target, entry)
  const relations = wordRelationsOf(target)
  const make = (options: readonly StudyItem[]) =>
    generateQuestion(target, options, entry.direction, {
      synonymGroups: relations?.synonyms,
      confusionWords: [...(relations?.confusions?.map(({ word }) => word) ?? []), ...confusionWordsFor(target)],
      confusionRelations: confusionRelationsFor(target, entry.direction),
      personalConfusionStats: personalConfusionStatsFor(target, entry.direction),
      excludedDistractorIds: session.distinctionExcluded?.[key],
      previousDistractorIds: session.previousDistractors[key],
      explorationRate: EXPLORATION_RATE,
      random: seededRandom(`${session.sessionId}:${entry.itemId}:${OPTION_GENERATOR_VERSION}`),
    })
  const generated = makeQuestion(target, session, make)
  const question = askedQuestion(generated, entry.itemId, OPTION_GENERATOR_VERSION)
  keepPreparedQuestion(session, question, key, generated.distractorIds)
  return question
}

// The next question

/** The entry that is being prepared. */
let preparing: { session: StudySession; itemId: string } | null = null

/** Prepares what comes next while the learner reads, so that going on paints it at once. Call it when an item's detail is shown. */
export async function scheduleNextStudyQuestion() {
  const { session, phase, previewOnly } = state.study
  const next = session?.queue[session.cursor + 1]
  if (!state.cloudProfile || !session || !next || phase !== 'ITEM_STUDY' || previewOnly || studyRun()) return
  if (isCurrent(session.preGeneratedQuestions?.[next.itemId])) return
  if (preparing?.session === session && preparing.itemId === next.itemId) return
  const mine = { session, itemId: next.itemId }
  preparing = mine
  const current = () => preparing === mine && state.study.session === session && state.study.phase === 'ITEM_STUDY'
  try {
    if (!(await yieldBackgroundWork(state.cloudProfile.id)) || !current()) return
    const coming = session.queue.slice(session.cursor + 1, session.cursor + 3).flatMap(entry => studyContentForQueueItem(entry) ?? [])
    warmWordStudyDetails(coming).catch(() => {})
    generateStudyQuestion(next, session)
  } catch (error) {
    console.warn('Next study question preparation deferred', error)
  } finally {
    if (preparing === mine) preparing = null
  }
}
