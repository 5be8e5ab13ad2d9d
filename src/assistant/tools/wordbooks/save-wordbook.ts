/*
 * Turns a stored draft into a word book, or into the next revision of one, and reports success
 * only after reading the result back. `save` loads the draft and returns its earlier receipt if
 * that book still stands; otherwise it checks the items, sends them, compares what was stored and
 * keeps the new receipt on the draft. Before a draft replaces a revision, the confirmation
 * compares it with the rows that the book has now and puts the differences into the question.
 */
import { AppError, errorStatus } from '../../../cloud/errors.ts'
import { itemInput, type SaveMethod, saveMethod, saveWordbook as savePlainWordbook } from '../../../cloud/save-wordbook.ts'
import { getUserWordbookItems, type WordbookItemRow, type WordbookRequest } from '../../../cloud/wordbooks.ts'
import { canManageTeacherContent } from '../../../core/routes.ts'
import type { CompleteEntry, CompleteVocabularyDocument } from '../../../engine/complete-vocabulary.ts'
import { COMPLETE_VOCABULARY_SCHEMA } from '../../../engine/items.ts'
import { normalizeVocabularyText } from '../../../engine/spelling.ts'
import { followChanges } from '../../../library/book.ts'
import { parseCompleteVocabularyJson } from '../../../library/import/complete-document.ts'
import { request as libraryRequest } from '../../../private_library/requests.ts'
import { getRichRevision, saveRichWordbook } from '../../../private_library/rich-documents.ts'
import { ready } from '../../../private_library/store.ts'
import { stableId } from '../keys.ts'
import { object, text } from '../schema.ts'
import { isGiven, refreshWordbooks } from '../teaching/assignments.ts'
import { run, shortened, type ToolContext, type ToolResult, tool } from '../tool.ts'
import { parseDocument } from './documents.ts'
import { type Draft, type DraftItem, loadDraft, samplesOf, saveDraft } from './drafts.ts'
import { readUserWordbook } from './wordbooks.ts'

/** Makes a word book of a draft, and reads it back. */

function methodOf({ wordbookId, audience }: Draft): SaveMethod {
  const teaches = canManageTeacherContent()
  // A revision follows the audience of its book, a new book the role of the account. So a teacher
  // who revises a book with another audience still uses the method for that audience.
  const ofTeacher = wordbookId ? audience === 'teacher' : teaches
  if (ofTeacher && !teaches) throw new AppError('当前账号无权发布教师词书新版本', { code: 'ROLE_DENIED' })
  return saveMethod(ofTeacher, wordbookId)
}

/**
 * A matched word wins over a matched phrase, and an item with neither is sent with a null link.
 */
function linkOf({ matchedWordId, matchedPhraseId, matchStatus }: DraftItem) {
  if (matchedWordId) return { targetType: 'word', targetId: matchedWordId, matchStatus } as const
  return matchedPhraseId ? ({ targetType: 'phrase', targetId: matchedPhraseId, matchStatus } as const) : null
}

function checkItems({ document, items }: Draft) {
  if (!items.length) throw new AppError('词书草稿为空，请先添加词条', { code: 'EMPTY_DOCUMENT' })
  if (!document) return
  // The document yields its own study items when parsed. They must agree with the stored items in
  // number, order and text, because both go out in one request.
  const { items: entries } = parseDocument(document, { strictFields: true })
  const same =
    entries.length === items.length &&
    entries.every(({ inputText, meaningZh }, i) => {
      return inputText === items[i].inputText && meaningZh === items[i].meaningZh
    })
  if (!same) throw new AppError('词书完整资料与学习条目不一致，不能保存', { code: 'INVALID_DOCUMENT' })
}

/**
 * Compares by position, and with the original text of each row: `display_text` and `meaning_zh`
 * may hold a later correction, which would make a revision that was written correctly look
 * different.
 */
const isWritten = ({ items }: Draft, rows: readonly WordbookItemRow[]) =>
  rows.length === items.length &&
  items.every(({ inputText, meaningZh }, i) => rows[i].original_display_text === inputText && rows[i].original_meaning_zh === meaningZh)

