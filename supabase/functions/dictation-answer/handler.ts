import { type Env, openHeaders } from '../_shared/answers.ts'
import { procedure } from '../_shared/backend.ts'

const headers = { ...openHeaders('GET'), 'Referrer-Policy': 'no-referrer', 'X-Robots-Tag': 'noindex' }

/** Where the code on a dictation paper leads. It sends a browser on to the page that shows the answers, and that page asks here for them. */
export default async function dictationAnswer(request: Request, env: Env): Promise<Response> {
  if (request.method === 'OPTIONS') return new Response(null, { status: 204, headers })
  const [token = ''] = /^[0-9a-f]{64}$/.exec(new URL(request.url).searchParams.get('token') ?? '') ?? []
  if (!request.headers.get('accept')?.includes('application/json')) {
    return new Response(null, { status: 302, headers: { ...headers, Location: `${env.ANSWER_PAGE || '/answers.html'}#${token}` } })
  }
  try {
    return Response.json(await procedure(env, 'read_dictation_answers', { p_token: token }), { headers })
  } catch (fault) {
    console.error('dictation-answer', fault instanceof Error ? fault.message : fault)
    return Response.json({ message: '答案暂时无法读取，请稍后重试' }, { status: 500, headers })
  }
}
