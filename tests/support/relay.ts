import { ask } from './accounts.ts'

/** Enters an AI provider that no other test has, and gives its name. Nothing is sent to it. */
export async function makeRelay(): Promise<string> {
  const provider = `relay_${crypto.randomUUID()}`
  const relay = {
    provider,
    display_name: provider,
    priority: 1000,
    api_format: 'openai_chat_completions',
    base_url: 'https://ai.example/v1',
    model: 'm',
    enabled: false,
    is_default: false,
    daily_user_limit: 1,
  }
  await ask('service', '/rest/v1/ai_relays', { body: relay })
  return provider
}
