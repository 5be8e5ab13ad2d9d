/*
 * Has the backend keep a paper, prints it with the code that leads to its answers, and lets that
 * address be copied or revoked later. `createOnlineDictationPdf` checks the form and gathers the
 * items, then `createAndPrint` orders the paper and prints it. The request is stored before the
 * backend is asked and cleared after printing, so another try with the same content uses the same
 * id. Once the paper exists, a run that doesn't print it tries to revoke its code while the
 * account is the same. The paper is remembered as the last one after printing, or when an error
 * left its code unrevoked.
 */
import { QUILLORA_SUPABASE } from '../cloud/configuration.ts'
import { createDictationPackage, type DictationPaperItem, revokeDictationAccessToken } from '../cloud/teaching/dictations.ts'
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { features } from '../core/features.ts'
import { copyText } from '../core/files/clipboard.ts'
import { busyButton } from '../core/forms.ts'
import { html, type Markup } from '../core/markup.ts'
import { toast } from '../core/page/display.ts'
import { render } from '../core/page/render.ts'
import { icon } from '../core/page/room-icons.ts'
import { latest, pinAccount } from '../core/pin.ts'
import { openedRoom } from '../core/rooms.ts'
import { canManageTeacherContent } from '../core/routes.ts'
import { signedInId, state } from '../core/state.ts'
import { ownerKey } from '../core/store/persist.ts'
import { localDateKey } from '../engine/study-day.ts'
import { hasActiveUserWordbookStudy } from '../learning/current-book.ts'
import { isDataRefusal } from '../sync/outbox.ts'
import { answerEndpoint, buildAccessUrl } from './access-link.ts'
import { captureDictationExportGuard, currentDictationDraft } from './draft.ts'
import { forgetDictationPaper, lastAccessUrl, rememberPaper } from './last-paper.ts'
import type { PaperExport } from './offline-export.ts'
import { buildPaperItems, nativePayload, paperInHost } from './paper.ts'
import { download } from './pdf.ts'
import { dictationDocument } from './print-documents.ts'
import { dictationRangeLabel, dictationSupportedItems, prepareDictationSelection } from './selection.ts'
import { currentTeacherDictationSource, dictationBookTitle, favoriteSelection } from './source.ts'

/** Papers whose answers the backend keeps, for whoever scans their code. */

/** The teacher's list of papers is old now. */
const papersChanged = () => openedRoom('teaching')?.invalidateTeacherContentDashboard()

// Making one

/** The backend makes one paper for each id. */
export type RequestIdOf = (text: string) => Promise<string>

const newest = latest()

/**
 * Has the backend keep the paper of the form, and prints it with its code. Who has left the page meanwhile gets none: its code is dead.
 * `wanted`: by whoever asked for it. `requestIdOf`: who may ask again after the page was closed knows the paper by its text.
 */
export async function createOnlineDictationPdf(
  button: HTMLButtonElement,
  wanted = () => true,
  requestIdOf: RequestIdOf = async () => crypto.randomUUID(),
): Promise<PaperExport | null> {
  const guard = captureDictationExportGuard()
  const { direction, answerPolicy, range, openAt, ...draft } = currentDictationDraft()
  const title = draft.title.trim()
  if (!title) return refuse('请填写试卷标题')
  const opens = answerPolicy === 'scheduled' ? new Date(openAt) : null
  // Written as a negation because an unreadable date gives NaN, for which every comparison is
  // false. So it is refused here, before `toISOString` below could throw on it.
  if (opens && !(opens.getTime() > Date.now())) return refuse('请选择未来的答案开放时间')

  const last = newest()
  const isCurrent = () => wanted() && last() && guard.isViewCurrent()
  const release = busyButton(button, range === 'review' ? '正在读取今日复习...' : '正在创建答案快照...')
  try {
    if (!(await prepareDictationSelection(range, guard))) return null
    // An empty range or more than 500 items throws here, and the catch shows the reason.
    const items = buildPaperItems(dictationSupportedItems(range), direction)
    button.textContent = '正在创建答案快照...'
    const source = currentTeacherDictationSource()
    // The learner's own revision counts only while they study a word book of their own and haven't
    // selected favourites. A teacher's source goes before it below.
    const ownRevision = hasActiveUserWordbookStudy() && !favoriteSelection() ? state.library.activeUserRevisionId : null
    const request = { title, direction, answerPolicy, scheduledOpenAt: opens?.toISOString() ?? null }
    const about = { ...request, bookTitle: dictationBookTitle(), filterLabel: dictationRangeLabel(range), items }
    // The `await` matters: without it, `finally` would release the button while the paper is still
    // being made, and a rejection would get past this catch.
    return await createAndPrint(about, source ? source.revisionId : ownRevision, isCurrent, requestIdOf)
  } catch (error) {
    return isCurrent() ? refuse(failureText(error, '请稍后重试')) : null
  } finally {
    release()
  }
}

