/*
 * Pins the sentences, their order and the limits at which each rule begins to fit. One set of
 * facts triggers all the rules at once; the table then changes small sets to sit just inside or
 * just outside a limit, or to lack a value. The last test fixes how numbers are written.
 */
import { expect, it } from 'vitest'
import type { DiagnosisFacts } from '../cloud/learning/diagnosis.ts'
import { build, percent, seconds } from './diagnosis-rules.ts'

/**
 * Marks the facts as having answers unless they say otherwise, and leaves out the titles.
 */
const found = (facts: DiagnosisFacts) => build({ has_learning_data: true, ...facts }).map(({ code, text }) => [code, text])
/**
 * The 3 correct answers are fixed and needn't fit the percentage: the rules quote both as given
 * and never work one out from the other.
 */
const direction = (total_count: number, accuracy_percent: number | null) => ({ total_count, accuracy_percent, correct_count: 3 })

it('finds nothing without answers, and every weakness in the order of the rules', () => {
  // Many values sit right on a limit: 5 answers for a direction, 10 answers at 6000 ms on average,
  // 7 active days. 69.9 is just below the 70 that would be enough.
  const facts: DiagnosisFacts = {
    directions: { en_to_zh: direction(5, 69.9), zh_to_en: direction(8, 40), en_minus_zh_gap_pp: 29.94 },
    repeated_errors: { word_count_7d: 9, wrong_event_count_7d: 5, words: [{ wrong_7d: 3 }, { wrong_7d: 2 }, { wrong_7d: 1 }] },
    stubborn_words: [{ word: 'reluctant', wrong_all_time: 9 }, { word: 'thorough' }],
    confusion_pairs: [{ target_word: 'wander', selected_word: 'wonder', wrong_count: 5 }],
    response_time: { answered_count: 10, average_ms: 6000 },
    overdue: { total_count: 8, over_7_days_count: 2 },
    continuity: { total_active_days: 7, current_streak_days: 0 },
    self_assessment_errors: { by_type: [{ error_type: 'forgotten', count: 4 }] },
  }
  // Only a literal true counts as having answers; missing or 1 gives no findings, whatever the
  // other facts say.
  for (const has_learning_data of [false, undefined, 1 as never]) expect(build({ ...facts, has_learning_data })).toEqual([])
  // Two repeated words are expected although the count says 9, because only two of those listed
  // went wrong at least twice. The gap of 29.94 is written as 29.9.
  expect(found(facts)).toEqual([
    ['DIR_EN_TO_ZH_LOW', '英→中首次作答正确率为 69.9%（3/5），建议先加强词义辨认。'],
    ['DIR_ZH_TO_EN_LOW', '中→英首次作答正确率为 40%（3/8），建议加强主动回忆。'],
    ['DIRECTION_GAP', '中→英正确率低 29.9 个百分点，针对训练会优先安排较弱方向。'],
    ['REPEATED_ERROR_7D', '最近 7 天有 2 个词重复答错，共 5 次。具体单词和错误次数见下方。'],
    ['STUBBORN_WORD', '当前识别到 2 个顽固易错词；reluctant 已累计答错 9 次。'],
    ['CONFUSION_PAIR', 'wander 被误选为 wonder 5 次，后续选项会适度提高这组辨析的出现概率。'],
    ['RESPONSE_SLOW', '完整历史中的 10 次有效作答平均用时 6 秒，可优先训练高频词的快速回忆。'],
    ['REVIEW_OVERDUE', '当前有 8 个复习项逾期，其中 2 个已超过 7 天。'],
    ['STUDY_CONTINUITY_BREAK', '累计已有 7 个学习日，但当前连续学习为 0 天，建议先恢复短时日常复习。'],
    ['SELF_ASSESSMENT_ERROR', '已提交的自评中，“没想起来”出现 4 次。'],
  ])
})

// Four answers are too few even at 0 percent, and exactly 70 percent is no longer low. An unknown
// rate is judged as 0 but written as a dash. With a single listed word that went wrong once, the
// sentence falls back on the count of 3.
it.each<[string, DiagnosisFacts, string[][]]>([
  ['too few answers', { directions: { en_to_zh: direction(4, 0) } }, []],
  ['a rate that is high enough', { directions: { en_to_zh: direction(5, 70) } }, []],
  [
    'a rate that is not known',
    { directions: { en_to_zh: direction(5, null) } },
    [['DIR_EN_TO_ZH_LOW', '英→中首次作答正确率为 —（3/5），建议先加强词义辨认。']],
  ],
  [
    'the other direction being weaker',
    { directions: { en_to_zh: direction(5, 75), zh_to_en: direction(5, 95), en_minus_zh_gap_pp: -20 } },
    [['DIRECTION_GAP', '英→中正确率低 20 个百分点，针对训练会优先安排较弱方向。']],
  ],
  [
    'words without their numbers',
    { repeated_errors: { word_count_7d: 3, words: [{ wrong_7d: 1 }] } },
    [['REPEATED_ERROR_7D', '最近 7 天有 3 个词重复答错，共 0 次。具体单词和错误次数见下方。']],
  ],
  ['few days', { continuity: { total_active_days: 6, current_streak_days: 0 } }, []],
  [
    'a kind of mistake that is new',
    { self_assessment_errors: { by_type: [{ error_type: 'smudged', count: 1 }] } },
    [['SELF_ASSESSMENT_ERROR', '已提交的自评中，“其他”出现 1 次。']],
  ],
])('judges %s', (_, facts, findings) => {
  expect(found(facts)).toEqual(findings)
})

it('writes numbers with a decimal only where there is one', () => {
  // 69.96 rounds to 70.0 and loses its decimal, while 62.54 keeps one.
  expect([null, 70, 62.54, 69.96].map(percent)).toEqual(['—', '70%', '62.5%', '70%'])
  expect([1500, 6000].map(seconds)).toEqual(['1.5', '6'])
})
