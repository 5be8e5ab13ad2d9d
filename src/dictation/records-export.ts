/*
 * Gathers what the device holds of a learner's progress, activity and unsent events and offers it
 * as a JSON file. `exportLearningRecords` checks the account, waits for pending writes, reads the
 * store and makes sure after each wait that the same learner is still there. On the web
 * `webLearningRecordsExport` then merges the store with the state in memory, and `recordsText`
 * leaves out secret fields. On Android the host writes the file itself, after it has been given
 * the daily activity in parts.
 */
import { learningCommitInFlight } from '../core/answer-lock.ts'
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { saveFile } from '../core/files/save-file.ts'
import { android, currentVersionCode, currentVersionName, isAndroidClient, isDesktopClient } from '../core/host.ts'
import { toast } from '../core/page/display.ts'
import { markBusy } from '../core/page/startup.ts'
import { isGuestMode } from '../core/routes.ts'
import { learningStoreOwnerId, type State, state } from '../core/state.ts'
import { hydrate, type StoredLearning } from '../core/store/learning-store.ts'
import { webLearningWritesSettled, webStoreReady } from '../core/store/persist.ts'
import { saveState } from '../core/store/save.ts'
import { localProgressStateClock } from '../engine/progress.ts'
import type { ContentType, LearningEvent, ProgressEntry } from '../engine/types.ts'
import { progressIdentity } from '../learning/progress.ts'

/** The learner's own copy of what this device knows of their learning. */

export const learningRecordsExportContext = () => ({
  dailyPlans: { ...state.dailyPlans },
  pendingDaily: { ...state.pendingSync.daily },
  learningHistoryResetAt: state.ui.learningHistoryResetAt || 0,
  appVersionName: currentVersionName(),
  appVersionCode: currentVersionCode(),
})

/**
 * Write new names in lower case without `_` or `-`, as `isSecret` compares them in that form:
 * `access_token` and `accessToken` both become `accesstoken`.
 */
const SECRETS = new Set([
  'accesstoken',
  'refreshtoken',
  'apikey',
  'publishablekey',
  'servicerolekey',
  'authorization',
  'password',
  'secret',
  'cloudsession',
  'secretkey',
  'clientsecret',
  'credentials',
])
const isSecret = (name: string) => SECRETS.has(name.replace(/[_-]/g, '').toLowerCase())

const OWNERS = ['user_id', 'userId', 'owner_id', 'ownerId', 'cloudOwnerId']

/** Everything that the device knows of the owner's learning. Fails when anything in it is another's. */
export function webLearningRecordsExport(
  ownerId: string,
  stored: StoredLearning,
  record: State,
  context: ReturnType<typeof learningRecordsExportContext>,
  now = new Date(),
): object {
  // Empty owner fields are skipped, so an item that names nobody passes. Ids are compared as text,
  // so the number 7 matches '7'.
  const check = (item: object) => {
    const named = OWNERS.map(name => (item as Record<string, unknown>)[name]).filter(Boolean)
    if (named.some(owner => String(owner) !== ownerId)) throw new Error('学习记录与当前账号不匹配')
  }
  check({ ownerId: ownerId && stored.ownerId })
  // Without a profile the id becomes 'nobody', which fails; undefined would be skipped by `check`
  // and pass.
  check({ ownerId: record.cloudProfile?.id ?? 'nobody', cloudOwnerId: record.cloudOwnerId })

  const entries: Record<string, ProgressEntry> = { ...stored.progress }
  for (const [key, entry] of Object.entries(record.progress)) {
    const older = entries[key]
    // The later clock wins, and on a tie the entry in memory replaces the stored one.
    if (!older || localProgressStateClock(entry) >= localProgressStateClock(older)) entries[key] = entry
  }
  const progress: Record<`${ContentType}`, Record<string, ProgressEntry>> = { word: {}, phrase: {}, unmatched: {} }
  for (const [key, entry] of Object.entries(entries)) {
    check(entry)
    // An entry for which no identity is found is left out of the export, though its owner has been
    // checked.
    const identity = progressIdentity(key, entry)
    if (identity) progress[identity.contentType][identity.contentId] = entry
  }

  const activity = { ...stored.activity }
  for (const [day, mine] of Object.entries(record.activity)) {
    // Same rule as for progress: the newer day wins, and memory wins a tie.
    if (!activity[day] || mine.updatedAt >= activity[day].updatedAt) activity[day] = mine
  }
  Object.values(activity).forEach(check)

  // Keyed by event id, so an event that is both stored and pending is exported once, in the
  // pending version.
  const outbox = new Map<string, LearningEvent>()
  for (const event of [...stored.outbox, ...record.pendingSync.learningEvents]) {
    check(event)
    outbox.set(event.event_id, event)
  }

  const { word: words, phrase: phrases, unmatched } = progress
  return {
    format: 'quillora-learning-records',
    version: 1,
    ownerId,
    exportedAt: now.toISOString(),
    platform: isDesktopClient() ? 'windows' : 'web',
    // What the backend has received is kept there.
    eventHistory: 'pending-only',
    progress: { words, phrases, unmatched },
    activity,
    events: { word: [], phrase: [], unmatched: [] },
    outbox: [...outbox.values()],
    context,
  }
}

