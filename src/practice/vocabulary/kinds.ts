/** The vocabulary tests. All but one tell how many words somebody knows; that one tells the highest mastered level. */
interface Kind {
  label: string
  /** In the chart, for tests of a size. */
  series?: { label: string; colour: string }
  /** How many questions or groups, where the backend doesn't say: while it runs, and on its card. */
  total: number
  card?: number
  /** Asks for the meaning of a word that stands alone. */
  asksMeaning?: true
}

export const LEVEL_TEST = 'reading_vlt_foundation'

/** In the order of the chart. */
export const TEST_KINDS: Record<string, Kind> = {
  reading_vst_quick_40: { label: '快速测试', series: { label: '快速测试', colour: 'review' }, total: 40, asksMeaning: true },
  reading_vst_20k: { label: '标准测试', series: { label: '标准测试', colour: 'learn' }, total: 100 },
  reading_vst_basic: { label: '基础词汇测试', series: { label: '基础测试', colour: 'basic' }, total: 100, card: 40, asksMeaning: true },
  reading_vst_tianjin: {
    label: '天津考生词汇测试',
    series: { label: '天津测试', colour: 'exam' },
    total: 100,
    card: 108,
    asksMeaning: true,
  },
  reading_vst_tianjin_comparison: {
    label: '分层对照测试',
    series: { label: '分层对照', colour: 'layers' },
    total: 100,
    card: 72,
    asksMeaning: true,
  },
  [LEVEL_TEST]: { label: '基础测试', total: 50 },
}

export const kindOf = (type: string | undefined): Kind => TEST_KINDS[type ?? ''] ?? TEST_KINDS[LEVEL_TEST]!
export const tellsSize = (type: string | undefined) => Boolean(kindOf(type).series)
