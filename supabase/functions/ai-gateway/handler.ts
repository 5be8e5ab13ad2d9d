/*
 * Answers each request in the same steps: find out who is signed in, read the body, look up the
 * action and send what it returns. Most actions check their fields, build a job and an operation,
 * and hand both to settle; stories and relay tests have functions of their own. Any fault on the
 * way becomes a JSON failure through failureOf. A chat reply can also be streamed, and then a
 * fault after the first piece becomes the last line of the stream.
 */
import { type Env, openHeaders, Refusal, readText } from '../_shared/answers.ts'
import { procedure, signedIn } from '../_shared/backend.ts'
import { articleJob } from './articles.ts'
import { asText, type Fields, generationJob, isRecord, KINDS, stepJob, withoutMark } from './jobs.ts'
import { type Allowance, idOf, type Operation, settle } from './operations.ts'
import { testRelay } from './relay-test.ts'
import { planStory, writeStory } from './stories.ts'
import { distinctionJob, translationJob } from './words.ts'

const headers = openHeaders('POST')
/** Pictures come with a request as text. */
const LARGEST = 6 * 1024 * 1024
/**
 * Matches lower case only, so operation lowers an id before it tests it.
 */
const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/

/**
 * The body comes from the client and is known only to be a record. Each action has to check the
 * fields that it uses.
 */
interface Context {
  env: Env
  user: string
  body: Fields
}

/** What each feature calls a failure, where it isn't the usual name. */
const CODES: Record<string, Record<string, string>> = {
  // A new id asks again; a conflict would be sent for ever.
  assistant: { OPERATION_CONFLICT: 'ASSISTANT_STEP_SETTLED' },
  'word-translate': {
    DAILY_LIMIT: 'WORD_TRANSLATION_DAILY_LIMIT',
    RETRY_LIMIT: 'WORD_TRANSLATION_RETRY_LIMIT',
    OPERATION_CONFLICT: 'WORD_TRANSLATION_OPERATION_CONFLICT',
  },
}

/**
 * An action may return a Response, which is sent as it is; any other object is sent as JSON with
 * the usual headers.
 */
const actions: Record<string, (context: Context) => Promise<object | Response>> = {
  assistant: async context => {
    const { messages, tools = [], app_context } = context.body
    // Checked before assistantOn, so a malformed request is refused without asking the database
    // for the quota.
    if (!Array.isArray(messages) || !messages.length || !Array.isArray(tools) || !tools.every(isRecord)) throw unusable()
    await assistantOn(context)
    const { answer, usage, quota } = await settle(
      context.env,
      operation(context, messages, 'tokens'),
      stepJob(messages, tools, app_context),
    )
    return { ...answer, usage, quota }
  },

  'assistant-generate': async context => {
    const { kind = 'general', prompt, input = {}, stream } = context.body
    // Object.hasOwn keeps inherited names such as "toString" from passing as a kind.
    if (typeof kind !== 'string' || !Object.hasOwn(KINDS, kind) || typeof prompt !== 'string' || !isRecord(input)) throw unusable()
    await assistantOn(context)
    const job = generationJob(kind, prompt, input)
    // Without onText the answer comes only as a whole, so one function serves both ways of
    // replying.
    const run = async (onText?: (piece: string) => void) => {
      const { answer, usage, quota } = await settle(context.env, operation(context, [kind, prompt, input], 'tokens'), job, onText)
      return { ...answer, usage, quota }
    }
    // Only the value true asks for a stream, not the text "true", and kinds other than chat_reply
    // ignore it.
    return stream === true && kind === 'chat_reply' ? streamed(run, context.body) : run()
  },

  'word-distinction': async context => {
    // The content serves twice: the id is derived from it, and it is what the operation is about.
    // An operation_id in the body is not looked at here.
    const { content, job } = distinctionJob(context.body)
    // Without an id of its own, the same question is the same request.
    const { answer, quota } = await settle(
      context.env,
      { user: context.user, id: await idOf(['distinction', content]), content, allowance: 'distinctions' },
      job,
    )
    return { ...answer, quota }
  },
  'word-distinction-quota': context => quotaOf(context, 'distinctions'),

  'word-translate': async context => {
    const { content, job } = translationJob(context.body)
    const { answer, quota } = await settle(context.env, { ...operation(context, content, 'translations'), mostAttempts: 5 }, job)
    return { ...answer, quota }
  },
  'word-translate-quota': context => quotaOf(context, 'translations'),

  'article-translate': async context => {
    const { content, job } = articleJob(context.body)
    return (await settle(context.env, operation(context, content, 'tokens'), job)).answer
  },

  'story-plan': ({ env, user, body }) => planStory(env, user, body),
  'story-part': ({ env, user, body }) => writeStory(env, user, body),
  'story-supplement': ({ env, user, body }) => writeStory(env, user, body),

  // Nothing is checked here about who may test a relay: testRelay gets the user for that.
  test: async ({ env, user, body }) => {
    const only = asText(body.provider)
    if (!only) throw unusable()
    return testRelay(env, user, only)
  },
}

const unusable = () => new Refusal(400, '请求内容无效', 'INVALID_INPUT')

function operation({ user, body }: Context, content: unknown, allowance: Allowance): Operation {
  // Without an id from the client a random one is made, so asking again is a new operation. An id
  // in capitals is the same as in small letters.
  const id = asText(body.operation_id).toLowerCase() || crypto.randomUUID()
  if (!UUID.test(id)) throw new Refusal(400, '请求标识无效，请重新发起', 'INVALID_OPERATION_ID')
  return { user, id, content, allowance }
}

