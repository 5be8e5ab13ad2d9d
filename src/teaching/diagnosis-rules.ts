/*
 * Turns a learner's facts into a list of findings, each with a fixed code and title and a sentence
 * filled with numbers. A table of rules is run in order: match decides whether a rule fits, and
 * text then writes its sentence from the same facts. Facts may be incomplete, so counts and lists
 * are read through small helpers that replace what is missing. The rules hold no state, and the
 * same facts give the same findings.
 */
import type { DiagnosisFacts, DirectionFacts } from '../cloud/learning/diagnosis.ts'

/** What a learner's facts mean, in plain sentences. A rule fits or it doesn't: nothing is weighed or guessed. */

export interface DiagnosisFinding {
  code: string
  title: string
  text: string
}

/** What a learner says went wrong in a dictation. */
const ERRORS: Record<string, string> = {
  spelling: '拼写错误',
  forgotten: '没想起来',
  confused: '容易混淆',
  omitted: '漏写',
  other: '其他',
}
/**
 * hasOwn keeps inherited names such as “constructor” from being found in the table. Unknown and
 * missing types are both called “其他”.
 */
export const errorLabel = (type: string | undefined) => (type && Object.hasOwn(ERRORS, type) ? ERRORS[type] : ERRORS.other)

/** Missing or unreadable counts are 0, and missing lists empty. */
export const countOf = (value: unknown): number => Number(value) || 0
export const listOf = <T>(value: readonly T[] | null | undefined): readonly T[] => (Array.isArray(value) ? value : [])

/**
 * Rounds first and then looks for a fraction, so 69.96 becomes “70” and 62.54 “62.5”.
 */
const oneDecimal = (value: number) => {
  const rounded = Math.round(value * 10) / 10
  return Number.isInteger(rounded) ? String(rounded) : rounded.toFixed(1)
}
/**
 * Only a missing value becomes a dash; 0 is a real rate and is written “0%”.
 */
export const percent = (value: number | null | undefined) => (value === null || value === undefined ? '—' : `${oneDecimal(value)}%`)
export const seconds = (milliseconds: number) => oneDecimal(milliseconds / 1000)

/** With fewer answers a direction says nothing. */
const ENOUGH_ANSWERS = 5
/**
 * Five answers are enough and four are not; a missing direction counts as none.
 */
const isMeasured = (direction?: DirectionFacts) => countOf(direction?.total_count) >= ENOUGH_ANSWERS
/** By how much more of the answers from English to Chinese are right, in percentage points; null when one of the directions says nothing. */
export const directionGap = ({ directions }: DiagnosisFacts): number | null =>
  isMeasured(directions?.en_to_zh) && isMeasured(directions?.zh_to_en) ? countOf(directions?.en_minus_zh_gap_pp) : null

/**
 * An accuracy that is missing counts as 0 here, so a measured direction without one is low, while
 * rate writes it as a dash.
 */
const isLow = (direction?: DirectionFacts) => isMeasured(direction) && countOf(direction?.accuracy_percent) < 70
const rate = (direction: DirectionFacts = {}) =>
  `${percent(direction.accuracy_percent)}（${countOf(direction.correct_count)}/${countOf(direction.total_count)}）`

/** The words that went wrong more than once in the last seven days. */
export const repeatedWords = ({ repeated_errors }: DiagnosisFacts) =>
  listOf(repeated_errors?.words).filter(({ wrong_7d }) => countOf(wrong_7d) >= 2)

/**
 * A rule's text is called only after its match has said yes, so it may rely on what match has
 * checked.
 */
interface Rule {
  code: string
  title: string
  match(facts: DiagnosisFacts): boolean
  text(facts: DiagnosisFacts): string
}

/**
 * The order here is the order in which findings are given; moving a rule changes what the reader
 * sees first.
 */
