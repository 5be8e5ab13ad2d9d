/*
 * Turns a request for a translation into a question for a model and a function that reads the
 * answer. A plain job sends the text whole and takes the answer whole. An aligned one sends
 * numbered sentences, keeps how they were cut, and puts content and pairs together from the
 * translations by number. Bad input is refused with 400 before a question exists, an unusable
 * answer with 502.
 */
import { Refusal } from '../_shared/answers.ts'
import { splitSentences } from '../_shared/sentences.ts'
import { type ArticleTranslation, isAligned, isCleanText, isTranslation } from '../_shared/translations.ts'
import { asked, asText, type Fields, finished, isRecord, recordOf } from './jobs.ts'
import type { Job } from './operations.ts'

const LANGUAGES = { zh: '简体中文', en: '英文' }

/**
 * The ban on Chinese characters in English matches isTranslation, which refuses an English text
 * that holds even one.
 */
const whole = (target: 'zh' | 'en') => `你是英汉互译的译者。把 input.content 完整译成自然的${LANGUAGES[target]}。
保留段落、专有名词和数字，不概括、不删减、不加说明。只输出译文本身，不用代码块。${target === 'en' ? '译文中不能有汉字，人名地名用拼音或通用译名。' : ''}`

const bySentence = (
  target: 'zh' | 'en',
) => `你是英汉互译的译者。input.sentences 是同一篇文章里依次编号的句子。结合上下文把每一句译成自然的${LANGUAGES[target]}。
逐句对应：不合并、不拆分、不遗漏。${target === 'en' ? '译文中不能有汉字，人名地名用拼音或通用译名。' : ''}
只输出一个 JSON 对象，键是句子的编号，值是译文，不加代码块和说明：{"1":"…","2":"…"}`

const INVALID = '未返回完整译文，请重试'

/** The text's paragraphs, each as its sentences. */
const sentencesOf = (text: string, language: 'zh' | 'en', lineBreaks: boolean): string[][] =>
  text
    .split(lineBreaks ? /\n+/ : /\n[ \t]*\n+/)
    .map(paragraph => splitSentences(paragraph, language))
    .filter(sentences => sentences.length > 0)

/** An article or a sentence in the other language; aligned, with its pairs of sentences and paragraphs. */
export function articleJob(body: Fields): { content: unknown; job: Job<ArticleTranslation> } {
  const { content, target_language: target, scope = 'article', alignment, line_breaks: lineBreaks = false } = body
  const aligned = alignment === 'sentence-v1'
  // A single sentence can't be aligned, and an alignment other than the one known is refused
  // instead of ignored.
  const valid =
    isCleanText(content, 30_000) &&
    (target === 'zh' || target === 'en') &&
    (scope === 'article' || (scope === 'sentence' && !aligned)) &&
    (alignment === undefined || aligned) &&
    typeof lineBreaks === 'boolean'
  if (!valid) throw new Refusal(400, '翻译内容无效，请重新打开文章', 'INVALID_INPUT')

  // Defaults are filled in here, so leaving out the scope and naming “article” give the same
  // content.
  const kept = { content, target, scope, aligned, lineBreaks }
  // What a model thinks counts as well.
  const maxTokens = Math.min(16_000, 5000 + 2 * content.length)
  // Both kinds of job share the token limit: 1,000 characters allow 7,000, and from 5,500
  // characters on it stays at 16,000.
  const question = (instruction: string, input: object) => ({
    messages: asked(instruction, { kind: aligned ? 'sentence_translation' : 'translation', input }),
    maxTokens,
    temperature: 0.3,
  })
  if (!aligned) {
    const read: Job<ArticleTranslation>['read'] = (said, { provider, model }) => {
      const text = finished(said).trim()
      // Into English, a text without letters, such as “2024”, passes when it comes back unchanged.
      if (!isTranslation(text, content, target)) throw new Refusal(502, INVALID, 'PROVIDER_INVALID_FORMAT')
      return { content: text, provider, model }
    }
    return { content: kept, job: { question: question(whole(target), { content, target_language: target }), read } }
  }

  // We cut the text and join its translation: what the model leaves out is noticed, and the pairs always fit.
  const paragraphs = sentencesOf(content, target === 'en' ? 'zh' : 'en', lineBreaks)
  // Numbers run on through the whole article: paragraphs of two sentences and one get 1, 2 and 3.
  // Reading counts in the same order.
  const sentences = Object.fromEntries(paragraphs.flat().map((sentence, i) => [i + 1, sentence]))
  const read: Job<ArticleTranslation>['read'] = (said, { provider, model }) => {
    const translated = recordOf(said)
    const pair = (source: string, other: string) => (target === 'en' ? { en: other, zh: source } : { en: source, zh: other })
    // English sentences need a space between them, Chinese ones nothing. Paragraphs are parted by
    // what sentencesOf would split at.
    const [between, apart] = [target === 'en' ? ' ' : '', lineBreaks ? '\n' : '\n\n']
    // Counted anew for each reading, so that an answer read again starts at the first sentence.
    let number = 0
    // A line of its own would be another paragraph.
    const next = () => {
      const lines = asText(translated[++number])
        .split('\n')
        .map(line => line.trim())
      return lines.filter(Boolean).join(between)
    }
    // Each call of next moves on by one number, so it must run exactly once per sentence, in
    // order.
    const pairs = paragraphs.map(paragraph => paragraph.map(source => ({ source, other: next() })))
    const joined = pairs.map(paragraph => paragraph.map(({ other }) => other).join(between))
    // Content and both lists of pairs come from the same pieces. The source is joined the other
    // way round: without spaces when the target is English, as it is Chinese then.
    const answer: ArticleTranslation = {
      content: joined.join(apart),
      provider,
      model,
      alignment: 'sentence-v1',
      sentencePairs: pairs.flat().map(({ source, other }) => pair(source, other)),
      paragraphPairs: pairs.map((paragraph, i) => pair(paragraph.map(({ source }) => source).join(between ? '' : ' '), joined[i]!)),
    }
    // A blank translation of one sentence is enough to fail isAligned. White space is left out of
    // its comparison, so what cutting and joining change there does no harm.
    if (!isRecord(translated) || !isTranslation(answer.content, content, target) || !isAligned(answer, content, target)) {
      throw new Refusal(502, '未返回完整逐句对照译文，请重试', 'PROVIDER_INVALID_FORMAT')
    }
    return answer
  }
  return { content: kept, job: { question: question(bySentence(target), { sentences, target_language: target }), read } }
}
