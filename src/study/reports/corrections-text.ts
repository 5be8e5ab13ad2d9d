/*
 * Turns reports of wrong words into groups, a text file and rows for display. Reports are narrowed
 * by `filtered`, gathered by `grouped`, and the groups go to `buildTxt` or the label functions.
 * Snapshots come from users, so they pass through `snapshotOf` before their pronunciation and
 * options are put into strings. Nothing here changes its input or keeps state between calls.
 */
import { dateLabel } from '../../core/page/display.ts'
import type { State } from '../../core/state.ts'
import { onlyText, recordOf, textOf } from '../../engine/loose.ts'
import { localDateKey } from '../../engine/study-day.ts'
import type { WordReport } from '../../private_library/records.ts'
import { feedbackStatusMeta, WORD_FEEDBACK_LABELS } from '../../private_library/reports.ts'
import type { WordSnapshot } from '../word-snapshot.ts'

/** Reports of wrong words: found, gathered and written down. */

export type CorrectionFilter = State['ui']['corrections']

/** The reports of one thing that is wrong with one word. */
export interface CorrectionGroup {
  /**
   * Word identity and feedback type together, such as "word:affect|meaning": one word with two
   * kinds of complaint makes two groups.
   */
  key: string
  word: string
  type: string
  /** The newest first. */
  reports: WordReport[]
  /**
   * Different users, so never more than there are reports.
   */
  reporters: number
  /**
   * Creation time of the first report in `reports`.
   */
  latest: string
}

/**
 * Only the table's own keys count: a type named like an inherited property, such as "constructor",
 * would otherwise find a function. Unknown types are shown as they are.
 */
export const typeLabel = (type: string) => (Object.hasOwn(WORD_FEEDBACK_LABELS, type) ? WORD_FEEDBACK_LABELS[type] : type)

/** The fields that aren't made of others. */
const plain = (value: unknown) => Object.fromEntries(Object.entries(recordOf(value)).filter(([, field]) => typeof field !== 'object'))

/** What the learner saw. Everybody can send a report, with anything in it: one must not keep an administrator from all others. */
export function snapshotOf({ word_snapshot }: WordReport): WordSnapshot {
  // Flattens just the parts that are later put straight into strings: the pronunciation, the
  // question and each of its options. Other fields, such as the meanings, pass through unchanged,
  // so their readers must cope with any shape.
  const snapshot = recordOf(word_snapshot)
  const { options } = recordOf(snapshot.learning_options)
  // `plain` drops the options along with every other nested value, so they are added again, each
  // flattened itself. Anything but a list becomes an empty one, which reads as no options
  // recorded.
  const learning_options = { ...plain(snapshot.learning_options), options: Array.isArray(options) ? options.map(plain) : [] }
  return { ...snapshot, pronunciation: plain(snapshot.pronunciation), learning_options } as unknown as WordSnapshot
}

/**
 * A report has to meet all conditions; the order of the input is kept, which `grouped` relies on.
 */
export function filtered(reports: readonly WordReport[], { status, type, search, start, end }: CorrectionFilter): WordReport[] {
  // An empty search is contained in every word, so it needs no case of its own.
  const wanted = search.trim().toLowerCase()
  return reports.filter(report => {
    // The day is compared as text with both ends included: with start and end "2026-03-08", a
    // report of that local day passes.
    const day = localDateKey(Date.parse(report.created_at))
    return (
      (status === 'all' || report.status === status) &&
      (type === 'all' || report.feedback_type === type) &&
      report.word_text.toLowerCase().includes(wanted) &&
      (!start || day >= start) &&
      (!end || day <= end)
    )
  })
}

/**
 * Takes the most exact identity there is: the word's id, else type and target key, else the text
 * in lower case. In that last case "Affect" and "affect" come together.
 */
const identityOf = ({ word_id, content_type, target_key, word_text }: WordReport) =>
  word_id || (target_key ? `${content_type}:${target_key}` : word_text.toLowerCase())

/** What most people report comes first, then what was reported most often, then the newest. */
export function grouped(reports: readonly WordReport[]): CorrectionGroup[] {
  // Expects the newest report first and doesn't sort within a group. The group's word and `latest`
  // come from its first report, so another order would give a wrong date.
  const groups = new Map<string, WordReport[]>()
  for (const report of reports) {
    const key = `${identityOf(report)}|${report.feedback_type}`
    groups.set(key, [...(groups.get(key) ?? []), report])
  }
  // A difference of 0 falls through to the next comparison. Two people with one report each go
  // before one person with five. The times are compared as text, which suits ISO strings in one
  // format.
  return [...groups]
    .map(([key, own]) => ({
      key,
      word: own[0].word_text,
      type: own[0].feedback_type,
      reports: own,
      reporters: new Set(own.map(({ user_id }) => user_id)).size,
      latest: own[0].created_at,
    }))
    .sort((a, b) => b.reporters - a.reporters || b.reports.length - a.reports.length || (b.latest > a.latest ? 1 : -1))
}

/** "2 人反馈 · 3 条" */
export const countLabel = ({ reporters, reports }: CorrectionGroup) =>
  `${reporters} 人反馈${reports.length === reporters ? '' : ` · ${reports.length} 条`}`

// The text file

const valueText = (value: unknown, missing = '未记录') =>
  (Array.isArray(value) ? value : [value])
    .map(item => (typeof item === 'object' && item ? JSON.stringify(item) : textOf(item)))
    .filter(Boolean)
    .join('；') || missing

