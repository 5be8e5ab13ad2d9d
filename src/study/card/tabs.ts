/*
 * Builds the tabbed section below a word's meaning and keeps it current as data arrives or the
 * learner taps. For each tab it works out whether there is content, nothing, a pending load or a
 * failure; tabs with nothing are hidden, and the selected one decides which panel is drawn. The
 * learner's choice and the expanded lists live in state.ui, so a handler changes them there,
 * saves, and draws the section again. Word details, word relations, book materials and lessons
 * load elsewhere; this code mostly reads their status.
 */
import { content, html, type Markup } from '../../core/markup.ts'
import { meaningMarkup } from '../../core/meanings.ts'
import { patch } from '../../core/patch.ts'
import type { ItemStudyTab } from '../../core/settings/choices.ts'
import { state } from '../../core/state.ts'
import { saveState } from '../../core/store/save.ts'
import type { StudyItem } from '../../engine/types.ts'
import { officialBookDisplayName } from '../../learning/current-book.ts'
import { detailStatusOf, detailsOf } from '../../learning/word-details.ts'
import { hasTarget } from '../../private_library/target.ts'
import { viewFor } from '../source-materials.ts'
import { knowledgeClass } from '../word-formation.ts'
import { loadWordNote, wordNoteMarkup } from '../word-note.ts'
import { partOfSpeechLabel } from './meaning.ts'
import { relationsStatus } from './relations.ts'
import { type DetailRows, itemStudyDetailRows } from './rows.ts'
import { exampleSentenceMarkup } from './word-markup.ts'
import { publicWordKey, topicsFor, type WordRelations, wordRelationsOf } from './word-relations.ts'

/** The tabs of the word card. The order in which they stand is a setting. */
export const TAB_LABELS: Partial<Record<ItemStudyTab, string>> = {
  collocations: '词组',
  inflections: '词形',
  derivatives: '派生词',
  synonyms: '近义词',
  roots: '词根词缀',
  notes: '笔记',
}
/** The learner's order of the tabs that there are. */
export const orderedTabs = () => state.settings.itemStudyTabOrder.filter(tab => tab in TAB_LABELS)

/**
 * “empty” means that loading is over and nothing was found, which hides the tab. “loading” and
 * “error” keep it visible, so that the learner sees the wait or can retry.
 */
type Availability = 'content' | 'empty' | 'loading' | 'error'
const RELATION_TABS: readonly ItemStudyTab[] = ['synonyms', 'roots']

/**
 * The rows are worked out anew on each call, so they follow the details as soon as those arrive.
 * An empty last argument switches off the filter that drops phrases with other meanings than the
 * one taught.
 */
const rowsOf = (item: StudyItem): DetailRows =>
  itemStudyDetailRows(
    detailsOf(item),
    item.bookExam || item.bookCode,
    item.completeEntry,
    // Who looked a word up wants everything.
    item.dictionaryMeaning ? '' : item.meaning,
  )
/**
 * Tabs that aren't made of detail rows count as 0, so this number says nothing about notes,
 * synonyms or roots.
 */
const countOf = (tab: ItemStudyTab, { phrases, inflections, derivatives }: DetailRows): number =>
  ({ collocations: phrases.length, inflections: inflections.length, derivatives: derivatives.length })[tab as string] ?? 0

/** A full entry can do without the details of its word, and one of the learner's own has none. */
function detailStatus(item: StudyItem) {
  // With a full entry a failure counts as “ready”: a list without rows then hides its tab instead
  // of showing an error. A load that is still going on stays “loading”.
  const status = detailStatusOf(item)
  return item.completeEntry && status === 'error' ? 'ready' : status
}

/**
 * The order of the checks matters. Notes depend only on whether the item has a target, so they
 * come before the rule that leaves a phrase without a full entry no other tab.
 */
