/*
 * Runs the practice of one personal word book on the study screen. Opening a book turns its
 * favourites into study items, gathers a pool for the options and resumes the saved state. From
 * then on each press goes through `go`, which replaces the practice in `practising`, draws it and
 * hands its state to the book's save queue without waiting. The queues are kept by book id apart
 * from the run, so a later visit or the outbox at the end can flush what is still unsent. An
 * account switch empties this shared state.
 */
import { getLearningItemsByIds } from '../../cloud/content.ts'
import { AppError } from '../../cloud/errors.ts'
import type { StudyRun } from '../../core/borrowed.ts'
import type { Command } from '../../core/commands.ts'
import { failureText, inTime, NEWS_MS } from '../../core/failure.ts'
import { html } from '../../core/markup.ts'
import { ownOutboxes } from '../../core/outbox.ts'
import { toast } from '../../core/page/display.ts'
import { showGuestLoginPrompt } from '../../core/page/gate.ts'
import { icon } from '../../core/page/icons.ts'
import { render } from '../../core/page/render.ts'
import { markBusy } from '../../core/page/startup.ts'
import { pinAccount, pinPage } from '../../core/pin.ts'
import { isGuestMode } from '../../core/routes.ts'
import { onAccountSwitch, state } from '../../core/state.ts'
import { itemOfKey, studyItemCacheKey } from '../../engine/items.ts'
import { QUESTION_OPTIONS } from '../../engine/options.ts'
import type { StudyItem } from '../../engine/types.ts'
import { isUuid } from '../../engine/uuid.ts'
import { WORDS } from '../../learning/current-book.ts'
import { hydrateStudyItemCache, studyItemCache } from '../../learning/item-cache.ts'
import { currentStudyContentByIdentity } from '../../learning/item-content.ts'
import { isManualMastered } from '../../learning/mastery.ts'
import { phraseStudyItemFromRow, wordStudyItemFromRow } from '../../learning/study-items.ts'
import { personalWordbooks } from '../../private_library/books.ts'
import { favoriteSnapshot, getPersonalWordbookItems } from '../../private_library/favourite-lists.ts'
import { isRefusal } from '../../private_library/outbox.ts'
import { getFavoritePractice, saveFavoritePractice, saveLocalFavoritePractice } from '../../private_library/practice-state.ts'
import type { Favorite } from '../../private_library/records.ts'
import { ready, recordOf, recordsOf } from '../../private_library/store.ts'
import { warmCandidates } from '../../study/content/candidates.ts'
import { pressMaster } from '../../study/mastery.ts'
import { leaveStudyRun, showStudyRun } from '../../study/run.ts'
import { completionCard } from '../../study/screen/completion.ts'
import {
  advancePractice,
  answerPractice,
  dropFromPractice,
  openDetail,
  type Practice,
  type PracticeState,
  skipInPractice,
  startPractice,
  stepOf,
} from './practice.ts'
import { createSaveQueue, isConflict, type SaveQueue } from './save-queue.ts'

/** The practice of a personal word book on the study screen. */

interface Practising {
  book: { id: string; name: string }
  items: readonly StudyItem[]
  pool: readonly StudyItem[]
  /**
   * Replaced as a whole by each step in `go`. The run reads it through this object, so it sees the
   * newest one.
   */
  practice: Practice
  queue: SaveQueue<PracticeState>
}
/**
 * Null until a practice has been opened, and again after an account switch. `go` and `show` do
 * nothing then.
 */
let practising: Practising | null = null
/** They outlive their run: what one hasn't sent, the next visit to the book sends. */
const queues = new Map<string, SaveQueue<PracticeState>>()
// The queues go too: each is pinned to the account under which it was made and sends nothing for
// another, so a book must not find an old one here.
onAccountSwitch(() => {
  practising = null
  queues.clear()
})

// The run

