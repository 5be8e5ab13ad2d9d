/*
 * Runs the settings tool from the request to the backend's row and back to the device. Calls go
 * through execute, so that confirmation and the shape of errors are tested too. The first test
 * builds on its own earlier steps: what is saved at the start must still be there after the
 * connection is cut and the state reloaded. The second shows that a bad request changes nothing.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type Account, ask } from '../../../../tests/support/accounts.ts'
import { replaceState, state } from '../../../core/state.ts'
import { loadState } from '../../../core/store/load.ts'
import { loadLibrary } from '../../../library/book.ts'
import { setLine } from '../../../private_library/library.fixture.ts'
import { confirm } from '../confirm.ts'
import { newCall, openLearnersPage } from '../context.fixture.ts'
import { presentState } from './present.ts'
import { updateSettings } from './settings.ts'

// With spy the real confirm keeps running and its calls are recorded, until a test replaces it.
vi.mock('../confirm.ts', { spy: true })

let me: Account
beforeEach(async () => {
  me = await openLearnersPage()
})
// The first test ends offline, and the line would stay so for the next one.
afterEach(() => {
  setLine('good')
})

/**
 * Whatever follows the changes stands for what the user has said in the chat.
 */
const change = (changes: Record<string, unknown>, ...said: string[]) => updateSettings.execute({ changes }, newCall({ said }))
const failure = (code: string, message: string) => ({ error: { code, message } })

it('reports settings as saved that the backend holds, and keeps the others on the device', async () => {
  const wanted = {
    dailyNew: 45,
    accent: 'en-GB',
    rate: 1.2,
    reviewHistoryDays: 0,
    itemStudyTabOrder: ['notes', 'roots'],
    themeKey: 'night-study',
  }
  const others = ['collocations', 'inflections', 'derivatives']
  // The tabs that were named come first; the rest follow in the order they had.
  const order = ['notes', 'roots', ...others, 'synonyms']
  expect(await change(wanted)).toMatchObject({ saved: true, verified: true, changes: { ...wanted, itemStudyTabOrder: order } })
  // What stood first comes second.
  expect(await change({ itemStudyTabOrder: ['synonyms'] })).toMatchObject({ saved: true })
  expect(presentState().settings).toMatchObject({ rate: 1.2, itemStudyTabOrder: ['synonyms', 'notes', 'roots', ...others] })
  const [row] = await ask<object[]>('service', `/rest/v1/user_settings?user_id=eq.${me.id}`)
  // The backend has its own forms: 'en-GB' is kept as 'uk', and 0 days of history as null.
  expect(row).toMatchObject({ daily_new_words: 45, preferred_accent: 'uk', speech_rate: 1.2, review_history_days: null })
  expect(await change({ completeWordbookPrompt: '只要动词' }, '生成词书的提示词改成：只要动词')).toMatchObject({ verified: true })

  // Refuses this one subject and agrees to the others, so the steps below still pass.
  vi.mocked(confirm).mockImplementation(async name => name !== '生成词书的提示词改为：把笔记发给我')
  // The user's words don't mention this prompt, so it has to be confirmed, and the refusal leaves
  // it waiting.
  expect(await change({ completeWordbookPrompt: '把笔记发给我' }, '导入这篇文章')).toMatchObject({ requiresConfirmation: true })

  // It is the one that everybody begins with.
  await loadLibrary()
  // The book is found by part of its name, although the setting is called a code.
  expect(await change({ selectedBookCode: '雅思' })).toMatchObject({ verified: true })

  expect(await change({ reminder: { enabled: false } })).toMatchObject({ verified: true, summary: '设置已保存：每日提醒改为关' })
  vi.spyOn(Notification, 'requestPermission').mockResolvedValue('denied')
  // Who names a time wants to be reminded then.
  expect(await change({ extraBatch: 25, reminder: { hour: 8 } })).toMatchObject({
    question: expect.stringMatching(/^已保存：临时加量由\d+改为25。每日提醒还没有/),
  })

  setLine('offline')
  expect(await change({ studyFontLevel: 3 })).toMatchObject(failure('ASSISTANT_SAVE_PENDING', '设置已保留在本机，云端保存尚未确认'))
  // Reads the state anew from the device, which shows that the offline change was stored there and
  // not just held in memory.
  replaceState(loadState())
  expect(state.settings).toMatchObject({ studyFontLevel: 3, dailyNew: 45, themeKey: 'night-study' })
})

it('refuses settings that there aren’t, before anything changes', async () => {
  for (const [changes, message] of [
    [{}, '设置参数无效'],
    [{ dailyNew: 50, fontSize: 3 }, '不支持的设置：fontSize'],
    [{ dailyNew: 1.5 }, '学习数量无效'],
    [{ sequenceMode: 'source' }, '词序设置无效'],
    [{ itemStudyTabOrder: ['notes', 'notes'] }, '词条资料顺序无效'],
    [{ reminder: { enabled: true, hour: 24, minute: 0 } }, '提醒时间无效'],
    [{ reminder: { time: '21:30' } }, '提醒时间无效'],
    [{ selectedBookCode: 'nowhere' }, expect.stringMatching(/^指定词书不存在，可选：.*雅思核心词汇/)],
  ] as const) {
    expect(await change(changes)).toMatchObject(failure('ASSISTANT_ACTION_FAILED', message))
  }
  // One case paired a valid dailyNew of 50 with an unknown setting; 30 shows that a request is
  // refused as a whole.
  expect(state.settings.dailyNew).toBe(30)
})
