/*
 * Lets the assistant list, read and save the learner's notes on words and phrases. Reads turn a
 * target key into an item and fetch its note; saves go either through a replacement, which needs
 * the version that was read, or through an append, which plans its final text first and keeps that
 * plan in a record. Both ways of saving flush the outbox and then read the note back, and success
 * is reported only when the text read is exactly the text meant. Whatever is in conflict,
 * unsynced, queued or offline counts as unconfirmed and ends in an error.
 */
import { AppError } from '../../../cloud/errors.ts'
import { getWordNote, LONGEST_NOTE, listWordNotes, noteLength, saveWordNote, type WordNoteResult } from '../../../private_library/notes.ts'
import { flush } from '../../../private_library/outbox.ts'
import { isDictated } from '../dictated.ts'
import { type NamedItem, namedItem } from '../items.ts'
import { stableId } from '../keys.ts'
import { get, put, recordKey } from '../records.ts'
import { enumeration, integer, object, type Schema, text } from '../schema.ts'
import { run, shortened, type ToolContext, type ToolResult, tool } from '../tool.ts'

/** The learner's own words on a word. Another device's newer text is never replaced. */

const contentType = enumeration(['word', 'phrase', 'unmatched'])

interface Named {
  contentType?: 'word' | 'phrase' | 'unmatched'
  /** As it is written, or an id. */
  targetKey?: string
}

/** The word or phrase whose note is meant. */
export async function noteTarget(context: ToolContext, { contentType, targetKey = '' }: Named): Promise<NamedItem> {
  // A key of blanks alone is refused here, before any lookup.
  if (!targetKey.trim()) throw new AppError('请指定笔记对应的单词或词组', { code: 'CONTENT_NOT_FOUND' })
  return namedItem(context, contentType, targetKey)
}

/** What the user calls it: a private entry is known to the model by its id. */
async function wordOf(context: ToolContext, target: NamedItem) {
  // The note is read only when the item brings no display text of its own; if neither has one, a
  // neutral phrase stands in for the name.
  const name = target.display_text || (await run(context, () => getWordNote(target, { cacheFirst: true }))).display_text
  return name ? `“${name}”` : '这个词条'
}

export const listNotes = tool({
  name: 'list_notes',
  title: '查询笔记',
  reads: true,
  description: '分页查询当前账号笔记。继续使用cursor，不把未完成索引当成空数据。',
  inputSchema: object({ query: text(200), cursor: text(4096), limit: integer(1, 50) }),
  accountData: true,
  async work({ query: q, cursor, limit = 50 }, context) {
    const { items, cursor: next } = await run(context, () => listWordNotes({ q, cursor, limit, signal: context.signal }))
    // The model gets these trimmed rows through modelResult, while the full notes stay in items.
    const shown = items.map(note => ({
      word: note.display_text || note.target_key,
      text: note.text,
      version: note.version,
      updatedAt: note.updated_at,
      contentType: note.content_type,
      targetKey: note.target_key,
    }))
    return { items, cursor: next, modelResult: { items: shown, cursor: next } }
  },
})

export const getNote = tool({
  name: 'get_note',
  title: '读取笔记',
  reads: true,
  description: '读取单个词条当前笔记及版本，编辑前先读取。word/phrase的targetKey使用英文原形或词组，不用word_id；unmatched使用私人词条ID。',
  inputSchema: object({ targetKey: text(), contentType }, ['targetKey']),
  accountData: true,
  async work(args, context) {
    const target = await noteTarget(context, args)
    const note = await run(context, () => getWordNote(target, { cacheFirst: true }))
    // A conflict whose remote text isn't known is returned as it stands, with its conflict flag.
    if (!note.conflict || !note.remote) return { ...note }
    // Another device was faster: its text is the note, with the version that a choice has to name.
    const { text, version } = note.remote
    // The learner's unsaved text moves to unsavedText, so that neither side of the conflict is
    // lost from the answer.
    return { ...note, text, version, unsavedText: note.text }
  },
})

// Saving

const unsettled = ({ conflict, unsynced, queued, offline }: WordNoteResult) => Boolean(conflict || unsynced || queued || offline)

/**
 * Both codes mean that the save isn't proven; only a real conflict calls for a choice between two
 * texts.
 */