const runOf = (mine: Practising): StudyRun => ({
  source: mine.book.name,
  progressOf: ({ contentId }) => mine.practice.state.progress[contentId],
  isMastered: isManualMastered,
  // A run that is over is turned away before the mark is pressed, so no mastery is changed from a
  // page that is out of date. Only setting the mark outside a preview takes the word out of the
  // practice; removing it just redraws.
  master(item, mastered) {
    if (isOver(mine) || !pressMaster(item, { desiredActive: mastered })) return
    if (mastered && !state.study.previewOnly) go(practice => dropFromPractice(practice, item.contentId, mine.items, mine.pool))
    else render()
  },
  answer: option => go(practice => answerPractice(practice, itemOfKey(option).contentId)),
  detail: () => go(openDetail),
  advance: () => go(practice => advancePractice(practice, mine.items, mine.pool)),
  skip: () => go(practice => skipInPractice(practice, mine.items, mine.pool)),
  completion: () =>
    completionCard(
      icon('check'),
      '练习完成',
      `${mine.items.length} 个单词`,
      html`<button class="button primary wide" type="button" data-action="exit-favorite-practice">返回单词本</button>
        <button class="button secondary wide" type="button" data-action="restart-favorite-practice">重新练习</button>`,
    ),
  exit: leaveStudyRun,
})
let run: StudyRun | null = null

const GONE_ON = '练习已在其他设备更新，请返回单词本重新进入'

/** Nothing is taken any more once another device has gone on. Each press says so: who missed it would find the page dead. */
function isOver({ queue }: Practising): boolean {
  // The conflicted flag of a queue is never reset, so this holds until the book is opened again
  // and gets a new queue.
  if (queue.conflicted()) toast(GONE_ON)
  return queue.conflicted()
}

/** One step: it is shown at once and saved behind it. */
function go(step: (practice: Practice) => Practice) {
  if (!practising || isOver(practising)) return
  try {
    // A step that throws leaves the assignment undone: the former practice stays, and nothing is
    // drawn or saved.
    practising.practice = step(practising.practice)
  } catch (error) {
    return toast(failureText(error, '请稍后重试'))
  }
  show()
  // Not awaited, so a slow save doesn't hold up the next press. States that follow each other
  // quickly replace one another in the queue, and only the newest waits to be sent.
  practising.queue.enqueue(practising.practice.state)
}

function show() {
  if (!practising || !run) return
  const { items, pool, practice } = practising
  showStudyRun(run, stepOf(practice, items, pool))
}

// Its words

/** A favourite as it is studied. One that only a dictionary knows has no id of its own. */
function itemOf(favorite: Favorite, name: string): StudyItem {
  const { content_type: contentType, word_id, phrase_id, user_entry_id, target_key, display_text: word, meaning_zh } = favorite
  // The first id that is set wins. With none, a `target_key` of `apple` gives
  // `pack:practice:apple`. Progress is looked up under this id, so changing its form would lose
  // the progress already saved.
  const contentId = word_id || phrase_id || user_entry_id || `pack:practice:${target_key}`
  const known = currentStudyContentByIdentity({ contentType, contentId })
  return {
    ...known,
    contentType,
    contentId,
    word,
    normalizedLemma: target_key,
    officialKey: target_key,
    meaning: meaning_zh || known?.meaning || '',
    ipaUk: favorite.ipa_uk || known?.ipaUk,
    ipaUs: favorite.ipa_us || known?.ipaUs,
    sourceOrder: 0,
    bookName: name,
    bookCode: 'favorite-practice',
  }
}

/** Those of a book that can be studied: nobody can be asked what isn't known. */
export async function favoriteStudyItems(favorites: readonly Favorite[], name: string): Promise<StudyItem[]> {
  // `itemOf` looks up known content without waiting, so the cache is filled before the favourites
  // are mapped.
  await hydrateStudyItemCache(
    favorites.map(({ content_type, word_id, phrase_id, user_entry_id }) => `${content_type}:${word_id || phrase_id || user_entry_id}`),
  )
  // The result can be shorter than the list of favourites, or empty; `practise` refuses an empty
  // one.
  return favorites.map(favorite => itemOf(favorite, name)).filter(({ meaning, word }) => meaning && word)
}

