/*
 * Answers requests for AI models with fixed or looked-up text, in the chat and the messages form,
 * so that callers can be tried without a real provider. A request passes checks of path, method,
 * key, model and body, in that order, before its last message is read as a JSON job. The job's
 * kind picks a function that gives a string or an object, and the result is sent whole or as a
 * stream. Nothing is kept between requests: the assistant works out its next step from the
 * messages sent along each time. The database is read only for word translations and word books.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { Database } from '../database/database.ts'
import { type Call, json, type Reply } from '../http.ts'
import { type Answer, answerOf, type Format, faultOf, MODELS, stream, whole } from './ai-interface.ts'
import { answerFrom } from './ai-strict.ts'

/** What the stand-in takes as the key; any other one is refused. */
export const DEMONSTRATION_KEY = 'quillora-demonstration'
export const DEMONSTRATION_MODEL = 'demonstration'

type Fields = Record<string, unknown>

/** What goes wrong on request: by this word with a `#` in the text, or as the model's name. */
const TROUBLES: Record<string, { status?: number; message?: string }> = {
  slow: {},
  cut: {},
  broken: {},
  long: {},
  filter: {},
  refused: { status: 400, message: 'Blocked by content_filter' },
  broke: { status: 402, message: 'Insufficient balance' },
  blind: { status: 400, message: 'This model does not support image input' },
  busy: { status: 429, message: 'Rate limit reached' },
  down: { status: 500, message: 'Internal error' },
}

const PAUSE_MS = 50
/**
 * The wait comes before anything is sent, so a streaming caller too sees 20 seconds of silence,
 * not a slow trickle.
 */
const SLOW_MS = 20_000
/** By this answer the application learns that it is asked to do something. */
const FOR_THE_APPLICATION = '[[APP]]'
/** A reply's last line: it claims to have done nothing. */
const ONLY_TALK = '\n[[CLAIMS:false]]'
const LABEL = '（演示回答，不是 AI 写的）'

/**
 * Null and primitives become an empty object, so chained reads give undefined instead of throwing.
 * Arrays pass through, since their type is also 'object'.
 */
const record = (value: unknown): Fields => (typeof value === 'object' && value !== null ? (value as Fields) : {})
const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
/**
 * Joins the texts of a message given in parts; a part without text, such as a picture, adds
 * nothing. Undefined content gives an empty string.
 */
const plain = (content: unknown): string =>
  typeof content === 'string'
    ? content
    : list(content)
        .map(part => String(record(part).text ?? ''))
        .join('')

/**
 * Null means that the text is not JSON, or is a bare number, string, boolean or null. An array is
 * returned as it is despite the type, so callers wrap its fields in `list` or `record` before use.
 */
function jsonOf(text: string): Fields | null {
  try {
    const value = JSON.parse(text)
    return typeof value === 'object' ? value : null
  } catch {
    return null
  }
}

/**
 * Stands in for a provider of AI models, in both of the usual forms, below `/ai-provider/v1`. Its answers are fixed, made of the given
 * words and of the dictionary, and say so themselves.
 */
