/*
 * Shows administrators a queue of word reports, which they can filter, export as text and answer a
 * group at a time. The first draw without data starts a read, which keeps its result in module
 * variables and renders again; from then on the page is drawn from memory. The filter lives in
 * `state.ui.corrections`, so the list, the export and the lookup of a group by its key work on the
 * same selection. An answer swaps the handled reports into the loaded list instead of reading it
 * anew. Leaving the page or switching the account empties the variables, and the next draw reads
 * again.
 */
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import type { Page } from '../../core/features.ts'
import { saveFile } from '../../core/files/save-file.ts'
import { typedIn } from '../../core/forms.ts'
import { drawPage, html, type Markup, put } from '../../core/markup.ts'
import { closeDialog, openDialog, pinDialog } from '../../core/page/dialogs.ts'
import { dateLabel, loadingMarkup, titleMarkup, toast } from '../../core/page/display.ts'
import { render } from '../../core/page/render.ts'
import { icon } from '../../core/page/room-icons.ts'
import { pinAccount, pinPage } from '../../core/pin.ts'
import { onAccountSwitch, state } from '../../core/state.ts'
import { saveState } from '../../core/store/save.ts'
import { change } from '../../engine/change.ts'
import { localDateKey } from '../../engine/study-day.ts'
import type { ReportStatus, WordReport } from '../../private_library/records.ts'
import { feedbackStatusMeta, loadWordFeedbackRecords, updateFeedback, WORD_FEEDBACK_LABELS } from '../../private_library/reports.ts'
import { readCurrentCorrectionSnapshot, type WordSnapshot } from '../word-snapshot.ts'
import {
  buildTxt,
  type CorrectionGroup,
  countLabel,
  filtered,
  grouped,
  latestLabel,
  snapshotOf,
  snapshotRows,
  typeLabel,
} from './corrections-text.ts'

/** Everybody's reports of wrong words, for administrators. */

let reports: WordReport[] | null = null
/**
 * Text here also keeps `draw` from starting another read, so a failed read waits for the retry
 * button.
 */
let failure = ''
let reading = false
/**
 * Back to the state in which `draw` starts a read; the retry button relies on that as much as
 * leaving does.
 */
const forget = () => {
  reports = null
  failure = ''
  reading = false
}
onAccountSwitch(forget)

/**
 * `reading` is set before the first await, so the draw that calls this already shows the loading
 * text and later draws start no second read. A result that comes too late returns without touching
 * the variables, which may by then belong to another visit.
 */
async function read() {
  const current = pinPage()
  reading = true
  failure = ''
  try {
    const found = await loadWordFeedbackRecords(true)
    if (!current()) return
    reports = found
  } catch (error) {
    if (!current()) return
    failure = failureText(error, '反馈读取失败')
  }
  reading = false
  render()
}

/**
 * Worked out anew on each call, so a changed filter or a handled report shows at once. Before the
 * reports are loaded it gives no groups.
 */
const groups = () => grouped(filtered(reports ?? [], state.ui.corrections))
/**
 * Finds a group only while the applied filter lets it through; callers must expect undefined.
 */
const groupOf = (key = '') => groups().find(group => group.key === key)

// The list

const STATUSES: ReportStatus[] = ['pending', 'in_progress', 'resolved', 'rejected']

function draw() {
  if (!reports && !reading && !failure) void read()
  drawPage(html`<div class="stack corrections">
    ${titleMarkup('词库纠错')}
    ${reports ? queueMarkup(reports) : failure ? failureNotice() : loadingMarkup('读取反馈...')}
  </div>`)
}

const failureNotice = () =>
  html`<p class="notice error" role="alert">${icon('alert', 'small')}<span><b>反馈读取失败</b>${failure}</span>
    <button class="button text compact" type="button" data-action="retry-word-corrections">重新读取</button></p>`

/**
 * The figures on the tabs count `all`, whatever else is filtered, while the export button counts
 * what is shown. With 5 pending reports of which the filter leaves 2, the tab says 5 and the
 * button 2.
 */
