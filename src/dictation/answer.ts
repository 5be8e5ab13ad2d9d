/*
 * Lets a signed-in student open a dictation paper, compare the answers, judge each item and submit
 * or skip that judgement. A scanned code or an assigned paper leads to `read`, which puts a new
 * `View` into the module's `view`, fetches the paper and draws again. The commands change that
 * view, and the unfinished judgements are also kept in local storage per account. The student may
 * leave, retry or switch accounts during any request, so whatever follows an `await` first checks
 * that the view or the account is still the same one.
 */
import { cloud } from '../cloud/cloud.ts'
import { AppError } from '../cloud/errors.ts'
import {
  readAssignedDictationForAssessment,
  resolveDictationForAssessment,
  skipDictationSelfAssessment,
  submitDictationSelfAssessment,
} from '../cloud/teaching/dictations.ts'
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { features, type Page } from '../core/features.ts'
import { busyButton } from '../core/forms.ts'
import { content, drawPage, html, type Markup } from '../core/markup.ts'
import { toast } from '../core/page/display.ts'
import { authLoading } from '../core/page/gate.ts'
import { forgetWay, navigateTo } from '../core/page/navigate.ts'
import { render } from '../core/page/render.ts'
import { patch } from '../core/patch.ts'
import { latest, pinAccount } from '../core/pin.ts'
import { openedRoom, openRoom } from '../core/rooms.ts'
import { isGuestMode } from '../core/routes.ts'
import { onAccountSwitch, signedInId, state } from '../core/state.ts'
import { keepText } from '../core/store/kept-texts.ts'
import { ownerKey } from '../core/store/persist.ts'
import { saveState } from '../core/store/save.ts'
import { change } from '../engine/change.ts'
import { TOKEN_PATTERN } from './access-link.ts'
import { answerMarkup, answersMarkup, messageMarkup, notOpenMarkup, paperHead, plainHead, readingMarkup } from './answer-parts.ts'
import {
  type AnswerItem,
  type AnswerPaper,
  buildSubmission,
  ERROR_TYPES,
  type ErrorType,
  errorLabel,
  type Judgement,
  normalizeAccess,
  resultSummary,
  scoreLabel,
} from './assessment.ts'

export { dictationOpenTimeLabel } from './answer-parts.ts'

// Students compare what they wrote on a dictation paper with its answers, and may judge each of their own

/** How the paper was found: by its code, or as one that the student was given. */
type Source = { token: string } | { paperId: string }
/**
 * One opening of a paper. Each read makes a new object, and its identity is what late answers are
 * checked against.
 */
interface View {
  source: Source
  /** Null while it is being read, and after a failure. */
  paper: AnswerPaper | null
  failure: string
  /**
   * True while the choices are shown. Reading answers alone leaves it false.
   */
  assessing: boolean
  /**
   * By item id. An item that is missing here hasn't been judged yet, which `buildSubmission`
   * refuses.
   */
  judged: Map<string, Judgement>
}
let view: View | null = null
/** A code that was scanned while nobody is signed in: whoever signs in next has scanned it. */
let scanned = ''
/**
 * Each call makes the reads before it outdated: the check that an earlier call returned then says
 * no.
 */
const newest = latest()
function close() {
  // Called for this effect alone, so that a read still under way doesn't draw after the page was
  // closed.
  newest()
  view = null
}
onAccountSwitch(close)

// Opening

/** Opens the paper whose code was scanned. */
export async function openDictationAnswerToken(raw: unknown): Promise<void> {
  // Codes are compared and sent in lower case without blanks around them, so a code in capitals
  // opens the same paper.
  const token = String(raw ?? '')
    .trim()
    .toLowerCase()
  if (!TOKEN_PATTERN.test(token)) return toast('默写二维码令牌无效')
  if (!state.cloudProfile) {
    scanned = token
    // With a session whose sign-in is still loading there is nothing to ask: the code waits in
    // `scanned` until `resumePendingDictationAnswer` is called.
    if (!cloud.session || !authLoading) await askToSignIn()
    return
  }
  // Cleared before the reading starts, so a second resume, or the next student on this device,
  // doesn't open the paper again.
  scanned = ''
  // Not awaited yet. `open` has navigated by the time it returns, and the way back must be
  // forgotten after that but without waiting for the network.
  const reading = open({ token })
  // It comes from outside of the application: the way back leads home.
  forgetWay()
  await reading
}

async function askToSignIn() {
  // A guest is first moved out of guest mode and back to the home page, and that is saved, before
  // the sign-in is shown.
  if (isGuestMode()) {
    change(state, { accessMode: 'auth', route: 'home' })
    saveState()
    render()
  }
  const { showAuth } = await openRoom('account')
  showAuth('login')
  toast('登录后才能提交正式自评和学习进度')
}

