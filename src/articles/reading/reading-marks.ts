import { cloud } from '../../cloud/cloud.ts'
import { AppError } from '../../cloud/errors.ts'
import { completeArticleReadingProgress, getArticleReadingProgress } from '../../cloud/settings.ts'
import { sha256Hex } from '../../core/files/digest.ts'
import { ownOutboxes, scheduleCloudSync } from '../../core/outbox.ts'
import { updateSyncIndicator } from '../../core/page/sync-line.ts'
import { pinAccount, singleFlight } from '../../core/pin.ts'
import { onAccountSwitch, signedInId } from '../../core/state.ts'
import { browserDatabase, result } from '../../core/store/database.ts'
import { change } from '../../engine/change.ts'
import { plainLines, type Translatable } from '../article.ts'

/**
 * What an account has read to its end: on the device at once, then in the backend. Neither learns any text or title, for a mark only
 * holds a digest.
 */

/** A text that is read in one piece. */
export interface ReadText {
  /** `book:` or `article:` with the id. */
  articleId: string
  /** `article` when there are no chapters. */
  chapterId: string
  /** All chapters; of an article without any, its text alone. */
  sections: readonly Pick<Translatable, 'content' | 'translation' | 'translatedFromLanguage'>[]
  /** The one that is read. */
  index: number
}

export interface ReadingMark {
  key: string
  /** Null while it is unread. */
  completedAt: string | null
  /** The backend doesn't have it yet. */
  pending: boolean
}
interface Row extends ReadingMark {
  id: string
  ownerId: string
  /** Under these the text may have been marked before. */
  aliases: string[]
  updatedAt: number
}

// Keys. Every device makes the same of the same text.

const digest = (...parts: (string | number)[]) => sha256Hex(JSON.stringify(parts))

export const readingKey = ({ articleId, chapterId }: Pick<ReadText, 'articleId' | 'chapterId'>) =>
  digest('article-reading-v2', articleId, chapterId)

/** The first marks were made of the text itself. A text that was translated whole since then has its original beside it now. */
async function earlierKeys({ sections, index }: ReadText): Promise<string[]> {
  const originals = sections.map(({ content, translation, translatedFromLanguage }) =>
    translatedFromLanguage === 'zh' && translation ? translation : content,
  )
  const texts = [sections.map(({ content }) => content), originals]
  const keys = texts.map(all => digest('article-reading-v1', plainLines(all.join('\n\n')).trim(), index, plainLines(all[index]).trim()))
  return [...new Set(await Promise.all(keys))]
}

// On the device

const MOST_ALIASES = 16
/** Texts that were opened but not read are forgotten after a while. */
const MOST_UNREAD = 100
const UNREAD_DAYS = 30

const transact = browserDatabase<'progress'>({
  name: 'quillora_article_reading_v1',
  version: 1,
  upgrade: database => database.createObjectStore('progress', { keyPath: 'id' }).createIndex('ownerId', 'ownerId'),
  texts: {
    missing: '当前设备不支持保存阅读记录',
    unopened: '阅读记录打开失败',
    busy: '阅读记录打开失败，请关闭旧页面后重试',
    failed: '阅读记录保存失败',
  },
})

/** The account that is signed in now; its rows can be changed as long as it is. */
function begin() {
  const ownerId = signedInId()
  const sessionIdentity = cloud.sessionIdentity()
  if (!ownerId || sessionIdentity.userId !== ownerId) throw new AppError('请先登录当前账号')
  const account = pinAccount()
  const assertCurrent = () => {
    if (!account()) throw new AppError('账号已切换，请重新打开文章')
  }
  const store = <T>(step: (rows: IDBObjectStore, row: (key: string) => Promise<Row | undefined>) => Promise<T>) =>
    transact(['progress'], 'readwrite', transaction => {
      assertCurrent()
      const rows = transaction.objectStore('progress')
      return step(rows, key => result(rows.get(`${ownerId}:${key}`)))
    })
  const all = () =>
    transact(['progress'], 'readonly', transaction => result<Row[]>(transaction.objectStore('progress').index('ownerId').getAll(ownerId)))
  return { ownerId, sessionIdentity, assertCurrent, store, all }
}

const markOf = ({ key, completedAt, pending }: Row): ReadingMark => ({ key, completedAt, pending })