/**
 * Any direction that isn't listed is printed as it came, and an empty one as "未知".
 */
const DIRECTIONS: Record<string, string> = { zh_to_en: '中文选英文', en_to_zh: '英文选中文' }

function optionLines({ learning_options: question }: WordSnapshot): string[] {
  // Without options neither direction nor prompt is printed; this single line stands for the whole
  // question.
  if (!question?.options?.length) return ['未记录（旧版反馈未保存当时选项）']
  return [
    `方向：${DIRECTIONS[question.direction] ?? (question.direction || '未知')}`,
    `题目：${question.prompt}`,
    ...question.options.map(
      ({ order, display_text, displayed_label, meaning_zh, correct }) =>
        `  ${order}. ${display_text || '未知词'} — ${displayed_label || meaning_zh || '无显示内容'}${correct ? ' [正确项]' : ''}`,
    ),
  ]
}

/**
 * Used with `flatMap`, so `i` starts again in each group and the numbering with it. The note of
 * the administrator gets a line only when there is one.
 */
const reportLines = (report: WordReport, i: number) => [
  '',
  `【反馈 ${i + 1}】`,
  `现有释义：${valueText(snapshotOf(report).meanings)}`,
  '当时选项：',
  ...optionLines(snapshotOf(report)),
  `用户备注：${valueText(report.description, '未填写')}`,
  `词书来源：${valueText(report.source_name)}`,
  `提交时间：${report.created_at}`,
  `处理状态：${feedbackStatusMeta(report.status).label}`,
  ...(report.admin_note ? [`管理员备注：${report.admin_note}`] : []),
]

/** For those who correct the words; Windows editors read it as well. */
export function buildTxt(groups: readonly CorrectionGroup[], { status, type }: CorrectionFilter, now = new Date()): string {
  // Counts reports over all groups: two groups with 2 and 3 reports give "2 个问题分组，5 条反馈".
  const count = groups.reduce((sum, { reports }) => sum + reports.length, 0)
  // The filter is only described in the heading. The groups must already be narrowed by it, or the
  // heading won't match what follows.
  const lines = [
    'Quillora 单词纠错导出',
    `导出时间：${now.toLocaleString('zh-CN', { hour12: false })}`,
    `当前筛选：${status === 'all' ? '全部状态' : feedbackStatusMeta(status).label} / ${type === 'all' ? '全部反馈类型' : typeLabel(type)}`,
    `共 ${groups.length} 个问题分组，${count} 条反馈`,
    '',
    ...groups.flatMap((group, i) => [
      '='.repeat(72),
      `${i + 1}. ${group.word}`,
      `反馈类型：${typeLabel(group.type)}`,
      `反馈人数：${group.reporters} 人 / ${group.reports.length} 条`,
      ...group.reports.flatMap(reportLines),
      '',
    ]),
  ]
  // The byte order mark lets editors recognise UTF-8 and has to be the very first character,
  // before the title.
  return `\uFEFF${lines.join('\r\n')}`
}

// The word in rows, as it was and as it is

const NAMES = ['display', 'form_text', 'target_word', 'related_word'] as const

/**
 * Takes a single value or a list, of texts or of rows, and leaves out what turns out empty.
 */
function listText(value: unknown): string {
  const items = Array.isArray(value) ? value : [value]
  return items
    .map(item => {
      if (typeof item !== 'object' || !item) return textOf(item)
      const row = item as Record<string, unknown>
      // The first name with text wins, in the order of `NAMES`: a row with only `form_text`
      // "affected" gives "affected". A row without any is written as JSON, which doesn't call its
      // `toString`.
      return NAMES.map(name => onlyText(row[name])).find(Boolean) ?? JSON.stringify(item)
    })
    .filter(Boolean)
    .join('；')
}

/** `then`: as the learner saw it, with the question that was on the screen. */
export function snapshotRows(snapshot: WordSnapshot, then: boolean): [caption: string, value: string][] {
  // Needs a snapshot from `snapshotOf`: the pronunciation and option fields go straight into
  // strings here, where a nested object could throw.
  const { pronunciation, learning_options: question } = snapshot
  const ipa = [pronunciation?.ipa_us && `美 /${pronunciation.ipa_us}/`, pronunciation?.ipa_uk && `英 /${pronunciation.ipa_uk}/`]
  const options = (question?.options ?? []).map(
    ({ order, display_text, displayed_label, correct }) =>
      `${order}. ${display_text}${displayed_label && ` — ${displayed_label}`}${correct ? '（正确项）' : ''}`,
  )
  // The same eight captions in the same order for any snapshot, so two of them can be compared row
  // by row. The note about old reports appears only with `then`.
  const rows: [string, string][] = [
    ['中文释义', listText(snapshot.meanings)],
    ['当时选项', options.join('\n') || (then ? '旧版反馈未记录' : '')],
    ['词性', listText(snapshot.part_of_speech)],
    ['音标', ipa.filter(Boolean).join(' ')],
    ['例句', listText(snapshot.example)],
    ['搭配', listText(snapshot.collocations)],
    ['词形', listText(snapshot.inflections)],
    ['派生词', listText(snapshot.derivations)],
  ]
  // Empty values become a dash, so no row is dropped.
  return rows.map(([caption, value]) => [caption, value || '—'])
}

export const latestLabel = ({ latest }: CorrectionGroup) => `最近 ${dateLabel(latest)}`
