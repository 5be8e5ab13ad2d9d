import { errorStatus } from '../cloud/errors.ts'
import { failureText } from '../core/failure.ts'
import { drawPage, html, type Markup } from '../core/markup.ts'
import { icon } from '../core/page/room-icons.ts'
import { latest, pinAccount, pinPage } from '../core/pin.ts'
import { onLearningReset } from '../core/state.ts'

/** How a page shows a view. */
export interface ViewPage<T> {
  /** Until there is something to show. */
  loading: Markup
  draw(value: T): Markup
  /** When nothing could be read and no copy is there. */
  failed(error: unknown): Markup
  /** Is the page still the one that asked? By default: the same visit. */
  current?: () => boolean
  /** What comes while the page stays open is shown as well. */
  follow?: boolean
}

const drops: (() => void)[] = []
/** After a change of who somebody is, or whom they teach. */
export function dropEveryView() {
  for (const drop of drops) drop()
}

/** The reader may not see it, or not any more: the link to a student has ended. */
const isRefusal = (error: unknown) => errorStatus(error) === 403 || /_SCOPE_MISMATCH$/.test((error as { code?: string }).code ?? '')

/** The line was lost in the middle of a read that takes longer: whoever opens the page again doesn't wait for its end. */
const SILENT_MS = 10_000

/**
 * What the backend tells of people, kept for the account that asked: a page draws its copy at once, and again when a newer one has come.
 * `read` gives the view that a key names; for `fresh` milliseconds, which may depend on the key, it isn't read again, unless `basis` gives
 * something else by then.
 */
export function cachedView<T>(
  read: (key: string) => Promise<T>,
  fresh: number | ((key: string) => number) = 60_000,
  basis: () => unknown = () => null,
) {
  const lasts = typeof fresh === 'number' ? () => fresh : fresh
  const copies = new Map<string, { value: T; loadedAt: number; basis: unknown }>()
  /** Reads of a key that are under way: the newest, and those that kept silent so that it was begun. What comes first counts for all who wait. */
  const running = new Map<string, { reads: Promise<T | undefined>[]; since: number }>()
  const newestPage = latest()
  onLearningReset(() => drop())
  drops.push(() => drop())

  /** The copy while it is fresh, else what a read gives that callers share. Undefined when the account has changed meanwhile. */
  function load(key: string, force = false): Promise<T | undefined> {
    const copy = copies.get(key)
    if (!force && copy && Date.now() - copy.loadedAt < lasts(key) && copy.basis === basis()) return Promise.resolve(copy.value)
    const run = force ? undefined : running.get(key)
    return Promise.race(run && Date.now() - run.since < SILENT_MS ? run.reads : start(key, run?.reads))
  }

  function start(key: string, silent: readonly Promise<T | undefined>[] = []) {
    const account = pinAccount()
    const before = basis()
    const mine: Promise<T | undefined> = read(key).then(
      value => {
        const { reads = [] } = running.get(key) ?? {}
        if (!reads.includes(mine)) return account() ? load(key) : undefined
        // Those before it would tell older things.
        reads.splice(0, reads.indexOf(mine) + 1)
        if (reads.length === 0) running.delete(key)
        if (!account()) return undefined
        copies.set(key, { value, loadedAt: Date.now(), basis: before })
        return value
      },
      error => {
        const { reads = [] } = running.get(key) ?? {}
        if (!reads.includes(mine)) return account() ? load(key) : undefined
        if (isRefusal(error)) copies.delete(key)
        // Another one may still tell, but after a refusal none that was begun before.
        const at = reads.indexOf(mine)
        reads.splice(isRefusal(error) ? 0 : at, isRefusal(error) ? at + 1 : 1)
        if (reads.length > 0) return Promise.race(reads)
        running.delete(key)
        if (!account()) return undefined
        throw error
      },
    )
    const reads = [...silent, mine]
    running.set(key, { reads, since: Date.now() })
    return reads
  }

  /** After a change: what was read before it is forgotten, and a read that is under way begins anew. */
  function drop(key?: string) {
    if (key === undefined) {
      copies.clear()
      running.clear()
    } else {
      copies.delete(key)
      running.delete(key)
    }
  }

  /** Draws the current page from the view. */
  async function show(key: string, { loading, draw, failed, current = pinPage(), follow }: ViewPage<T>) {
    const last = newestPage()
    const copy = copies.get(key)
    drawPage(copy ? draw(copy.value) : loading)
    try {
      const value = await load(key)
      if (value !== undefined && value !== copy?.value && last() && current()) drawPage(draw(value))
    } catch (error) {
      if (!copies.has(key) && last() && current()) drawPage(failed(error))
    }
    if (follow) void lookAgain()

    async function lookAgain() {
      await new Promise(old => setTimeout(old, lasts(key)))
      if (!last() || !current()) return
      const before = JSON.stringify(copies.get(key)?.value)
      const value = document.hidden ? undefined : await load(key).catch(() => undefined)
      if (value !== undefined && JSON.stringify(value) !== before && last() && current()) drawPage(draw(value))
      void lookAgain()
    }
  }

  return { load, drop, show, /** The copy, however old it is. */ peek: (key: string) => copies.get(key)?.value }
}

/** Stands where something could not be read, with a way to try again. */
export const unreadMarkup = (what: string, error: unknown): Markup =>
  html`<p class="notice error" role="alert">${icon('alert', 'small')}<span>${what}：${failureText(error, '请稍后重试')}</span><button class="button text compact" type="button" data-action="retry-page">重试</button></p>`