/** Whether the device knows a text as read. From now on it is found under its key, however it changes. */
export async function open(text: ReadText): Promise<ReadingMark> {
  const { ownerId, store } = begin()
  const [key, earlier] = await Promise.all([readingKey(text), earlierKeys(text)])
  return store(async (rows, row) => {
    const found = await Promise.all([key, ...earlier].map(row))
    const done = found.find(known => known?.completedAt)
    const next: Row = {
      id: `${ownerId}:${key}`,
      ownerId,
      key,
      aliases: [...new Set([...(found[0]?.aliases ?? []), ...earlier])].slice(0, MOST_ALIASES),
      completedAt: done?.completedAt ?? null,
      // A mark under an earlier key goes out again under this one.
      pending: done !== undefined && (done.pending || done.key !== key),
      updatedAt: Date.now(),
    }
    rows.put(next)
    if (next.pending) wait()
    return markOf(next)
  })
}

/** Whether any device knows the text as read. `key` is that of an opened text. */
export async function askBackend(key: string): Promise<ReadingMark | null> {
  const { sessionIdentity, store } = begin()
  const known = await store((_, row) => row(key))
  if (!known || known.completedAt) return known ? markOf(known) : null
  const marks = await getArticleReadingProgress([key, ...known.aliases], { sessionIdentity })
  const mark = marks.find(({ reading_key }) => reading_key === key) ?? marks[0]
  return store(async (rows, row) => {
    const next = (await row(key)) ?? known
    // It may have been read here meanwhile.
    if (mark && !next.completedAt) {
      change(next, { completedAt: mark.completed_at, pending: mark.reading_key !== key, updatedAt: Date.now() })
      rows.put(next)
      if (next.pending) wait()
    }
    return markOf(next)
  })
}

/** The learner has read an opened text. The first time counts. */
export async function complete(key: string): Promise<ReadingMark> {
  const mark = await begin().store(async (rows, row) => {
    const known = await row(key)
    if (!known) throw new AppError('章节标识无效')
    if (!known.completedAt) {
      change(known, { completedAt: new Date().toISOString(), pending: true, updatedAt: Date.now() })
      rows.put(known)
    }
    return markOf(known)
  })
  if (mark.pending) wait()
  return mark
}

/** Nothing of a deleted account stays. */
export const clearMarks = (ownerId: string) =>
  transact(['progress'], 'readwrite', async transaction => {
    transaction.objectStore('progress').delete(IDBKeyRange.bound(`${ownerId}:`, `${ownerId}:\uffff`))
  })

// To the backend

let waiting = false
function wait() {
  waiting = true
  scheduleCloudSync()
}

const BATCH = 100

async function sendAll() {
  const { sessionIdentity, assertCurrent, store, all } = begin()
  for (;;) {
    const batch = (await all()).filter(({ pending, completedAt }) => pending && completedAt).slice(0, BATCH)
    waiting = batch.length > 0
    if (!waiting) break
    const times = new Map<string, string>()
    for (const { key, aliases, completedAt } of batch)
      for (const name of [key, ...aliases]) if (!times.has(name)) times.set(name, completedAt!)
    const marks = Array.from(times, ([reading_key, completed_at]) => ({ reading_key, completed_at }))
    await completeArticleReadingProgress(marks, { sessionIdentity })
    assertCurrent()
    await store(async (rows, row) => {
      for (const { key } of batch) rows.put({ ...(await row(key)), pending: false, updatedAt: Date.now() })
    })
  }
  updateSyncIndicator()
  const unread = (await all()).filter(({ completedAt }) => !completedAt).sort((a, b) => b.updatedAt - a.updatedAt)
  const oldest = Date.now() - UNREAD_DAYS * 86_400_000
  const forgotten = unread.filter(({ updatedAt }, i) => i >= MOST_UNREAD || updatedAt < oldest)
  if (forgotten.length === 0) return
  await store(async rows => {
    for (const { id } of forgotten) rows.delete(id)
  })
}

/** Sends what was read, also by earlier pages. */
export let sync = singleFlight(sendAll)
onAccountSwitch(() => {
  sync = singleFlight(sendAll)
  waiting = false
})
ownOutboxes.push({ read: () => sync(), holds: () => (waiting ? ['阅读记录'] : []), waits: () => waiting, send: () => sync() })
