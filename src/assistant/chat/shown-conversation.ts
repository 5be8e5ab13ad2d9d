import type { SessionIdentity } from '../../cloud/session.ts'
import { failureText } from '../../core/failure.ts'
import { pinAccount } from '../../core/pin.ts'
import { ready } from '../conversations/checkpoints.ts'
import { openEmpty, openHistory } from '../conversations/history.ts'
import { currentIdentity, isIdentityCurrent } from '../conversations/in-memory.ts'
import { holding, instructionField, isHeld, refreshQuota, render, showRestoreError } from './chat-page.ts'
import { changeComposer, chooseFolder, composer, composerId, emptyComposer, expectConversation } from './composer.ts'

/** Which conversation the page shows. */

let restoredFor: SessionIdentity | null = null

/** Brings back the one that was open before the page was loaded, once for each session. */
export async function restoreLast({ again = false } = {}) {
  const identity = currentIdentity()
  if (!identity || isHeld('restoring') || (!again && restoredFor && isIdentityCurrent(restoredFor))) return
  restoredFor = identity
  const account = pinAccount()
  showRestoreError('')
  expectConversation()
  try {
    await holding('restoring', ready)
  } catch (error) {
    if (!account()) return
    showRestoreError(failureText(error, '任务读取失败，请重试'))
    render()
  } finally {
    if (account()) expectConversation(false)
  }
}

/** Shows a saved one. False: the user has to wait for something else. */
export async function openConversation(id: string): Promise<boolean> {
  if (isHeld()) return false
  const account = pinAccount()
  await holding('switching', () => openHistory(id))
  if (!account()) return false
  void refreshQuota({ force: true })
  return true
}

/** Shows an empty page, for a new conversation in the folder. One that is at work goes on behind it. */
export async function newConversation(folder: { id: string; title: string } | null = null): Promise<boolean> {
  if (isHeld()) return false
  const account = pinAccount()
  const [from, written] = [composerId(), composer().text]
  await holding('switching', openEmpty)
  if (!account()) return false
  // The user may have left the page in the meantime: what was written to the last conversation stays there.
  const typed = composer(from).text
  if (from) changeComposer({ text: written }, from)
  emptyComposer('')
  // What was typed since is meant for the new one.
  if (typed !== written) changeComposer({ text: typed }, '')
  chooseFolder(folder)
  render()
  if (folder) instructionField()?.focus({ preventScroll: true })
  return true
}