/** Reads the revision from where it was written, and compares it with what was sent. */
async function readBack(context: ToolContext, draft: Draft, wordbookId: string, revisionId: string): Promise<void> {
  const details = { wordbookId, revisionId }
  // The book has been written by the time any of these errors arises, so each carries both IDs by
  // which it can be found.
  const differs = (message: string) => new AppError(message, { code: 'SAVE_READBACK_FAILED', details })
  const { identity: sessionIdentity, signal } = context
  const page = await run(context, () => getUserWordbookItems(wordbookId, { revisionId, sessionIdentity, signal }))
  // No page counts as no rows. As `checkItems` has refused empty drafts, that ends in the count
  // error below.
  const rows = page?.items ?? []
  if (rows.length !== draft.items.length) throw differs('词书已保存，但词条回读数量不一致；请重试核对')
  if (!isWritten(draft, rows)) throw differs('词书已保存，但回读的英文或中文释义不一致；请重试核对')
  if (!draft.document) return
  // Not the copy that the device has of what it sent.
  const { document } = await run(context, async () =>
    libraryRequest<{ document: CompleteVocabularyDocument | null }>(await ready(), `/v1/rich/${revisionId}`),
  )
  // The schema and the count are checked before parsing, so an answer without a document fails
  // here with its own message.
  if (document?.schema !== COMPLETE_VOCABULARY_SCHEMA || document.entries?.length !== draft.items.length) {
    throw differs('完整词条回读不完整，请重试核对')
  }
  // This compares text, so the order of fields and entries counts as well as their values.
  if (JSON.stringify(parseCompleteVocabularyJson(document).document) !== JSON.stringify(draft.document)) {
    throw differs('完整词条回读内容不一致，请重试核对')
  }
}

/** Is the book that was made still there? One that was deleted since can be made again. */
async function stands(context: ToolContext, { wordbookId, revisionId }: ToolResult): Promise<boolean> {
  const { identity: sessionIdentity, signal } = context
  // One row is enough to show that the revision can still be read, so the rest of the book isn't
  // fetched.
  const options = { revisionId: String(revisionId), singlePage: true, limit: 1, sessionIdentity, signal }
  const page = await run(context, () =>
    getUserWordbookItems(String(wordbookId), options).catch(error => {
      // Only 403 and 404 are taken to mean that the book is gone. Any other failure, also one
      // without a status, is thrown on, since reading an outage as a deletion would start another
      // save.
      if (![403, 404].includes(errorStatus(error) ?? 0)) throw error
      return null
    }),
  )
  return Boolean(page?.items.length)
}

/** Saves a draft as a word book, or as the next revision of one. However often it is tried, one draft makes one book. */
export async function save(context: ToolContext, draftId: string): Promise<ToolResult> {
  const draft = await loadDraft(context, draftId)
  const { operationId, identity } = context
  // The old receipt is returned under the current operation ID, and nothing is checked or sent
  // again.
  if (draft.saved && (await stands(context, draft.saved))) return { ...draft.saved, operationId, reused: true }
  checkItems(draft)
  const { title, description, document, wordbookId = null, expectedRevisionId = null } = draft
  const method = methodOf(draft)
  // `requestId` depends on the user and the draft ID, not on title or items. A draft that is
  // edited between two attempts therefore still sends the same ID.
  const request: WordbookRequest = {
    wordbookId,
    expectedRevisionId,
    title,
    description,
    sourceType: 'pasted_pairs',
    completeImport: Boolean(document),
    requestId: await stableId(identity.userId, 'wordbook', draft.id),
    // A book that an earlier attempt has made gets what was changed since.
    replaces: true,
    items: draft.items.map((item, i) => itemInput({ ...item, link: linkOf(item), complete: Boolean(document) }, i)),
  }
  const { wordbook_id, revision_id } = await run(context, () =>
    document ? saveRichWordbook(method, request, document) : savePlainWordbook(method, request, { sessionIdentity: identity }),
  )
  // Without both IDs nothing could be read back, so this counts as unconfirmed even though the
  // request itself didn't fail.
  if (!wordbook_id || !revision_id) throw new AppError('词书保存结果缺少身份，不能确认成功', { code: 'SAVE_UNCONFIRMED' })
  // This has to come before the receipt is stored. If it throws, the draft keeps no new receipt,
  // and the next attempt sends the request again instead of answering `reused`.
  await readBack(context, draft, wordbook_id, revision_id)

  const itemCount = draft.items.length
  // A teacher who has added a word believes that the class has it.
  const kept =
    draft.audience === 'teacher' && (await isGiven(context, wordbook_id)) ? '。学生那里还是原来的版本，再布置一次才会换成这一版' : ''
  const ids = { wordbookId: wordbook_id, revisionId: revision_id }
  const receipt: ToolResult = {
    saved: true,
    verified: true,
    operationId,
    ...ids,
    // What was taken out can be read there, should it be wanted back.
    ...(expectedRevisionId && { previousRevisionId: expectedRevisionId }),
    title,
    itemCount,
    complete: Boolean(document),
    ...samplesOf(draft),
    summary: `已保存《${title}》，共${itemCount}个词条${kept}`,
    links: [{ label: title, route: 'user-wordbook', params: ids }],
  }
  // From here on a repeated call ends early while the book stands. If one of the two steps below
  // fails, trying again returns this receipt and doesn't repeat them.
  await saveDraft(context, { ...draft, saved: receipt })
  await refreshWordbooks(context)
  await run(context, () => followChanges(wordbook_id))
  return receipt
}

