import { getUserWordbooks, type UserWordbook } from '../../cloud/wordbooks.ts'
import { failureText } from '../../core/failure.ts'
import { render } from '../../core/page/render.ts'
import { latest, pinAccount } from '../../core/pin.ts'
import { openedRoom } from '../../core/rooms.ts'
import { row } from '../../core/routes.ts'
import { onLearningReset, signedInId, state } from '../../core/state.ts'
import { keep, ownedKey, peek } from '../../core/store/content-cache.ts'
import { change } from '../../engine/change.ts'
import { configured } from '../../private_library/requests.ts'
import { getUserWordbookDeletions } from '../../private_library/rich-documents.ts'

/** Books that the account made, or that teachers gave it. */
export type WordbookKind = 'personal' | 'assigned'

interface Shelf {
  /** Until it is ready, the books are those that the device knows of. */
  status: 'idle' | 'loading' | 'ready' | 'error'
  books: readonly UserWordbook[]
  /** Why it could not be read. */
  error: string
}
const emptyShelf = (): Shelf => ({ status: 'idle', books: [], error: '' })

export const userWordbookCatalog: Record<WordbookKind, Shelf> = { personal: emptyShelf(), assigned: emptyShelf() }
/** The ids of deleted books of which the service still has something to clear away; null when that can't be told. */
export let pendingUserWordbookDeletions: readonly string[] | null = []
const newest = latest()
let running: Promise<void> | null = null
onLearningReset(() => {
  newest()
  running = null
  pendingUserWordbookDeletions = []
  change(userWordbookCatalog, { personal: emptyShelf(), assigned: emptyShelf() })
})

const redraw = () => row(state.route).room === 'library' && render()

/** The own books and those of a teacher's classes. Half of them would look as if the others were gone. */
export async function readOwn(): Promise<UserWordbook[]> {
  const books = (await Promise.all([getUserWordbooks('mine'), getUserWordbooks('teacher')])).flat()
  return [...new Map(books.map(book => [book.id, book])).values()]
}

/** Reads the lists, unless they are there. `force`: anew, after a change; what was asked for before the change is dropped. */
export function loadUserWordbookCatalog(force = false): Promise<void> {
  const { personal } = userWordbookCatalog
  if (force) openedRoom('teaching')?.invalidateTeacherContentDashboard()
  if (!state.cloudProfile || (!force && personal.status === 'ready')) return Promise.resolve()
  if (!force && running) return running
  const [account, mine] = [pinAccount(), newest()]
  const current = () => account() && mine()

  /** A list that is there stays until a newer one is. */
  async function fill(kind: WordbookKind, read: () => Promise<UserWordbook[]>, fallback: string) {
    const shelf = userWordbookCatalog[kind]
    const key = ownedKey(signedInId(), `shelf:${kind}`)
    if (shelf.status !== 'ready') userWordbookCatalog[kind] = { ...shelf, status: 'loading', error: '' }
    try {
      const reading = read()
      reading.catch(() => {})
      const known = shelf.status === 'idle' && (await peek<UserWordbook[]>(key))
      if (known && current()) {
        userWordbookCatalog[kind] = { status: 'loading', books: known.data, error: '' }
        redraw()
      }
      const books = await reading
      if (!current()) return
      userWordbookCatalog[kind] = { status: 'ready', books, error: '' }
      keep(key, books)
    } catch (error) {
      if (!current()) return
      const { books, status } = userWordbookCatalog[kind]
      userWordbookCatalog[kind] = { books, status: status === 'ready' ? 'ready' : 'error', error: failureText(error, fallback) }
    }
    if (current()) redraw()
  }
  async function readDeletions() {
    const found = await getUserWordbookDeletions().catch(() => null)
    if (!current()) return
    pendingUserWordbookDeletions = found
    redraw()
  }
  if (configured()) void readDeletions()
  void fill('assigned', () => getUserWordbooks('assigned'), '老师布置读取失败')
  const loading = fill('personal', readOwn, '词书读取失败').finally(() => {
    if (running === loading) running = null
  })
  running = loading
  redraw()
  return loading
}

/** For a page that is opened: reads the lists anew, unless that is under way. */
export const refreshUserWordbookCatalog = (): Promise<void> => running ?? loadUserWordbookCatalog(true)

export const userWordbookRevisionId = (book: UserWordbook): string => book.revision?.id ?? book.current_revision_id ?? ''

/** A book of the lists, own ones first; with a revision only that one. */
export function userWordbookById(id: string | null, kind?: WordbookKind | null, revisionId?: string | null): UserWordbook | null {
  const { personal, assigned } = userWordbookCatalog
  const books = kind ? userWordbookCatalog[kind].books : [...personal.books, ...assigned.books]
  return books.find(book => book.id === id && (!revisionId || userWordbookRevisionId(book) === revisionId)) ?? null
}

/** From now on the page of one book is about this one. */
export function selectUserWordbook(kind: WordbookKind, id: string, revisionId: string | null) {
  change(state.library, {
    selectedUserWordbookId: id,
    selectedUserRevisionId: revisionId,
    selectedUserWordbookKind: kind,
  })
}

/** The book whose page is open. */
export function selectedUserWordbook(): UserWordbook | null {
  const { selectedUserWordbookId, selectedUserWordbookKind, selectedUserRevisionId } = state.library
  return userWordbookById(selectedUserWordbookId, selectedUserWordbookKind, selectedUserRevisionId)
}
