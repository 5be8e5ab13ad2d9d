import { AppError, errorStatus } from '../../cloud/errors.ts'
import { itemInput, saveMethod, saveWordbook } from '../../cloud/save-wordbook.ts'
import type { SavedWordbook, WordbookRequest } from '../../cloud/wordbooks.ts'
import type { Command } from '../../core/commands.ts'
import { failureText, inTime } from '../../core/failure.ts'
import { pinForm, runForm, showStatus } from '../../core/forms.ts'
import { yieldStudyFeedbackFrame } from '../../core/idle.ts'
import { closeDialog } from '../../core/page/dialogs.ts'
import { toast } from '../../core/page/display.ts'
import { navigateTo } from '../../core/page/navigate.ts'
import { pinPage } from '../../core/pin.ts'
import { canManageTeacherContent } from '../../core/routes.ts'
import { state } from '../../core/state.ts'
import { saveState } from '../../core/store/save.ts'
import { configured } from '../../private_library/requests.ts'
import { saveRichWordbook } from '../../private_library/rich-documents.ts'
import { followChanges } from '../book.ts'
import { loadUserWordbookCatalog, selectUserWordbook, userWordbookById, userWordbookRevisionId } from '../own/user-wordbooks.ts'
import { loadUserWordbookDetails, openedWordbook } from '../own/wordbook-items.ts'
import { beginNextVersion } from './begin-wordbook.ts'
import { documentOf, parseCompleteVocabularyJson } from './complete-document.ts'
import { dropImportDraft, keepImportDrafts, MATERIAL, type UserWordbookImportDraft, wordbookDraft } from './import-draft.ts'
import { type ImportEntry, linkOf } from './import-entry.ts'
import { drawEntries, pointAtEntry } from './import-preview.ts'
import { holdForm, issuesText } from './import-sheet.ts'
import { linkCorrected } from './official-matches.ts'
import { addMeaning } from './pasted-list.ts'

/** Checks a full book as a document. Entries that have become the same are joined, which the reader sees before they are sent. */
function checkDocument(form: HTMLFormElement, draft: UserWordbookImportDraft) {
  const whole = documentOf(draft.title, draft.items)
  if (!whole) return null
  const { document, items, errors } = parseCompleteVocabularyJson(whole)
  if (!document) throw new AppError(issuesText(errors) || '请检查完整词条')
  const keyOf = ({ lexicalType, normalizedText }: Pick<ImportEntry, 'lexicalType' | 'normalizedText'>) => `${lexicalType}:${normalizedText}`
  const before = new Map(draft.items.toReversed().map(item => [keyOf(item), item]))
  const joined = items.length !== draft.items.length
  draft.items = items.map(item => ({ ...before.get(keyOf(item))!, ...item }))
  if (joined) drawEntries(form)
  return document
}

/** Entries of a plain book that have become the same are joined as those of a pasted list are: only one of them would be asked. */
function joinSame(form: HTMLFormElement, draft: UserWordbookImportDraft) {
  const known = new Map<string, ImportEntry>()
  const items = draft.items.filter(entry => {
    const same = known.get(entry.normalizedText)
    if (!same) return known.set(entry.normalizedText, entry)
    const refusal = addMeaning(entry.meaningZh, same)
    if (refusal) throw new AppError(`${entry.inputText}：${refusal}`)
    if (!linkOf(same))
      Object.assign(same, { candidates: entry.candidates, choice: entry.choice, foundFor: entry.foundFor, asFound: entry.asFound })
    return false
  })
  if (items.length === draft.items.length) return
  draft.items = items
  drawEntries(form)
}

/**
 * Each attempt to save a draft has the same id, so that the book is made once, whatever the reader has changed in between.
 * Has somebody written another book in its place, then most of the entries are others.
 */
function requestIdOf(draft: UserWordbookImportDraft): string {
  const texts = draft.items.map(({ normalizedText }) => normalizedText)
  const before = new Set(draft.attempt?.texts)
  const common = texts.filter(text => before.has(text)).length
  const same = 2 * common >= Math.min(before.size, texts.length) && common > 0
  const requestId = (same && draft.attempt?.requestId) || crypto.randomUUID()
  draft.attempt = { requestId, texts }
  return requestId
}

/** The sheet can't be changed meanwhile: on a line that keeps silent its reader hears soon that they may try again. A long book takes its time. */
const patienceFor = ({ items }: WordbookRequest) => 20_000 + 20 * items.length

