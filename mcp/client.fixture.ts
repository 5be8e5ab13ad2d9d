/*
 * Lets a test act as an AI client: `makeKey` registers a fresh key for an account, and `connect`
 * opens an MCP session with it over HTTP and unwraps what its tools answer. `connect` ties the
 * closing of its client to the running test, so it has to be called from within one.
 */
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { expect, inject, onTestFinished } from 'vitest'
import { digest } from '../server/tokens.ts'
import { type Account, ask } from '../tests/support/accounts.ts'

export async function makeKey(account: Account, ...scopes: string[]) {
  // `findKey` looks up nothing but `ql_` with 64 hex digits, which the digest supplies. Only a
  // digest of the whole key is registered, so the key itself exists just in what is returned here.
  const key = `ql_${digest(crypto.randomUUID())}`
  const expires = new Date(Date.now() + 3_600_000)
  const body = { p_label: 'x', p_key_hash: digest(key), p_scopes: scopes, p_expires_at: expires }
  const { id } = await ask<{ id: string }>(account, '/rest/v1/rpc/create_external_api_key', { body })
  return { key, revoke: () => ask(account, '/rest/v1/rpc/revoke_external_api_key', { body: { p_key_id: id } }) }
}

/** An AI client with this key. `call` gives a tool's answer, or the code of its refusal. */
export async function connect(key: string, url = inject('backendUrl')) {
  const client = new Client({ name: 'test', version: '1' })
  await client.connect(
    new StreamableHTTPClientTransport(new URL(`${url}/mcp`), { requestInit: { headers: { Authorization: `Bearer ${key}` } } }),
  )
  onTestFinished(() => client.close())
  const call = async (name: string, given = {}, signal?: AbortSignal) => {
    const { content, isError } = (await client.callTool({ name, arguments: given }, undefined, { signal })) as CallToolResult
    const { text } = content[0] as { text: string }
    expect(text.length, 'clients show their models no more').toBeLessThanOrEqual(8000)
    const told = JSON.parse(text)
    return isError ? told.code : told
  }
  return { client, call }
}
