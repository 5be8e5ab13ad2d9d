import { sentencesOfEach, splitSentences } from '../../../supabase/functions/_shared/sentences.ts'
import { html, type Markup } from '../../core/markup.ts'
import { WORD } from '../../engine/spelling.ts'
import { type Language, type LocalArticle, plainLines } from '../article.ts'
import { detectLanguage } from '../import/languages.ts'

/** What a reader sees of a text, cut as it is read, tapped and spoken. */

export { sentencesOfEach, splitSentences }

export const languageOf = (text: string): Language => (detectLanguage(text) === 'zh' ? 'zh' : 'en')

/** The language of a part; a number alone has that of the text around it. */
export function languageWithin(part: string, around: Language): Language {
  const language = detectLanguage(part)
  return language === 'und' ? around : language
}

const trimmed = (pieces: readonly string[]) => pieces.map(piece => piece.trim()).filter(Boolean)

/** `lineBreaks`: every line is a paragraph; otherwise a blank line ends one. */
export const paragraphs = (text: string, lineBreaks = false) => trimmed(plainLines(text).split(lineBreaks ? /\n+/ : /\n[ \t]*\n+/))

// The text that is shown

const STORY = '## English Story'
const STORY_TRANSLATION = '## 中文译文'

/** An article's text and translation without what surrounds them. */
export function readingText(article: Pick<LocalArticle, 'content' | 'translation' | 'sourceType'>): {
  content: string
  translation: string
} {
  const { content, translation, sourceType } = article
  if (sourceType === 'curated') return { content: cleanCuratedText(content), translation }
  const start = sourceType === 'ai' ? content.indexOf(STORY) : -1
  const end = start < 0 ? -1 : content.indexOf(STORY_TRANSLATION, start)
  if (end < 0) return { content, translation }
  return {
    content: content.slice(start + STORY.length, end).trim(),
    translation:
      translation ||
      content
        .slice(end + STORY_TRANSLATION.length)
        .split(/\n##\s/, 1)[0]
        .trim(),
  }
}

/** What old electronic books have between their paragraphs, and initials that were set apart. */
const CURATED: [RegExp, string][] = [
  [/^[ \t]*\*[* \t]*$/gm, ''],
  [/^[ \t]*[\w.-]+\.(?:jpe?g|png|gif|svg|webp)(?:[ \t]*\([\d.]+[ \t]*[KMG]?B?\))?[ \t]*$/gim, ''],
  [/^([ \t]*)block-([A-Za-z])[ \t]+([A-Z]{1,12})(?=[ \t.,!?;:]|$)/gm, '$1$2$3'],
  [/^([ \t]*)block-(?=[A-Z])/gm, '$1'],
  [/^([ \t]*I)(?=(?:BEGAN|HAD)\b)/gm, '$1 '],
  [/\n(?:[ \t]*\n){2,}/g, '\n\n'],
]
export const cleanCuratedText = (text: string) =>
  CURATED.reduce((cleaned, [pattern, better]) => cleaned.replace(pattern, better), plainLines(text)).trim()

// Reading aloud

/** A voice takes so much at once. */
const MAX_SPEECH_CHARS = 1500
/** After a change of speed, this much is said again at the most. */
const SPEECH_RESTART_CHARS = 240

export function speechChunks(text: string, most = MAX_SPEECH_CHARS): string[] {
  return paragraphs(text).flatMap(paragraph => {
    const chunks: string[] = []
    let rest = paragraph
    while (rest.length > most) {
      const space = rest.lastIndexOf(' ', most)
      const cut = space < most / 2 ? most : space
      chunks.push(rest.slice(0, cut))
      rest = rest.slice(cut).trim()
    }
    return trimmed([...chunks, rest])
  })
}

/** Sentence by sentence, a long one in pieces. */
export function readingSpeechChunks(text: string): string[] {
  const language = languageOf(text)
  return paragraphs(text)
    .flatMap(paragraph => splitSentences(paragraph, language))
    .flatMap(sentence => speechChunks(sentence, SPEECH_RESTART_CHARS))
}

// Words

/** A sentence in which every English word can be tapped. `command`: the attribute that holds it. */
export const wordMarkup = (sentence: string, command = 'data-reader-word'): Markup =>
  html`${sentence.split(WORD).map((part, i) => (i % 2 ? html`<span role="button" tabindex="0" ${command}="${part}">${part}</span>` : part))}`
