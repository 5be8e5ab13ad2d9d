import { formatTime } from '../core/display.ts'
import { hasPendingCloudChanges } from '../core/save.ts'
import { state } from '../core/state.ts'

/** What the line on the Me page says. */
export function syncStatusLabel(): string {
  const { syncStatus, lastSyncedAt } = state.ui
  if (!state.cloudProfile) return '未登录'
  if (syncStatus === 'syncing') return '同步中'
  if (syncStatus === 'error') return '同步失败'
  if (hasPendingCloudChanges()) return '待同步'
  return lastSyncedAt ? `已同步 ${formatTime(lastSyncedAt)}` : '学习记录已连接'
}

/** Brings the line up to date, when it is on the page. */
export function updateSyncIndicator() {
  const line = document.getElementById('syncStatus')
  if (!line) return
  line.textContent = syncStatusLabel()
  line.dataset.state = state.ui.syncStatus || 'local'
}