async function send(form: HTMLFormElement, draft: UserWordbookImportDraft): Promise<SavedWordbook> {
  const { targetWordbookId: wordbookId, base, description, sourceType } = draft
  const teaches = canManageTeacherContent()
  if (wordbookId && !teaches) throw new AppError('当前账号无权更新教师词书')
  const method = saveMethod(teaches, wordbookId)
  await linkCorrected(draft.items)
  const document = checkDocument(form, draft)
  if (!document) joinSame(form, draft)
  const request: WordbookRequest = {
    requestId: requestIdOf(draft),
    replaces: true,
    title: draft.title.trim(),
    wordbookId,
    ...base,
    description,
    sourceType,
    completeImport: document !== null,
    items: draft.items.map((entry, i) => {
      const { completeEntry, material, lineNumber } = entry
      const source = material ?? { source_line: lineNumber || i + 1 }
      return itemInput({ ...entry, link: linkOf(entry), complete: Boolean(completeEntry), source }, i)
    }),
  }
  // Should the page end now, the next one saves the same book.
  await keepImportDrafts()
  if (!document) return inTime(signal => saveWordbook(method, request, { signal }), patienceFor(request))
  if (!configured()) throw new AppError('完整词条资料服务暂不可用，请稍后重试')
  return inTime(() => saveRichWordbook(method, request, document), patienceFor(request), '完整词书仍在等待同步')
}

/** Makes a word book of the draft, or the next revision of one, and opens it. */
export async function saveUserWordbookPreview(form: HTMLFormElement) {
  const draft = wordbookDraft()
  if (!draft) {
    toast('当前词书窗口已失效，请重新创建')
    closeDialog(form)
    return
  }
  if (!draft.title.trim()) return toast('请填写词书名称')
  if (draft.unread?.length) {
    toast('还有没有读懂的内容，请先加入或忽略')
    return form.querySelector<HTMLElement>('.unread input')?.focus()
  }
  const incomplete = draft.items.findIndex(({ inputText, meaningZh }) => !inputText || !meaningZh)
  if (incomplete >= 0) {
    toast('英文和用户释义不能为空')
    return pointAtEntry(form, incomplete)
  }
  const release = holdForm(form)
  await runForm(form, {
    busy: '正在保存...',
    async work() {
      showStatus(form, '')
      await yieldStudyFeedbackFrame()
      return send(form, draft)
    },
    done: saved => openSaved(form, saved, draft),
    failed(error) {
      // The book that an earlier attempt has made can't be had any more: the next one makes another.
      if ([403, 404, 409].includes(errorStatus(error) ?? 0)) draft.attempt = null
      const reason = failureText(error, '请稍后重试')
      showStatus(form, reason, true)
      toast(`保存失败：${reason}`)
      // It was changed elsewhere: the page behind the sheet shows that, and its maker goes on from there.
      if (draft.targetWordbookId && errorStatus(error) === 409) void openNewest(draft.targetWordbookId, pinForm(form))
    },
  }).finally(release)
}

async function openSaved(form: HTMLFormElement, { wordbook_id, revision_id }: SavedWordbook, draft: UserWordbookImportDraft) {
  dropImportDraft('wordbook')
  if (draft.source === MATERIAL) dropImportDraft('material')
  closeDialog(form)
  state.library.wordbookSection = 'personal'
  selectUserWordbook('personal', wordbook_id, revision_id)
  navigateTo('books')
  saveState()
  const current = pinPage()
  await loadUserWordbookCatalog(true)
  if (!current()) return
  toast(draft.targetWordbookId ? '新版本已保存，已布置内容保持不变' : '词书已保存并同步')
  void followChanges(wordbook_id)
  const book = userWordbookById(wordbook_id, 'personal')
  if (!book) return
  navigateTo('user-wordbook')
  await loadUserWordbookDetails(book, true)
}

async function openNewest(wordbookId: string, open: () => boolean) {
  const current = pinPage()
  await loadUserWordbookCatalog(true)
  const book = userWordbookById(wordbookId, 'personal')
  if (!book || !current()) return
  selectUserWordbook('personal', wordbookId, userWordbookRevisionId(book))
  await loadUserWordbookDetails(book, true)
  if (open() && !book.archived_at && !openedWordbook.error) await beginNextVersion(book)
}

export const saveSubmits: Command<SubmitEvent>[] = [
  { on: '#userWordbookPreviewForm', run: form => saveUserWordbookPreview(form as HTMLFormElement) },
]