/**
 * Gathers the items that questions can draw on: the current book, the practised items, cached ones
 * where a type is short, and the options of the question left open.
 */
async function poolFor(items: readonly StudyItem[], shown: readonly string[]): Promise<StudyItem[]> {
  // A later entry wins in the constructor, so a practised item replaces the book's word with the
  // same key. `add` works the other way round and never replaces what is there.
  const pool = new Map([...WORDS, ...items].map(item => [studyItemCacheKey(item), item]))
  const add = (more: readonly StudyItem[]) => {
    for (const item of more) if (!pool.has(studyItemCacheKey(item))) pool.set(studyItemCacheKey(item), item)
  }
  await warmCandidates(items)
  for (const type of ['word', 'phrase'] as const) {
    const ofType = (all: Iterable<StudyItem>) => [...all].filter(({ contentType }) => contentType === type)
    // Words and phrases are counted apart: a pool with plenty of words can still have too few
    // phrases to fill the options of a phrase question.
    if (ofType(pool.values()).length < QUESTION_OPTIONS) add(ofType(studyItemCache.values()))
  }
  const ids = new Set([...pool.values()].map(({ contentId }) => contentId))
  // Ids such as `pack:practice:apple` are no UUIDs and are left out, because the request is for
  // rows of the service.
  const missing = shown.filter(id => isUuid(id) && !ids.has(id))
  if (missing.length > 0) {
    // An id doesn't tell whether it belongs to a word or a phrase, so the same list is asked for
    // as both.
    const { words, phrases } = await getLearningItemsByIds(missing, missing)
    add([...words.map(wordStudyItemFromRow), ...phrases.map(phraseStudyItemFromRow)])
  }
  return [...pool.values()]
}

// Begin and end

/** Opens the practice of a book where any device has left it; true when it is there. Fails with a reason for the learner. */
export async function beginFavoritePractice(bookId: string): Promise<boolean> {
  if (isGuestMode()) showGuestLoginPrompt()
  const book = personalWordbooks().find(({ id }) => id === bookId)
  // The guest has seen the login prompt by now and gets false, as does an id that matches no book.
  return !isGuestMode() && book !== undefined && practise(book)
}

/**
 * Opens the book in a fixed order: let the earlier queue finish, read the record, build items and
 * pool, then choose the queue. The page is checked again after the waits, so a learner who has
 * left isn't pulled back.
 */
async function practise(book: Practising['book']): Promise<boolean> {
  const bookId = book.id
  const current = pinPage()
  const earlier = queues.get(bookId)
  // Opening the book lifts an earlier refusal, so the outbox counts and sends its practice again.
  refused.delete(bookId)
  // The favourites load beside the record, but the record waits for the earlier queue, for
  // `NEWS_MS` at most. Read sooner, it could lack the revision of a save still on its way. A flush
  // that fails or takes too long doesn't stop the opening. Whether to force the read is decided
  // after the flush, so a conflict found by it counts.
  const [favorites, record] = await Promise.all([
    // The page that lists them brings them up to date.
    getPersonalWordbookItems(bookId, { cached: favoriteSnapshot().complete }),
    inTime(async () => earlier?.flush(), NEWS_MS)
      .catch(() => {})
      .then(() => getFavoritePractice(bookId, { force: earlier?.conflicted() })),
  ])
  const items = await favoriteStudyItems(favorites, book.name)
  if (!current()) return false
  if (items.length === 0) {
    toast('单词本中没有可练习的词')
    return false
  }
  const saved = record.state as unknown as PracticeState | null
  const pool = await poolFor(items, saved?.question?.optionWordIds ?? [])
  if (!current()) return false

  const { revision } = record
  // The earlier queue is kept only if it stands on the same revision. With both at 7 it goes on,
  // along with anything it still holds; with the record at 8 its next save would build on an old
  // base, so a new queue starts from 8 and takes over the unanswered attempt.
  const reusable = earlier && !earlier.conflicted() && earlier.revision() === revision
  const queue = reusable ? earlier : queueFor(bookId, revision, record.attempt as never)
  queues.set(bookId, queue)
  practising = { book, items, pool, practice: startPractice(items, pool, saved), queue }
  run = runOf(practising)
  show()
  // The device holds steps that the service lacks, so they are sent without waiting for a press.
  // If the state equals the one still being tried, the queue doesn't send it twice.
  if (record.dirty) queue.enqueue(practising.practice.state)
  return true
}

