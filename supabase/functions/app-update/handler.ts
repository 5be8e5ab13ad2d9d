import { type Env, openHeaders } from '../_shared/answers.ts'

const headers = openHeaders('GET')

/**
 * Names the newest installable release. The operator puts it into the bucket `app-releases`: `android.json` holds the release as the
 * application reads it, `windows.json` the installer's `version`, `url` and `pub_date`. Without such a file nothing is offered.
 */
export default async function appUpdate(request: Request, env: Env): Promise<Response> {
  if (request.method === 'OPTIONS') return new Response(null, { status: 204, headers })
  const asked = new URL(request.url).searchParams
  const platform = asked.get('platform')
  if (platform !== 'android' && platform !== 'windows') return Response.json({ error: '不支持的安装平台' }, { status: 400, headers })
  try {
    const known = platform === 'android' || (asked.get('target') ?? 'windows-x86_64') === 'windows-x86_64'
    const release = known ? await stored(env, platform) : null
    return Response.json(platform === 'android' ? { release } : (release ?? {}), { headers })
  } catch (fault) {
    console.error('app-update', fault instanceof Error ? fault.message : fault)
    return Response.json({ error: '暂时无法读取下载地址' }, { status: 502, headers })
  }
}

async function stored({ SUPABASE_URL }: Env, platform: string): Promise<unknown> {
  const file = await fetch(`${SUPABASE_URL}/storage/v1/object/public/app-releases/${platform}.json`)
  if (file.ok) return file.json()
  const refusal = await file.text()
  // The storage answers every refusal with 400 and says in the body what it means.
  if (file.status === 404 || /"statusCode": ?"404"/.test(refusal)) return null
  throw new Error(`${platform}.json: ${file.status} ${refusal.slice(0, 200)}`)
}
