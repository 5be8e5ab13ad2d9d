import { AppError } from '../../cloud/errors.ts'
import { importedLines, type Language, type SentencePair } from '../article.ts'
import { checkNumbers, findHeadings, type Heading, headingOf, type ImportedChapter, importedChapter, parse } from './headings.ts'
import { detectLanguage } from './languages.ts'
import { quotesEnglish } from './likeness.ts'
import { paragraphsOf } from './lines.ts'
import { matchParagraphs, numbered, pairParagraphs, pairsOf, sizeOf, textOf, wordsFound } from './pairs.ts'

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
  /** The text comes from a page, which has ended the lines at its edge: blank lines stand between its paragraphs. */
  softWraps?: boolean
  /** It was taken apart already, and then corrected: each line is a paragraph. These went together. */
  known?: readonly SentencePair[]
}

/** The first line of a text that gives each sentence with its translation. */
const BILINGUAL_HEADER = '#!quillora-bilingual-v1'
export const isBilingualFormat = (text: string) => text.split('\n', 1)[0] === BILINGUAL_HEADER

/**
 * Takes a text apart: sentence by sentence, both languages mixed, or plain with a translation of its own. First its lines become paragraphs
 * (`lines.ts`), then each language gets a text of its own, and the paragraphs of both find each other (`pairs.ts`).
 */
export function parseImport(text: string, translation = '', { softWraps = false, known }: ParseOptions = {}): ParsedArticleImport {
  const lines = importedLines(text)
  const given = importedLines(translation)
  if (isBilingualFormat(lines)) {
    if (!given.trim()) return readSentencePairs(lines)
    throw new AppError('中英对照 TXT 已含译文，请清空单独的中文译文后再保存', {
      code: 'ARTICLE_BILINGUAL_TRANSLATION_CONFLICT',
      field: 'translation',
    })
  }
  const whole = withParagraphs(lines, softWraps, softWraps && !known)
  const {
    content,
    translation: other,
    pairs,
  } = given.trim() ? { content: whole, translation: withParagraphs(given, softWraps), pairs: known ?? [] } : languagesOf(whole)
  const chapters = parse(content, other, pairs)
  const paragraphPairs = chapters.length > 0 ? [] : given.trim() ? pairParagraphs(content, other, pairs) : [...pairs]
  return { content, translation: other, chapters, sentencePairs: [], paragraphPairs }
}

/** A pasted text is a page whose letters are equally wide and three times as high, and Chinese signs twice as wide. */
function withParagraphs(text: string, areApart: boolean, isWrapped = false): string {
  const widthOf = (line: string) => line.length + (line.match(/[\u2e80-\uffff]/g)?.length ?? 0)
  const lines = text.split('\n').flatMap((line, i) => {
    const [x, end] = [widthOf(line) - widthOf(line.trimStart()), widthOf(line.trimEnd())]
    return line.trim() ? { text: line.trim(), x, end, y: -3 * i, height: 3 } : []
  })
  const paragraphs = paragraphsOf([lines], { pitch: 1, isWrapped: isWrapped || undefined })
  if (areApart) return paragraphs.join('\n\n')
  return paragraphs.length < lines.length ? paragraphs.join('\n') : text
}

interface Texts {
  content: string
  translation: string
}
/** A chapter, or what stands before the first. */
interface Part extends Texts {
  title: string
  titleZh: string
}

function joined(parts: readonly Part[]): Texts {
  const join = (side: keyof Texts, title: 'title' | 'titleZh') =>
    parts
      .map(part => (part[title] ? `## ${part[title]}\n${part[side]}`.trim() : part[side]))
      .join('\n\n')
      .trim()
  return { content: join('content', 'title'), translation: join('translation', 'titleZh') }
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
  const parts = written.map(({ title, paragraphs }) => {
    const paragraphPairs = paragraphs.map(pairs => ({
      en: pairs.map(({ en }) => en).join(' '),
      zh: pairs.map(({ zh }) => zh).join(''),
    }))
    const content = paragraphPairs.map(({ en }) => en).join('\n\n')
    const translation = paragraphPairs.map(({ zh }) => zh).join('\n\n')
    return { title, titleZh: title, content, translation, sentencePairs: paragraphs.flat(), paragraphPairs }
  })
  const hasChapters = parts.some(({ title }) => title)
  return {
    ...joined(parts),
    chapters: hasChapters ? parts.map((part, i) => importedChapter(i, part.title, part)) : [],
    sentencePairs: hasChapters ? [] : parts[0].sentencePairs,
    paragraphPairs: hasChapters ? [] : parts[0].paragraphPairs,
  }
}

