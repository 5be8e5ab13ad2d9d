/*
 * Builds the outline as HTML from a teacher's source and some of its items. The given identities
 * are matched to the source's full items, then details, relations and materials are read for them.
 * Words without an example get a second, forced read, and the guide is refused if one still lacks
 * it. After each wait the account and the source are checked again, so that a guide never mixes
 * two of them.
 */
import { AppError } from '../cloud/errors.ts'
import { html, type Markup } from '../core/markup.ts'
import { meaningMarkup } from '../core/meanings.ts'
import { signedInId, state } from '../core/state.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import type { ItemIdentity, StudyItem } from '../engine/types.ts'
import { warmWordStudyDetails } from '../learning/word-details.ts'
import { type ShownExample, shownExamples } from '../study/card/examples.ts'
import { shownIpa } from '../study/card/pronunciations.ts'
import { wordRootEquationMarkup } from '../study/card/tabs.ts'
import { loadWordRelations, wordRelationsOf } from '../study/card/word-relations.ts'
import { loadFor } from '../study/source-materials.ts'
import { reportDocument } from './print-documents.ts'
import { currentTeacherDictationSource, type TeacherDictationSource } from './source.ts'

/** What a teacher goes through with a student: each word with its meanings, its parts and its examples. */

const MOST_RELATED = 20

/** The entries alone for a preview, or the document that is printed. `items` are some of the source's. Fails when a word has no example. */
export async function buildTeachingGuide(source: TeacherDictationSource, items: readonly ItemIdentity[], previewOnly: true): Promise<Markup>
export async function buildTeachingGuide(source: TeacherDictationSource, items: readonly ItemIdentity[]): Promise<string>
export async function buildTeachingGuide(source: TeacherDictationSource, items: readonly ItemIdentity[], previewOnly = false) {
  const owner = signedInId()
  // Compares the source as an object: setting an equal copy also ends the build. It has to run
  // after each wait, since both can change meanwhile.
  const assertCurrent = () => {
    if (signedInId() !== owner || currentTeacherDictationSource() !== source) throw new AppError('账号或材料已切换，请重新读取')
  }
  // Items are matched by cache key. Those that the source doesn't have drop out silently; the
  // order is that of `items`, not of the source.
  const known = new Map(source.items.map(item => [studyItemCacheKey(item), item]))
  const chosen = items.flatMap(item => known.get(studyItemCacheKey(item)) ?? [])
  // The reads run side by side, and one that rejects fails the whole build before an entry is
  // made.
  await Promise.all([warmWordStudyDetails(chosen, { waitForFresh: true }), loadWordRelations(), ...chosen.map(item => loadFor(item))])
  assertCurrent()

  let missing = chosen.filter(lacksExample)
  if (missing.length > 0) {
    // Asks again for just the words that lack an example, this time with `force`. The rest isn't
    // read twice.
    await warmWordStudyDetails(missing, { force: true, waitForFresh: true })
    assertCurrent()
    missing = missing.filter(lacksExample)
  }
  if (missing.length > 0) throw new AppError(`以下词条缺少可用双语例句：${missing.map(({ word }) => word).join('、')}。请补齐后重新导出。`)

  const body = html`${chosen.map(entryMarkup)}`
  const { title: period, studentName } = source
  // The preview's markup is the very body of the printed document, so the two can't differ in
  // their entries.
  return previewOnly ? body : reportDocument({ title: '教师带背提纲', studentName, period, body, themeKey: state.settings.themeKey })
}

/**
 * One example with English text is enough.
 */
const lacksExample = (item: StudyItem) => !shownExamples(item).some(({ english }) => english)

/**
 * The index is the place in the chosen list, so numbering starts at 1 for each guide, whatever the
 * place in the source. The American pronunciation stands in when there is no British one. Without
 * related words their paragraph is left out.
 */
function entryMarkup(item: StudyItem, index: number): Markup {
  const ipa = shownIpa(item, 'ipaUk') || shownIpa(item, 'ipaUs')
  const relations = wordRelationsOf(item)
  const related = relations?.roots?.relatedWords?.slice(0, MOST_RELATED) ?? []
  return html`<article class="coaching-guide-entry">
    <h2>${index + 1}. <span lang="en">${item.word}</span>${ipa && html`<small>/${ipa}/</small>`}</h2>
    <p class="meaning meaning-stack">${meaningMarkup(item)}</p>
    ${wordRootEquationMarkup(relations)}
    ${related.length > 0 && html`<p>同根词：${related.map(({ word, meaning }) => `${word} ${meaning}`).join('；')}</p>`}
    ${shownExamples(item).map(exampleMarkup)}
  </article>`
}

/** Plain text: on the study card its words can be pressed. */
const exampleMarkup = ({ source, english, chinese, note }: ShownExample): Markup =>
  html`<div class="item-study-example">
    <p lang="en">${english}</p>
    <p>${chinese}</p>
    ${note && html`<p>${note}</p>`}
    ${source && html`<p class="item-study-example-source">${source}</p>`}
  </div>`