const quotaOf = async ({ env, user }: Context, allowance: Allowance) => ({
  quota: await procedure(env, 'get_ai_quota', { p_user_id: user, p_allowance: allowance }),
})

async function assistantOn(context: Context) {
  const { quota } = (await quotaOf(context, 'tokens')) as { quota: { enabled: boolean } }
  // The quota goes along with the refusal and ends up in the failure's body.
  if (!quota.enabled) throw new Refusal(403, 'AI 助手未开启', 'ASSISTANT_DISABLED', { quota })
}

/** The one door to AI models: whoever is signed in asks it, and it asks the providers. */
export default async function aiGateway(request: Request, env: Env): Promise<Response> {
  // Browsers send the preflight without credentials, so it has to be answered before anyone is
  // asked to sign in.
  if (request.method === 'OPTIONS') return new Response(null, { status: 204, headers })
  // Declared outside the try, so that a failure can still name the feature. It stays empty when
  // the fault comes before the body is read.
  let body: Fields = {}
  try {
    if (request.method !== 'POST') throw new Refusal(405, '请求方式无效')
    // Comes before the body is read, so up to 6 MiB are not taken in from someone who isn't signed
    // in.
    const { id: user } = await signedIn(request, env)
    body = parsed(await readText(request, LARGEST))
    // Object.hasOwn lets only the names listed above through, so "constructor" is an invalid
    // action and not a function to call.
    const action = Object.hasOwn(actions, asText(body.action)) && actions[asText(body.action)]
    if (!action) throw new Refusal(400, '操作无效', 'INVALID_ACTION')
    const answer = await action({ env, user, body })
    return answer instanceof Response ? answer : Response.json(answer, { headers })
  } catch (fault) {
    // Status and retryAfter belong to the HTTP answer and are taken out of the body. The header is
    // set only if there is a time to give.
    const { status, retryAfter, ...failure } = failureOf(fault, body)
    return Response.json(failure, { status, headers: { ...headers, ...(retryAfter && { 'Retry-After': retryAfter }) } })
  }
}

/**
 * Text that isn't JSON and JSON that isn't a record end in the same refusal.
 */
function parsed(text: string): Fields {
  try {
    const value = JSON.parse(text)
    if (isRecord(value)) return value
  } catch {}
  throw unusable()
}

function failureOf(fault: unknown, body: Fields): Fields & { status: number; retryAfter?: string } {
  const feature = asText(body.action)
  if (fault instanceof Refusal) {
    // A streamed or whole chat_reply uses the assistant's names. For word-translate, DAILY_LIMIT
    // becomes WORD_TRANSLATION_DAILY_LIMIT; a code without an entry stays as it is.
    const code = CODES[feature === 'assistant-generate' && body.kind === 'chat_reply' ? 'assistant' : feature]?.[fault.code!] ?? fault.code
    const data = (fault.data ?? {}) as Fields & { retryAfter?: string }
    // The data is spread first, so it can't replace the status, message, code or feature.
    return { ...data, status: fault.status, error: fault.message, code, feature }
  }
  // An unexpected fault is logged by its message, while the client gets only a general sentence.
  console.error('ai-gateway', fault instanceof Error ? fault.message : fault)
  return { status: 500, error: 'AI 服务暂不可用，请稍后重试', feature }
}

/**
 * Sends an answer's pieces as they come. What fails before the first one has an answer of its own. When the reader goes away, the work is
 * done all the same: who asks again finds it settled.
 */
async function streamed(run: (onText: (piece: string) => void) => Promise<object>, body: Fields): Promise<Response> {
  let output: ReadableStreamDefaultController<Uint8Array> | null = null
  const lines = new ReadableStream<Uint8Array>({
    start(controller) {
      output = controller
    },
    // With output gone, send and the closing below do nothing, and the run goes on to its end.
    cancel() {
      output = null
    },
  })
  const encoder = new TextEncoder()
  const send = (event: object) => output?.enqueue(encoder.encode(`${JSON.stringify(event)}\n`))
  let begin: (nothing: null) => void
  const begun = new Promise<null>(resolve => {
    begin = resolve
  })
  // The pieces pass through withoutMark, so begun waits for the first text that may be shown. A
  // reply that is nothing but the mark never starts a stream.
  const done = run(
    withoutMark(text => {
      send({ type: 'delta', text })
      begin(null)
    }),
  )
  // begun gives null and done gives an object, so a value here means that the work ended before
  // any piece was shown. If the run fails first, the race throws, and aiGateway answers with a
  // proper status.
  const whole = await Promise.race([begun, done])
  if (whole) return Response.json(whole, { headers })
  // From here on the status is fixed. Either outcome is written as the last line, and only then is
  // the stream closed.
  const closed = done
    .then(
      result => send({ type: 'result', result }),
      fault => send({ type: 'error', ...failureOf(fault, body) }),
    )
    .finally(() => output?.close())
  // The hosted service ends a function with its answer, unless it is told what still runs.
  ;(globalThis as { EdgeRuntime?: { waitUntil(work: Promise<unknown>): void } }).EdgeRuntime?.waitUntil(closed)
  return new Response(lines, { headers: { ...headers, 'Content-Type': 'application/x-ndjson; charset=utf-8' } })
}