// Both languages mixed

interface Section {
  headings: Heading[]
  body: string[]
}
const inLanguage = (headings: readonly Heading[], language: Language) => headings.find(({ title }) => detectLanguage(title) === language)

const OTHER = { en: 'zh', zh: 'en', und: '' } as const

/** Both languages apart, and which paragraphs go together. */
interface Separated extends Texts {
  pairs: SentencePair[]
}

/** A text and its translation, which stand in one, chapter by chapter. */
function languagesOf(text: string): Separated {
  const lines = text.split('\n').map(line => line.trim().replace(MARKED_LABEL, '$1'))
  const { all, counting } = findHeadings(lines)
  const sections: Section[] = [{ headings: [], body: [] }]
  let open = sections[0]
  /** Chapters whose title has no translation yet, by its language and its number. */
  const waiting = new Map<string, Section[]>()
  /** The title of a chapter may have its translation below it. One with a number has it also where the translated chapter begins. */
  const translatedBy = ({ title, number }: Heading): Section | undefined => {
    const others = waiting.get(`${OTHER[detectLanguage(title)]} ${number}`)
    if (number !== null) return others?.shift()
    return others?.at(-1) === open && !open.body.some(line => line.trim()) ? others.pop() : undefined
  }
  for (const [i, line] of lines.entries()) {
    const heading = all.get(i)
    const translated = heading && translatedBy(heading)
    if (translated) {
      translated.headings.push(heading)
      open = translated
    } else if (heading && counting.has(i)) {
      open = { headings: [heading], body: [] }
      sections.push(open)
      const name = `${detectLanguage(heading.title)} ${heading.number}`
      const alike = waiting.get(name)
      if (alike) alike.push(open)
      else waiting.set(name, [open])
    } else open.body.push(line)
  }
  const chapters: Chapter[] = []
  for (const section of sections) {
    const chapter = { ...section, ...separated(section.body) }
    const whole = withTranslation(chapters.at(-1), chapter)
    if (whole) chapters.pop()
    chapters.push(whole ?? chapter)
  }
  const parts = chapters.map(({ headings, ...texts }) => {
    const { title } = inLanguage(headings, 'en') ?? headings[0] ?? { title: '' }
    return { ...texts, title, titleZh: inLanguage(headings, 'zh')?.title ?? title }
  })
  const pairs = parts.flatMap(part => part.pairs)
  return pairs.length > 0 ? { ...joined(parts), pairs } : { content: text, translation: '', pairs }
}

interface Chapter extends Section, Separated {}

/** AI chats give the translation a heading of its own: “## The Lost Key … ## 丢失的钥匙 …”. Null when the second says something else. */
function withTranslation(chapter: Chapter | undefined, next: Chapter): Chapter | null {
  if (!chapter || chapter.pairs.length + next.pairs.length > 0 || next.headings[0].number !== null) return null
  if (detectLanguage(chapter.content) === detectLanguage(next.content)) return null
  const headings = chapter.headings.length > 0 ? [...chapter.headings, ...next.headings] : []
  const body = [...chapter.body, ...next.body]
  const texts = separated(body)
  return texts.pairs.length > 0 ? { headings, body, ...texts } : null
}

const NAME =
  '(?:英文|英语|中文|参考|全文|课文)?(?:原文|译文|翻译)|(?:原句|句子)\\d*|英文|中文|EN|ZH|English(?:\\s+(?:Original|Text))?|Chinese(?:\\s+(?:Translation|Text))?|Translation'
/** Says only what follows: “【参考译文】”, “EN: …”. */
const LABEL = new RegExp(`^(?:【(?:${NAME})】[:：]?|(?:${NAME})(?:[:：]|$))\\s*`, 'i')
/** “## 译文”: as AI chats write it. */
const MARKED_LABEL = new RegExp(`^##\\s+((?:${NAME})[:：]?)$`, 'i')

