/*
 * Draws the form for a full entry and writes what is typed or clicked there back into the entry.
 * The markup half puts a path on each field and list button, and the change half walks that path
 * through the entry, so both must use the same keys. Changes are made in place and nothing is
 * drawn here. Paths hold positions: once an item is removed, those after it have moved up, and a
 * form drawn earlier points at the wrong ones.
 */
import { html, type Markup } from '../../core/markup.ts'
import { icon } from '../../core/page/room-icons.ts'
import type { CompleteEntry, CompleteExample, CompletePhrase, CompleteSense } from '../../engine/complete-vocabulary.ts'
import { LIMITS } from '../import/complete-entry.ts'
import { newSense, PENDING } from './corrected-entry.ts'

/** The form of a full entry. Each field, and each list that can grow, is named by its path in the entry: `senses.0.examples.1.sentence_en`. */

interface FieldOptions {
  maxLength?: number
  required?: boolean
  /** Several lines; without it one. */
  rows?: number
  /**
   * Also turns off automatic capitals and corrections, which would alter English words as they are
   * typed.
   */
  lang?: 'en'
}

export function completePreviewFieldMarkup(label: string, path: string, value: string, options: FieldOptions = {}): Markup {
  const { maxLength = 300, required, rows, lang } = options
  const attributes = html`class="field" data-complete-preview-field="${path}" maxlength="${maxLength}" spellcheck="false" ${required && html`required`} ${lang && html`lang="${lang}" autocapitalize="off" autocorrect="off"`}`
  return html`<label><span>${label}</span>${
    rows ? html`<textarea ${attributes} rows="${rows}">${value}</textarea>` : html`<input ${attributes} value="${value}">`
  }</label>`
}
const field = completePreviewFieldMarkup

/** Adds an item to a list, or takes the one at `remove` out. */
function listButtonMarkup(label: string, list: string, remove?: number): Markup {
  // Compared with `undefined` because 0 is a valid position, that of the first item.
  const removes = remove !== undefined
  return html`<button class="button text compact ${removes ? 'danger' : 'add'}" type="button" data-action="change-complete-preview-list"
    data-complete-preview-list="${list}" ${removes && html`data-complete-preview-remove="${remove}"`}>${!removes && icon('plus', 'small')}${label}</button>`
}

const NOTE = { maxLength: LIMITS.note, rows: 2 }

/**
 * Serves both kinds of excerpt and tells them apart by the presence of the `text` key, not its
 * value, so a new phrase with empty text still gets its phrase fields. The English sentence is
 * required for an example but optional for a phrase.
 */
function excerptMarkup(excerpt: CompleteExample | CompletePhrase, list: string, at: number): Markup {
  const path = `${list}.${at}`
  const phrase = 'text' in excerpt
  return html`<section><header><b>${phrase ? '词组' : '例句'} ${at + 1}</b>${listButtonMarkup('删除', list, at)}</header>
    ${
      phrase &&
      html`${field('词组', `${path}.text`, excerpt.text, { required: true, lang: 'en' })}
        ${field('中文释义', `${path}.meaning_zh`, excerpt.meaning_zh, { maxLength: LIMITS.meaning, required: true, rows: 2 })}`
    }
    ${field('英文原句', `${path}.sentence_en`, excerpt.sentence_en, { maxLength: LIMITS.sentence, required: !phrase, rows: 3, lang: 'en' })}
    ${field('中文翻译', `${path}.sentence_zh`, excerpt.sentence_zh, { maxLength: LIMITS.sentence, rows: 2 })}
    ${field('备注', `${path}.review_note`, excerpt.review_note, NOTE)}</section>`
}

/**
 * The third parameter is the whole array, as `map` passes it. With a single sense the delete
 * button is left out, in line with the refusal in `changeCompleteList`.
 */
function senseMarkup(sense: CompleteSense, at: number, { length }: readonly CompleteSense[]): Markup {
  const path = `senses.${at}`
  return html`<section><header><b>义项 ${at + 1}</b>${length > 1 && listButtonMarkup('删除义项', 'senses', at)}</header>
    ${field('词性', `${path}.part_of_speech`, sense.part_of_speech, { maxLength: LIMITS.partOfSpeech })}
    ${field('中文释义', `${path}.meaning_zh`, sense.meaning_zh, { maxLength: LIMITS.meaning, required: true, rows: 2 })}
    ${ipaMarkup(`${path}.`, sense)}
    ${sense.examples.map((example, i) => excerptMarkup(example, `${path}.examples`, i))}
    ${listButtonMarkup('添加例句', `${path}.examples`)}
    ${field('义项备注', `${path}.review_note`, sense.review_note, NOTE)}</section>`
}

