import { studyRun } from '../../core/borrowed.ts'
import { html, type Markup } from '../../core/markup.ts'
import { meaningLines, meaningMarkup } from '../../core/meanings.ts'
import { icon } from '../../core/page/icons.ts'
import { state } from '../../core/state.ts'
import { RARE_MARKER } from '../../engine/rare-meanings.ts'
import type { StudyItem } from '../../engine/types.ts'
import { studyContentForQueueItem } from '../content/content.ts'
import { currentStudyItem } from '../session.ts'
import { loadFor, viewFor } from '../source-materials.ts'
import { wordExamplesMarkup } from './examples.ts'
import { detailMeaning } from './meaning.ts'
import { extensionMarkup, refreshPanel, refreshPart } from './tabs.ts'
import { pronunciationMarkup, studyAdvanceHintMarkup, studyPassProgressMarkup, studyWordMarkup } from './word-markup.ts'

/** The first sense of a line, without its part of speech. */
const firstSense = (line: string) =>
  line
    .replace(/^\s*(?:[a-z]+\.\s*)+/i, '')
    .replace(RARE_MARKER, '')
    .split(/[；;，,]/)[0]
    .trim()

const lookedUpMarkup = (line: string) =>
  html`<button class="meaning" type="button" data-room="dictionary" data-coaching-meaning="${firstSense(line)}"
    aria-label="查词：${firstSense(line)}">${meaningMarkup(line)}</button>`

function meaningsMarkup(item: StudyItem): Markup {
  const shown = { ...item, meaning: detailMeaning(item) }
  return studyRun()?.looksUpMeanings ? html`${meaningLines(shown).map(lookedUpMarkup)}` : meaningMarkup(shown)
}

/** What the item means; after a right answer it says so. */
const coreMarkup = (item: StudyItem) =>
  html`${meaningsMarkup(item)}${answeredRight() && html`<span class="verdict">答对了${icon('check', 'small')}</span>`}`
export const answeredRight = () => !state.study.previewOnly && state.study.feedback?.correct === true

/** Everything about one item, and the way on. */
export function cardMarkup(item: StudyItem): Markup {
  const { previewOnly } = state.study
  return html`<article class="word-card" data-item-study="${item.contentId}">
    <header class="prompt">
      ${studyWordMarkup(item)}
      ${pronunciationMarkup(item)}
      ${studyPassProgressMarkup(item)}
    </header>
    <p class="meaning item-study-core">${coreMarkup(item)}</p>
    <div class="item-study-examples">${wordExamplesMarkup(item)}</div>
    <div class="item-study-more">${extensionMarkup(item)}</div>
    <footer class="next">
      <button class="button primary wide" type="button" data-action="next-study-item" ${!previewOnly && studyRun()?.saving && html`disabled`}>${
        previewOnly ? '完成查看' : item.contentType === 'phrase' && !item.completeEntry ? '下一词组' : '下一词'
      }</button>
      ${studyAdvanceHintMarkup()}
    </footer>
  </article>`
}

/** The item whose card is on the screen. */
export function cardItem(): StudyItem | null {
  if (state.route !== 'study' || state.study.phase !== 'ITEM_STUDY') return null
  return studyContentForQueueItem(currentStudyItem())
}

/** Loads what the item's book has of its own about it, and shows it. `force`: anew. */
export async function warmBookSourceMaterials(item: StudyItem, force = false) {
  if (!force && viewFor(item)?.status !== 'loading') return
  await loadFor(item, force).catch(error => console.warn('Book source material load failed', error))
  refreshCard([item.contentId])
}

/** Brings the card on the screen up to date; with ids only when it shows one of these words. */
export function refreshCard(wordIds?: readonly string[]) {
  const item = cardItem()
  if (!item || (wordIds && !wordIds.includes(item.contentId))) return
  refreshPart('.item-study-core', coreMarkup(item))
  refreshPart('.item-study-examples', wordExamplesMarkup(item))
  refreshPanel(item)
}