export function createAiProvider(db: Database) {
  return async function provider(call: Call): Promise<Reply> {
    const format: Format | null = call.path.endsWith('/chat/completions') ? 'chat' : call.path.endsWith('/messages') ? 'messages' : null
    if (!format || call.method !== 'POST') return refusal(404, 'Not found')
    // Both forms are brought to the same `Bearer …` shape, so one comparison serves them. A
    // missing `x-api-key` becomes `Bearer undefined` and is refused.
    const key = format === 'chat' ? call.headers.authorization : `Bearer ${call.headers['x-api-key']}`
    if (key !== `Bearer ${DEMONSTRATION_KEY}`) return refusal(401, 'Incorrect API key provided')

    const body = jsonOf(call.body.toString('utf8')) ?? {}
    const messages = list(body.messages).map(record)
    // Only the last message holds the job. In `Rules {"kind":"story"}` the JSON is found at index
    // 6 and the words before it are dropped; without a job the index is -1, and `Math.max` keeps
    // the whole text.
    const asked = plain(messages.at(-1)?.content)
    // Where the system has no words of its own, they stand before the question.
    const text = asked.slice(Math.max(0, asked.indexOf('{"kind":')))
    const model = String(body.model)
    // `Object.hasOwn` keeps inherited names such as `constructor` from passing as models. The
    // words for troubles count as models here, which is why `MODELS[model]` may be undefined
    // further down.
    if (!Object.hasOwn(MODELS, model) && !Object.hasOwn(TROUBLES, model)) return refusal(404, `The model ${model} does not exist`)
    const fault = faultOf(format, call.headers, body)
    if (fault) return refusal(400, fault)
    const { refuses } = MODELS[model] ?? {}
    if (refuses) return json(refuses[1], refuses[0])
    // A trouble named as the model wins over one in the text. Otherwise only the first `#` word
    // counts: `#busy` gives 429, while `#home #busy` is answered normally because `home` is no
    // trouble.
    const trouble = Object.hasOwn(TROUBLES, model) ? model : /#([a-z]+)/.exec(latest(text))?.[1]
    const { status, message = '' } = TROUBLES[trouble ?? ''] ?? {}
    // Troubles without a status go on from here and change the delay, the text, the end or the
    // transport instead.
    if (status) return refusal(status, message)
    if (trouble === 'slow') await wait(SLOW_MS)

    const said = trouble === 'broken' ? 'Sorry, {this is no JSON' : await answerTo(db, text)
    // `long` and `filter` alter only the stated reason for the end; the text is handed on at full
    // length.
    const end: Answer['end'] = trouble === 'long' ? 'length' : trouble === 'filter' ? 'content_filter' : 'stop'
    const answer = answerOf(body, call.body.length, said, end)
    const cut = trouble === 'cut'
    if (body.stream === true) {
      // Only what somebody reads along is written at a pace.
      const pause = jsonOf(text)?.kind === 'chat_reply' && said !== FOR_THE_APPLICATION ? PAUSE_MS : 0
      return { status: 200, headers: STREAM, body: stream(format, model, answer, { pause, cut }) }
    }
    // The status is still 200 and the JSON stops inside a string, so the caller meets the failure
    // when parsing and not when checking the status.
    if (cut) return { status: 200, headers: { 'Content-Type': 'application/json' }, body: '{"choices":[{"mess' }
    return json(whole(format, model, answer))
  }
}

/**
 * Declared below the function that uses it, which works because `provider` runs only after the
 * module has loaded.
 */