function availability(item: StudyItem, tab: ItemStudyTab): Availability {
  if (tab === 'notes') return hasTarget(item) ? 'content' : 'empty'
  if (item.contentType !== 'word' && !item.completeEntry) return 'empty'
  // Content wins over the status: rows that are at hand are shown even while a load is running or
  // after it failed. A status other than “ready” or “error”, such as “idle”, counts as loading.
  const found = (there: unknown, status: string): Availability =>
    there ? 'content' : status === 'ready' ? 'empty' : status === 'error' ? 'error' : 'loading'
  if (!RELATION_TABS.includes(tab)) return found(countOf(tab, rowsOf(item)) > 0, detailStatus(item))
  // Without a public key an item gets neither relation tab, whatever the state of the loads.
  if (!publicWordKey(item)) return 'empty'
  const entry = wordRelationsOf(item)
  if (tab === 'roots') {
    // Either source is enough. A word with lessons but no known parts still gets the tab, and
    // rootsMarkup then puts a line in place of the equation.
    const there = entry?.roots?.parts.length || topicsFor(knowledgeClass.value, item, entry).length > 0
    return found(there, knowledgeClass.error ? 'error' : relationsStatus)
  }
  // Two loads feed the synonyms tab. The book's status counts only once the relations are ready,
  // and an item without a book view has nothing more to wait for.
  const status = relationsStatus === 'ready' ? (viewFor(item)?.status ?? 'ready') : relationsStatus
  return found(entry?.synonyms.some(({ items }) => items.length > 0) || distinctionsOf(item).length > 0, status)
}

export const visibleTabs = (item: StudyItem) => orderedTabs().filter(tab => availability(item, tab) !== 'empty')

/** The tab that the learner chose for this item, else the first one. */
export function selectedTab(item: StudyItem): ItemStudyTab | undefined {
  const tabs = visibleTabs(item)
  const chosen = state.ui.itemStudyTabs[item.contentId]
  // A chosen tab that is hidden now gives way to the first visible one. The stored choice isn't
  // touched, so it applies again once that tab has something to show.
  return tabs.find(tab => tab === chosen) ?? tabs[0]
}

// What the tabs hold

const SHORT: Partial<Record<ItemStudyTab, number>> = { collocations: 5, derivatives: 6 }
/**
 * The type is part of the key, so a word and a phrase with the same id are expanded separately.
 */
const expandedKey = (item: StudyItem, tab: ItemStudyTab) => `${item.contentType}:${item.contentId}:${tab}`

const retryMarkup = (failed: string, retry: string) => html`<div class="note"><p class="muted" role="status">${failed}</p>
  <button class="button secondary compact" type="button" data-action="${retry}">重新读取</button></div>`

/**
 * Notes are handled before the status is asked for, because they have their own markup. After the
 * loading and error cases, synonyms and roots branch off, and what remains is made of detail rows.
 */
function panelMarkup(item: StudyItem, tab: ItemStudyTab): Markup {
  if (tab === 'notes') return wordNoteMarkup(item)
  const status = availability(item, tab)
  if (status === 'loading') return html`<p class="note muted" role="status">正在读取…</p>`
  // When the relations are ready, an error on the synonyms tab can only be the book's.
  // synonymsMarkup reports that one itself, with a button that reads the book materials and not
  // the relations again.
  if (status === 'error' && !(tab === 'synonyms' && relationsStatus === 'ready'))
    return retryMarkup('读取失败，请重试', RELATION_TABS.includes(tab) ? 'retry-word-relations' : 'retry-word-details')
  if (tab === 'synonyms') return synonymsMarkup(item)
  if (tab === 'roots') return rootsMarkup(item)
  const rows = rowsOf(item)
  const expanded = state.ui.itemStudyExpanded[expandedKey(item, tab)]
  // An undefined limit makes slice return the whole list, which serves both an expanded tab and
  // one without an entry in SHORT.
  const shown = expanded ? undefined : SHORT[tab]
  // The full number, not the number shown: with 8 phrases the list stops at 5 and the button says
  // “查看全部 8”. Inflections have no limit, so their count is compared with itself and they get no
  // button.
  const count = countOf(tab, rows)
  return html`<ul class="entries">${detailMarkup(tab, rows).slice(0, shown)}</ul>
    ${
      count > (SHORT[tab] ?? count) &&
      html`<button class="button text compact" type="button" data-item-study-expand="${tab}">${expanded ? '收起' : `查看全部 ${count}`}</button>`
    }`
}

