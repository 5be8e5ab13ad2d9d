import { AppError } from '../../cloud/errors.ts'
import type { CoachingBook, CoachingContext, CoachingFacts, CoachingOverview, CoachingRecords } from '../../cloud/teaching/coaching.ts'
import { lendQuickPage, type QuickList, quickList } from '../../core/borrowed.ts'
import type { Command } from '../../core/commands.ts'
import { failureText, inTime } from '../../core/failure.ts'
import type { Page } from '../../core/features.ts'
import { content, drawPage, html, type Markup, put } from '../../core/markup.ts'
import { meaningLines } from '../../core/meanings.ts'
import { failureMarkup, loadingMarkup, toast } from '../../core/page/display.ts'
import { noteMove } from '../../core/page/history.ts'
import { navigateTo } from '../../core/page/navigate.ts'
import { render } from '../../core/page/render.ts'
import { icon } from '../../core/page/room-icons.ts'
import { latest, pinAccount, pinPage } from '../../core/pin.ts'
import { openedRoom, openRoom } from '../../core/rooms.ts'
import { onAccountSwitch, signedInId, state } from '../../core/state.ts'
import { saveState } from '../../core/store/save.ts'
import { change } from '../../engine/change.ts'
import type { StudyItem } from '../../engine/types.ts'
import {
  chosenPlace,
  knownBook,
  knownFacts,
  knownOverview,
  progressOfRows,
  readBook,
  readFacts,
  readOverview,
  readRun,
  send,
} from './data.ts'
import { beginDemonstration, goesOn } from './demonstration.ts'
import { beginCoaching, dropLeftRun, markKnown } from './run.ts'

// The page on which a teacher chooses whom to coach, and through which words

/** So many words are listed at once. */
const LISTED = 120
const LATE_MS = 2000

interface Setup extends CoachingOverview {
  studentId: string
  book: CoachingBook
  /** How many words are to be chosen, as it was typed. */
  amount: string
  /** The book's words in its order. */
  rows: readonly StudyItem[]
  facts: CoachingFacts
  selected: Set<string>
  /** They were ticked one by one: only the teacher changes that. */
  ticked: boolean
  /** The run that is selected as it is, and can be gone on with. */
  resumable: string | null
  excludeLearned: boolean
  listed: number
  loading: boolean
  /** The last attempt to read has failed. */
  unread: boolean
  busy: boolean
  error: string
  /** Ids of the request for this selection: sent again, it counts once. */
  request: { for: string; id: string; operationId: string } | null
}
let setup: Setup | null = null
let failure = ''
onAccountSwitch(() => {
  setup = null
  failure = ''
  roster = ''
})
/** Since it was opened, the page has been drawn. */
let opened = false
/** Who takes part in the last class. */
let roster = ''
const newest = latest()
const NOTHING: CoachingFacts = { progress: [], masteredIds: [] }

// Reading

const nobody = html`<div class="empty" role="status">${icon('people')}<b>暂无可带背的学生或词书</b></div>`

async function open() {
  const last = knownOverview()
  // Students may have come since there were none.
  const known = last && chosenPlace(last) ? last : null
  if (!known) drawPage(last ? nobody : loadingMarkup('正在读取单词带背…'))
  const current = pinPage()
  try {
    const reading = readOverview(true)
    const overview = known ?? (await reading)
    if (!current()) return
    const place = chosenPlace(overview)
    if (!place) return drawPage(nobody)
    setup = newSetup(overview, place, state.ui.wordCoachingSelection?.amount)
    if (known) void follow(setup, reading)
    await load(setup)
  } catch (error) {
    if (!current()) return
    failure = failureText(error, '单词带背读取失败')
    render()
  }
}

/** What has been read of students and books takes the place of the copy. False when there is nobody or nothing left to choose. */
function takeOverview(now: Setup, overview: CoachingOverview): boolean {
  const place = chosenPlace(overview, { studentId: now.studentId, bookId: now.book.id })
  Object.assign(now, overview, place)
  if (!place) setup = null
  return place !== null
}

