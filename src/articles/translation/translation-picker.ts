/*
 * Decides which texts of a work are handed to `translateArticle`, and asks first where that would
 * replace a translation no model has made. The markup carries nothing but data attributes, so
 * clicks and changes in the two dialogs come back through the command lists at the end. What a
 * dialog is about is kept meanwhile in two module variables, which must be set when it opens. From
 * the chapter dialog the path is: ticked boxes, sections, `translateSections`, then either the
 * translation itself or the question before it.
 */
import type { Command } from '../../core/commands.ts'
import { html, type Markup, put } from '../../core/markup.ts'
import { cancelButton, closeDialog, openDialog } from '../../core/page/dialogs.ts'
import { languageOf } from '../reading/sentences.ts'
import { chapterIdOf, openSection, type Section, type Work } from '../reading/works.ts'
import { translateArticle, translationJob } from './translation.ts'
import { hasOwnTranslation, translationSource, translationWordEstimate } from './translation-text.ts'

/** Where a translation is asked for: for the open text, or for the chapters that the learner chooses. */

/** The browser’s own way takes long the first time. */
const number = (value: number) => String(value).replace(/\B(?=(\d{3})+$)/g, ',')

/** In the page's head. */
export const translationHeaderButton = ({ id }: Work): Markup =>
  html`<button class="button text compact" type="button" data-translate-local-article="${id}" ${translationJob(id) && html`disabled`}>AI翻译</button>`

/** Under the text: what is open, with what it still costs. A memory story has its translation. */
export function translationActions({ id }: Work, section: Section): Markup | false {
  if (section.sourceType === 'ai') return false
  const job = translationJob(id)
  const words = html`<span class="value">${number(translationWordEstimate(section, section))}词</span>`
  // A running job locks the row and shows its share of finished pieces: 1 of 3 gives 33%.
  return job
    ? html`<button class="row" type="button" data-translate-current-article="${id}" disabled><span class="label">正在翻译…</span>${words}<i class="spinner"></i>
        <i class="bar" style="--value:${Math.round((100 * job.done) / job.total)}%"></i></button>`
    : html`<button class="row" type="button" data-translate-current-article="${id}"><span class="label">本章AI翻译</span>${words}</button>`
}

/** Above the other language of the whole text. */
export const translationHeading = ({ translatedFromLanguage }: Section, translation: string): string =>
  translatedFromLanguage === 'zh' ? '中文原文' : languageOf(translation) === 'en' ? '英文译文' : '中文译文'

/** Translates some of a work's texts. Translations that somebody has written are replaced only when they say so. */
export function translateSections(work: Work, sections: readonly Section[]) {
  const own = sections.filter(hasOwnTranslation).map(({ title }) => `“${title}”`)
  // Nothing to lose, so it starts at once and the caller gets the result. Otherwise only the
  // question opens, nothing is returned, and the replace command starts the work.
  if (own.length === 0) return translateArticle(work, sections)
  // Names five at most: of seven chapters the first five are listed, followed by the full number,
  // 7, not by the two left over.
  const named = own.slice(0, 5).join('、') + (own.length > 5 ? `等 ${own.length} 章` : '')
  openDialog(
    '替换译文？',
    html`<p class="note">${named}已有译文，AI翻译会替换它。</p>
      <div class="actions">${cancelButton}<button class="button primary" type="button" data-replace-translation>替换</button></div>`,
  )
  asked = { work, sections }
}
/**
 * What the open question is about, since its button knows nothing of the sections. The next
 * question overwrites it.
 */
let asked: { work: Work; sections: readonly Section[] } | null = null

// The chapters

interface Picker {
  root: HTMLElement
  work: Work
}
/**
 * Stays set after the dialog has closed; `count` therefore looks whether the root is still on the
 * page.
 */
let picker: Picker | null = null

/** Lets the learner choose among the chapters. At first the open one is chosen, without one all that have no translation yet. */
export function openTranslation(work: Work) {
  const open = openSection(work)
  const rows = work.sections.map(section => {
    const { title, translation } = section
    const target = translationSource(section).target === 'en' ? '译成英文' : '译成中文'
    // A chapter with a translation of the learner's own is never ticked beforehand, even if it is
    // the open one. Then no box is ticked and the start button is disabled.
    const chosen = (open ? open.id === section.id : !translation) && !hasOwnTranslation(section)
    return html`<label class="row"><input type="checkbox" value="${chapterIdOf(section)}" data-translation-chapter ${chosen && html`checked`}>
      <span class="label"><span lang="${languageOf(title)}">${title}</span><small>${hasOwnTranslation(section) ? '会替换已有的译文 · ' : translation && '已有翻译，可重新翻译 · '}${target}</small></span></label>`
  })
  const root = openDialog(
    '选择翻译章节',
    html`<button class="button text compact beside" type="button" data-translation-select-all></button>
      <div class="body chapter-picker">${rows}</div>
      <p class="status" role="status"></p>
      <div class="actions">${cancelButton}
        <button class="button primary" type="button" data-start-article-translation>开始翻译</button></div>`,
  )
  root.querySelector('.sheet')?.classList.add('framed')
  picker = { root, work }
  // Needs `picker`, so it comes after the assignment. It also fills the status line and the label
  // of the select-all button, which the markup leaves empty.
  count()
}

const boxes = () => [...(picker?.root.querySelectorAll<HTMLInputElement>('[data-translation-chapter]') ?? [])]
/**
 * Read from the boxes each time, so there is no second record of the choice to keep in step. The
 * result has the order of the work.
 */
const chosen = () => {
  const ids = boxes().flatMap(box => (box.checked ? box.value : []))
  return (picker?.work.sections ?? []).filter(section => ids.includes(chapterIdOf(section)))
}

function count() {
  if (!picker?.root.isConnected) return
  const sections = chosen()
  // Cheap enough to run at every tick: estimates are remembered for each section's list of
  // batches.
  const words = sections.reduce((sum, section) => sum + translationWordEstimate(section, section), 0)
  const part = (selector: string) => picker!.root.querySelector(selector) as HTMLElement
  put(part('.status'), html`已选 ${sections.length} 章，本次 ${number(words)} 词`)
  ;(part('[data-start-article-translation]') as HTMLButtonElement).disabled = sections.length === 0
  part('[data-translation-select-all]').textContent = sections.length === boxes().length ? '取消全选' : '全选'
}

export const pickerCommands: Command[] = [
  {
    on: '[data-replace-translation]',
    run(button) {
      closeDialog(button)
      return asked && translateArticle(asked.work, asked.sections)
    },
  },
  {
    on: '[data-translation-select-all]',
    run() {
      const all = boxes()
      // Clears the boxes only if all are ticked. With two of three ticked, the third is added.
      const none = all.every(box => box.checked)
      for (const box of all) box.checked = !none
      // Boxes that are set by script fire no change event, so the count has to be asked for.
      count()
    },
  },
  {
    on: '[data-start-article-translation]',
    run() {
      const sections = chosen()
      if (!picker || sections.length === 0) return
      // Closed before going on, because `translateSections` may open a dialog of its own.
      closeDialog(picker.root)
      return translateSections(picker.work, sections)
    },
  },
]
export const pickerChanges: Command[] = [{ on: '[data-translation-chapter]', run: count }]