function queueMarkup(all: readonly WordReport[]): Markup {
  const { status, type, search, start, end } = state.ui.corrections
  const shown = groups()
  // Reports, not groups: groups of 3 and 1 give 4.
  const count = shown.reduce((sum, group) => sum + group.reports.length, 0)
  const tab = (value: string, label: string) =>
    html`<button type="button" role="tab" aria-selected="${String(value === status)}" data-correction-status="${value}">${label}</button>`
  const option = (value: string, label: string) => html`<option value="${value}" ${value === type && html`selected`}>${label}</option>`
  return html`<div class="tabs" role="tablist" aria-label="处理状态">
      ${STATUSES.map(value => tab(value, `${feedbackStatusMeta(value).label} ${all.filter(report => report.status === value).length}`))}
      ${tab('all', '全部')}
    </div>
    <form class="queue-filter" id="correctionFilterForm">
      <input class="field" id="correctionSearch" name="search" value="${search}" placeholder="搜索单词" aria-label="搜索单词" maxlength="200">
      <select class="field" id="correctionType" name="feedbackType" aria-label="反馈类型">${option('all', '全部反馈类型')}${Object.entries(
        WORD_FEEDBACK_LABELS,
      ).map(([value, label]) => option(value, label))}</select>
      <input class="field" id="correctionStart" type="date" name="startDate" value="${start}" aria-label="开始日期">
      <input class="field" id="correctionEnd" type="date" name="endDate" value="${end}" aria-label="结束日期">
      <button class="button secondary">应用筛选</button>
    </form>
    <button class="button text compact" type="button" data-action="export-word-corrections" ${count === 0 && html`disabled`}>${icon('export', 'small')}导出当前筛选 TXT · ${count} 条</button>
    ${
      shown.length > 0
        ? html`<div class="list">${shown.map(groupMarkup)}</div>`
        : html`<section class="card"><div class="empty">${icon('filter')}<b>没有符合条件的反馈</b><p>可以切换状态或清除筛选条件。</p></div></section>`
    }`
}

/**
 * The row carries just the key. `showDetail` looks the group up on the click, so it opens with the
 * reports as they are then.
 */
const groupMarkup = (group: CorrectionGroup) =>
  html`<button class="row" type="button" data-correction-group="${group.key}">
    <span class="label"><b lang="en">${group.word}</b><i>${typeLabel(group.type)}</i><small>${countLabel(group)} · ${latestLabel(group)}</small></span>
    <span class="value">查看</span>${icon('next')}</button>`

/** Shows what the form asks for, of the same status or another one. */
function filter(status = state.ui.corrections.status) {
  // A click on a status tab reads the form too, so values typed but not yet applied take effect
  // with it.
  const form = document.getElementById('correctionFilterForm') as HTMLFormElement
  const [start, end] = [typedIn(form, 'startDate'), typedIn(form, 'endDate')]
  // Date inputs give yyyy-mm-dd, which sorts as text: "2024-09-30" is less than "2024-10-01". An
  // empty side skips the check, and a refusal leaves the applied filter as it was.
  if (start && end && start > end) return toast('开始日期不能晚于结束日期')
  change(state.ui.corrections, { status, search: typedIn(form, 'search').trim(), type: typedIn(form, 'feedbackType') || 'all', start, end })
  saveState()
  render()
}

/**
 * Exports by the applied filter, not by what stands unsent in the form.
 */
function exportTxt() {
  const shown = groups()
  const count = shown.reduce((sum, group) => sum + group.reports.length, 0)
  if (count === 0) return toast('当前筛选没有可导出的反馈')
  saveFile(`Quillora_单词报错_${localDateKey()}.txt`, 'text/plain', buildTxt(shown, state.ui.corrections))
  toast(`已导出 ${count} 条单词反馈`)
}

// One group

const rowsMarkup = (snapshot: WordSnapshot, then: boolean) =>
  html`<dl>${snapshotRows(snapshot, then).map(([caption, value]) => html`<div><dt>${caption}</dt><dd>${value}</dd></div>`)}</dl>`

const verdict = (status: string, label: string, look: string) =>
  html`<button class="button ${look}" type="button" data-correction-action="${status}">${label}</button>`

