import { AppError } from '../../cloud/errors.ts'
import { hyphenBetween } from '../../engine/spelling.ts'
import { importedLines, type Language, type SentencePair } from '../article.ts'
import {
  checkNumbers,
  detectLanguage,
  emptyChapterError,
  findHeadings,
  headingOf,
  type ImportedChapter,
  importedChapter,
  numberedHeading,
  OPENING,
  pairParagraphs,
  parse,
} from './headings.ts'

/** What a text that somebody brings in becomes. */
export interface ParsedArticleImport {
  /** Of a text with chapters: all of it, headings included; so is the translation. */
  content: string
  translation: string
  chapters: ImportedChapter[]
  /** Of a text without chapters. */
  sentencePairs: SentencePair[]
  paragraphPairs: SentencePair[]
}

export interface ParseOptions {
  /** The lines are those of a page: only a blank line ends a paragraph. */
  softWraps?: boolean
}

/** The first line of a text that gives each sentence with its translation. */
const BILINGUAL_HEADER = '#!quillora-bilingual-v1'
export const isBilingualFormat = (text: string) => text.split('\n', 1)[0] === BILINGUAL_HEADER

/** Takes a text apart: sentence by sentence, both languages mixed, or plain with a translation of its own. */
export function parseImport(text: string, translation = '', { softWraps = false }: ParseOptions = {}): ParsedArticleImport {
  const lines = importedLines(text)
  const content = softWraps || isBilingualFormat(lines) ? lines : unwrapped(lines)
  if (isBilingualFormat(content)) {
    if (translation.trim()) {
      throw new AppError('中英对照 TXT 已含译文，请清空单独的中文译文后再保存', {
        code: 'ARTICLE_BILINGUAL_TRANSLATION_CONFLICT',
        field: 'translation',
      })
    }
    return readSentencePairs(content)
  }
  const mixed = translation.trim() ? null : splitLanguages(content, softWraps)
  if (mixed) return mixed
  const translated = importedLines(translation)
  return {
    content,
    translation: translated,
    chapters: parse(content, translated),
    sentencePairs: [],
    paragraphPairs: pairParagraphs(content, translated),
  }
}

const HAN = /[\u3400-\u9fff]/

/** Old text files and what is copied from a PDF end their lines at the edge of a page: about here, and in the middle of a sentence. */
const SHORTEST_WRAPPED = 40