/**
 * The replacer is called at every depth, so a secret name is dropped with everything below it
 * wherever it stands.
 */
export const recordsText = (records: object) => JSON.stringify(records, (name, value) => (isSecret(name) ? undefined : value))

/** Offers the records as a file. False when that wasn't possible; the learner has been told then. */
export async function exportLearningRecords(button?: HTMLElement): Promise<boolean> {
  const owner = learningStoreOwnerId()
  const refuse = (reason: string) => {
    toast(reason)
    return false
  }
  // The test for an empty owner must stay: with no owner and no profile, both sides of the
  // comparison could be undefined and count as equal.
  if (isGuestMode() || !owner || owner !== state.cloudProfile?.id) return refuse('请先登录')
  if (learningCommitInFlight()) return refuse('请等待当前答题保存后再导出')
  // A second press during an export ends here without a message.
  if (button?.ariaBusy === 'true') return false
  const release = button && markBusy(button)
  const record = state
  // `state` is a live import, so this notices when the whole object has been replaced, as well as
  // a change of owner.
  const current = () => state === record && learningStoreOwnerId() === owner
  try {
    if (!webStoreReady()) throw new Error('此设备无法读取本地学习记录')
    const name = `Quillora_learning_${new Date().toISOString().replace(/[:.]/g, '-')}.json`
    await webLearningWritesSettled()
    // Whoever is there now didn't ask for this export, so it ends without a message.
    if (!current()) return false
    const stored = await hydrate(owner)
    if (!current()) return false
    // The host reads its own records, so `stored` isn't used on this path, and no success message
    // is shown here.
    if (isAndroidClient()) {
      exportInHost(owner, name)
      return true
    }
    const records = webLearningRecordsExport(owner, stored, record, learningRecordsExportContext())
    if (!saveFile(name, 'application/json', recordsText(records))) return false
    toast('学习记录已导出')
    return true
  } catch (error) {
    // The failure is told only to the learner who started the export.
    if (current()) toast(`导出失败：${failureText(error, '请稍后重试')}`)
    return false
  } finally {
    // Runs on every way out of the `try`, so the button doesn't stay busy; without a button there
    // is nothing to release.
    release?.()
  }
}

const DAYS = 100

/** The phone's application writes its own records, and tells where. It gets the days as they are now. */
function exportInHost(owner: string, name: string) {
  const host = android()
  if (!host?.exportLearningRecords) throw new Error('请先更新 APP 后再导出学习记录')
  saveState()
  const days = Object.entries(state.activity)
  // 250 days go over in parts of 100, 100 and 50; with no days the host isn't called for them at
  // all.
  for (let from = 0; from < days.length; from += DAYS) {
    const part = JSON.stringify(Object.fromEntries(days.slice(from, from + DAYS)))
    // Only an explicit false is a failure: a host without this method gives undefined, and the
    // export goes on.
    if (host.saveLocalDailyActivity?.(owner, part) === false) throw new Error('学习日报保存失败，请重试')
  }
  // Stricter than above: anything but true counts as failed. The error thrown here or above
  // reaches the learner through the `catch` in `exportLearningRecords`.
  if (host.exportLearningRecords(owner, name, recordsText(learningRecordsExportContext())) !== true) {
    throw new Error('导出失败，请检查存储空间后重试')
  }
}

export const recordsCommands: Command[] = [{ on: '[data-action="export-learning-records"]', run: exportLearningRecords }]
