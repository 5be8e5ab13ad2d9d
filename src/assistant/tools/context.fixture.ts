import { expect, vi } from 'vitest'
import { type Account, makeAccount } from '../../../tests/support/accounts.ts'
import { doors } from '../../app/rooms.ts'
import { cloud } from '../../cloud/cloud.ts'
import { features } from '../../core/features.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import type { Role } from '../../core/routes.ts'
import { state } from '../../core/state.ts'
import { setWebLearningHydratedOwner } from '../../core/store/persist.ts'
import { openLibraryOf } from '../../private_library/library.fixture.ts'
import { confirm } from './confirm.ts'
import type { Tool, ToolContext, ToolResult } from './tool.ts'

/** The page is this account's, and the assistant works for it: gives the context of one call. */
export function assistantOf(account: Account, role: Role = 'user', displayName = ''): ToolContext {
  openLibraryOf(account)
  Object.assign(state.cloudProfile!, { role, display_name: displayName, email: account.email })
  return newCall()
}

/** The page of a new account, with every room and all of its learning records. On whatever sheet comes, the user says no. */
export async function openLearnersPage(): Promise<Account> {
  vi.mocked(confirm).mockResolvedValue(false)
  openTestPage()
  features.doors = doors
  const account = await makeAccount()
  assistantOf(account)
  setWebLearningHydratedOwner(account.id)
  return account
}

/** Another call for the account that is signed in. */
export const newCall = (changes: Partial<ToolContext> = {}): ToolContext => ({
  identity: cloud.sessionIdentity(),
  operationId: crypto.randomUUID(),
  callId: '0:1:call',
  taskId: 'task',
  userTurn: 0,
  signal: new AbortController().signal,
  attachments: [],
  said: [],
  chat: [],
  isCurrent: () => true,
  ...changes,
})

/** Runs a tool to whatever sheet of which the user says yes, and expects that it worked. */
export async function done(row: Tool, args: Record<string, unknown>, context = newCall()): Promise<ToolResult> {
  const sheet = vi.mocked(confirm)
  const answer = sheet.getMockImplementation()!
  sheet.mockResolvedValue(true)
  const result = await row.execute(args, context)
  sheet.mockImplementation(answer)
  expect(result.error).toBeUndefined()
  return result
}
