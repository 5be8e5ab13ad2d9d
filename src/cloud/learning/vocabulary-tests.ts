import { cloud } from '../cloud.ts'
import { errorStatus } from '../errors.ts'
import { callFunction } from '../functions.ts'
import { at, select } from '../rest.ts'

// Vocabulary tests

/** How an item was answered. */
export interface TestFeedback {
  itemId: string
  answers: {
    selectedOption: string | null
    correctOption: string
    correctText?: string
    isCorrect: boolean
    responseType: ResponseType
  }[]
}
export type ResponseType = 'answered' | 'unknown' | 'timeout'

/** A word with meanings to choose from, or a group of words to be matched with meanings. */
export interface VocabularyTestItem {
  id: string
  word?: string
  /** A sentence in which the word stands between angle brackets. */
  context?: string
  options?: { id: string; text: string }[]
  difficultyLabel?: string
  words?: string[]
  targets?: { id: string; definition: string }[]
  /** Target to word. */
  matches?: Record<string, string>
  level?: number
}

export interface VocabularyTestResult {
  sessionId?: string
  testType?: string
  testForm?: string
  algorithmVersion?: string
  datasetVersion?: string
  estimatedVocabularySize?: number | null
  highestMasteredLevel?: number | null
  durationSeconds?: number
  completedAt?: string
}

/** A running test as the backend holds it. */
export interface VocabularyTestReply {
  sessionId: string
  testType: string
  testForm?: string
  algorithmVersion?: string
  adaptiveStage?: string
  stagePosition?: number
  stageTotal?: number
  position?: number
  total?: number
  startedAt?: string
  deadlineAt?: string
  serverNow?: string
  interactionVersion?: string
  assessmentVersion?: string
  paused?: boolean
  runningRange?: { lower: number; upper: number } | null
  questionActiveMs?: number
  item?: VocabularyTestItem | null
  /** Of the current item: the backend waits to be asked for the next one. */
  feedback?: TestFeedback | null
  /** Of the item that was answered: the next one is here already. */
  answerFeedback?: TestFeedback | null
  /** The right option of the current item, so that the learner sees it at once. */
  preparedFeedback?: { itemId: string; correctOption: string; correctText?: string } | null
  completed?: boolean
  result?: VocabularyTestResult | null
  bankReplaced?: boolean
  message?: string
}

export interface VocabularyTestOverview {
  ready: boolean
  activeSessions: { testType: string; sessionId: string; currentIndex?: number; total?: number }[]
}

/** A completed test. */
export const completedTest = {
  id: '',
  test_type: '',
  source: '',
  status: '',
  algorithm_version: '',
  calibration_version: null as string | null,
  dataset_version: null as string | null,
  translation_version: null as string | null,
  test_form: null as string | null,
  started_at: '',
  completed_at: '' as string | null,
  item_count: 0,
  correct_count: 0,
  estimated_vocabulary_size: null as number | null,
  scores_by_level: null as object | null,
  highest_mastered_level: null as number | null,
  duration_seconds: null as number | null,
  created_at: '',
}
export type CompletedTest = typeof completedTest

/** Oldest first. */
export async function getCompletedVocabularyTests(): Promise<CompletedTest[]> {
  const sessionIdentity = cloud.sessionIdentity()
  const { userId } = sessionIdentity
  if (!userId) return []
  const path = select('vocabulary_test_sessions', completedTest) + at`&user_id=eq.${userId}&status=eq.completed&order=completed_at,id`
  try {
    return await cloud.pagedRest(path, 200, { sessionIdentity })
  } catch (error) {
    if (errorStatus(error) === 404) return []
    throw error
  }
}

const TEST = 'vocabulary-reading-test'
const INSTANT = { showFeedback: true, interactionVersion: 'instant-v1', feedbackVersion: 'prepared-v1' }
const test = <T = VocabularyTestReply>(action: string, fields: object = {}) => callFunction<T>(TEST, { action, ...fields }, '请重新登录')

export const getVocabularyTestOverview = () => test<VocabularyTestOverview>('overview')

export const startVocabularyTest = (testType: string, restart = false) =>
  test('start', { testType, restart, ...INSTANT, assessmentVersion: 'curriculum-v8.1' })

/** `clock`: the time that a question had taken when this device left it. */
export const resumeVocabularyTest = (sessionId: string, testType?: string, clock: { itemId?: string; activeMs?: number } = {}) =>
  test('resume', { sessionId, testType, ...clock, ...INSTANT })

export const saveVocabularyVltDraft = (sessionId: string, matches: object, itemId: string) =>
  test('draft', { sessionId, matches, itemId, showFeedback: true })

export interface TestAnswer {
  itemId: string
  responseType: ResponseType
  selectedOption?: string
  matches?: Record<string, string>
  activeMs?: number
}
export const answerVocabularyTest = (sessionId: string, answer: TestAnswer) =>
  test('answer', { sessionId, ...answer, sessionOwnerId: cloud.sessionUserId(), showFeedback: true })

export const advanceVocabularyTest = (sessionId: string, itemId: string) => test('advance', { sessionId, itemId })

/** For a page that is being left: sent once, and nobody waits for it. */
export function pauseVocabularyTest(sessionId: string, itemId: string, activeMs: number) {
  if (!cloud.session?.access_token) return
  const body = JSON.stringify({ action: 'pause', sessionId, itemId, activeMs })
  cloud.request(`/functions/v1/${TEST}`, { method: 'POST', body, keepalive: true }).catch(() => {})
}