/** Students may have joined or left since the copy was made. */
async function follow(now: Setup, reading: Promise<CoachingOverview>) {
  const overview = await reading.catch(() => null)
  await amountTyped()
  if (!overview || setup !== now || now.busy) return
  const { students, books, studentId, book } = now
  if (JSON.stringify([students, books]) === JSON.stringify([overview.students, overview.books])) return
  if (takeOverview(now, overview) && (now.studentId !== studentId || now.book.id !== book.id)) await load(now)
  else if (state.route === 'word-coaching') render()
}

const newSetup = (overview: CoachingOverview, place: Pick<Setup, 'studentId' | 'book'>, amount = ''): Setup => ({
  ...overview,
  ...place,
  amount,
  rows: [],
  facts: NOTHING,
  selected: new Set(),
  ticked: false,
  resumable: null,
  excludeLearned: true,
  listed: LISTED,
  loading: true,
  unread: false,
  busy: false,
  error: '',
  request: null,
})

const excludedOf = ({ facts }: Setup) =>
  new Set([...facts.masteredIds, ...facts.progress.flatMap(row => (row.first_studied_at ? row.word_id : []))])

function candidates(now: Setup): readonly StudyItem[] {
  if (!now.excludeLearned) return now.rows
  const excluded = excludedOf(now)
  return now.rows.filter(({ contentId }) => !excluded.has(contentId))
}

function chooseByAmount(now: Setup) {
  const chosen = candidates(now).slice(0, Math.max(0, Number(now.amount) || 0))
  change(now, { selected: new Set(chosen.map(({ contentId }) => contentId)), ticked: false, resumable: null, request: null })
}

/** The teacher isn't typing a number: the part of it that stands there would count as soon as the page is drawn anew. */
const amountTyped = () =>
  new Promise<unknown>(resolve => {
    const field = content().querySelector('[data-coaching-amount]:focus')
    if (field) field.addEventListener('blur', resolve, { once: true })
    else resolve(null)
  })

/** Reads the book and what the student has achieved with it. `keep`: these words stay chosen. */
async function load(now: Setup, keep?: ReadonlySet<string>) {
  const [last, account] = [newest(), pinAccount()]
  const isWanted = () => last() && account() && setup === now
  const { studentId, book } = now
  const place = { studentId, bookId: book.id }
  const [rows, facts] = [knownBook(book), knownFacts(place)]
  change(now, { loading: !rows || !facts, unread: false, error: '', request: null, rows: rows ?? [], facts: facts ?? NOTHING })
  if (keep) change(now, { selected: new Set(keep), ticked: true })
  else chooseByAmount(now)
  draw()
  try {
    const [rows, facts] = await Promise.all([readBook(book), readFacts(place)])
    if (!isWanted()) return
    change(now, { rows, facts })
    const { active } = facts
    // The teacher may choose meanwhile.
    const goesOn = () => !now.ticked && active?.bookId === book.id && (!now.amount || !active.count || Number(now.amount) === active.count)
    const context = active && goesOn() ? await readRun<CoachingContext>(active.id) : null
    await amountTyped()
    if (!isWanted()) return
    if (now.ticked) {
      const left = new Set(candidates(now).map(({ contentId }) => contentId))
      now.selected = new Set([...now.selected].filter(id => left.has(id)))
      if (now.resumable !== active?.id) now.resumable = null
    } else if (context && goesOn()) {
      const chosen = context.items.map(({ wordId }) => wordId)
      change(now, { selected: new Set(chosen), amount: String(chosen.length), resumable: context.id })
    } else chooseByAmount(now)
  } catch (error) {
    if (!isWanted()) return
    change(now, { unread: true, error: failureText(error, '词书读取失败') })
  }
  now.loading = false
  keepSelection(now)
  if (state.route === 'word-coaching') render()
}

function keepSelection({ studentId, book, amount }: Setup) {
  state.ui.wordCoachingSelection = { studentId, bookId: book.id, amount }
  saveState()
}

// The page

/** Only while it is the page that is shown. */
function draw() {
  if (setup && state.route === 'word-coaching') drawSetup(setup)
}

