import { html, type Markup } from '../markup.ts'
import { hasPendingCloudChanges, whyUnsent } from '../outbox.ts'
import { renew } from '../patch.ts'
import { state } from '../state.ts'
import { formatTime } from './display.ts'

/** What the line on the Me page says. */
export function syncStatusLabel(): string {
  const { syncStatus, lastSyncedAt } = state.ui
  if (!state.cloudProfile) return '未登录'
  if (syncStatus === 'syncing') return '同步中'
  if (syncStatus === 'error') return '同步失败'
  if (hasPendingCloudChanges()) return '待同步'
  return lastSyncedAt ? `已同步 ${formatTime(lastSyncedAt)}` : '学习记录已连接'
}

export function syncLineMarkup(): Markup {
  const { syncStatus } = state.ui
  const resting = syncStatus !== 'syncing' && syncStatus !== 'error'
  const why = resting && state.cloudProfile ? whyUnsent() : null
  return html`<p class="sync ${why ? 'waiting' : syncStatus}" id="syncStatus"
    title="${why === 'refused' && '有记录未被接受，已留在本机；修改后会再次发送'}">${syncStatusLabel()}</p>`
}

/** Brings the line up to date, when it is on the page. Whoever sends what waits, apart from the sync, calls it as well. */
export function updateSyncIndicator() {
  const line = document.getElementById('syncStatus')
  if (line) renew(line, syncLineMarkup())
}
