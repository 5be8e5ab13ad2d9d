import type { CompletedTest } from '../../cloud/learning/vocabulary-tests.ts'
import { tellsSize } from './kinds.ts'

const grouped = (value: number) => value.toLocaleString('zh-CN')

/** A size as a whole number; null when there is none. */
export function sizeOf(value: unknown): number | null {
  if (value === null || value === undefined || value === '') return null
  const size = Number(value)
  return Number.isFinite(size) && size >= 0 ? Math.round(size) : null
}

export function sizeLabel(value: unknown): string {
  const size = sizeOf(value)
  return size === null ? '未测试' : grouped(size)
}

export const levelOf = ({ highest_mastered_level }: CompletedTest) => Math.max(0, Number(highest_mastered_level) || 0)

/** Tests of our own words count in grades, others in thousands of words. */
const countsGrades = ({ algorithm_version }: CompletedTest) => String(algorithm_version ?? '').startsWith('quillora_original_')

function levelLabel(test: CompletedTest): string {
  const level = levelOf(test)
  if (countsGrades(test)) return level ? `${level / 1000}级` : '未达第1级'
  return level ? `${level / 1000}K` : '<1K'
}

/** What a test has found. */
export const resultLabel = (test: CompletedTest) =>
  tellsSize(test.test_type) ? sizeLabel(test.estimated_vocabulary_size) : levelLabel(test)

export function durationLabel(value: unknown): string {
  const all = Math.max(0, Math.round(Number(value) || 0))
  const [minutes, seconds] = [Math.floor(all / 60), all % 60]
  return `${minutes ? `${minutes}分` : ''}${seconds || !minutes ? `${seconds}秒` : ''}`
}

/** How much a result has changed since the one before; empty without one. Results of other words or rules don't compare. */
export function changeLabel(test: CompletedTest, tests: readonly CompletedTest[]): string {
  const same = (field: 'algorithm_version' | 'dataset_version') => (other: CompletedTest) => !test[field] || other[field] === test[field]
  const alike = tests
    .filter(({ test_type }) => test_type === test.test_type)
    .filter(same('algorithm_version'))
    .filter(same('dataset_version'))
  const before = alike[alike.findIndex(({ id }) => id === test.id) - 1]
  if (!before) return ''
  const bySize = tellsSize(test.test_type)
  const [now, then] = [test, before].map(one => (bySize ? sizeOf(one.estimated_vocabulary_size) : levelOf(one)))
  if (now === null || then === null) return ''
  const change = now! - then!
  const amount = bySize ? grouped(Math.abs(change)) : `${Math.abs(change) / 1000}${countsGrades(test) ? '级' : 'K'}`
  return `较上次 ${change > 0 ? '+' : change < 0 ? '-' : ''}${amount}`
}