export async function openAssignedDictationPaper(paperId: string): Promise<void> {
  if (!state.cloudProfile) return (await openRoom('account')).showAuth('login')
  await open({ paperId })
}

/**
 * Not async on purpose of order: `read` runs up to its first `await` and has set `view` before the
 * page is navigated to, so the page never starts with the previous paper.
 */
function open(source: Source) {
  const reading = read(source)
  if (state.route !== 'dictation-answer') navigateTo('dictation-answer')
  return reading
}

/** Somebody has signed in: goes on to what was scanned before. */
export const resumePendingDictationAnswer = () => {
  if (scanned && state.cloudProfile) void openDictationAnswerToken(scanned)
}

/**
 * Both ways of finding a paper end in the same shape. `normalizeAccess` throws for an open paper
 * with damaged data, which `read` treats like a failed request.
 */
const paperOf = async (source: Source) =>
  normalizeAccess(
    await ('token' in source ? resolveDictationForAssessment(source.token) : readAssignedDictationForAssessment(source.paperId)),
  )

/**
 * Never rejects: a failure becomes the text in `failure`, and the page offers to read again.
 */
async function read(source: Source) {
  // Both checks are taken before the request, since they compare the state of now with that of
  // later.
  const [last, account] = [newest(), pinAccount()]
  const mine: View = { source, paper: null, failure: '', assessing: false, judged: new Map() }
  view = mine
  draw()
  try {
    mine.paper = await paperOf(source)
    // Judgements are brought back only for an open paper without a result. Once it is submitted,
    // the stored ones no longer matter.
    if (mine.paper.status === 'open' && !mine.paper.result) mine.judged = unsubmitted(mine.paper.paperId)
    // A student who had judged one of two items goes straight on judging; with none, the page
    // starts with the answers only.
    mine.assessing = mine.judged.size > 0
  } catch (error) {
    mine.failure = failureText(error, '请检查网络后重试。')
  }
  // A slower read fills only its own `mine`, so it can't overwrite a newer paper; here it is also
  // kept from drawing.
  if (last() && account()) draw()
}

/** Only while it is the page that is shown. */
function draw() {
  if (state.route === 'dictation-answer') render()
}

// The page

const retryMarkup = (label: string) =>
  html`<button class="button secondary compact" type="button" data-action="retry-dictation-answer">${label}</button>`

export function renderDictationAnswer() {
  drawPage(pageMarkup())
}

/**
 * The order of the checks matters. After a failure `paper` is null too, so `failure` has to come
 * before the test that means "still reading".
 */
function pageMarkup(): Markup {
  if (!view) {
    const text = '请重新扫描试卷上的二维码。访问令牌不会保存在本机学习数据中。'
    return messageMarkup(plainHead('扫码后在此查看'), 'camera', '没有待查看的试卷', text)
  }
  const { paper, failure, source } = view
  const failed = plainHead('访问验证失败')
  if (failure) return messageMarkup(failed, 'offline', '暂时无法读取答案', failure, retryMarkup('重新读取'))
  if (!paper) return readingMarkup()
  if (paper.status === 'invalid') {
    // A code may have been withdrawn or have run out, while an assigned paper may have been taken
    // back or belong to another account. The source decides which explanation fits.
    const reason = 'token' in source ? '访问令牌无效、已撤销或已过期，请联系出题人。' : '试卷不在当前账号的布置范围，或已被取消。'
    return messageMarkup(failed, 'key', '试卷暂不可访问', reason, retryMarkup('重新读取'))
  }
  if (paper.status === 'not_open') return notOpenMarkup(paper, retryMarkup('刷新开放状态'))
  return openMarkup(view, paper)
}

/**
 * A result outranks everything else: it hides the choices and the buttons below. The notice about
 * skipping gives way as soon as judging starts.
 */
function openMarkup({ assessing, judged }: View, paper: AnswerPaper) {
  const { result, skipped } = paper
  const hint = result
    ? '以下记录为已提交的学生自评，不能自行修改。'
    : assessing
      ? '请为每题选择“答对了”或“答错了”；答错后需选择错误类型。'
      : '你可以只核对答案，也可以提交学生自评用于后续分析。'
  return html`<div class="dictation-answer stack">
    ${paperHead(paper)}
    ${
      result &&
      html`<section class="card score"><p class="muted">学生自评</p><b>${scoreLabel(result.scorePercent)}<small>分</small></b>
        <p class="muted">正确 ${result.correctCount} · 错误 ${result.wrongCount} · 共 ${paper.items.length} 题</p>
        ${result.weakCount > 0 && html`<button class="button primary wide" type="button" data-route="weak-words">查看重点加强</button>`}
      </section>`
    }
    ${skipped && !assessing && html`<p class="notice"><b>已跳过自评</b>未生成成绩、逐题错误或错词回流。需要时仍可重新开始自评。</p>`}
    <p class="notice"><b>答案已开放</b>${hint}</p>
    ${answersMarkup(paper, item => (result ? resultMarkup(item) : assessing && judgingMarkup(item.id, judged.get(item.id))))}
    ${
      !result &&
      html`<footer class="action-bar">${
        assessing
          ? html`<button class="button text compact" type="button" data-action="cancel-dictation-assessment">暂不自评</button>
            <button class="button primary" type="button" data-action="submit-dictation-assessment">提交学生自评</button>`
          : html`<button class="button text compact" type="button" data-action="skip-dictation-assessment">跳过自评</button>
            <button class="button primary" type="button" data-action="start-dictation-assessment">${skipped ? '重新自评' : '开始逐题自评'}</button>`
      }</footer>`
    }
  </div>`
}

