import { type Env, Refusal } from '../_shared/answers.ts'
import { signedIn } from '../_shared/backend.ts'

const MAX_TEXT = 600
const MAX_AUDIO = 512 * 1024
/** Without a speech service nobody needs to ask again soon. */
const NONE_S = 300
const BUSY_S = 60
const PATIENCE_MS = 10_000

const unavailable = (seconds: number) =>
  Response.json({ error: 'SPEECH_UNAVAILABLE', message: '在线发音不可用' }, { status: 503, headers: { 'Retry-After': String(seconds) } })

/**
 * Reads an English text aloud, as MP3. The setting `SPEECH_URL` names the speech service, `SPEECH_KEY` its key: it is sent `text` and
 * `accent` and answers with the audio.
 */
export async function speak(request: Request, env: Env, body: unknown): Promise<Response> {
  await signedIn(request, env)
  const { text, accent } = body as { text?: unknown; accent?: unknown }
  const isText = typeof text === 'string' && text.trim() && [...text].length <= MAX_TEXT && !/\p{Cc}/u.test(text)
  if (!isText || (accent !== 'en-US' && accent !== 'en-GB')) throw new Refusal(400, '请求内容无效', 'INVALID_BODY')
  if (!env.SPEECH_URL) return unavailable(NONE_S)

  const answer = await fetch(env.SPEECH_URL, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...(env.SPEECH_KEY && { Authorization: `Bearer ${env.SPEECH_KEY}` }) },
    body: JSON.stringify({ text, accent }),
    signal: AbortSignal.timeout(PATIENCE_MS),
  }).catch(() => null)
  const isAudio = answer?.ok && answer.headers.get('content-type')?.startsWith('audio/mpeg')
  const audio = isAudio ? await answer.arrayBuffer() : null
  if (!audio?.byteLength || audio.byteLength > MAX_AUDIO) {
    console.error('speech', answer ? `${answer.status} ${answer.headers.get('content-type')}` : 'no answer')
    return unavailable(Number(answer?.headers.get('retry-after')) || BUSY_S)
  }
  return new Response(audio, { headers: { 'Content-Type': 'audio/mpeg', 'Content-Length': String(audio.byteLength) } })
}