function unconfirmed(note: WordNoteResult, message: string) {
  return new AppError(message, { code: note.conflict ? 'NOTE_VERSION_CONFLICT' : 'NOTE_SAVE_UNCONFIRMED' })
}

/** The note as the service has it now, with this very text. */
async function readBack(context: ToolContext, target: NamedItem, expected: string, message: string): Promise<WordNoteResult> {
  // This read doesn't ask for the cache first, unlike those that merely show a note or name it.
  const note = await run(context, () => getWordNote(target))
  if (unsettled(note) || note.text !== expected) throw unconfirmed(note, message)
  return note
}

async function replaceNote(context: ToolContext, target: NamedItem, content: string, version: string | null): Promise<ToolResult> {
  // When the note already has the wanted text, nothing is saved and the given version isn't
  // compared.
  const before = await run(context, () => getWordNote(target))
  // An earlier attempt has saved it, though nobody heard of it.
  if (!unsettled(before) && before.text === content) return { ...before, saved: true, verified: true }
  // The version goes along with the save. A queued or offline result passes the next check,
  // because the flush may still deliver it; readBack then rejects what is not settled.
  const saved = await run(context, () => saveWordNote(target, content, { version }))
  if (saved.conflict || saved.unsynced) throw unconfirmed(saved, '笔记存在版本冲突或尚未同步，请处理后重试')
  await run(context, flush)
  const note = await readBack(context, target, content, '笔记尚未得到云端确认，请处理冲突或重试')
  return { ...note, saved: true, verified: true }
}

/** What is appended to what, kept before it is saved: a retry adds nothing twice. */
interface AppendReceipt {
  /**
   * Ties the receipt to one target and one content, so the same operation can't be retried with
   * other words.
   */
  fingerprint: string
  target: NamedItem
  /**
   * Version and text as they were at planning time; a retry is measured against these and not
   * against a fresh read.
   */
  baseVersion: string | null
  baseText: string
  nextText: string
  /**
   * Present only after the read-back has succeeded; without it the append is still to be finished.
   */
  result?: ToolResult
}

/**
 * Runs in a fixed order: find or write the receipt, save the planned text, read it back, store the
 * result. A retry can enter after any of these steps and finishes the same plan instead of making
 * a new one.
 */
async function appendToNote(context: ToolContext, target: NamedItem, content: string): Promise<ToolResult> {
  if (!content.trim()) throw new AppError('请提供要追加的笔记内容', { code: 'INVALID_ARGUMENTS' })
  const { content_type, target_key } = target
  const identity = { content_type, target_key }
  // The operation id comes first and the call id is the fallback, so a retry finds its receipt
  // only if that id is the same again.
  const id = await stableId(context.identity.userId, 'note-append', context.operationId || context.callId, identity)
  const key = recordKey(context, 'note-append', id)
  const fingerprint = JSON.stringify({ identity, content })
  const known = await run(context, () => get<AppendReceipt>(key))
  if (known && known.fingerprint !== fingerprint) {
    throw new AppError('同一笔记操作编号不能用于不同内容', { code: 'OPERATION_CONFLICT' })
  }
  if (known?.result) return { ...known.result, reused: true }
  // A receipt without a result means an attempt that stopped halfway. What it left in the outbox
  // is sent before the note is read below.
  if (known) await run(context, flush)
  const before = await run(context, () => getWordNote(target))
  if (unsettled(before)) throw unconfirmed(before, '当前笔记尚未得到云端确认，请处理后重试')
  const receipt = known ?? planned(fingerprint, target, before, content)
  // The receipt must be stored before the save. Otherwise a retry after a lost answer would plan
  // from the text already extended and add the content twice.
  if (!known) await run(context, () => put(key, receipt))
  const { baseVersion, baseText, nextText } = receipt
  // If base "a" was extended to "a\nb" and the answer got lost, the retry reads "a\nb" here, skips
  // the save and goes on to the read-back.
  if (before.text !== nextText) {
    // The note is neither the base nor the planned text, so someone else has written in between
    // and the plan no longer fits.
    if (before.version !== baseVersion || before.text !== baseText) {
      throw new AppError('其他设备已修改笔记，请选择要保留的内容', { code: 'NOTE_VERSION_CONFLICT' })
    }
    const saved = await run(context, () => saveWordNote(target, nextText, { version: baseVersion }))
    if (unsettled(saved)) throw unconfirmed(saved, '追加内容尚未得到云端确认，请稍后继续')
    await run(context, flush)
  }
  const note = await readBack(context, target, nextText, '追加内容尚未回读确认，请处理冲突或重试')
  const result: ToolResult = { ...note, saved: true, verified: true, goalCompleted: true, mode: 'append' }
  await run(context, () => put(key, { ...receipt, result }))
  return result
}

