/*
 * Checks how reports are filtered, gathered into groups and written as text, and that malformed
 * snapshots don't stop the export. Each test builds its reports with `report` and passes them
 * through the real functions; `ALL` is the filter that lets everything through.
 */
import { expect, test } from 'vitest'
import type { WordReport } from '../../private_library/records.ts'
import { buildTxt, countLabel, filtered, grouped, snapshotOf, snapshotRows } from './corrections-text.ts'

/**
 * Counts on across the tests, so no two reports share an id.
 */
let count = 0
/**
 * `more` is spread last and overrides any default. A time without an offset is read as local time,
 * so 23:59 means the end of the local day in whatever zone the tests run.
 */
const report = (word: string, user: string, created: string, more: Partial<WordReport> = {}) =>
  ({
    id: String(++count),
    user_id: user,
    word_text: word,
    content_type: 'word',
    target_key: word,
    feedback_type: 'meaning',
    description: '',
    status: 'pending',
    admin_note: '',
    created_at: new Date(created).toISOString(),
    word_snapshot: {},
    ...more,
  }) as WordReport

/**
 * "all" and empty strings each switch one condition off. A test spreads its own field over this
 * and so tries one condition at a time.
 */
const ALL = { status: 'all', type: 'all', search: '', start: '', end: '' }

// "affect" leads with two people, although "late" is newer. "crash" comes next with two reports by
// one person. The last two groups tie at one and one, so March 9 goes before March 5.
test('what most people report comes first', () => {
  const groups = grouped([
    report('late', 'ann', '2026-03-09T12:00'),
    report('affect', 'bob', '2026-03-08T12:00'),
    report('affect', 'ann', '2026-03-07T12:00'),
    report('crash', 'ann', '2026-03-06T12:00'),
    report('crash', 'ann', '2026-03-05T12:00', { feedback_type: 'example' }),
    report('crash', 'ann', '2026-03-04T12:00'),
  ])
  expect(groups.map(group => [group.word, group.type, countLabel(group)])).toEqual([
    ['affect', 'meaning', '2 人反馈'],
    ['crash', 'meaning', '1 人反馈 · 2 条'],
    ['late', 'meaning', '1 人反馈'],
    ['crash', 'example', '1 人反馈'],
  ])
})

// The one-day range has to keep both 00:00 and 23:59 of March 8 and drop 23:59 of the day before.
// The search has spaces and capitals to show that neither matters.
test.each([
  [{ status: 'pending' }, ['Affect', 'crash']],
  [{ type: 'example' }, ['crash']],
  [{ search: ' AFF ' }, ['Affect']],
  [{ start: '2026-03-08', end: '2026-03-08' }, ['Affect', 'late']],
])('a filter finds what it says: %o', (filter, words) => {
  const reports = [
    report('Affect', 'ann', '2026-03-08T23:59'),
    report('late', 'ann', '2026-03-08T00:00', { status: 'resolved' }),
    report('crash', 'ann', '2026-03-07T23:59', { feedback_type: 'example' }),
  ]
  expect(filtered(reports, { ...ALL, ...filter }).map(({ word_text }) => word_text)).toEqual(words)
})

// One group holds a report with a snapshot and one without, so both forms of the option lines
// appear in the same file.
test('the text file says what the learner saw', () => {
  const option = { order: 1, word_id: '1', display_text: 'affect', displayed_label: 'v. 影响', meaning_zh: '', correct: true }
  const learning_options = { direction: 'en_to_zh', prompt: 'affect', options: [option] }
  const text = buildTxt(
    grouped([
      report('affect', 'ann', '2026-03-08T12:00', {
        word_snapshot: { meanings: ['v. 影响', 'n. 情感'], learning_options },
        admin_note: '已改',
      }),
      report('affect', 'bob', '2026-03-07T12:00'),
    ]),
    { ...ALL, status: 'pending' },
  )
  expect(text.startsWith('\uFEFFQuillora 单词纠错导出\r\n')).toBe(true)
  // Whole lines are compared after the split, so indentation and punctuation count too.
  for (const line of [
    '当前筛选：待处理 / 全部反馈类型',
    '共 1 个问题分组，2 条反馈',
    '1. affect',
    '现有释义：v. 影响；n. 情感',
    '方向：英文选中文',
    '  1. affect — v. 影响 [正确项]',
    '管理员备注：已改',
    '未记录（旧版反馈未保存当时选项）',
    '用户备注：未填写',
  ])
    expect(text.split('\r\n')).toContain(line)
})

// An object whose `toString` is 1 throws when it is put into a string. These snapshots place such
// objects, or text and null, where lists and words are expected.
test.each([
  'text',
  { learning_options: { options: 'affect' } },
  { learning_options: { direction: { toString: 1 }, options: [null, { order: 1, display_text: { toString: 1 } }] } },
  { meanings: [{ display: { toString: 1 } }], pronunciation: { ipa_us: { toString: 1 } } },
])('whatever somebody sends, the other reports can be read: %j', word_snapshot => {
  // Each group has one person and one report, so the newer odd one is number 1. Finding "2. late"
  // shows that the export got past it.
  const reports = [report('affect', 'eve', '2026-03-08T12:00', { word_snapshot } as never), report('late', 'ann', '2026-03-07T12:00')]
  expect(buildTxt(grouped(reports), ALL)).toContain('2. late')
  expect(snapshotRows(snapshotOf(reports[0]), true)).toHaveLength(8)
})