const RULES: readonly Rule[] = [
  {
    code: 'DIR_EN_TO_ZH_LOW',
    title: '英译中需要巩固',
    match: ({ directions }) => isLow(directions?.en_to_zh),
    text: ({ directions }) => `英→中首次作答正确率为 ${rate(directions?.en_to_zh)}，建议先加强词义辨认。`,
  },
  {
    code: 'DIR_ZH_TO_EN_LOW',
    title: '中译英需要巩固',
    match: ({ directions }) => isLow(directions?.zh_to_en),
    text: ({ directions }) => `中→英首次作答正确率为 ${rate(directions?.zh_to_en)}，建议加强主动回忆。`,
  },
  {
    code: 'DIRECTION_GAP',
    title: '两个方向表现不均衡',
    // A gap that isn't known becomes 0 and doesn't fit. The sign is ignored, so 15 points in
    // either direction are enough.
    match: facts => Math.abs(directionGap(facts) ?? 0) >= 15,
    text(facts) {
      const gap = directionGap(facts) ?? 0
      // A positive gap means that English to Chinese does better, so the other direction is named
      // as the weaker. A gap of -20 names English to Chinese and is written as 20.
      return `${gap > 0 ? '中→英' : '英→中'}正确率低 ${oneDecimal(Math.abs(gap))} 个百分点，针对训练会优先安排较弱方向。`
    },
  },
  {
    code: 'REPEATED_ERROR_7D',
    title: '近期有重复错误',
    match: ({ repeated_errors }) => countOf(repeated_errors?.word_count_7d) > 0,
    text(facts) {
      // Prefers the listed words that went wrong at least twice; if there are none, the reported
      // count is used. Words with 3, 2 and 1 mistakes give 2, even where the count says 9.
      const words = repeatedWords(facts).length || countOf(facts.repeated_errors?.word_count_7d)
      return `最近 7 天有 ${words} 个词重复答错，共 ${countOf(facts.repeated_errors?.wrong_event_count_7d)} 次。具体单词和错误次数见下方。`
    },
  },
  {
    code: 'STUBBORN_WORD',
    title: '存在顽固易错词',
    match: ({ stubborn_words }) => listOf(stubborn_words).length > 0,
    text({ stubborn_words }) {
      // Taking the first entry apart needs a list that isn't empty, which match has made sure of.
      // The first is named as an example, and the number covers all of them.
      const [{ word, wrong_all_time }, ...rest] = listOf(stubborn_words)
      return `当前识别到 ${rest.length + 1} 个顽固易错词；${word} 已累计答错 ${countOf(wrong_all_time)} 次。`
    },
  },
  {
    code: 'CONFUSION_PAIR',
    title: '有稳定的易混组合',
    match: ({ confusion_pairs }) => listOf(confusion_pairs).length > 0,
    text({ confusion_pairs }) {
      // Tells only of the first pair, so the order of the list decides which one is shown.
      const [{ target_word, selected_word, wrong_count }] = listOf(confusion_pairs)
      return `${target_word} 被误选为 ${selected_word} ${countOf(wrong_count)} 次，后续选项会适度提高这组辨析的出现概率。`
    },
  },
  {
    code: 'RESPONSE_SLOW',
    title: '作答反应偏慢',
    // Both limits are included: 10 answers averaging 6000 ms fit, 9 answers don't, however slow.
    match: ({ response_time }) => countOf(response_time?.answered_count) >= 10 && countOf(response_time?.average_ms) >= 6000,
    text: ({ response_time }) =>
      `完整历史中的 ${countOf(response_time?.answered_count)} 次有效作答平均用时 ${seconds(countOf(response_time?.average_ms))} 秒，可优先训练高频词的快速回忆。`,
  },
  {
    code: 'REVIEW_OVERDUE',
    title: '有复习任务逾期',
    match: ({ overdue }) => countOf(overdue?.total_count) > 0,
    text: ({ overdue }) =>
      `当前有 ${countOf(overdue?.total_count)} 个复习项逾期，其中 ${countOf(overdue?.over_7_days_count)} 个已超过 7 天。`,
  },
  {
    code: 'STUDY_CONTINUITY_BREAK',
    title: '学习连续性中断',
    // A missing streak is read as 0, so seven active days without one fit as well.
    match: ({ continuity }) => countOf(continuity?.total_active_days) >= 7 && countOf(continuity?.current_streak_days) === 0,
    text: ({ continuity }) =>
      `累计已有 ${countOf(continuity?.total_active_days)} 个学习日，但当前连续学习为 0 天，建议先恢复短时日常复习。`,
  },
  {
    code: 'SELF_ASSESSMENT_ERROR',
    title: '自评错误有明显类型',
    match: ({ self_assessment_errors }) => listOf(self_assessment_errors?.by_type).length > 0,
    text({ self_assessment_errors }) {
      // Only the first type is told, with its own count and not the sum of all types.
      const [{ error_type, count }] = listOf(self_assessment_errors?.by_type)
      return `已提交的自评中，“${errorLabel(error_type)}”出现 ${countOf(count)} 次。`
    },
  },
]

/** What fits, in the order of the rules. Without answers nothing does. */
export const build = (facts: DiagnosisFacts | null | undefined): DiagnosisFinding[] =>
  facts?.has_learning_data === true
    ? RULES.filter(({ match }) => match(facts)).map(({ code, title, text }) => ({ code, title, text: text(facts) }))
    : []