/** A text whose lines end at the edge of a page, with a line for each paragraph; any other as it is. */
function unwrapped(text: string): string {
  const lines = text.split('\n').map(line => line.trim())
  const isTitle = (line: string) => line.startsWith('#') || numberedHeading(line) !== null
  const isWithin = (line: string, i: number) =>
    line.length >= SHORTEST_WRAPPED && /[A-Za-z,;-]$/.test(line) && /^[a-z]/.test(lines[i + 1] ?? '')
  // In a list of words or a poem, no sentence ends in the middle of a line.
  if (!lines.some(line => /[a-z][.!?]["'”’)]* +["'“‘]?[A-Z]/.test(line))) return text
  if (lines.filter(isWithin).length * 3 <= lines.filter((line, i) => line && lines[i + 1]).length) return text
  const longest = lines.reduce((most, { length }) => Math.max(most, length), 0)
  let joined = ''
  for (const [i, line] of lines.entries()) {
    const before = lines[i - 1] ?? ''
    const [word] = /^\S*/.exec(line)!
    // The first word had no room in the line before. Letters aren't equally wide.
    const goesOn =
      before &&
      line &&
      !HAN.test(before + line) &&
      !isTitle(before) &&
      !isTitle(line) &&
      !OPENING.test(line) &&
      (/^[a-z]/.test(line) || before.length + word.length > 0.85 * longest)
    const hyphen = hyphenBetween(before, line)
    if (goesOn) joined = hyphen === null ? `${joined} ` : joined.slice(0, -1) + hyphen
    else if (i > 0) joined += '\n'
    joined += line
  }
  return joined
}

/** A chapter on its way, or a whole text without chapters. */
interface Part {
  title: string
  titleZh: string
  number: number | null
  content: string
  translation: string
  sentencePairs: SentencePair[]
  paragraphPairs: SentencePair[]
}

function joinParts(parts: readonly Part[]): ParsedArticleImport {
  const joined = (side: 'content' | 'translation', title: 'title' | 'titleZh') =>
    parts.map(part => (part.title ? `## ${part[title] || part.title}\n${part[side]}` : part[side]).trim()).join('\n\n')
  const hasChapters = parts.some(({ title }) => title)
  return {
    content: joined('content', 'title'),
    translation: joined('translation', 'titleZh'),
    chapters: hasChapters ? parts.map((part, i) => importedChapter(i, part.title, part)) : [],
    sentencePairs: hasChapters ? [] : parts[0].sentencePairs,
    paragraphPairs: hasChapters ? [] : parts[0].paragraphPairs,
  }
}

// Sentence by sentence

const invalid = (message: string) => new AppError(`中英对照 TXT ${message}`, { code: 'ARTICLE_BILINGUAL_INVALID', field: 'source' })

function readSentencePairs(content: string): ParsedArticleImport {
  const lines = content.split('\n')
  const chapters: { title: string; number: number | null; paragraphs: SentencePair[][] }[] = [{ title: '', number: null, paragraphs: [] }]
  /** An English sentence whose translation comes next. */
  let waiting: string | null = null

  for (const [i, raw] of [...lines.slice(1), null].entries()) {
    const line = raw?.trim() ?? null
    const refuse = (reason: string) => invalid(`第 ${Math.min(i + 2, lines.length)} 行：${reason}`)
    if (line === '') continue
    const chapter = chapters[chapters.length - 1]
    const paragraph = chapter.paragraphs.at(-1)
    const named = line === null ? null : headingOf(line)
    const heading = named?.marked ? named : null
    const marker = /^\[P([1-9]\d*)\]$/.exec(line ?? '')
    if (line === null || heading || marker) {
      if (waiting !== null) throw refuse('EN 原句缺少对应的 ZH 译文')
      if (paragraph?.length === 0) throw refuse('段落不能为空')
    }
    if (marker) {
      if (Number(marker[1]) !== chapter.paragraphs.length + 1) throw refuse('段落编号须从 [P1] 开始连续递增，每章重新编号')
      chapter.paragraphs.push([])
      continue
    }
    if (line === null || heading) {
      if (chapter.title && !paragraph) throw refuse(`“${chapter.title}”没有正文`)
      if (heading) chapters.push({ title: heading.title, number: heading.number, paragraphs: [] })
      continue
    }
    const [, side, sentence] = /^(EN|ZH):[ \t]*(.*)$/.exec(line) ?? []
    if (!side) throw refuse('仅接受 ## 章节标题、[P1] 段落标记及 EN: / ZH: 句对')
    if (!paragraph) throw refuse('请先填写 [P1] 等段落标记')
    if (!sentence) throw refuse(`${side} 内容不能为空`)
    if (side === 'EN') {
      if (waiting !== null) throw refuse('上一句 EN 原句缺少对应的 ZH 译文')
      waiting = sentence
    } else {
      if (waiting === null) throw refuse('ZH 译文前缺少对应的 EN 原句')
      paragraph.push({ en: waiting, zh: sentence })
      waiting = null
    }
  }

  const written = chapters.filter(({ paragraphs }) => paragraphs.length > 0)
  if (written.length === 0) throw invalid('没有正文，请填写段落和 EN: / ZH: 句对')
  checkNumbers(written, '中英对照 TXT')
  return joinParts(
    written.map(({ title, number, paragraphs }) => {
      const paragraphPairs = paragraphs.map(pairs => ({
        en: pairs.map(({ en }) => en).join(' '),
        zh: pairs.map(({ zh }) => zh).join(''),
      }))
      return {
        title,
        titleZh: '',
        number,
        content: paragraphPairs.map(({ en }) => en).join('\n\n'),
        translation: paragraphPairs.map(({ zh }) => zh).join('\n\n'),
        sentencePairs: paragraphs.flat(),
        paragraphPairs,
      }
    }),
  )
}

// Both languages mixed

interface Group {
  title: string
  titleZh: string
  number: number | null
  lines: string[]
}
interface Row {
  text: string
  language: Language | 'und'
}

/** A translation has about three words for every five characters. Much less are names, addresses and single lines in a Chinese text. */
function isChinese(text: string): boolean {
  const count = (sign: RegExp) => text.replace(/https?:\S+/g, '').match(sign)?.length ?? 0
  return count(/[A-Za-z]{2,}/g) * 6 < count(/[\u3400-\u9fff]/g)
}

/** Null for a text in one language. */
function splitLanguages(content: string, softWraps: boolean): ParsedArticleImport | null {
  if (isChinese(content)) return null
  const groups = groupsOf(content)
  const parts = groups.map(group => partOf(group, softWraps))
  if (!parts.some(({ bilingual }) => bilingual)) return null
  for (const { title, content } of parts) if (title && !content) throw emptyChapterError('原文', title)
  checkNumbers(parts, '原文')
  return joinParts(parts)
}

function groupsOf(content: string): Group[] {
  const lines = content.split('\n')
  const { all, counting } = findHeadings(lines)
  const groups: Group[] = [{ title: '', titleZh: '', number: null, lines: [] }]
  /** Has the last group any text? */
  let begun = false
  for (const [i, line] of lines.entries()) {
    const group = groups[groups.length - 1]
    const heading = all.get(i)
    const translates =
      heading &&
      group.title &&
      !begun &&
      heading.number === group.number &&
      detectLanguage(group.title) === 'en' &&
      detectLanguage(heading.title) === 'zh'
    if (translates) group.titleZh = heading.title
    else if (!heading || !counting.has(i)) {
      group.lines.push(line)
      begun ||= line.trim() !== ''
    } else {
      if (!group.title && !begun) groups.pop()
      groups.push({ title: heading.title, titleZh: '', number: heading.number, lines: [] })
      begun = false
    }
  }
  return groups
}

const LABEL = /^(?:EN|ZH|英文原文|中文译文|原文|译文)[:：][ \t]*/i
const CAPTION =
  /^(?:英文(?:原文)?|英语原文|原文|中文(?:译文|翻译)?|译文|Translation|English(?:[ \t]+(?:Original|Text))?|Chinese(?:[ \t]+(?:Translation|Text))?)[:：]?$/i

/** Where the Chinese of a line begins, with the quotation mark or the number before it. */
function chineseStart(text: string): number {
  const first = text.search(HAN)
  const before = text.slice(Math.max(0, first - 12), Math.max(0, first))
  return first - /[“‘「『（(《【]*(?:\d+(?:[.,]\d+)*)?$/.exec(before)![0].length
}

/** Where an English sentence comes after a Chinese one. */
const ENGLISH_AGAIN =
  /(?<=[。！？][”’」』）)]{0,3})\s*(?=["“'‘]?[A-Z][^\u3400-\u9fff。！？]*[.!?]["'”’)]?(?:$|[\s“‘「『（《【\u3400-\u9fff]))/

/** “mend v. 修补” is no sentence with its translation. */
const PART_OF_SPEECH = /(?<![A-Za-z])(?:n|v|vi|vt|a|ad|adj|adv|prep|pron|conj|int|num|phr)\.$/

function rowsOf(raw: string): Row[] {
  const line = raw.trim().replace(LABEL, '')
  if (CAPTION.test(line)) return []
  return line.split(ENGLISH_AGAIN).flatMap((text): Row[] => {
    // An English sentence and its Chinese may have stood beside each other.
    const chinese = chineseStart(text)
    const before = text.slice(0, Math.max(chinese, 0))
    const english = before.trimEnd()
    const isSentence = /[.!?]["'”’)]?$/.test(english.slice(-2)) && !PART_OF_SPEECH.test(english.slice(-6))
    if (!/[A-Za-z]{2}/.test(english) || !(isSentence || before.length - english.length > 1))
      return [{ text, language: detectLanguage(text) }]
    return [
      { text: english, language: 'en' },
      { text: text.slice(chinese), language: 'zh' },
    ]
  })
}

const endsSentence = (text: string) => /[.!?。！？]/.test(text.slice(-2))

/** Whether the one can be a translation of the other. Chinese takes about a third of the signs; titles and sources are no sentences. */
const canBelong = ({ en, zh }: SentencePair) => zh.length * 6 > en.length && endsSentence(en) === endsSentence(zh)

/** How well texts and translations go with each other by their lengths. */
const fitOf = (pairs: readonly SentencePair[]) =>
  pairs.filter(canBelong).reduce((sum, { en, zh }) => sum + 1 / (1 + Math.abs(Math.log(en.length / zh.length / 3))), 0)

/** “harbour 港口”: a word or a title with its meaning. A sentence, as in “Tom：你好！”, has its full stop. */
const isNote = (text: string) => /[\u3400-\u9fff]$/.test(text) && /[A-Za-z]{2}/.test(text)

/** Whether the Chinese of a text in `english` is no translation: notes, a source, what is to be done, or the meanings of a list of words. */
function isAnnotated(rows: readonly Row[], english: readonly string[], pairs: readonly SentencePair[]): boolean {
  const translated = pairs.filter(canBelong).length
  if (translated > 0 && translated * 2 >= english.filter(text => !isNote(text)).length) return false
  const texts = rows.map(({ text }) => text).filter(Boolean)
  if (texts.filter(isNote).length * 2 > texts.length) return true
  const count = (sign: RegExp) => texts.reduce((sum, text) => sum + (text.match(sign)?.length ?? 0), 0)
  return count(/[\u3400-\u9fff]/g) < count(/[A-Za-z]{2,}/g)
}

function partOf({ title, titleZh, number, lines }: Group, softWraps: boolean): Part & { bilingual: boolean } {
  const part = { title, titleZh, number, translation: '', sentencePairs: [], paragraphPairs: [] }
  const whole = { ...part, content: lines.join('\n').trim(), bilingual: false }
  const rows = lines.flatMap(rowsOf)
  const has = (wanted: Language) => rows.some(({ language }) => language === wanted)
  if (!has('en') || !has('zh')) return whole

  const runs: { language: Row['language']; texts: string[] }[] = []
  let broken = false
  for (const { text, language } of rows) {
    const run = runs.at(-1)
    if (!text) broken = softWraps
    else if (run && !broken && (language === 'und' || run.language === language)) run.texts.push(text)
    else {
      runs.push({ language, texts: [text] })
      broken = false
    }
  }
  const paragraphs = runs.map(({ language, texts }) => ({
    language,
    isChinese: language === 'zh',
    texts: softWraps ? [texts.join(language === 'zh' ? '' : ' ')] : texts,
  }))
  const textsIn = (chinese: boolean) => paragraphs.filter(({ isChinese }) => isChinese === chinese).flatMap(({ texts }) => texts)
  const pairsWith = (step: 1 | -1) =>
    paragraphs.flatMap(({ language, texts }, i) => {
      const other = paragraphs[i + step]
      if (language !== 'en' || !other?.isChinese) return []
      if (other.texts.length === texts.length) return texts.map((en, at) => ({ en, zh: other.texts[at] }))
      // Beside a single line and its translation, a title, a note or a source may stand.
      if (other.texts.length > 1 && texts.length > 1) return []
      return step > 0 ? { en: texts.at(-1)!, zh: other.texts[0] } : { en: texts[0], zh: other.texts.at(-1)! }
    })
  const [english, chinese] = [textsIn(false), textsIn(true)]
  const byPlace = english.length === chinese.length ? english.map((en, i) => ({ en, zh: chinese[i] })) : []
  // A translation may stand behind its paragraph, before it, or behind the whole text.
  const paragraphPairs = [pairsWith(1), pairsWith(-1), byPlace]
    .map(pairs => pairs.filter(({ en }) => /[A-Za-z]/.test(en) && !isNote(en)))
    .reduce((best, pairs) => (fitOf(pairs) > fitOf(best) ? pairs : best))
  if (isAnnotated(rows, english, paragraphPairs)) return whole
  return { ...part, content: english.join('\n\n'), translation: chinese.join('\n\n'), paragraphPairs, bilingual: true }
}