const CHINESE = '(?:(?<=[\\s|｜/／])["\'])?[“‘「『（(《【]*(?:\\d+(?:[.,]\\d+)*(?:[.、]\\s?)?|[A-Z]：)?[\\u3400-\\u9fff]'
/** Where a line goes over to the other language: “She came. 她来了。”, two columns, “她来了。She came.” But “mend v. 修补” and “A. 修补” are no sentences. */
const CHANGE = new RegExp(
  [
    `(?<=[A-Za-z][^\\u3400-\\u9fff]{0,9}[.!?]["'”’)]?)(?<![.!?]["'”’)]?\\s{1,3}\\d{1,3}\\.)(?<!\\b(?:n|v|vi|vt|a|ad|adj|adv|prep|pron|conj|int|num|phr|sb|sth|[A-G])\\.)\\s*(?:[|｜/／—–-]+\\s*)?(?=${CHINESE})`,
    `(?<=[A-Za-z][^\\u3400-\\u9fff]{0,9})(?:\\t|\\s{2,})(?=${CHINESE})`,
    `(?<=[。！？][”’」』）)]{0,3})\\s*(?=["“'‘]?[A-Z][^\\u3001-\\u9fff\\uff01-\\uff5e]*[.!?])`,
  ].join('|'),
)

/** The cells of a table as AI chats write it, “| She came. | 她来了。 |”, or the line as it is. */
const cellsOf = (line: string) => {
  if (!/^\|.*\|$/.test(line)) return line
  const cells = line
    .slice(1, -1)
    .split('|')
    .map(cell => cell.trim())
  return cells.every(cell => /^:?-*:?$/.test(cell)) ? '' : cells.join('\t')
}

/** Says why an answer is right: “21. B 细节理解题。……故选B。” It speaks of the same things as the question, and doesn't translate it. */
const EXPLANATION = /(?:^\d+[.．、]\s*|选\s*)[A-G](?![A-Za-z])|(?:答案|解析|详解|句意)[】：:]|(?:理解|判断|猜测|大意)题/

/** Only what translates something leaves its place, and only where a good part of the English has a translation and English is what stays. */
function separated(lines: readonly string[]): Separated {
  const texts = lines.map(line => cellsOf(line.trim()).replace(LABEL, ''))
  const pieces = texts.map(text => text.split(CHANGE).filter(Boolean))
  const rows = numbered(pieces.flat())
  const english = rows.filter(({ language }) => language === 'en')
  const chinese = rows.filter(({ language, text }) => language === 'zh' && !EXPLANATION.test(text) && !quotesEnglish(text))
  // Questions below a text have numbers of their own. “能帮我个忙吗？” translates “I wonder if you could help me.”
  const hasNumber = (text: string) => /^\d+[.．、](?!\d)/.test(text)
  const found = matchParagraphs(english, chinese).filter(
    ({ en, zh }) => zh[0].at < en[0].at || !hasNumber(textOf(zh)) || hasNumber(textOf(en)),
  )
  // What stands above a text may sum it up, “导读：…”, or be the task for which it was written: a translation has nearly all of it.
  const above = found.filter(({ en, zh }) => zh[0].at < en[0].at)
  const isAbove = sizeOf(above.flatMap(({ en }) => en)) > 0.75 * sizeOf(english)
  const matches = isAbove ? found : found.filter(match => !above.includes(match))
  const [share, shareZh] = [
    sizeOf(matches.flatMap(({ en }) => en)) / sizeOf(english),
    sizeOf(matches.flatMap(({ zh }) => zh)) / sizeOf(chinese),
  ]
  // A paper has many questions that nobody translates. Where little was found, it has to say the same by far.
  const least = Math.min(share, shareZh)
  if (!(least > 0.3 && least + wordsFound(matches) > 0.95)) return { content: lines.join('\n').trim(), translation: '', pairs: [] }
  const moved = new Set(matches.flatMap(({ zh }) => zh))
  const matched = new Set([...moved, ...matches.flatMap(({ en }) => en)])
  let next = 0
  const content = pieces.flatMap((line, i) => {
    const own = rows.slice(next, (next += line.length))
    return own.some(row => matched.has(row)) ? own.flatMap(row => (moved.has(row) ? [] : row.text)) : texts[i] || []
  })
  return { content: content.join('\n\n'), translation: matches.map(({ zh }) => textOf(zh)).join('\n\n'), pairs: matches.flatMap(pairsOf) }
}