function refuse(reason: string) {
  toast(reason)
  return null
}

type Paper = Omit<Parameters<typeof nativePayload>[0], 'themeKey'> &
  Pick<Parameters<typeof createDictationPackage>[0], 'answerPolicy' | 'scheduledOpenAt'> & { items: DictationPaperItem[] }

/** A paper that is being made. Nobody may get it in the end, while the backend has it all the same: asked for again, it is the same one. */
interface Request {
  requestId: string
  text: string
}
/**
 * The key contains the account, so that one account doesn't take up the request of another.
 */
const requestKey = () => ownerKey('quillora_paper_request_v1', signedInId())

/** The last one without an end, also when its page was closed meanwhile. */
function unprinted(): Request | null {
  try {
    // With nothing stored, the text `null` is parsed and gives null. Broken JSON or storage that
    // can't be read ends in the catch with the same result, and a new request is made.
    return JSON.parse(localStorage.getItem(requestKey()) ?? 'null')
  } catch {
    return null
  }
}

/**
 * Failing to store is only a warning, as the paper can be made without it. What is lost is the
 * chance to ask for the same one again.
 */
function keepRequest(request: Request | null) {
  try {
    if (request) localStorage.setItem(requestKey(), JSON.stringify(request))
    else localStorage.removeItem(requestKey())
  } catch (error) {
    console.warn('The request for a paper was not kept', error)
  }
}

async function createAndPrint(
  paper: Paper,
  sourceRevisionId: string | null,
  isCurrent: () => boolean,
  requestIdOf: RequestIdOf,
): Promise<PaperExport | null> {
  const account = pinAccount()
  const text = JSON.stringify([paper, sourceRevisionId])
  const last = unprinted()
  // The whole content decides: with only the title changed from "Unit 1" to "Unit 2", the texts
  // differ and a new id is asked for.
  const request = last?.text === text ? last : { requestId: await requestIdOf(text), text }
  // Kept before the backend is called, because the paper may be made there while its answer gets
  // lost on the way.
  keepRequest(request)
  const { title, items } = paper
  // Stays empty until the backend has answered. The catch below tells by it whether there is a
  // paper whose code must be revoked.
  let paperId = ''
  let accessUrl = ''
  let fileName = ''
  /** Nobody is to find answers by a code that wasn't printed. */
  const revoke = async () => {
    // Under another account nothing is sent, and the code counts as not revoked.
    if (!account()) return false
    return revokeDictationAccessToken(paperId).then(
      () => true,
      () => false,
    )
  }
  try {
    const created = await createDictationPackage({ ...paper, sourceRevisionId, requestId: request.requestId })
    paperId = created.paper_id
    // Checked after the id is set, since `revoke` reads `paperId` at the time it is called.
    if (!isCurrent()) {
      await revoke()
      return null
    }
    accessUrl = buildAccessUrl(answerEndpoint(QUILLORA_SUPABASE.url ?? ''), created.access_token)
    const { themeKey } = state.settings
    const payload = nativePayload({ ...paper, createdAt: created.created_at, themeKey, accessUrl })
    fileName = `Quillora_dictation_${localDateKey()}_${paperId.slice(0, 8)}.pdf`
    if (!(await download(dictationDocument(payload), fileName, isCurrent, paperInHost(payload, fileName)))) {
      await revoke()
      return null
    }
    // The storage key follows whoever is signed in now, so after a switch this would remove the
    // other account's request.
    if (account()) keepRequest(null)
  } catch (error) {
    const revoked = paperId !== '' && (await revoke())
    if (!isCurrent()) return null
    // Entries go with their word book, also in the middle of a visit: the next try finds the records as they are now.
    if (!paperId && isDataRefusal(error)) void features.profileRefresh.refreshCloudProfileIfNeeded({ forceRequest: true })
    // Nothing is added when no paper was made. Otherwise the message says whether its code was
    // revoked or still has to be.
    const rest = !paperId ? '' : revoked ? '，二维码已撤销' : '，二维码撤销未完成，请重试撤销'
    // Remembering the paper brings up its card with the button to revoke, so that the learner can
    // try again.
    if (paperId && !revoked) {
      rememberPaper(paperId, title, accessUrl)
      render()
    }
    return refuse(`试卷导出失败：${failureText(error, '请稍后重试')}${rest}`)
  }
  rememberPaper(paperId, title, accessUrl)
  papersChanged()
  render()
  toast(`试卷已创建，共 ${items.length} 题`)
  return { fileName, itemCount: items.length, paperId }
}