/**
 * The account is pinned when the queue is made, not when it saves: after a switch, `isCurrent`
 * stops both new states and further sends.
 */
const queueFor = (book: string, revision: number, attempt?: Parameters<typeof createSaveQueue<PracticeState>>[0]['attempt']) =>
  createSaveQueue<PracticeState>({
    revision,
    attempt,
    isCurrent: pinAccount(),
    saveLocal: (now, base) => saveLocalFavoritePractice(book, { ...now }, base),
    save: (now, base, operationId) => saveFavoritePractice(book, { ...now }, base, { operationId }),
    failed: error => toast(isConflict(error) ? GONE_ON : `练习保存失败：${failureText(error, '请联网后重试')}`),
  })

// What waits

/** Books whose practice the service refuses as it is: it stays on the device until they are practised again. */
const refused = new Set<string>()
onAccountSwitch(() => refused.clear())

/** Books with steps that the service doesn't have, from whichever visit. */
const unsentBooks = () =>
  recordsOf('practice')
    .filter(({ data }) => data.dirty)
    .map(({ id }) => id.slice('practice:'.length))
    .filter(book => !refused.has(book) && !recordOf(`book:${book}`)?.data.deleted)

async function sendPractice(book: string) {
  // A live queue must send its own state, as it knows the operation id of a lost save. Without
  // one, or after a conflict, the record is read afresh and saved only if it is still dirty.
  const queue = queues.get(book)
  if (queue && !queue.conflicted()) return queue.flush()
  const { state, revision, dirty } = await getFavoritePractice(book, { force: true })
  if (dirty && state) await saveFavoritePractice(book, state, revision)
}

/**
 * A refused book is set aside so that the others still get their turn; any other error ends the
 * round at once.
 */
async function sendPractices() {
  for (const book of unsentBooks()) {
    try {
      await sendPractice(book)
    } catch (error) {
      if (!isRefusal(error)) throw error
      refused.add(book)
    }
  }
  // `flush` doesn't throw when a save fails, since the queue reports that itself. Counting again
  // is what shows the caller that something is left.
  if (unsentBooks().length > 0) throw new AppError('练习进度尚未同步')
}

ownOutboxes.push({
  read: ready,
  holds: () => (unsentBooks().length > 0 ? ['练习进度'] : []),
  waits: () => unsentBooks().length > 0,
  send: sendPractices,
})

async function begin(button: HTMLElement) {
  const done = markBusy(button)
  try {
    await beginFavoritePractice(button.dataset.wordbookId ?? '')
  } catch (error) {
    toast(`练习启动失败：${failureText(error, '请重试')}`)
  } finally {
    done()
  }
}

export const favoritePracticeCommands: Command[] = [
  { on: '[data-action="practice-personal-wordbook"]', when: button => !button.hasAttribute('aria-busy'), run: begin },
  { on: '[data-action="exit-favorite-practice"]', run: leaveStudyRun },
  {
    on: '[data-action="restart-favorite-practice"]',
    when: () => practising !== null,
    // Starts without a saved state, but as a step like any other: it is shown, saved over the old
    // progress, and refused once another device has gone on.
    run: () => go(() => startPractice(practising?.items ?? [], practising?.pool ?? [])),
  },
]