const resultMarkup = ({ correct, errorType }: AnswerItem) =>
  correct ? html`<p class="state correct">自评正确</p>` : html`<p class="state wrong">自评错误 · ${errorLabel(errorType)}</p>`

function judgingMarkup(id: string, judged: Judgement | undefined) {
  // With nothing judged, `judged?.correct` is undefined and equals neither true nor false, so
  // neither button is pressed. The reasons need an explicit false and stay hidden as well.
  const choice = (value: 'correct' | 'wrong', label: string) =>
    html`<button class="${value}" type="button" data-dictation-choice="${value}" data-paper-item-id="${id}"
      aria-pressed="${String(judged?.correct === (value === 'correct'))}">${label}</button>`
  return html`<p class="judge">${choice('correct', '答对了')}${choice('wrong', '答错了')}</p>${
    judged?.correct === false &&
    html`<div class="types" role="group" aria-label="错误类型"><small>错误类型</small>${Object.entries(ERROR_TYPES).map(
      ([type, label]) =>
        html`<button type="button" data-dictation-error="${type}" data-paper-item-id="${id}"
          aria-pressed="${String(judged.errorType === type)}">${label}</button>`,
    )}</div>`
  }`
}

export const dictationAnswerPage: Page = {
  draw: renderDictationAnswer,
  // Only the view goes. The stored judgements stay, and opening the paper again brings them back.
  back() {
    close()
    return false
  },
}

// Judging

const judgedKey = () => ownerKey('quillora_dictation_judged_v1', signedInId())

/** How far the student had come with the paper when the page was left, or was thrown away. */
function unsubmitted(paperId: string): View['judged'] {
  // No entry parses to null and gives an empty map. So does an entry of another paper or one that
  // can't be parsed: old judgements are a convenience and mustn't stop the paper from opening.
  try {
    const kept = JSON.parse(localStorage.getItem(judgedKey()) ?? 'null')
    if (kept?.paperId === paperId) return new Map(kept.judged)
  } catch {}
  return new Map()
}

/** Of the last paper only. */
function keepJudged({ judged, paper }: View) {
  try {
    // A map doesn't survive `JSON.stringify`, so it is written as pairs of id and judgement. An
    // empty one removes the entry instead.
    if (judged.size > 0) keepText(signedInId(), judgedKey(), JSON.stringify({ paperId: paper?.paperId, judged: [...judged] }))
    else localStorage.removeItem(judgedKey())
  } catch {
    // Without room it lasts as long as the page.
  }
}

/**
 * Starting, cancelling, skipping and a finished submission all pass through here, and each begins
 * with an empty map. `keepJudged` comes after the change, so the stored judgements are dropped
 * too.
 */
function assess(on: boolean) {
  if (!view) return
  change(view, { assessing: on, judged: new Map() })
  keepJudged(view)
  render()
}

/**
 * `judgement` gets what was chosen before and returns what replaces it, since a new choice may
 * keep the earlier reason.
 */
function judge({ dataset }: HTMLElement, judgement: (before: Judgement | undefined) => Judgement) {
  const { paperItemId: id = '' } = dataset
  const item = view?.paper?.items.find(item => item.id === id)
  const row = content().querySelector(`[data-paper-item="${CSS.escape(id)}"]`)
  // The button may belong to a paper that is no longer the one in view; then nothing is recorded.
  if (!view?.paper || !item || !row) return
  view.judged.set(id, judgement(view.judged.get(id)))
  keepJudged(view)
  // Only the row of this item is drawn again, not the whole page.
  patch(row, answerMarkup(view.paper.direction, item, judgingMarkup(id, view.judged.get(id))))
}

/** The page with the student's tasks says how each paper went. */
const tasksChanged = () => openedRoom('teaching')?.clearPeople()

/** Still the same paper of the same account? */
function pinView() {
  // Compares the object, not the paper's id: reading the same paper again makes a new view and
  // ends the old pin.
  const [mine, account] = [view, pinAccount()]
  return () => view === mine && account()
}

