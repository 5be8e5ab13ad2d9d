import type { ExampleRow } from '../../cloud/content-rows.ts'
import { html, type Markup } from '../../core/markup.ts'
import { meaningLines } from '../../core/meanings.ts'
import type { CompleteEntry } from '../../engine/complete-vocabulary.ts'
import { cleanEnglishDisplayIpa } from '../../engine/ipa.ts'
import type { StudyItem } from '../../engine/types.ts'
import { detailStatusOf, detailsOf, isRenamed, type WordDetailRecord } from '../../learning/word-details.ts'
import { examScopeFor, viewFor } from '../source-materials.ts'
import { senseKey, sensesOf } from './meaning.ts'
import { examKey, sortedBy } from './rows.ts'
import { exampleSentenceMarkup } from './word-markup.ts'

const SHOWN = 2
const EXAMS: Record<string, string> = {
  zhongkao: '中考',
  gaokao: '高考',
  cet4: 'CET4',
  cet6: 'CET6',
  postgrad: '考研',
  kaoyan: '考研',
  ielts: 'IELTS',
}

export interface ShownExample {
  source: string
  english: string
  chinese: string
  /** What the learner's own book remarks on it. */
  note?: string
}

/** The sentences that the card shows: all that a learner's own book has of them, else those of the book's exam when there are any, first those for the meaning that the book teaches. */
export function shownExamples(item: StudyItem): ShownExample[] {
  const own = item.completeEntry?.senses.flatMap(({ examples, meaning_zh }) =>
    examples.map(({ sentence_en: english, sentence_zh: chinese, review_note }) => ({
      source: `词书例句 · ${meaning_zh}`,
      english,
      chinese,
      ...(remark(review_note) && { note: remark(review_note) }),
    })),
  )
  if (own?.length) return own
  const { ofBook, others } = materialsOf(item)
  if (ofBook.length > 0) return ofBook
  if (item.contentType !== 'word') return item.exampleEn ? [{ source: '', english: item.exampleEn, chinese: item.exampleZh ?? '' }] : others
  const record = detailsOf(item)
  if (!record || record.examples.length === 0) return others
  const exam = examKey(examScopeFor(item) || item.bookExam || item.bookCode)
  const taught = senseKey(meaningLines(item).join('；'))
  const isTaught = (focus: string) => sensesOf(focus).some(sense => taught.includes(senseKey(sense)))
  const rows = record.examples.map(row => ({ row, focus: focusOf(row, record), scope: examKey(row.sentence.source.exam_scope) }))
  const sorted = sortedBy(rows, ({ row, focus, scope }) => [
    isTaught(focus) ? 0 : 1,
    exam && scope === exam ? 0 : 1,
    row.example_rank || 99,
    row.example_key,
  ])
  const ofExam = sorted.filter(({ scope }) => exam && scope === exam)
  // The book has sentences of its own for every word: none for another exam comes in their place.
  if (hasMaterials(item) && ofExam.length === 0) return others
  // A sense that the book doesn't teach needs no example beside one for the word.
  const fitting = sorted.filter(({ focus }) => !focus || isTaught(focus))
  return ([ofExam, fitting, sorted].find(found => found.length > 0) ?? []).slice(0, SHOWN).map(({ row: { sentence }, focus }) => ({
    source: [sourceName(sentence.source), focus].filter(Boolean).join(' · '),
    english: sentence.sentence_en,
    chinese: sentence.sentence_zh,
  }))
}

const hasMaterials = (item: StudyItem) => viewFor(item)?.status === 'ready'

/** The sentences that the item's book has of its own: all those for rare senses, else the first from its pages; and what was written beside them. */
function materialsOf(item: StudyItem) {
  const all = viewFor(item)?.entry?.examples ?? []
  const rare = all.filter(({ sense_key, meaning_focus }) => sense_key && meaning_focus)
  const ofKind = (kind: string) => all.filter(({ source_kind }) => source_kind === kind).slice(0, SHOWN)
  const shown = (examples: typeof all) =>
    examples.map(({ meaning_focus, source_label, source_page, english, chinese }): ShownExample => {
      const page = source_page > 0 ? ` PDF第${source_page}页` : ''
      return { source: meaning_focus ? `僻：${meaning_focus}` : source_label + page, english, chinese }
    })
  return { ofBook: shown(rare.length > 0 ? rare : ofKind('book')), others: shown(ofKind('supplement')) }
}

const focusOf = ({ meaning_focus, sense_id }: ExampleRow, { senses }: WordDetailRecord) =>
  meaning_focus?.trim() || senses.find(({ id }) => id === sense_id)?.meaning_zh || ''

const sourceName = ({ display_name, exam_scope }: ExampleRow['sentence']['source']) =>
  (display_name || `${EXAMS[exam_scope] ?? exam_scope}风格例句`).replaceAll('原创', '') || '风格例句'

/** A note without what an AI says of every transcription. */
const remark = (note: string) =>
  note.replace(/音标为\s*AI\s*标注[，,]\s*未经过人工核验[。. ]?/g, '').replace(/^[；;，,\s]+|[；;，,\s]+$/g, '')

/** What else a full entry says: how its senses sound, where they differ, and the notes on it. */
export function entryRemarks({ senses, phrases, review_note }: CompleteEntry): string[] {
  const ipa = (name: string, text: string) => text && `${name} /${cleanEnglishDisplayIpa(text)}/`
  const sounds = senses.map(({ ipa_uk, ipa_us }) => [ipa('英', ipa_uk), ipa('美', ipa_us)].filter(Boolean).join(' · '))
  const differ = new Set(sounds.filter(Boolean)).size > 1
  const about = (what: string, ...said: (string | false)[]) => said.flatMap(text => (text ? `${what}：${text}` : []))
  return [
    ...senses.flatMap((sense, i) => about(`义项 ${i + 1}`, differ && sounds[i], remark(sense.review_note))),
    ...phrases.flatMap(phrase => about(phrase.text, remark(phrase.review_note))),
    remark(review_note),
  ].filter(Boolean)
}

/** The card's example sentences, and under them what a full entry remarks. */
export function wordExamplesMarkup(item: StudyItem): Markup {
  const remarks = item.completeEntry ? entryRemarks(item.completeEntry) : []
  return html`${examplesMarkup(item)}${remarks.length > 0 && html`<div class="example">${remarks.map(text => html`<p>${text}</p>`)}</div>`}`
}

function examplesMarkup(item: StudyItem): Markup {
  const awaited = html`<div class="example" aria-hidden="true"><i class="skeleton"></i><i class="skeleton"></i></div>`
  if (viewFor(item)?.status === 'loading') return awaited
  const examples = shownExamples(item)
  if (examples.length > 0) {
    return html`${examples.map(
      ({ source, english, chinese, note }) => html`<div class="example">
        ${source && html`<small>${source}</small>`}
        <p lang="en">${exampleSentenceMarkup(english)}</p>
        ${chinese && html`<p>${chinese}</p>`}
        ${note && html`<p>${note}</p>`}
      </div>`,
    )}`
  }
  const status = detailStatusOf(item)
  if (status === 'loading') return awaited
  // There may be some; the tabs below offer to read them again.
  if (status === 'error') return html``
  return html`<p class="muted">${item.contentType === 'unmatched' || item.completeEntry || isRenamed(item) ? '暂无例句' : '暂无该层级例句'}</p>`
}
