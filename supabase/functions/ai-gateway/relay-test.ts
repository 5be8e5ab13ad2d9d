import { type Env, Refusal } from '../_shared/answers.ts'
import { asked, KINDS, recordOf } from './jobs.ts'
import { type Job, settle } from './operations.ts'

/** The longest answer that anything asks for. */
const LONGEST = Math.max(...Object.values(KINDS).map(({ maxTokens }) => maxTokens))
/** Both questions have to be answered while the service waits. */
const PATIENCE_MS = 60_000
/** All of it is red. */
const PICTURE =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAEAAAABACAMAAACdt4HsAAAAA1BMVEXmAAAKFZHIAAAAG0lEQVR42u3BgQAAAADDoPlT3+AEVQEAAAB8AxBAAAG9PLePAAAAAElFTkSuQmCC'

const TEXT = '这是一次连接测试。只输出一个 JSON 对象，不加代码块和说明：{"ok":true}'
const COLOUR = '说出图片的颜色。只输出一个 JSON 对象，不加代码块和说明：{"colour":"英文颜色名"}'
const UNSEEN = ['PROVIDER_IMAGE_UNSUPPORTED', 'PROVIDER_REJECTED', 'PROVIDER_INVALID_FORMAT', 'ASSISTANT_INVALID_RESPONSE']

/**
 * Asks a relay in the way in which everything else does: in JSON, for as long an answer as the longest, and about a picture. `limits` says
 * what it can't do, though it answers.
 */
export async function testRelay(env: Env, user: string, only: string) {
  const ask = async <Answer>(question: Job<Answer>['question'], read: Job<Answer>['read']) => {
    const operation = { user, id: crypto.randomUUID(), content: only, only, patience: PATIENCE_MS }
    return (await settle(env, operation, { question, read })).answer
  }
  const text = { messages: asked(TEXT, { kind: 'connection_test', input: {} }), maxTokens: LONGEST, temperature: 0.2 }
  const answer = await ask(text, (said, { provider, model }) => {
    if (!said.text) throw new Refusal(502, '已响应，但没有返回可用文本', 'PROVIDER_INVALID_FORMAT')
    if (!isRecordOf(said, 'ok', /true/)) {
      throw new Refusal(502, '能连接，但不按要求的格式（JSON）回答，翻译、词书和助手都用不了', 'PROVIDER_INVALID_FORMAT')
    }
    const { most = LONGEST, stream } = said.manner
    const limits = [
      most < LONGEST && `一次最多写 ${most} token，长文章和大词书可能写不完`,
      stream === false && '回答写完才能显示，不能边写边看',
    ]
    return { provider, model, limits: limits.filter(limit => limit !== false) }
  })

  const picture = { messages: asked(COLOUR, { kind: 'picture_test', input: { image: PICTURE } }), maxTokens: 4000, temperature: 0.2 }
  const seen = await ask(picture, said => isRecordOf(said, 'colour', /red|红/i)).catch(fault => {
    if (!(fault instanceof Refusal)) throw fault
    return UNSEEN.includes(fault.code!) ? false : null
  })
  if (!seen) answer.limits.push(seen === false ? '不能识别图片' : '图片识别这次没有测成')
  return answer
}

function isRecordOf(said: Parameters<typeof recordOf>[0], name: string, value: RegExp): boolean {
  try {
    return value.test(String(recordOf(said)[name]))
  } catch {
    return false
  }
}