const readAgain = html`<button class="button secondary compact" type="button" data-action="retry-word-coaching">重新读取</button>`

function drawPageOfCoaching() {
  if (failure) return drawPage(failureMarkup('单词带背读取失败', failure, readAgain))
  const returns = !opened
  opened = true
  if (!setup) return void open()
  drawSetup(setup)
  if (returns) refresh(setup)
}

/** Shows what has happened since the page was left, maybe on the study screen. The chosen words stay chosen. */
function refresh(now: Setup) {
  dropLeftRun()
  void follow(now, readOverview(true))
  void load(now, now.selected.size > 0 ? now.selected : undefined)
}

/** The book or the student's record has never been read. */
const knowsNothing = ({ unread, rows, facts }: Setup) => unread && (rows.length === 0 || facts === NOTHING)

function drawSetup(now: Setup) {
  const { students, books, studentId, book, amount, excludeLearned, loading, busy, unread, error } = now
  const nothing = knowsNothing(now)
  const off = (loading || busy || nothing) && html`disabled`
  const choice = (id: string, name: string, chosen: string) =>
    html`<option value="${id}" ${id === chosen && html`selected`}>${name}</option>`
  drawPage(html`<div class="split sides coaching" aria-busy="${String(busy)}">
    <section aria-label="带背设置">
      <h1 class="page-title">带背设置</h1>
      <form class="form card">
          <label>学生<select class="field" aria-label="选择学生" data-coaching-student ${busy && html`disabled`}>${students.map(({ id, name }) => choice(id, name, studentId))}</select></label>
          <label>词书<select class="field" aria-label="选择词书" data-coaching-book ${busy && html`disabled`}>${books.map(({ id, name }) => choice(id, name, book.id))}</select></label>
        <div class="pair">
          <label>单词数量<input class="field" type="number" inputmode="numeric" min="1" step="1" placeholder="输入数量" value="${amount}" data-coaching-amount ${error && !unread && html`aria-invalid="true"`} ${off}></label>
          <label class="exclude"><input type="checkbox" data-coaching-exclude ${excludeLearned && html`checked`} ${off}><span>排除已学和已掌握词 <b>${
            loading || nothing ? '' : `${excludedOf(now).size} 词`
          }</b></span></label>
        </div>
        ${error && !nothing && html`<p class="coaching-error failed" role="alert">${error}</p>${unread && readAgain}`}
      </form>
    </section>
    <section class="stack" aria-label="选择单词">
      <header class="section-head"><div><h2>选择单词</h2><span data-coaching-count></span></div>
        <button class="button text compact" type="button" title="上课记录" data-room="classroom" data-coaching="classes">记录</button>
        <button class="button secondary compact" type="button" data-coaching="class">视频上课</button></header>
      ${loading ? loadingMarkup('正在读取词书…') : nothing ? failureMarkup('词书读取失败', error, readAgain) : wordsMarkup(now)}
      <footer class="action-bar">
        <button class="button text compact" type="button" data-coaching="quick" ${(loading || nothing) && html`disabled`}>快速筛词</button>
        <button class="button text compact" type="button" data-coaching="paper">标记已学</button>
        <button class="button text compact" type="button" data-coaching="print">打印材料</button>
        <button class="button primary" type="button" data-coaching="start"></button>
      </footer>
    </section>
  </div>`)
  showSelection(now)
}

function wordsMarkup(now: Setup): Markup {
  const words = candidates(now)
  if (words.length === 0) return html`<section class="card muted">没有符合条件的单词</section>`
  return html`<div class="list">${words.slice(0, now.listed).map(
    item => html`<label class="row">
        <input type="checkbox" data-coaching-word="${item.contentId}" aria-label="选择 ${item.word}">
        <b class="label" lang="en">${item.word}</b><span class="value">${meaningLines(item).join('；')}</span>
      </label>`,
  )}</div>
    ${words.length > now.listed && html`<button class="button text wide" type="button" data-coaching="more">加载更多</button>`}`
}