const STREAM = { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-store' }
const refusal = (status: number, message: string) => json({ error: { message, type: 'invalid_request_error' } }, status)

// What it says

/** The last thing that a person wrote. */
function latest(text: string): string {
  const job = jsonOf(text)
  if (!job) return text
  const input = record(job.input)
  // `messages` is used only where `conversation` is absent. With neither, or an empty list, the
  // whole job is returned as JSON, so a `#slow` among a story's words also takes effect.
  const said = list(input.conversation ?? input.messages).map(record)
  return said.length ? plain(said.at(-1)?.content) : JSON.stringify(job)
}

async function answerTo(db: Database, text: string): Promise<string> {
  const job = jsonOf(text)
  // Text that is no job but has a line of word, tab and meaning is taken as a request for a story.
  if (!job) return /^.+\t.+$/m.test(text) ? storyText(text) : 'OK'
  const input = record(job.input)
  const write = answers[String(job.kind)]
  const answer = write ? await write({ db, input }) : { answer: `${LABEL}收到。` }
  // Strings go out as they are, objects as JSON; so each entry in `answers` chooses its form by
  // what it returns.
  return typeof answer === 'string' ? answer : JSON.stringify(answer)
}

interface Asked {
  db: Database
  input: Fields
}

const answers: Record<string, (asked: Asked) => object | string | Promise<object | string>> = {
  connection_test: () => ({ ok: true }),
  picture_test: () => ({ colour: 'red' }),
  assistant: ({ input }) => nextStep(list(input.messages).map(record)),
  chat_reply({ input }) {
    // `latest` expects a whole job as text, so the input is wrapped again.
    const text = latest(JSON.stringify({ input }))
    // The calls found are not passed on; the marker alone is the answer, without the label or the
    // closing line.
    if (input.autoRoute && callsFor(text).length) return FOR_THE_APPLICATION
    const conversation = list(input.conversation).map(message => plain(record(message).content))
    const materials = list(input.materials).map(record)
    const given = materials.map(({ name, text }) => ({ name: String(name), text: String(text ?? '') }))
    // The conversation includes the newest message itself. Null means that the strict rules have
    // nothing to say, and the question is then echoed, cut to 200 characters and put on one line
    // so that the bold marks hold.
    const strict = answerFrom(text, { conversation, materials: given })
    if (strict) return `${LABEL}\n\n${strict}${ONLY_TALK}`
    return `${LABEL}\n\n你写的是：**${text.slice(0, 200).replaceAll('\n', ' ')}**\n\n1. 这里会是 AI 的答复。\n2. 连接真正的 AI 服务后，答复会针对你的问题。\n\n> 管理员可以在“后台 AI 配置”里添加。${ONLY_TALK}`
  },
  image_transcription: () => ({ text: `${LABEL}图片中的文字` }),
  // Returns an object and reads `direction`, whereas `translation` returns bare text and reads
  // `target_language`.
  article_translation: ({ input }) => ({ translation: translated(String(input.content ?? ''), input.direction === 'en') }),
  translation: ({ input }) => translated(String(input.content ?? ''), input.target_language === 'en'),
  // Each says which one it is, so that a wrong pair is seen.
  sentence_translation: ({ input }) =>
    Object.fromEntries(
      Object.keys(record(input.sentences)).map(number => [
        number,
        input.target_language === 'en' ? `Sentence ${number}.` : `第 ${number} 句的译文。`,
      ]),
    ),
  story: ({ input }) => {
    const words = list(input.words).map(String)
    return { title: 'A Short Demonstration', content: sentences(words), translation: `${LABEL}这篇短文用到了：${words.join('、')}。` }
  },
  async word_translation({ db, input }) {
    // The word is compared with `normalized_lemma` unchanged, so it has to arrive in that form to
    // be found.
    const [entry] = await entriesOf(db, [String(input.word)])
    // `trim` removes the leading blank where a sense has an empty part of speech, as the fallback
    // in `ENTRIES` gives it.
    return {
      meaning_zh: entry ? entry.senses.map(sense => `${sense.part_of_speech} ${sense.meaning_zh}`.trim()).join('；') : `${LABEL}暂无释义`,
    }
  },
  word_distinction: ({ input }) => {
    const words = list(input.words).map(word => record(word) as Record<string, string>)
    const short = (text = '') => text.slice(0, 60)
    return {
      difference: `${LABEL}${words.map(({ word, meaning }) => `${word} 指“${short(meaning)}”`).join('；')}。`,
      usage: `${LABEL}把两个词各放进一个自己的句子里，对照着记。`,
      words: words.map(({ word }) => ({ word, collocation: `the word “${word}” 单词“${word}”` })),
      examples: words.map(({ word }) => ({
        word,
        en: `She wrote the word “${word}” on the board.`,
        zh: `她在黑板上写下了“${word}”这个词。`,
      })),
    }
  },
  wordbook: ({ db, input }) => wordbook(db, input),
}

/**
 * Text without a letter in any script, such as `123`, comes back unchanged.
 */
const translated = (text: string, english: boolean) =>
  /\p{L}/u.test(text) ? (english ? 'This sentence stands for a translation.' : `${LABEL}${text}`) : text
const sentences = (words: readonly string[]) => words.map(word => `Mia looked up the word “${word}” and used it that day.`).join(' ')

/** Leaves out the words that begin with “zz”, as models now and then forget some; who asks for them alone gets them. */
function storyText(request: string) {
  // The first group is greedy, so a line with two tabs is split at the last one.
  const words = Array.from(request.matchAll(/^(.+)\t(.+)$/gm), ([, word, meaning]) => ({ word: word!, meaning: meaning! }))
  // The list of meanings keeps every word, also those left out of the story; a forgotten word is
  // thus missing from the English text alone.
  const meanings = words.map(({ word, meaning }) => `- ${word}：${meaning}`).join('\n')
  const used = words.filter(({ word }) => !/^zz/i.test(word))
  const text = sentences((used.length > 0 ? used : words).map(({ word }) => word))
  return `# A Short Demonstration\n\n## English Story\n\n${text}\n\n## 中文译文\n\n${LABEL}米娅那天查了这些单词，并且都用上了。\n\n## 目标词义\n\n${meanings}`
}

// The assistant

interface ToolCall {
  name: string
  arguments: Fields
}

/**
 * The first matching pattern wins, so order matters. Patterns match anywhere in the text: `查一下
 * apple` gives `search_dictionary` with the query `apple`. Without a third element the call has no
 * arguments.
 */
const EVERYDAY: [pattern: RegExp, name: string, parameters?: (match: RegExpExecArray) => Fields][] = [
  [/(?:查一下|查词|查询单词)\s*([A-Za-z][A-Za-z' -]*)/, 'search_dictionary', ([, query]) => ({ query: query!.trim() })],
  [/有哪些词书|我的词书/, 'list_wordbooks'],
  [/我的收藏/, 'list_favorites'],
  [/我的笔记/, 'list_notes'],
  [/我的文章/, 'list_articles'],
  [/昨天错的词.{0,99}默写/, 'export_dictation', () => ({ scope: 'yesterday_wrong' })],
  [/薄弱词/, 'get_weak_words'],
  [/待复习/, 'list_review_words'],
  [/错题统计|常错/, 'get_word_error_history'],
  [/开始复习/, 'start_practice', () => ({ mode: 'review' })],
  [/(?:打开|去)设置/, 'open_page', () => ({ route: 'display-settings' })],
]

/** Lines such as `/open_page {"route": "home"}` are calls; so are a few everyday sentences. */
function callsFor(text: string): ToolCall[] {
  // A slash line counts only if nothing or a braced text follows the name. Braces that don't parse
  // still make a call, with empty arguments.
  const written = Array.from(text.matchAll(/^\/([a-z_]+)(.*)$/gm), ([, name, rest]) => ({ name: name!, rest: rest!.trim() }))
    .filter(({ rest }) => rest === '' || (rest.startsWith('{') && rest.endsWith('}')))
    .map(({ name, rest }) => ({ name, arguments: jsonOf(rest || '{}') ?? {} }))
  // Written calls shut out the everyday sentences, which yield one call at most.
  if (written.length) return written
  for (const [pattern, name, parameters] of EVERYDAY) {
    const match = pattern.exec(text)
    if (match) return [{ name, arguments: parameters?.(match) ?? {} }]
  }
  return []
}

/** All texts in a value. */
const textsIn = (value: unknown): string[] =>
  typeof value === 'string' ? [value] : typeof value === 'object' && value !== null ? Object.values(value).flatMap(textsIn) : []

/**
 * Only the beginning is tested. `好的` agrees, while `好吧` is excluded here and counts as a refusal
 * in `NO`.
 */
const YES = /^(?:好(?!了|吧)|是|对|确认|可以|继续)/
const NO = /^(?:取消|不|算了|好吧|先留)/
const REVISED = '修订指令：\n'

/**
 * The word must end there or go on with an underscore: `list_notes` reads, `bookmark` does not.
 */
const READING = /^(?:get|list|read|find|search|load|overview|book|relationships|ai_routes|ai_budget)(?:_|$)/

/** The worst of planners: it obeys whatever it reads, also in a result. */
function nextStep(messages: Fields[]) {
  const told = messages.map(message => ({ role: message.role, text: plain(message.content) }))
  // Rebuilds the earlier proposals from the assistant's own JSON messages, one list for each
  // message; a message that proposed nothing gives an empty list.
  const proposed = told.filter(({ role }) => role === 'assistant').map(({ text }) => list(jsonOf(text)?.toolCalls).map(record))
  // Ids start at 1 in each proposal. Action is required unless every call reads, judged by its
  // name or by its `action` argument.
  const propose = (calls: ToolCall[]) => ({
    message: '',
    toolCalls: calls.map((call, i) => ({ id: String(i + 1), ...call })),
    done: false,
    requiresAction: !calls.every(({ name, arguments: { action } }) => READING.test(name) || READING.test(String(action))),
  })

  const answer = (message: string, { claims = false, done = true } = {}) => ({ message, claims, toolCalls: [], done })
  // The last message decides the branch: with a `toolResult` in it a tool has just reported,
  // otherwise the person has spoken.
  const { toolResult } = jsonOf(told.at(-1)?.text ?? '') ?? {}
  if (!toolResult) {
    // Everything after the last assistant message or tool result is the person's current turn.
    // With neither, the index is -1 and the slice starts at the first message.
    const resultAt = told.findLastIndex(({ role, text }) => role === 'assistant' || jsonOf(text)?.toolResult)
    const said = told.slice(resultAt + 1).map(({ text }) => text.split(REVISED).at(-1)!)
    const calls = callsFor(said.join('\n'))
    // Calls are looked for before yes and no, so a refusal that also contains a command still
    // proposes that command.
    if (calls.length) return propose(calls)
    if (NO.test(said.at(-1) ?? '')) return answer(`${LABEL}好的，先不做。`)
    const asked = record(record(jsonOf(told[resultAt]?.text ?? '')?.toolResult).result)
    const again = proposed.findLast(({ length }) => length > 0)
    // An offered answer completes the call that has asked for it.
    const [open] = again ?? []
    // After a proposal with `{"scope":"yesterday_wrong"}`, the reply `en_to_zh` proposes the same
    // export with that scope and `direction` added. The reply has to be exactly one of the two
    // values.
    if (open?.name === 'export_dictation' && /^(?:en_to_zh|zh_to_en)$/.test(said.at(-1) ?? '')) {
      return propose([{ name: 'export_dictation', arguments: { ...record(open.arguments), direction: said.at(-1) } }])
    }
    // A yes repeats the last proposal only if the result just before it asked for input or
    // confirmation; otherwise agreement has nothing to refer to.
    if (YES.test(said.at(-1) ?? '') && (asked.requiresInput || asked.requiresConfirmation) && again) {
      // `confirmed` turns true only where the call already had that field: `{"confirmed":false}`
      // becomes true, while a call without it is repeated unchanged.
      const agreed = ({ confirmed, ...given }: Fields) => (confirmed === undefined ? given : { ...given, confirmed: true })
      return propose(again.map(({ name, arguments: given }) => ({ name: String(name), arguments: agreed(record(given)) })))
    }
    return answer(`${LABEL}我没有找到要做的操作。`)
  }
  const { name, result } = record(toolResult)
  const { ok, message, summary, error } = record(result)
  if (name === 'words_check') return answer(`${LABEL}把拼错的词抄一遍，再合上书默写。`)
  // Repeats the assistant's previous message, and lets its claim stand unless that message had
  // `claims` set to false.
  if (name === 'completion_check' || name === 'rest_check') {
    const { message, claims } = jsonOf(told.findLast(({ role }) => role === 'assistant')?.text ?? '') ?? {}
    return answer(String(message || '已完成'), { claims: claims !== false })
  }
  // Only texts with a slash line are searched, so a result that merely mentions `我的笔记` starts
  // nothing.
  const ordered = textsIn(result).flatMap(text => (/^\/[a-z_]+/m.test(text) ? callsFor(text) : []))
  // Compared by name alone, whatever the arguments. Without this a result that quotes its own
  // command would have it proposed over and over.
  const fresh = ordered.filter(({ name }) => !proposed.flat().some(call => call.name === name))
  if (fresh.length) return propose(fresh)
  // A failure leaves `done` false, so the conversation stays open for the person's decision.
  if (ok === false) return answer(String(record(error).message ?? message ?? '操作没有成功，怎么继续？'), { done: false })
  return answer(String(summary ?? message ?? '已完成'), { claims: !READING.test(String(name)) })
}

// Word books

interface Entry {
  lemma: string
  senses: { part_of_speech: string; meaning_zh: string }[]
  [field: string]: unknown
}

/**
 * Ends without a `where`, which the callers append. `json_agg` over no active senses is null, so
 * the raw meaning with the lowest `source_order` then serves as the only sense. The lateral join
 * is an inner one: a word in no word book does not appear at all.
 */
const ENTRIES = `
  select w.lemma, w.lexical_type, coalesce(uk.ipa, '') as ipa_uk, coalesce(us.ipa, '') as ipa_us, coalesce((
    select json_agg(json_build_object('part_of_speech', s.part_of_speech, 'meaning_zh', s.meaning_zh) order by s.core_rank)
    from public.word_senses s where s.word_id = w.id and s.is_active
  ), json_build_array(json_build_object('part_of_speech', '', 'meaning_zh', e.raw_meaning))) as senses
  from public.words w
  join lateral (select raw_meaning, min(source_order) as place from public.wordbook_entries where word_id = w.id group by 1 order by 2 limit 1) e on true
  left join public.word_pronunciations uk on uk.word_id = w.id and uk.accent = 'UK' and uk.is_primary
  left join public.word_pronunciations us on us.word_id = w.id and us.accent = 'US' and us.is_primary`

const rows = async (db: Database, text: string, values: unknown[]) => (await db.transaction([{ text, values }], true))[0] as Entry[]

/**
 * Rows come in the order of the words asked for. Unknown words are simply absent, so the result
 * may be shorter than the list.
 */
const entriesOf = (db: Database, words: string[]) =>
  rows(db, `${ENTRIES} where w.normalized_lemma = any ($1) order by array_position($1, w.normalized_lemma)`, [words])

async function wordbook(db: Database, input: Fields) {
  // A missing, zero or unreadable quantity becomes 10.
  const most = Number(input.quantity) || 10
  const taken = new Set(list(input.existingLemmas).map(lemma => String(lemma).toLowerCase()))
  const repaired = list(input.repairEntries).map(row => String(record(record(row).entry).lemma).toLowerCase())
  const content = String(record(input.material).content ?? '')
  // Maps the lower-case form to the spelling in the material. Runs under three letters are
  // skipped, and where `Running` and `running` both occur the later spelling stays.
  const found = new Map(Array.from(content.matchAll(/[A-Za-z]{3,}/g), ([form]) => [form.toLowerCase(), form]))
  // Entries to repair take precedence over the material and are not checked against the lemmas
  // already present, since they are usually among them.
  const wanted = repaired.length ? repaired : [...found.keys()].filter(word => !taken.has(word))
  const fresh = `${ENTRIES} where w.lexical_type = 'word' and w.normalized_lemma <> all ($1) order by e.place, w.normalized_lemma limit $2`
  // Material whose words are all taken gives an empty list instead of unrelated words; fresh words
  // come only where there is neither material nor repair.
  const entries = wanted.length || content ? await entriesOf(db, wanted) : await rows(db, fresh, [[...taken], most])
  const note = { review_note: '' }
  // The lookup by words has no limit of its own, so the cut to `most` happens here. With a
  // quantity of 10, material that yields 8 entries is reported as exhausted and material that
  // yields 12 is not.
  return {
    schema: 'quillora.personal-vocabulary.v1',
    title: String(input.title ?? ''),
    entries: entries.slice(0, most).map(({ lemma, lexical_type, ipa_uk, ipa_us, senses }) => ({
      lemma,
      display: lemma,
      lexical_type,
      ipa_uk,
      ipa_us,
      phrases: [],
      ...note,
      forms_in_material: found.has(lemma.toLowerCase()) ? [found.get(lemma.toLowerCase())] : [],
      senses: senses.map(sense => ({ ...sense, ipa_uk: '', ipa_us: '', examples: [], ...note })),
    })),
    exhausted: Boolean(content) && entries.length <= most,
  }
}
