/*
 * Prepares two questions for a model: how two mixed-up words differ, and what one English word
 * means in Chinese. Each job function first checks the request, and throws a 400 before any
 * question exists. It returns the checked `content` and a job, whose `question` is to be sent and
 * whose `read` turns the answer into a result or a refusal. `read` keeps hold of the checked
 * input, so the words in a result come from the request and not from the model.
 */
import { Refusal } from '../_shared/answers.ts'
import { withoutEmphasis } from '../_shared/marks.ts'
import { isCleanText, isShortText, isWordMeaning } from '../_shared/translations.ts'
import { asked, asText, type Fields, isRecord, onlyText, recordOf } from './jobs.ts'
import type { Job } from './operations.ts'

/**
 * The lengths asked for are below those that `read` checks with, 120 against 180 and 200 against
 * 400, so that an answer slightly too long still passes.
 */
const DISTINCTION = `你是英语词汇教师。学习者在选择题里把 input.selected_word 当成了 input.correct_word。按 input.words 给出的词性和释义辨析这两个词；input.preset 是已有的说明，可以沿用其中正确的内容。
如果在 input.question 和 input.direction 之下两个词都是正确答案，只输出 {"ambiguous":true}。
否则只输出一个 JSON 对象，不加代码块和说明：
{"difference":"两词区别，120 字以内","usage":"记忆提示，不超过 200 字","words":[{"word":"","collocation":"典型搭配及中文"}],"examples":[{"word":"","en":"英文例句","zh":"中文翻译"}]}
words 和 examples 各两项，依次对应 input.words 的两个词。例句要能体现区别，用词简单。`

const plain = (value: unknown) => withoutEmphasis(asText(value))

/**
 * An empty text passes, so a part of speech may be blank but not missing.
 */
const short = (value: unknown, most: number) => typeof value === 'string' && value.length <= most

function distinctionRequest({ direction, question, correct_word, selected_word, words, preset }: Fields) {
  // `preset` may be missing: without `?? null`, `JSON.stringify` would return `undefined`, and
  // reading its length would throw.
  const valid =
    [direction, question, correct_word, selected_word].every(value => short(value, 1000)) &&
    Array.isArray(words) &&
    words.length === 2 &&
    words.every(word => isRecord(word) && isCleanText(word.word, 100) && short(word.partOfSpeech, 50) && isCleanText(word.meaning, 2000)) &&
    JSON.stringify(preset ?? null).length <= 8000
  if (!valid) throw new Refusal(400, '辨析的单词无效，请重新作答后再试', 'INVALID_INPUT')
  // Nothing else that came with them is sent to a model.
  const chosen = (words as Record<string, string>[]).map(({ word, partOfSpeech, meaning }) => ({ word, partOfSpeech, meaning }))
  return { direction, question, correct_word, selected_word, words: chosen, preset }
}

/** The difference between two words that a learner mixed up. */
export function distinctionJob(body: Fields): { content: unknown; job: Job<{ distinction: object }> } {
  const input = distinctionRequest(body)
  const read: Job<{ distinction: object }>['read'] = said => {
    const answer = recordOf(said)
    // Only a real `true` counts. This is a finding about the question, hence 422 and not the 502
    // of a bad answer.
    if (answer.ambiguous === true) throw new Refusal(422, '这两个选项在本题释义下均可成立', 'AMBIGUOUS_QUESTION')
    // `inOrder` returns one entry per word, so index `i` below means the same word in all three
    // lists.
    const [collocations, examples] = [answer.words, answer.examples].map(list => inOrder(list, input.words))
    // Only the collocation is the model's. A meaning may have 2000 characters in the request and
    // is cut to 200 here.
    const words = input.words.map(({ word, partOfSpeech, meaning }, i) => ({
      word,
      partOfSpeech,
      meaning: meaning!.slice(0, 200),
      collocation: plain(collocations![i]?.collocation),
    }))
    const shown = words.map(({ word }, i) => ({ word, en: plain(examples![i]?.en), zh: plain(examples![i]?.zh) }))
    const [difference, usage] = [plain(answer.difference), plain(answer.usage)]
    // All or nothing: one example without its translation refuses the whole answer.
    const complete =
      isShortText(difference, 180) &&
      isShortText(usage, 400) &&
      words.every(({ collocation }) => isCleanText(collocation, 160)) &&
      shown.every(({ en, zh }) => isCleanText(en, 300) && isCleanText(zh, 200))
    if (!complete) throw new Refusal(502, '辨析内容不完整，请重试', 'PROVIDER_INVALID_FORMAT')
    return { distinction: { schemaVersion: 1, status: 'ok', words, difference, usage, examples: shown } }
  }
  const question = { messages: asked(DISTINCTION, { kind: 'word_distinction', input }), maxTokens: 6000, temperature: 0.3 }
  return { content: input, job: { question, read } }
}

const sameWord = (one: unknown, other: unknown) => asText(one).toLowerCase() === asText(other).toLowerCase()

/** The rows of both words. They were asked for in their order: a row may call its word “differ from”, or not name it. */
function inOrder(list: unknown, words: Record<string, string>[]): (Fields | undefined)[] {
  const rows = Array.isArray(list) ? list.filter(isRecord) : []
  // For the words affect and effect, and rows of which the first has no name and the second says
  // “Effect”, this gives nothing and the second row. The unnamed row is left over and goes to
  // affect. When no row is left, `shift` gives `undefined`, which the caller allows for.
  const named = words.map(({ word }) => rows.find(row => sameWord(row.word, word)))
  const others = rows.filter(row => !named.includes(row))
  return named.map(row => row ?? others.shift())
}

const TRANSLATION = `你是英汉词典编辑。给出 input.word 的中文释义：按词性列出常用义，如“n. 苹果；v. …”，不超过 100 字，不含例句。
只输出一个 JSON 对象，不加代码块和说明：{"meaning_zh":"释义"}`

/**
 * The lookbehind keeps the end of an ordinary word from counting: “n.” matches, the end of
 * “kitten.” does not.
 */
const PART_OF_SPEECH = /(?<![a-z])(?:n|v|vt|vi|adj|adv|prep|conj|pron|int|num|art)\./

/** The Chinese meaning of one English word. */
export function translationJob({ word }: Fields): { content: unknown; job: Job<{ word: string; meaning_zh: string }> } {
  // Lower case only: “well-known” and “don't” pass, “Apple”, “co-” and “two words” don't.
  if (typeof word !== 'string' || word.length > 80 || !/^[a-z]+(['-][a-z]+)*$/.test(word)) {
    throw new Refusal(400, '请选择一个英文单词', 'INVALID_INPUT')
  }
  const question = { messages: asked(TRANSLATION, { kind: 'word_translation', input: { word } }), maxTokens: 4000, temperature: 0.2 }
  const read: Job<{ word: string; meaning_zh: string }>['read'] = said => {
    const meaning_zh = plain(onlyText(said, 'meaning_zh', text => PART_OF_SPEECH.test(text)))
    if (!isWordMeaning(meaning_zh)) throw new Refusal(502, '未返回有效中文释义，请重试', 'PROVIDER_INVALID_FORMAT')
    return { word, meaning_zh }
  }
  return { content: word, job: { question, read } }
}