/** What depends on the ticked words, without drawing them all anew. */
function showSelection(now: Setup) {
  const { selected, loading, busy, resumable } = now
  const page = content()
  const count = page.querySelector('[data-coaching-count]')
  if (count) put(count, html`已选 ${selected.size} 词`)
  for (const box of page.querySelectorAll<HTMLInputElement>('[data-coaching-word]')) {
    box.checked = selected.has(box.dataset.coachingWord ?? '')
  }
  for (const action of ['paper', 'print', 'start']) {
    const button = page.querySelector<HTMLButtonElement>(`[data-coaching="${action}"]`)
    if (!button) continue
    button.disabled = loading || busy || (selected.size === 0 && !(action === 'start' && resumable))
    if (action === 'start') button.textContent = canGoOn(now) ? '继续带背' : '开始带背'
  }
}

const chosenItems = ({ rows, selected }: Setup) => rows.filter(({ contentId }) => selected.has(contentId))
const canGoOn = (now: Setup) => (openedRoom('classroom')?.groupActive() ? goesOn(chosenItems(now), roster) : now.resumable !== null)

// Choosing

const withSetup = (run: (now: Setup, control: HTMLElement) => unknown) => (control: HTMLElement) => {
  if (setup && !setup.busy) return run(setup, control)
}

function choosePlace(now: Setup, changes: Partial<Setup>) {
  change(now, changes)
  keepSelection(now)
  return load(now)
}

const isAmount = (now: Setup, value: string) => {
  const amount = Number(value)
  return Number.isSafeInteger(amount) && amount >= 1 && amount <= candidates(now).length
}

/** Chooses while the number is being typed: who then presses the main button presses it once, and the page isn't drawn anew under the finger. */
function typeAmount(now: Setup, field: HTMLElement) {
  const { value } = field as HTMLInputElement
  // With a number that isn't possible nothing can begin.
  change(now, { amount: isAmount(now, value) ? value : '', error: '' })
  chooseByAmount(now)
  keepSelection(now)
  field.removeAttribute('aria-invalid')
  content().querySelector('.coaching-error')?.remove()
  showSelection(now)
}

function checkAmount(now: Setup, field: HTMLElement) {
  const typed = field as HTMLInputElement
  if (!isAmount(now, typed.value)) {
    typed.value = ''
    now.error = `请输入 1—${candidates(now).length} 的整数`
  }
  draw()
}

function chooseWord(now: Setup, box: HTMLElement) {
  const id = box.dataset.coachingWord ?? ''
  if ((box as HTMLInputElement).checked) now.selected.add(id)
  else now.selected.delete(id)
  change(now, { ticked: true, resumable: null, request: null })
  showSelection(now)
}

const chosenIn = (field: HTMLElement) => (field as HTMLSelectElement).value

export const coachingInputs: Command[] = [{ on: '[data-coaching-amount]', run: withSetup(typeAmount) }]
export const coachingChanges: Command[] = [
  { on: '[data-coaching-student]', run: withSetup((now, field) => choosePlace(now, { studentId: chosenIn(field) })) },
  {
    on: '[data-coaching-book]',
    run: withSetup((now, field) => choosePlace(now, { book: now.books.find(({ id }) => id === chosenIn(field)) ?? now.book })),
  },
  { on: '[data-coaching-amount]', run: withSetup(checkAmount) },
  {
    on: '[data-coaching-exclude]',
    run: withSetup((now, box) => {
      now.excludeLearned = (box as HTMLInputElement).checked
      chooseByAmount(now)
      draw()
    }),
  },
  { on: '[data-coaching-word]', run: withSetup(chooseWord) },
]

// Doing

/** One thing at a time, and none while the book is being read. */
async function work(now: Setup, operation: (isWanted: () => boolean) => Promise<unknown>) {
  if (now.busy || now.loading) return
  const [last, page] = [newest(), pinPage()]
  const isWanted = () => last() && page() && setup === now
  change(now, { busy: true, error: '' })
  draw()
  try {
    await operation(isWanted)
  } catch (error) {
    // Also when the teacher has gone to another page.
    if (setup !== now) return
    now.error = failureText(error, '操作失败，请重试')
    toast(now.error)
  } finally {
    now.busy = false
    draw()
  }
}