async function skipDictationAssessment(button: HTMLElement) {
  const paper = view?.paper
  if (!view || !paper?.paperId) return
  const current = pinView()
  const release = busyButton(button)
  try {
    await skipDictationSelfAssessment(paper.paperId)
    // A submission may have been finished while the skipping was under way. Its result must not be
    // marked as skipped.
    if (!current() || paper.result) return
    paper.skipped = true
    tasksChanged()
    // Whoever has begun to judge meanwhile goes on.
    if (view.assessing) return
    // Comes after `skipped` is set, because it renders the page with the notice about it.
    assess(false)
    toast('已跳过自评，不生成成绩或错词进度')
  } catch (error) {
    if (current()) toast(`跳过失败：${failureText(error, '请稍后重试')}`)
  } finally {
    release()
  }
}

async function submitDictationAssessment(button: HTMLElement) {
  const paper = view?.paper
  if (!view || !paper) return
  // Two separate questions: `account` decides whether the student is told at all, `current`
  // whether the page may be changed.
  const [current, account] = [pinView(), pinAccount()]
  // Does nothing until the button is really busy. `buildSubmission` may throw before that, and
  // `finally` calls it in either case.
  let release = () => {}
  try {
    // Inside the `try`, so that an unfinished item ends in the `catch` below and nothing is sent.
    const rows = buildSubmission(paper.items, view.judged)
    release = busyButton(button, '正在提交...')
    const result = resultSummary(await submitDictationSelfAssessment(paper.paperId, rows))
    // Who has left the paper meanwhile still hears what became of it.
    if (!account()) return
    tasksChanged()
    toast(result.weakCount > 0 ? `学生自评已提交，${result.weakCount} 个错词已加入重点加强` : '学生自评已提交')
    // Not awaited, so the result doesn't wait for the profile.
    void readWeakWords()
    if (!current()) return
    change(paper, { result, skipped: false })
    // `buildSubmission` returns one row for each item in the same order, so the index joins them.
    // Rows hold what was sent, even if a choice was changed meanwhile.
    paper.items = paper.items.map((item, i) => {
      return { ...item, correct: rows[i].self_correct, errorType: rows[i].error_type as ErrorType | null }
    })
    // Must follow the result, since it renders. It also removes the stored judgements, which a
    // failed submission leaves in place for another try.
    assess(false)
    // There stands the score.
    window.scrollTo({ top: 0 })
    void showKept(view.source, paper, current)
  } catch (error) {
    if (!account()) return
    // `buildSubmission` puts the id of the first unfinished item into `data.id`. Its message is
    // shown as it stands and the item scrolled to; other failures get the general text.
    const missing = error instanceof AppError ? (error.data as { id?: string } | null)?.id : undefined
    if (missing) content().querySelector(`[data-paper-item="${missing}"]`)?.scrollIntoView({ block: 'center' })
    toast(missing ? (error as Error).message : `提交失败：${failureText(error, '请稍后重试')}`)
  } finally {
    release()
  }
}

/** The weak words come from the backend. A refresh that is under way may have asked for them too early. */
async function readWeakWords() {
  await features.profileRefresh.refreshCloudProfileIfNeeded()
  await features.profileRefresh.refreshCloudProfileIfNeeded({ forceRequest: true })
}

/** What was submitted first stands: another tab or device may have been faster. */
async function showKept(source: Source, paper: AnswerPaper, current: () => boolean) {
  // Asks with `paperOf` instead of `read`, which would show the loading page again. If this fails,
  // the student's own judgements stay on show.
  const kept = await paperOf(source).catch(() => null)
  if (!kept?.result || !current()) return
  change(paper, kept)
  draw()
}

export const answerCommands: Command[] = [
  { on: '[data-open-assigned-dictation]', run: ({ dataset }) => openAssignedDictationPaper(dataset.openAssignedDictation ?? '') },
  { on: '[data-action="retry-dictation-answer"]', run: () => view && read(view.source) },
  { on: '[data-action="start-dictation-assessment"]', run: () => assess(true) },
  { on: '[data-action="cancel-dictation-assessment"]', run: () => assess(false) },
  {
    on: '[data-dictation-choice]',
    // Pressing "wrong" twice keeps a chosen reason. Going through "correct" sets it to null, so it
    // has to be chosen again.
    run: button =>
      judge(button, before => {
        const correct = button.dataset.dictationChoice === 'correct'
        return { correct, errorType: correct ? null : (before?.errorType ?? null) }
      }),
  },
  {
    on: '[data-dictation-error]',
    // A reason implies a wrong answer, so the judgement before doesn't matter.
    run: button => judge(button, () => ({ correct: false, errorType: button.dataset.dictationError as ErrorType })),
  },
  { on: '[data-action="skip-dictation-assessment"]', run: skipDictationAssessment },
  { on: '[data-action="submit-dictation-assessment"]', run: submitDictationAssessment },
]