/**
 * The prefix is empty for the entry's own sounds and ends in a dot for a sense's: `senses.0.`
 * gives `senses.0.ipa_uk`.
 */
const ipaMarkup = (prefix: string, { ipa_uk, ipa_us }: Pick<CompleteSense, 'ipa_uk' | 'ipa_us'>) =>
  html`${field('英式音标', `${prefix}ipa_uk`, ipa_uk, { maxLength: LIMITS.ipa })}${field('美式音标', `${prefix}ipa_us`, ipa_us, { maxLength: LIMITS.ipa })}`

/**
 * The forms are shown one to a line, which is how `changeCompleteField` splits them again. The
 * type select falls to its first option, the single word, unless the entry is a phrase.
 */
export function completePreviewEditorMarkup(entry: CompleteEntry): Markup {
  const { lemma, lexical_type: type, forms_in_material: forms, senses, phrases } = entry
  return html`<summary>编辑完整词条 · ${senses.length} 个义项${icon('down', 'small')}</summary>
    <div>${field('原形', 'lemma', lemma, { required: true, lang: 'en' })}
      <label><span>词条类型</span><select class="field" data-complete-preview-field="lexical_type">
        <option value="word">单词</option><option value="phrase" ${type === 'phrase' && html`selected`}>词组</option></select></label>
      ${ipaMarkup('', entry)}
      ${field('材料词形', 'forms_in_material', forms.join('\n'), { maxLength: 30_000, rows: 2, lang: 'en' })}</div>
    ${senses.map(senseMarkup)}
    ${listButtonMarkup('添加义项', 'senses')}
    <section><header><b>词组搭配</b>${listButtonMarkup('添加词组', 'phrases')}</header>
      ${phrases.map((phrase, i) => excerptMarkup(phrase, 'phrases', i))}</section>
    <div>${field('词条备注', 'review_note', entry.review_note, NOTE)}</div>`
}

// Changes

/** What stands at a path. */
const at = (entry: CompleteEntry, steps: readonly string[]) =>
  steps.reduce<unknown>((found, step) => (found as Record<string, unknown> | undefined)?.[step], entry)

/** Takes over what was typed into a field. */
export function changeCompleteField(entry: CompleteEntry, path: string, value: string) {
  const steps = path.split('.')
  // The last step is taken off so that the rest leads to the object to write into:
  // `senses.0.examples.1.sentence_en` sets `sentence_en` on the second example of the first sense.
  // For `lemma` no steps remain, and the holder is the entry itself.
  const name = steps.pop() as string
  const holder = at(entry, steps) as Record<string, unknown> | undefined
  // A path whose item no longer exists is passed over without a change.
  if (!holder) return
  const lines = value.split(/\r?\n/).map(line => line.trim())
  // Forms become a list without blank lines, so "run", an empty line and " ran " give `['run',
  // 'ran']`. Other fields stay one string, trimmed at its ends only; line breaks inside are kept.
  holder[name] = name === 'forms_in_material' ? lines.filter(Boolean) : value.trim()
}

const newExample = (): CompleteExample => ({ sentence_en: '', sentence_zh: '', translation_origin: 'ai', ...PENDING })
const newPhrase = (): CompletePhrase => ({ ...newExample(), text: '', meaning_zh: '', annotation_origin: 'ai' })
/**
 * Keyed by the last step of a list's path, so `senses.0.examples` finds `examples`. `make` is a
 * function so that no two added items share an object.
 */
const LISTS = {
  senses: { most: LIMITS.senses, make: newSense },
  examples: { most: LIMITS.examples, make: newExample },
  phrases: { most: LIMITS.phrases, make: newPhrase },
}

/** Adds an item at a list's end, or removes one. Gives the reason when that can't be. */
export function changeCompleteList(entry: CompleteEntry, path: string, remove?: number): string {
  // The path has to end in a key of `LISTS` and lead to an existing list; there is no silent way
  // out here as there is for fields.
  const steps = path.split('.')
  const list = at(entry, steps) as unknown[]
  const { most, make } = LISTS[steps.at(-1) as keyof typeof LISTS]
  if (remove !== undefined) {
    // Only the senses have a minimum; examples and phrases may be removed down to none.
    if (path === 'senses' && list.length === 1) return '至少保留一个义项'
    list.splice(remove, 1)
  } else {
    // Checked before the push, so a list that already holds `most` items is left as it is.
    if (list.length >= most) return `最多 ${most} 项`
    list.push(make())
  }
  // Empty text means that the list was changed.
  return ''
}