/** Everything that tells the backend which words are meant. */
function requestOf(now: Setup, recordsOnly: boolean) {
  const { studentId, book, rows, selected } = now
  const wordIds = rows.flatMap(({ contentId }) => (selected.has(contentId) ? contentId : []))
  const signature = JSON.stringify([studentId, book.id, wordIds, recordsOnly])
  if (now.request?.for !== signature) now.request = { for: signature, id: crypto.randomUUID(), operationId: crypto.randomUUID() }
  const { id, operationId } = now.request
  return { id, studentId, bookId: book.id, wordIds, recordsOnly, ...(recordsOnly && { operationId }) }
}

const studentOf = ({ students, studentId }: Setup) => students.find(({ id }) => id === studentId)!

const start = (now: Setup) =>
  work(now, async isWanted => {
    if (openedRoom('classroom')?.groupActive()) return demonstrate(now)
    const { resumable, book, rows } = now
    const context = resumable ? await readRun<CoachingContext>(resumable) : await send<CoachingContext>('prepare', requestOf(now, false))
    if (!isWanted()) return
    now.resumable = context.id
    beginCoaching({ context, student: studentOf(now), bookName: book.name, items: rows })
  })

const USUAL_AMOUNT = 30

/**
 * Does what the page's fields and buttons do: coaches a student through these words of a book. Without any, the run that was left
 * unfinished goes on, or the next ones are chosen. Fails with a reason for the teacher.
 */
export async function coachStudent({ studentId, bookId }: { studentId: string; bookId: string }, wordIds: readonly string[] = []) {
  const overview = await readOverview()
  const book = overview.books.find(({ id }) => id === bookId)
  if (!book || !overview.students.some(({ id }) => id === studentId)) throw new AppError('当前账号不能为此学生使用该词书')
  if (openedRoom('classroom')?.groupActive()) throw new AppError('小班课进行中，请在带背页面开始')
  dropLeftRun()
  failure = ''
  const now = newSetup(overview, { studentId, book }, wordIds.length ? String(wordIds.length) : '')
  setup = now
  navigateTo('word-coaching')
  const stillHere = pinPage()
  await load(now, wordIds.length ? new Set(wordIds) : undefined)
  if (setup !== now || !stillHere()) throw new AppError('带背尚未成功开始')
  if (now.error) throw new AppError(now.error)
  if (wordIds.some(id => !now.selected.has(id))) throw new AppError('部分指定词条不可用于当前带背，请检查词书和排除条件')
  if (!now.selected.size && !now.resumable) {
    now.amount = String(USUAL_AMOUNT)
    chooseByAmount(now)
    keepSelection(now)
  }
  if (!now.selected.size && !now.resumable) throw new AppError('带背词条未准备好，请检查选择')
  await start(now)
  if (now.error) throw new AppError(now.error)
}

/** Before a class of several, nobody's answers are recorded. */
function demonstrate(now: Setup) {
  const items = chosenItems(now)
  if (items.length === 0) return toast('请先选择带背单词')
  beginDemonstration({ items, pool: now.rows, bookName: now.book.name, roster })
}

const openClass = (now: Setup) =>
  work(now, async isWanted => {
    const [{ choose }, overview] = await Promise.all([
      openRoom('classroom'),
      // A student may have joined since the page was opened. Nobody waits long for that.
      inTime(() => readOverview(true), LATE_MS).catch(() => null),
    ])
    if (!isWanted()) return
    if (overview && !takeOverview(now, overview)) return render()
    choose(now.students, roster => teach(now, roster))
  })

