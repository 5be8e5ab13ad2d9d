/*
 * Three clients sharing one localStorage entry read at once with a nearly expired session, while a
 * stubbed fetch records which refresh tokens are sent.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { CloudClient } from './rest.ts'

const KEY = 'quillora_supabase_session_v1'
afterEach(() => {
  localStorage.removeItem(KEY)
  vi.unstubAllGlobals()
})

it('spends a refresh token once, however many tabs need a new one at the same moment', async () => {
  const session = (lasts: number, refresh_token: string) => ({
    access_token: `h.${btoa(JSON.stringify({ sub: 'ann', exp: Date.now() / 1000 + lasts }))}.s`,
    refresh_token,
  })
  // Ten seconds left must already count as due for renewal, or nothing would be spent.
  localStorage.setItem(KEY, JSON.stringify(session(10, 'old')))
  const spent: string[] = []
  vi.stubGlobal('fetch', async (url: string, { body }: RequestInit) => {
    // The delay keeps the first refresh pending while the other clients ask.
    await new Promise(resolve => setTimeout(resolve, 20))
    if (!url.includes('refresh_token')) return Response.json([])
    spent.push(JSON.parse(body as string).refresh_token)
    return Response.json(session(3600, 'new'))
  })
  const tabs = [1, 2, 3].map(() => new CloudClient({ url: 'https://backend.example', publishableKey: 'k'.repeat(30) }))
  await Promise.all(tabs.map(tab => tab.rest('notes')))
  expect(spent).toEqual(['old'])
  // Clients that sent no refresh must still take over the new token.
  expect(tabs.map(tab => tab.session?.refresh_token)).toEqual(['new', 'new', 'new'])
})