function planned(fingerprint: string, target: NamedItem, before: WordNoteResult, content: string): AppendReceipt {
  const { version: baseVersion, text: baseText } = before
  // With "a" as the note and "b" as the content this gives "a\nb"; an empty note takes the content
  // without a leading line break.
  const nextText = baseText ? `${baseText}\n${content}` : content
  if (noteLength(nextText) > LONGEST_NOTE) throw new AppError('追加后的笔记超过1000字，请精简后重试', { code: 'INVALID_ARGUMENTS' })
  return { fingerprint, target, baseVersion, baseText, nextText }
}

const REPLACES = /改|换|替|重写|replace|change/i
const noteVersion: Schema<string | null> = { type: ['string', 'null'], maxLength: 100 }

export const saveNote = tool({
  name: 'save_note',
  title: '保存笔记',
  description:
    '保存笔记，最多1000个Unicode字符。mode:append可直接给英文原形query或targetKey，软件读取当前版本并追加，保留原笔记且重试不重复追加；mode缺省replace，替换仍必须提供get_note得到的显式version，不能自动覆盖新版本。冲突时等待用户选择。',
  inputSchema: object(
    {
      text: text(2000),
      contentType,
      targetKey: text(),
      query: text(),
      mode: enumeration(['append', 'replace']),
      version: noteVersion,
    },
    ['text'],
  ),
  stages: ['定位真实词条和版本', '按明确方式编辑', '保存', '回读确认'],
  accountData: true,
  // What stood there is lost.
  confirmation: {
    // An append removes nothing, and a null version claims that there is no note, which work
    // checks for itself.
    when: ({ mode, version }) => mode !== 'append' && Boolean(version),
    async subject({ targetKey, query, contentType, text }, context) {
      const target = await noteTarget(context, { contentType, targetKey: targetKey || query })
      const { remote, ...note } = await run(context, () => getWordNote(target, { cacheFirst: true }))
      const before = ((note.conflict && remote) || note).text.trim()
      // Old text "a" within new text "a b" counts as kept. An empty old note is contained in any
      // text, so nothing goes then either.
      const goes = !text.includes(before)
      // Who only has something written down hasn't said that the rest is to go.
      if (isDictated([text], context.said) && (!goes || context.said.some(said => said.includes(text.trim()) && REPLACES.test(said))))
        return null
      return `${await wordOf(context, target)}的笔记${text.trim() ? `改为：${text}` : '清空'}${goes ? `\n取代原来的：${before}` : ''}`
    },
    otherwise: '替换笔记',
  },
  async work({ text: content, contentType, targetKey, query, mode, version }, context) {
    if (noteLength(content) > LONGEST_NOTE) throw new AppError('笔记最多1000字', { code: 'INVALID_ARGUMENTS' })
    const target = await noteTarget(context, { contentType, targetKey: targetKey || query })
    const word = await wordOf(context, target)
    if (mode === 'append') {
      return {
        ...(await appendToNote(context, target, content)),
        summary: `${word}的笔记里已加上：${shortened(content)}`,
      }
    }
    // Null says that there is no note yet, and some models give it for what they leave out.
    const now = version === null ? await run(context, () => getWordNote(target, { cacheFirst: true })) : null
    // Null passes if no note exists or if the note already reads like the content. With a note "x"
    // and content "y" it is refused, as an omitted version is.
    if (version === undefined || (now?.version && now.text !== content)) {
      throw new AppError('替换笔记须提供已读取的version；保留原文追加请使用mode:append', { code: 'NOTE_VERSION_REQUIRED' })
    }
    const summary = `${word}的笔记已${content.trim() ? `改为：${shortened(content)}` : '清空'}`
    return { ...(await replaceNote(context, target, content, version)), summary }
  },
})