function detailMarkup(tab: ItemStudyTab, { phrases, inflections, derivatives }: DetailRows): Markup[] {
  if (tab === 'collocations')
    return phrases.map(
      ({
        text,
        meaning,
        books,
        english,
        chinese,
      }) => html`<li><b lang="en">${text}</b>${books && html`<small>${officialBookDisplayName(books)}</small>`}
        ${meaning && html`<span class="meaning">${meaningMarkup(meaning)}</span>`}
        ${english && html`<p><span lang="en">${exampleSentenceMarkup(english)}</span>${chinese && ` · ${chinese}`}</p>`}</li>`,
    )
  if (tab === 'inflections')
    return inflections.map(({ label, forms }) => html`<li><b lang="en">${forms.join(' · ')}</b><small>${label}</small></li>`)
  // Whatever is neither collocations nor inflections is drawn as derivatives, so callers must have
  // dealt with the other tabs before.
  return derivatives.map(
    ({ word, pos, meaning }) => html`<li><b lang="en">${word}</b>
      ${meaning && html`<span class="meaning">${meaningMarkup(`${partOfSpeechLabel(pos)} ${meaning}`.trim())}</span>`}</li>`,
  )
}

/** What the item's book says of it and other words. */
const distinctionsOf = (item: StudyItem) => viewFor(item)?.entry?.distinctions ?? []

function synonymsMarkup(item: StudyItem): Markup {
  const items = wordRelationsOf(item)?.synonyms.flatMap(group => group.items) ?? []
  // Several groups can hold the same synonym. Entries that agree in word, meaning and distinction
  // are shown once, at the place of the first; a word with two distinctions stays twice.
  const distinct = new Map(items.map(synonym => [JSON.stringify([synonym.word, synonym.meaning, synonym.distinction]), synonym]))
  return html`<ul class="entries">
    ${distinctionsOf(item).map(
      ({
        title,
        paragraphs,
        source_page: page,
      }) => html`<li><b lang="en">${exampleSentenceMarkup(title)}</b><small>词书辨析${page > 0 && ` PDF第${page}页`}</small>
        ${paragraphs.map(text => html`<span>${text}</span>`)}</li>`,
    )}
    ${[...distinct.values()].map(
      ({ word, meaning, distinction }) => html`<li><b lang="en">${word}</b><small>${meaning}</small><span>${distinction}</span></li>`,
    )}</ul>
    ${viewFor(item)?.status === 'error' && retryMarkup('词书辨析读取失败', 'retry-book-materials')}`
}

const MAX_RELATED = 20

function rootsMarkup(item: StudyItem): Markup {
  const entry = wordRelationsOf(item)
  const related = entry?.roots?.relatedWords?.slice(0, MAX_RELATED) ?? []
  // The same lookup as in availability, so the lessons that made the tab visible are the ones
  // listed here.
  const topics = topicsFor(knowledgeClass.value, item, entry)
  return html`${wordRootEquationMarkup(entry) ?? html`<p class="equation muted">暂无构词解析</p>`}
    ${
      related.length > 0 &&
      html`<h2>同根词</h2>
      <ul class="entries">${related.map(({ word, meaning }) => html`<li><b lang="en">${word}</b><span>${meaning}</span></li>`)}</ul>`
    }
    ${
      topics.length > 0 &&
      html`<h2>查看关联专题</h2>
      <div class="topics">${topics.map(
        ({ categoryId, itemId, title }) =>
          html`<button class="button secondary compact" type="button" data-room="courses" data-word-relation-category="${categoryId}" data-word-relation-topic="${itemId}">${title}</button>`,
      )}</div>`
    }
    ${knowledgeClass.error && retryMarkup('关联专题读取失败', 'retry-word-relations')}`
}