/** Shows the word as the newest reporter saw it beside the word as it is now, which is read meanwhile. */
async function showDetail(key = '') {
  // The row may have been drawn before its group changed or dropped out of the filter.
  const group = groupOf(key)
  if (!group) return toast('反馈分组已更新，请重新读取')
  // Relies on `grouped` putting the newest report first.
  const [newest] = group.reports
  // The key on the footer is how `answer` finds the group again. The note filled in is the first
  // non-empty one in the group's order; the line break after the textarea tag isn't part of it, as
  // HTML drops it there.
  const sheet = openDialog(
    group.word,
    html`<p class="note">${typeLabel(group.type)} · ${countLabel(group)}</p>
    <div class="compare">
      <section><h3>用户当时看到的内容</h3>${rowsMarkup(snapshotOf(newest), true)}</section>
      <section><h3>当前数据库最新内容</h3><div class="now"><p class="muted" role="status">读取当前词条...</p></div></section>
    </div>
    <details><summary>查看完整提交快照</summary><pre>${JSON.stringify(newest.word_snapshot, null, 2)}</pre></details>
    <h3>用户描述与提交时间</h3>
    <ul class="said">${group.reports.map(
      ({ description, created_at, app_version, platform }) =>
        html`<li>${description || '未填写补充描述'}<small>${dateLabel(created_at)} · ${app_version || '-'} (${platform || '-'})</small></li>`,
    )}</ul>
    <form class="form"><label>管理员备注<textarea class="field" id="correctionAdminNote" rows="3" maxlength="2000" placeholder="记录修复说明或驳回原因">
${group.reports.find(({ admin_note }) => admin_note)?.admin_note}</textarea></label></form>
    <footer class="verdicts" data-correction-key="${key}">
      ${verdict('in_progress', '标记处理中', 'secondary')}${verdict('resolved', '已修复', 'primary')}${verdict('rejected', '无需修改', 'secondary')}
    </footer>`,
  )
  // Pinned before the await: if the account changes or the dialog closes meanwhile, the entry that
  // was read is dropped.
  const [account, open] = [pinAccount(), pinDialog(sheet)]
  // A failed read becomes null and so ends in the same message as a missing entry.
  const now = await readCurrentCorrectionSnapshot(newest).catch(() => null)
  if (!account() || !open()) return
  const place = sheet.querySelector('.now') as Element
  put(place, now ? rowsMarkup(now, false) : html`<p class="muted" role="status">当前词条不存在或读取失败</p>`)
}

/**
 * Has a text for each of the three verdict buttons; "pending" can't be given as an answer.
 */
const DONE: Record<string, string> = { resolved: '已标记为已修复', rejected: '已标记为无需修改', in_progress: '已标记为处理中' }

/** Answers every report of the group. */
async function answer(button: HTMLElement) {
  const sheet = button.closest<HTMLElement>('.modal')
  const group = groupOf(button.closest<HTMLElement>('[data-correction-key]')?.dataset.correctionKey)
  if (!sheet) return
  if (!group) return toast('反馈分组已更新，请重新读取')
  // Each pin guards something else: the account stops further updates, the page decides about
  // messages and drawing, the dialog about closing it.
  const [account, page, open] = [pinAccount(), pinPage(), pinDialog(sheet)]
  const status = button.dataset.correctionAction as Exclude<ReportStatus, 'pending'>
  // One note goes to every report of the group.
  const note = sheet.querySelector<HTMLTextAreaElement>('#correctionAdminNote')?.value ?? ''
  const buttons = [...sheet.querySelectorAll<HTMLButtonElement>('[data-correction-action]')]
  // Locks all three verdicts, so that no second one runs through the same group. They are unlocked
  // only after a failure.
  for (const each of buttons) each.disabled = true
  try {
    // One after the other, and the first failure ends it. If the second of three fails, the first
    // keeps its new status and the third isn't sent.
    for (const report of group.reports) {
      const handled = await updateFeedback(report, status, note)
      if (!account()) return
      // Leaving the page sets `reports` to null; the updates still go on, and the list stays null
      // for the next visit to read.
      reports = reports?.map(each => (each.id === handled.id ? handled : each)) ?? null
    }
    if (!page()) return
    if (open()) closeDialog(sheet)
    toast(DONE[status])
  } catch (error) {
    for (const each of buttons) each.disabled = false
    if (page()) toast(`处理失败：${failureText(error, '请稍后重试')}`)
  }
  // After a failure too, since some of the group may have been handled before it.
  if (page()) render()
}

export const correctionsPage: Page = { draw, leave: forget }

export const correctionCommands: Command[] = [
  { on: '[data-correction-status]', run: tab => filter(tab.dataset.correctionStatus) },
  { on: '[data-correction-group]', run: row => showDetail(row.dataset.correctionGroup) },
  { on: '[data-correction-action]', run: answer },
  { on: '[data-action="export-word-corrections"]', run: exportTxt },
  {
    on: '[data-action="retry-word-corrections"]',
    // The old failure has to go first, or the draw would show it again instead of reading.
    run() {
      forget()
      render()
    },
  },
]
/**
 * Wrapped, so that the form passed to `run` doesn't land in the `status` parameter; the current
 * status stays.
 */
export const correctionSubmits: Command<SubmitEvent>[] = [{ on: '#correctionFilterForm', run: () => filter() }]
