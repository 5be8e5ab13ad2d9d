/*
 * Draws the list of words that need more work, either the learner's own from the progress on the
 * device or a student's from the backend. renderWeakWords decides which, and hands drawStudent or
 * drawOwn a draw function that does nothing once the page or the student has changed. Both may
 * draw more than once, first what is known and then the rest, and bring their data into the same
 * rows for listMarkup. A failure in either ends in one place, as a notice under the heading.
 */
import { getProfilesByIds } from '../cloud/people.ts'
import { getWeakItems } from '../cloud/teaching/students.ts'
import { drawPage, html, type Markup } from '../core/markup.ts'
import { meaningMarkup } from '../core/meanings.ts'
import { loadingMarkup } from '../core/page/display.ts'
import { icon } from '../core/page/room-icons.ts'
import { latest, pinPage } from '../core/pin.ts'
import { normalizedProfileRole } from '../core/routes.ts'
import { state } from '../core/state.ts'
import { progressIsWhole } from '../core/store/persist.ts'
import { WEAK_NO_LONGER } from '../engine/progress.ts'
import { allWeakProgressEntries } from '../learning/lists.ts'
import { weakWords } from '../study/content/review-items.ts'
import { startStudyWarmup } from '../study/content/warmups.ts'
import { readLearningRecords } from '../study/local-state.ts'
import { asListed } from './class-list.ts'
import { unreadMarkup } from './views.ts'

/** What needs to be worked on: the learner's own words, or those of a student. */

interface WeakRow {
  word: string
  meaning: Parameters<typeof meaningMarkup>[0]
  wrong: number
  /** Right answers in reviews, one after the other. */
  streak: number
}

const newest = latest()

export async function renderWeakWords(): Promise<void> {
  const { studentId, routeParents } = state.ui
  // Taken before the first await, so that a slow answer can't draw over a later page or a later
  // call of this function.
  const [page, last] = [pinPage(), newest()]
  const current = () => page() && last() && state.ui.studentId === studentId
  const draw = (markup: Markup) => current() && drawPage(markup)
  const student = studentId && studentId !== state.cloudProfile?.id ? studentId : null
  // A teacher who comes from a student's page without another person's id gets an error; going on
  // to drawOwn would show the teacher's own words in place of the student's.
  const parent: string | undefined = routeParents['weak-words']
  try {
    if (student) await drawStudent(student, draw)
    else if (parent === 'student-detail' && ['teacher', 'admin'].includes(normalizedProfileRole()))
      throw new Error('学生查看范围已失效，请返回后重新选择学生')
    else await drawOwn(draw)
  } catch (error) {
    draw(html`${headMarkup('')}${unreadMarkup('读取失败', error)}`)
  }
}

/**
 * Built while the module loads, which works since headMarkup is a function declaration; the markup
 * constants further down have no value yet at this point.
 */
const loading = html`${headMarkup('')}${loadingMarkup('读取重点加强词...')}`

async function drawStudent(id: string, draw: (markup: Markup) => unknown) {
  draw(loading)
  const [[found], items] = await Promise.all([getProfilesByIds([id]), getWeakItems(id)])
  const profile = await asListed(found)
  // No profile, or one with another id, ends here before a name is put over the rows.
  if (profile?.id !== id) throw new Error('学生数据作用域校验失败，请返回后重试')
  const rows = items.map(({ display_text, meaning_zh, wrong_count, progress }) => ({
    word: display_text,
    meaning: meaning_zh,
    wrong: wrong_count,
    streak: progress.reviewCorrectStreak,
  }))
  draw(
    html`<div class="stack">${headMarkup(`${profile.display_name || '学生'}当前有 ${rows.length} 个词需要加强`)}${
      rows.length > 0 ? listMarkup(rows) : emptyMarkup('当前没有需要重点加强的词')
    }</div>`,
  )
}

async function drawOwn(draw: (markup: Markup) => unknown) {
  if (state.cloudProfile && !progressIsWhole()) {
    draw(loading)
    await readLearningRecords()
  }
  // Counted anew at each call, as the warm-up may bring words: 2 weak entries with 1 word found
  // give 1.
  const missing = () => Math.max(0, allWeakProgressEntries().length - weakWords().length)
  if (missing() === 0) return draw(ownMarkup(0, false))
  draw(ownMarkup(missing(), true))
  // A failed warm-up is only logged: the last drawing follows either way and tells what is still
  // missing.
  await startStudyWarmup('weak').catch(error => console.warn('Weak items were not loaded', error))
  draw(ownMarkup(missing(), false))
}

// What it looks like

function headMarkup(summary: string) {
  return html`<header class="page-head"><h1 class="page-title">重点加强</h1>${summary && html`<p>${summary}</p>`}</header>`
}
const emptyMarkup = (text: string) => html`<section class="card"><div class="empty">${icon('check')}<b>${text}</b></div></section>`

const listMarkup = (rows: readonly WeakRow[]) =>
  html`<div class="list words">${rows.map(
    ({ word, meaning, wrong, streak }) =>
      html`<div class="row"><span class="open"><b lang="en">${word}</b><span class="meaning">${meaningMarkup(meaning)}</span>${
        wrong > 0 && html`<small class="reason">错 ${wrong} 次 · 连对 ${Math.min(WEAK_NO_LONGER, streak)}/${WEAK_NO_LONGER} 移出</small>`
      }</span></div>`,
  )}</div>`

function ownMarkup(missing: number, loading: boolean): Markup {
  const rows = weakWords().map(({ word, progress }) => ({
    word: word.word,
    meaning: word,
    wrong: progress.wrongCount ?? 0,
    streak: progress.reviewCorrectStreak,
  }))
  // Those that are being read will be there in a moment.
  const count = rows.length + (loading ? missing : 0)
  // Without rows, missing words read as being loaded at first and as not read afterwards; only 0
  // missing says that nothing needs work.
  const none = missing === 0 ? '当前没有需要重点加强的词' : loading ? '正在读取错词资料…' : '错词资料尚未读取'
  // Practice in between doesn't move the count of right answers.
  const counts = rows.length > 0 ? '，到期时答对才计入连对' : ''
  return html`<div class="stack">${headMarkup(`当前有 ${count} 个词需要加强${counts}`)}
    ${
      missing > 0 &&
      !loading &&
      html`<p class="notice warning" role="status">${icon('offline', 'small')}<span>另有 ${missing} 个错词的资料暂不可用，联网后请重试。</span></p>`
    }
    ${rows.length > 0 ? listMarkup(rows) : emptyMarkup(none)}
    ${
      rows.length > 0 &&
      html`<footer class="action-bar"><button class="button primary" type="button" data-room="study" data-start-study="weak">开始加强</button></footer>`
    }</div>`
}