/** The parts of a word with their meanings, as a sum. */
export function wordRootEquationMarkup(entry: WordRelations | null): Markup | null {
  // Covers a missing entry, missing roots and an empty list of parts alike; the caller chooses
  // what to show instead.
  if (!entry?.roots?.parts.length) return null
  const { parts, meaning } = entry.roots
  const part = (form: string, sense: string) => html`<span><b lang="en">${form}</b>（${sense}）</span>`
  // Parts un (不) and happy (快乐) with the meaning 不快乐 give “un（不） ＋ happy（快乐） ＝ unhappy（不快乐）”. The
  // plus sign is left out before the first part.
  return html`<p class="equation">${parts.map(({ form, meaning: sense }, i) => html`${i > 0 && ' ＋ '}${part(form, sense)}`)} ＝ ${part(entry.word, meaning)}</p>`
}

// The section

const stripMarkup = (item: StudyItem, selected: ItemStudyTab) =>
  html`${visibleTabs(item).map(
    tab => html`<button type="button" role="tab" id="itemStudyTab-${tab}" aria-selected="${String(tab === selected)}" aria-controls="itemStudyPanel"
      data-item-study-tab="${tab}">${tab === 'synonyms' && viewFor(item) ? '近义辨析' : TAB_LABELS[tab]}</button>`,
  )}`

/** Everything that is known of an item besides its meaning; nothing for an item of which nothing is. */
export function extensionMarkup(item: StudyItem): Markup | null {
  const tab = selectedTab(item)
  if (!tab) return null
  // The panel names its tab by the id that stripMarkup gives the button, and the buttons point
  // back to itemStudyPanel, so these ids have to change together.
  return html`<div class="tabs item-study-tabs" role="tablist" aria-label="词条资料">${stripMarkup(item, tab)}</div>
    <div class="item-study-panel" id="itemStudyPanel" role="tabpanel" tabindex="0" aria-labelledby="itemStudyTab-${tab}" data-active-tab="${tab}">${panelMarkup(item, tab)}</div>`
}

/** Brings a part of the card up to date. */
export function refreshPart(selector: string, markup: Markup | null) {
  const part = content().querySelector(`.word-card ${selector}`)
  // Null empties the part, so tabs of an item that no longer has any don't linger. When the card
  // isn't on the page, nothing happens.
  if (part) patch(part, markup ?? html``)
}

/**
 * Draws first and loads afterwards, since loadTab counts on the card being there.
 */
export function refreshPanel(item: StudyItem) {
  refreshPart('.item-study-more', extensionMarkup(item))
  loadTab(item)
}

/** Reads what a tab shows that nobody else has asked for. Call it when the card was drawn. */
export function loadTab(item: StudyItem) {
  if (selectedTab(item) === 'notes') loadWordNote(item)
}

export function chooseTab(item: StudyItem, tab: string | undefined) {
  // The name arrives as a plain string or undefined. Only a visible tab passes, which is what
  // justifies the cast below; tapping the selected tab again neither saves nor redraws.
  if (!visibleTabs(item).some(visible => visible === tab) || tab === selectedTab(item)) return
  state.ui.itemStudyTabs[item.contentId] = tab as ItemStudyTab
  saveState()
  refreshPanel(item)
}

export function toggleExpanded(item: StudyItem, tab: string | undefined) {
  const key = expandedKey(item, tab as ItemStudyTab)
  // A list that was never toggled has no entry, which counts as collapsed, so the first tap
  // expands it.
  state.ui.itemStudyExpanded[key] = !state.ui.itemStudyExpanded[key]
  saveState()
  refreshPanel(item)
}