/**
 * Limits the words that are spelled out for each kind of change. Of twelve added words the
 * question names ten, followed by 等, while the count before them still says 12.
 */
const NAMED = 10
const onOneLine = (meaning: string) => shortened(meaning.replace(/\s+/g, ' '))
const some = (words: readonly string[]) => words.slice(0, NAMED).join('、') + (words.length > NAMED ? '等' : '')

/** What a revision does to its book: who has asked for two more words loses none of the others unseen, nor what they mean. */
async function changesOf(context: ToolContext, draft: Draft): Promise<string> {
  const { wordbookId, expectedRevisionId, title, items } = draft
  const { wordbook, revision, items: rows } = await readUserWordbook(context, wordbookId!)
  // The newer revision may be this draft: it was saved, and nobody heard of it.
  if (revision.id !== expectedRevisionId && !isWritten(draft, rows)) {
    throw new AppError('词书已有更新的版本，请按新版本重新修改', { code: 'WORDBOOK_OUTDATED', recoverable: true })
  }
  // Both maps are keyed by normalized spelling, so japan rewritten as Japan is one changed entry,
  // not one removed and one added. Where several rows share a key, the last one stays.
  const before = new Map(rows.map(row => [normalizeVocabularyText(row.display_text), row]))
  const after = new Map(items.map(item => [normalizeVocabularyText(item.inputText), item]))
  const examplesOf = ({ senses }: CompleteEntry) => senses.flatMap(({ examples }) => examples.map(({ sentence_en }) => sentence_en))
  const rich = draft.document && (await run(context, () => getRichRevision(revision.id)))
  /** Those that stand in both, and have a sentence here that the other one hasn't. */
  const withOwn = (entries: readonly CompleteEntry[] = [], others: readonly CompleteEntry[] = []) => {
    // Sentences are looked up across the whole other document, so one that has merely moved to
    // another entry is not reported.
    const known = new Set(others.flatMap(examplesOf))
    // Added and removed entries have headings of their own; their examples would otherwise be told
    // twice.
    const isIn = ({ display }: CompleteEntry) => [before, after].every(words => words.has(normalizeVocabularyText(display)))
    return entries.flatMap(entry => (isIn(entry) && examplesOf(entry).some(sentence => !known.has(sentence)) ? entry.display : []))
  }
  // The keys are printed as they stand, and their order is the order of the sentence that the user
  // reads.
  const changes = {
    新增: [...after].flatMap(([key, { inputText }]) => (before.has(key) ? [] : inputText)),
    修改: [...after].flatMap(([key, { inputText, meaningZh }]) => {
      const row = before.get(key)
      if (!row || (row.meaning_zh === meaningZh && row.display_text === inputText)) return []
      // A changed meaning is shown as old → new. Where only the spelling differs, the new spelling
      // alone is named.
      return row.meaning_zh === meaningZh ? inputText : `${inputText}（${[row.meaning_zh, meaningZh].map(onOneLine).join(' → ')}）`
    }),
    新增例句的: withOwn(draft.document?.entries, rich?.entries),
    原有例句不再保留的: withOwn(rich?.entries, draft.document?.entries),
    移除: [...before].flatMap(([key, { display_text }]) => (after.has(key) ? [] : display_text)),
  }
  const told = Object.entries(changes).map(([change, words]) => (words.length ? `，${change}${words.length}个：${some(words)}` : ''))
  return (wordbook.title === title ? '' : `，原名《${wordbook.title}》`) + told.join('')
}

export const saveWordbook = tool({
  name: 'save_wordbook',
  title: '保存词书',
  description: '实际保存草稿为可学习词书，完整资料保存到原私人资料通道。返回并核对真实词书ID、版本ID、数量；重试不重复建书。',
  inputSchema: object({ draftId: text(100) }, ['draftId']),
  preserveOnEdit: () => true,
  accountData: true,
  // A new book takes no other's place.
  confirmation: {
    // `changesOf` relies on the check for `wordbookId` made here. It throws for an outdated draft,
    // so that error comes up before the user is asked anything.
    async subject({ draftId }, context) {
      const draft = await loadDraft(context, draftId)
      const { wordbookId, title, items, saved } = draft
      return wordbookId && !saved ? `《${title}》换成新的版本，共${items.length}个词条${await changesOf(context, draft)}` : null
    },
    otherwise: '更新词书',
  },
  work: ({ draftId }, context) => save(context, draftId),
})