/** The teacher is in the room: the lesson begins with what was chosen. */
async function teach(now: Setup, students: readonly { id: string }[]) {
  const [student] = students
  roster = String(students.map(({ id }) => id).sort())
  if (setup !== now || !student) return
  if (students.length === 1 && now.studentId !== student.id) {
    change(now, { studentId: student.id, resumable: null })
    keepSelection(now)
    await load(now, now.selected)
  }
  const ready = !now.loading && !now.error && (now.selected.size > 0 || now.resumable)
  if (setup === now && ready && state.route === 'word-coaching') await start(now)
  else toast('选好单词后点击开始带背')
}

/** The student's record has changed for these words. */
function takeRecords(now: Setup, { progress, items, masteredIds }: CoachingRecords) {
  const covered = new Set(items.map(({ wordId }) => wordId))
  const { facts } = now
  now.facts = {
    ...facts,
    progress: [...facts.progress.filter(row => !covered.has(row.word_id)), ...progress],
    masteredIds: [...facts.masteredIds.filter(id => !covered.has(id)), ...masteredIds],
  }
}

const markLearned = (now: Setup) =>
  work(now, async () => {
    const records = await send<CoachingRecords>('paper', requestOf(now, true))
    // Also when the teacher has gone to another page.
    if (setup !== now) return
    toast(`已记录${studentOf(now).name}的 ${now.selected.size} 个已学词`)
    takeRecords(now, records)
    change(now, { request: null, resumable: null })
    if (!now.excludeLearned) return
    const left = new Set(candidates(now).map(({ contentId }) => contentId))
    now.selected = new Set([...now.selected].filter(id => left.has(id)))
  })

/** Takes the chosen words to the page that prints them; the way back leads here again. */
const print = (now: Setup) =>
  work(now, async isWanted => {
    const { setTeacherDictationSource } = await openRoom('dictation')
    if (!isWanted()) return
    const { book } = now
    setTeacherDictationSource({
      ownerId: signedInId(),
      coaching: true,
      printType: 'en_to_zh',
      wordbookId: book.id,
      revisionId: null,
      code: book.code,
      title: book.name,
      studentName: studentOf(now).name,
      items: chosenItems(now),
    })
    navigateTo('export')
  })

/** Shows the book's words with the student's record on the quick page. */
function filterQuickly(now: Setup) {
  const place = { studentId: now.studentId, bookId: now.book.id }
  let progress = progressOfRows(now.facts.progress)
  const list: QuickList = {
    items: now.rows,
    progressOf: ({ contentId }) => progress.get(contentId),
    isMastered: ({ contentId }) => now.facts.masteredIds.includes(contentId),
    async master({ contentId }, mastered) {
      const account = pinAccount()
      try {
        const records = await markKnown(place, contentId, mastered)
        // The teacher may have gone on to another student.
        if (!account() || now.studentId !== place.studentId) return
        takeRecords(now, records)
        if (quickList() !== list) return
        progress = progressOfRows(now.facts.progress)
        render()
      } catch (error) {
        if (account()) toast(failureText(error, '操作失败，请重试'))
      }
    },
    exit: () => navigateTo('word-coaching', { recordParent: false }),
  }
  lendQuickPage(list)
  state.route = 'quick'
  noteMove('push')
  render()
}

function retry() {
  failure = ''
  if (setup) refresh(setup)
  else render()
}

export const coachingPage: Page = {
  draw: drawPageOfCoaching,
  leave() {
    opened = false
    failure = ''
  },
  // Nothing on it comes with the learner's own records.
  refresh: () => content().querySelector('.coaching') !== null,
}
export const coachingCommands: Command[] = [
  { on: '[data-action="retry-word-coaching"]', run: retry },
  { on: '[data-coaching="quick"]', run: withSetup(filterQuickly) },
  { on: '[data-coaching="paper"]', run: withSetup(markLearned) },
  { on: '[data-coaching="print"]', run: withSetup(print) },
  { on: '[data-coaching="start"]', run: withSetup(start) },
  { on: '[data-coaching="class"]', run: withSetup(openClass) },
  { on: '[data-coaching="classes"]', run: async () => (await openRoom('classroom')).history() },
  {
    on: '[data-coaching="more"]',
    run: withSetup(now => {
      now.listed += LISTED
      render()
    }),
  },
]
