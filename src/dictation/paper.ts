import type { AnswerPolicy, DictationPaperItem } from '../cloud/teaching/dictations.ts'
import { android } from '../core/host.ts'
import type { ThemeKey } from '../core/settings/themes.ts'
import { withoutWord } from '../engine/asked-meaning.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import type { QuestionDirection, StudyItem } from '../engine/types.ts'
import { isSafeAccessUrl } from './access-link.ts'

/** What a paper needs to know of an item. */
export type PaperItem = Pick<StudyItem, 'contentType' | 'contentId' | 'word' | 'meaning' | 'userMeaningZh' | 'userEntryId'>

/** A paper as it is printed: it holds no answers. */
export interface PaperPayload {
  schemaVersion: 1
  offline?: true
  title: string
  createdAt: string | null
  bookTitle: string
  filterLabel: string
  direction: QuestionDirection
  answerPolicy: AnswerPolicy
  scheduledOpenAt: string
  themeKey: ThemeKey
  accessUrl: string
  items: { sortOrder: number; promptText: string }[]
}

/** So many fit on one paper. */
export const MOST_ITEMS = 500

/** A text on one line, no longer than it may be. */
export const compact = (text: unknown, limit = 1000) =>
  String(text ?? '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, limit)

/** The day's new items, each once, in the order of the book: they keep their places while the learner gets on with them. */
export function buildDailyNewSelection<Item extends PaperItem>(
  catalogue: readonly Item[],
  started: readonly Item[],
  pending: readonly Item[],
): Item[] {
  const today = [...started, ...pending]
  const wanted = new Set(today.map(studyItemCacheKey))
  const taken = new Map<string, Item>()
  for (const item of [...catalogue, ...today]) {
    const key = studyItemCacheKey(item)
    if (key && wanted.has(key) && !taken.has(key)) taken.set(key, item)
  }
  return [...taken.values()]
}

/** What a mistake on the paper counts for; nothing for an official phrase that isn't from a word book of somebody's own. */
function targetOf({ contentType, contentId, userEntryId }: PaperItem) {
  if (!contentId) return null
  if (contentType === 'word') return { word_id: contentId }
  if (contentType === 'unmatched') return { user_entry_id: contentId }
  return userEntryId ? { phrase_id: contentId } : null
}

/** Can an online paper hold it? */
export const isPaperItem = (item: PaperItem) => targetOf(item) !== null

/** `offline`: nobody hears of mistakes on it, so that it holds official phrases as well. */
export function buildPaperItems(items: readonly PaperItem[], direction: string, offline = false): DictationPaperItem[] {
  if (direction !== 'en_to_zh' && direction !== 'zh_to_en') throw new Error('请选择有效的出题方向')
  if (items.length === 0) throw new Error('当前范围没有可出题的词汇')
  if (items.length > MOST_ITEMS) throw new Error(`单份默写卷最多支持 ${MOST_ITEMS} 题`)
  return items.map((item, i) => {
    const target = targetOf(item)
    const word = compact(item.word, 300)
    const meaning = compact(item.userMeaningZh || item.meaning)
    if (!(target || offline) || !word || !meaning) throw new Error(`第 ${i + 1} 项暂不支持生成${offline ? '' : '联网'}默写卷`)
    const [prompt_text, answer_text] = direction === 'en_to_zh' ? [word, meaning] : [withoutWord(meaning, word), word]
    return { ...target, prompt_text, answer_text, meaning_snapshot: meaning, display_text: '' }
  })
}

/** What every way of printing receives. Without `accessUrl` it is an offline paper, which must be wanted. */
export function nativePayload(paper: {
  title: string
  createdAt?: string
  bookTitle: string
  filterLabel: string
  direction: QuestionDirection
  answerPolicy?: AnswerPolicy
  scheduledOpenAt?: string | null
  themeKey: ThemeKey
  accessUrl?: string
  offline?: boolean
  items: readonly Pick<DictationPaperItem, 'prompt_text'>[]
}): PaperPayload {
  const { accessUrl = '', items } = paper
  const offline = paper.offline === true && !accessUrl
  if (!offline && !isSafeAccessUrl(accessUrl)) throw new Error('答案页地址不安全')
  const prompts = items.map((item, i) => ({ sortOrder: i + 1, promptText: compact(item.prompt_text) }))
  if (prompts.length === 0 || prompts.some(({ promptText }) => !promptText)) throw new Error('默写题目不可为空')
  return {
    schemaVersion: 1,
    ...(offline && { offline }),
    title: compact(paper.title, 160),
    createdAt: normalizeCreatedAt(paper.createdAt),
    bookTitle: compact(paper.bookTitle, 160),
    filterLabel: compact(paper.filterLabel, 80),
    direction: paper.direction,
    answerPolicy: paper.answerPolicy ?? 'immediate',
    scheduledOpenAt: paper.scheduledOpenAt ?? '',
    themeKey: paper.themeKey,
    accessUrl,
    items: prompts,
  }
}

const MOMENT = /^(?!0000)(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d:\d\d)(\.\d{1,9})?(Z|[+-]([01]\d|2[0-3]):?[0-5]\d)$/i

/** A moment that is written in full, with its time zone, as ISO text in UTC; null for anything else. */
export function normalizeCreatedAt(text: unknown): string | null {
  const [, day, time, fraction = '', zone = ''] = (typeof text === 'string' && MOMENT.exec(text.trim())) || []
  // 30 February would be read as 1 or 2 March.
  const written = new Date(`${day}T${time}Z`)
  if (!written.getTime() || !written.toISOString().startsWith(`${day}T${time}`)) return null
  const moment = new Date(`${day}T${time}${fraction.slice(0, 4)}${zone.toUpperCase().replace(/^(.\d\d)(\d\d)$/, '$1:$2')}`)
  return moment.toISOString()
}

/** `2026-03-08 09:41:26（北京时间）` */
export function formatCreatedAt(text: unknown): string {
  const moment = normalizeCreatedAt(text)
  return moment ? `${new Date(moment).toLocaleString('sv-SE', { timeZone: 'Asia/Shanghai' })}（北京时间）` : ''
}

/** The phone's application writes papers itself. */
export function paperInHost(payload: PaperPayload, name: string) {
  const host = android()
  return host?.saveDictationPdf ? () => Boolean(host.saveDictationPdf?.(name, JSON.stringify(payload))) : null
}
