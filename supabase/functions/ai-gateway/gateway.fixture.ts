/*
 * Starts a server on a free port and wraps its HTTP endpoints in small helpers that sign people
 * up, call database procedures, enter relays and ask the gateway. Both the procedure calls and the
 * gateway requests go through one post function, so a test sees status, headers and body as a
 * client would. An administrator is signed up before anything is returned, because manage uses
 * that token unless it is given another. The exports at the end build a chat request and take a
 * streamed reply apart.
 */
import { startServer } from '../../../server/server.ts'
import { DEMONSTRATION_KEY } from '../../../server/stand-ins/ai-provider.ts'

export interface GatewayAnswer {
  status: number
  headers: Headers
  body: Record<string, never>
}

/** A system of its own, since relays and budgets are everybody's, and what its people do with the gateway. */
export async function startGateway() {
  const server = await startServer({ port: 0, dataDir: null })

  async function post(token: string | null, path: string, body: object): Promise<GatewayAnswer> {
    const headers = {
      apikey: server.publishableKey,
      'Content-Type': 'application/json',
      ...(token && { Authorization: `Bearer ${token}` }),
    }
    const answer = await fetch(server.url + path, { method: 'POST', headers, body: JSON.stringify(body) })
    const text = await answer.text()
    const lines = answer.headers.get('content-type')?.includes('ndjson')
    // A streamed reply stays text for eventsOf to split, and an empty body becomes null, since
    // JSON.parse would throw on it.
    return { status: answer.status, headers: answer.headers, body: lines ? text : text ? JSON.parse(text) : null }
  }

  async function person(role: string) {
    const email = `${crypto.randomUUID()}@example.com`
    const { body } = await post(null, '/auth/v1/signup', { email, password: 'password' })
    const { access_token, user } = body as unknown as { access_token: string; user: { id: string } }
    // The role is written after the sign-up through the service request, not with the new person's
    // own token.
    await server.serviceRequest(`/rest/v1/profiles?id=eq.${user.id}`, { method: 'PATCH', body: { role } })
    return access_token
  }
  const admin = await person('admin')
  const manage = (name: string, parameters: object, token = admin) => post(token, `/rest/v1/rpc/${name}`, parameters)

  /** Enters a relay with its prices, as the administrator's page does. */
  async function relay(
    provider: string,
    {
      model = 'demonstration',
      format = 'openai_chat_completions',
      key = DEMONSTRATION_KEY,
      url = '',
      enabled = true,
      price = 0,
      limit = 0,
    } = {},
  ) {
    const binding = { p_api_format: format, p_base_url: url || `${server.url}/ai-provider/v1`, p_model: model }
    const rest = {
      p_enabled: enabled,
      p_is_default: false,
      p_daily_user_limit: 20,
      p_clear_key: false,
      p_priority: provider === 'first' ? 1 : 2,
      p_display_name: provider,
    }
    const saved = await manage('admin_save_ai_provider_config', { p_provider: provider, ...binding, ...rest, p_api_key: key })
    const prices = { p_monthly_limit: limit, p_input_price: price, p_output_price: price }
    // The budget repeats the relay's format, address and model. Only the answer to the relay
    // itself is returned, so a test can see it refused.
    await manage('admin_save_ai_money_budget', { p_scope: provider, ...prices, ...binding })
    return saved
  }

  const ask = (token: string, body: object) => post(token, '/functions/v1/ai-gateway', body)
  return { server, admin, person, manage, relay, ask }
}

/** The lines of a streamed reply. */
export const eventsOf = ({ body }: GatewayAnswer) =>
  String(body)
    .trim()
    .split('\n')
    .map(line => JSON.parse(line))

/**
 * Each call makes a new operation_id, so two chats are two operations unless more, which is spread
 * last, replaces it.
 */
export const chat = (text: string, more = {}) => ({
  action: 'assistant-generate',
  kind: 'chat_reply',
  prompt: '直接回答',
  operation_id: crypto.randomUUID(),
  input: { conversation: [{ role: 'user', content: text }] },
  ...more,
})
