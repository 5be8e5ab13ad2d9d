import { getStudyCandidateItems } from '../../cloud/content.ts'
import { inTime } from '../../core/failure.ts'
import { pinAccount } from '../../core/pin.ts'
import { onLearningReset, state } from '../../core/state.ts'
import { studyItemCacheKey } from '../../engine/items.ts'
import { QUESTION_OPTIONS } from '../../engine/options.ts'
import type { ContentType, StudyItem } from '../../engine/types.ts'
import { catalogBooks, WORDS } from '../../learning/current-book.ts'
import { cacheStudyItems, hydrateCachedStudyCandidates, studyItemCache } from '../../learning/item-cache.ts'
import { phraseStudyItemFromRow, wordStudyItemFromRow } from '../../learning/study-items.ts'
import { applyPublishedBookCatalog, loadPublishedBookCatalog } from '../../library/official/catalogue.ts'
import { type RevisionContent, readRevisionCopy, userWordbookItems } from '../../library/own/wordbook-items.ts'

type Kind = 'word' | 'phrase'
/** Entries that people have written themselves are asked with official words. */
const kindOf = ({ contentType }: { contentType: ContentType }): Kind => (contentType === 'phrase' ? 'phrase' : 'word')

/** How many there are for questions about an official item, which are asked beside their like, or else about people's own entries. */
function countOf(kind: Kind, official?: StudyItem) {
  const fitting = [...WORDS, ...studyItemCache.values()].filter(item => item.contentType === kind && !(official && item.userWordbookId))
  return new Set(fitting.map(studyItemCacheKey)).size
}

/** The book's items, and those of the running session, which may be of other books. */
const inStudy = () => [...WORDS, ...(state.study.session?.contentPool ?? [])]

/** Nobody waits longer for a better question. */
const PATIENCE_MS = 10_000

/** Word books of people's own, by revision, with the copy that each was made of: what is due of one is asked beside all of it. */
const wordbooks = new Map<string, { copy: RevisionContent; items: readonly StudyItem[] }>()
onLearningReset(() => wordbooks.clear())

/** The item's word book as this device has it, where that isn't the one in study. */
export const wordbookOf = ({ userWordbookId, revisionId }: StudyItem) =>
  WORDS[0]?.userWordbookId === userWordbookId ? undefined : wordbooks.get(revisionId ?? '')?.items

async function bringWordbooks(items: readonly StudyItem[]) {
  const current = pinAccount()
  const wanted = new Set(items.flatMap(({ revisionId }) => revisionId ?? []))
  await Promise.all(
    [...wanted].map(async revision => {
      const copy = await readRevisionCopy(revision)
      // Its maker may have corrected an entry since.
      if (copy && copy !== wordbooks.get(revision)?.copy && current()) wordbooks.set(revision, { copy, items: userWordbookItems(copy) })
    }),
  )
}

/**
 * Brings what wrong options are made of: the own word books that items are from, as the device has them, and official words or phrases where
 * fewer than a question shows are at hand. Never fails: whether there are enough then, the question tells.
 */
export async function warmCandidates(items: readonly StudyItem[] = inStudy()): Promise<void> {
  const others = items.filter(({ userWordbookId }) => userWordbookId && userWordbookId !== WORDS[0]?.userWordbookId)
  await bringWordbooks(others).catch(error => console.warn('Word books of due words could not be read', error))
  for (const kind of new Set(items.map(kindOf))) {
    const official = items.find(item => kindOf(item) === kind && !item.userWordbookId)
    if (countOf(kind, official) >= QUESTION_OPTIONS) continue
    await inTime(() => bring(kind, official), PATIENCE_MS).catch(error => console.warn(`${kind} question candidate warm failed`, error))
  }
}

async function bring(kind: Kind, official?: StudyItem) {
  const current = pinAccount()
  await hydrateCachedStudyCandidates([kind])
  if (current() && countOf(kind, official) < QUESTION_OPTIONS) await fetchCandidates(kind, official?.bookCode)
}

/** The first items of the book that was studied, or of the first one that there is. */
async function fetchCandidates(kind: Kind, studied = '') {
  const current = pinAccount()
  if (catalogBooks(kind).length === 0) {
    const catalogue = await loadPublishedBookCatalog()
    if (!current()) return
    applyPublishedBookCatalog(catalogue)
  }
  const book = catalogBooks(kind).find(({ code }) => code === studied) ?? catalogBooks(kind)[0]
  if (!book) return
  const { id, code, name } = book
  const items =
    kind === 'phrase'
      ? (await getStudyCandidateItems(kind, code)).map(phraseStudyItemFromRow)
      : (await getStudyCandidateItems(kind, code)).map((row, index) =>
          wordStudyItemFromRow({ ...row, wordbook_id: id, book_code: code, book_name: name }, index),
        )
  if (current()) await cacheStudyItems(items)
}
