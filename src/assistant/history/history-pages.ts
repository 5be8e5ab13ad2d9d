import { failureText } from '../../core/failure.ts'
import { latest } from '../../core/pin.ts'
import { change } from '../../engine/change.ts'
import { listFolders, listHistory } from '../conversations/history.ts'
import type { Folder } from '../conversations/store.ts'
import { draw, panel, pinList } from './history-sheet.ts'

/** Reads the list of past conversations, page by page. */

const PAGE = 20
/** So many folders are read at the same time. */
const TOGETHER = 4

/** Each once; the later copy stands in the place of the earlier one. */
const merged = <Item extends { id: string }>(...lists: readonly Item[][]): Item[] => [
  ...new Map(lists.flat().map(item => [item.id, item])).values(),
]

const newest = latest()

async function folderPages(folders: readonly Folder[]) {
  const pages: { id: string; page: Awaited<ReturnType<typeof listHistory>> }[] = []
  for (let i = 0; i < folders.length; i += TOGETHER) {
    const some = folders.slice(i, i + TOGETHER)
    pages.push(...(await Promise.all(some.map(async ({ id }) => ({ id, page: await listHistory({ folderId: id, limit: PAGE }) })))))
  }
  return pages
}

function addFolders(pages: Awaited<ReturnType<typeof folderPages>>) {
  panel.items = merged(panel.items, ...pages.map(({ page }) => page.items))
  for (const { id, page } of pages) panel.childCursors.set(id, page.nextCursor)
}

/** What is read for a list that is still open is drawn, and so is why it could not be read. */
async function reading(current: () => boolean, otherwise: string, work: () => Promise<unknown>) {
  try {
    await work()
  } catch (error) {
    if (current()) panel.error = failureText(error, otherwise)
  }
  if (current()) draw()
}

/** Reads the open list anew; `more`: its next page. What is shown stays until the new one is there. */
export async function loadHistory(more = false): Promise<void> {
  const current = pinList(newest())
  change(panel, { loading: true, error: '' })
  draw()
  await reading(current, '记录读取失败，请重试', async () => {
    try {
      const cursor = more ? panel.nextCursor : null
      const [page, folders] = await Promise.all([
        listHistory({ folderId: '', limit: PAGE, cursor }),
        more ? null : listFolders({ limit: PAGE }),
      ])
      const pages = folders ? await folderPages(folders.items) : []
      if (!current()) return
      panel.nextCursor = page.nextCursor
      panel.items = merged(more ? panel.items : [], page.items)
      if (folders) change(panel, { folders: folders.items, folderCursor: folders.nextCursor, childCursors: new Map() })
      addFolders(pages)
    } finally {
      if (current()) panel.loading = false
    }
  })
}

export const moreFolders = () => {
  const current = pinList()
  const cursor = panel.folderCursor
  return reading(current, '文件夹读取失败', async () => {
    const folders = await listFolders({ limit: PAGE, cursor })
    const pages = await folderPages(folders.items)
    if (!current() || panel.folderCursor !== cursor) return
    panel.folders = merged(panel.folders, folders.items)
    panel.folderCursor = folders.nextCursor
    addFolders(pages)
  })
}

export async function moreFolderConversations(id: string) {
  const cursor = panel.childCursors.get(id)
  if (!cursor || panel.folderLoading.has(id)) return
  const current = pinList()
  panel.folderLoading.add(id)
  draw()
  await reading(current, '会话读取失败', async () => {
    try {
      const page = await listHistory({ folderId: id, limit: PAGE, cursor })
      if (current() && panel.childCursors.get(id) === cursor) addFolders([{ id, page }])
    } finally {
      if (current()) panel.folderLoading.delete(id)
    }
  })
}