// The last one

/** What can be done with the paper that was made last. */
export function dictationLastExportMarkup(): Markup | false {
  const last = state.ui.lastDictationExport
  if (!last) return false
  // Title and id come from the state, the address from memory, so the card can stand without an
  // address. Revoking needs only the id.
  const { paperId, title } = last
  return html`<section class="card dictation-token-card"><b>最近创建的联网试卷</b>
    <p>${title} · ${lastAccessUrl() ? '答案网址在下方设置中' : '答案网址仅保留在本次导出会话'}</p>
    <p class="actions">${
      canManageTeacherContent() &&
      html`<button class="button secondary compact" type="button" data-room="teaching" data-assign-dictation-paper="${paperId}">布置学生</button>
        <button class="button secondary compact" type="button" data-route="teacher-dictations">管理试卷</button>`
    }<button class="button text compact danger" type="button" data-action="revoke-dictation-token">撤销二维码</button></p>
  </section>`
}

export function dictationAnswerUrlSettingsMarkup(): Markup | false {
  const url = lastAccessUrl()
  if (!url) return false
  return html`<label>电脑答案网址<input class="field" id="dictationAnswerUrl" readonly value="${url}"><small>不印在默写卷上；可复制后在电脑浏览器打开。</small></label>
    <p class="links"><a class="button text compact" href="${url}" target="_blank" rel="noopener noreferrer">打开网址</a>
      <button class="button text compact" type="button" data-action="copy-dictation-url">${icon('copy', 'small')}复制网址</button></p>`
}

export async function copyLastDictationAccessUrl(): Promise<void> {
  const url = lastAccessUrl()
  if (!url) return toast('答案网址已失效，请重新生成试卷')
  // With a handler for each outcome, a failed copy becomes a message and not a rejected promise.
  await copyText(url).then(
    () => toast('答案网址已复制，可在电脑浏览器打开'),
    () => toast('复制失败，请从导出的 PDF 中复制网址'),
  )
}

export async function revokeLastDictationToken(button: HTMLElement): Promise<void> {
  const last = state.ui.lastDictationExport
  if (!last) return
  const account = pinAccount()
  const release = busyButton(button, '正在撤销...')
  try {
    await revokeDictationAccessToken(last.paperId)
    // After a switch, the state shown belongs to another account and is left alone.
    if (!account()) return
    // The id from before the wait is passed on: if another paper was made meanwhile,
    // `forgetDictationPaper` sees a different id and keeps it.
    forgetDictationPaper(last.paperId)
    papersChanged()
    render()
    toast('二维码访问已撤销')
  } catch (error) {
    if (account()) toast(`撤销失败：${failureText(error, '请稍后重试')}`)
  } finally {
    release()
  }
}

export const onlinePaperCommands: Command[] = [
  { on: '[data-action="copy-dictation-url"]', run: copyLastDictationAccessUrl },
  { on: '[data-action="revoke-dictation-token"]', run: revokeLastDictationToken },
]
