/*
 * Takes complaints about a word from users and lets an administrator answer them. Whatever is
 * written is read back through loadWordFeedbackRecords before success is told, so a tool that
 * reports "verified" has seen its record in the store. The same reading serves listing, and
 * reportOf finds the one report that an administrator means, both for the sentence to confirm and
 * around the update. The model gets a reduced form of a report, the caller the full rows.
 */
import { AppError } from '../../../cloud/errors.ts'
import type { WordReport } from '../../../private_library/records.ts'
import {
  feedbackStatusMeta,
  loadWordFeedbackRecords,
  submitFeedback,
  updateFeedback,
  WORD_FEEDBACK_LABELS,
} from '../../../private_library/reports.ts'
import { givenItem, itemSchema } from '../items.ts'
import { stableId } from '../keys.ts'
import { boolean, enumeration, object, text } from '../schema.ts'
import { confirmedPrivate, nothingThere, pageOf, paging, requireRole, run, type ToolContext, tool, unread } from '../tool.ts'
import { accounts, nameOf } from './accounts.ts'

/** Reports of something wrong with a word. */

export const reportWord = tool({
  name: 'submit_feedback',
  title: '提交反馈',
  description: '提交用户明确描述的词条纠错，复用原私人反馈通道，保存后回读。描述最多500字。',
  inputSchema: object({ item: itemSchema, feedbackType: enumeration(Object.keys(WORD_FEEDBACK_LABELS)), description: text(500) }, [
    'item',
    'feedbackType',
    'description',
  ]),
  accountData: true,
  confirmation: {
    texts: ({ description }) => [description],
    subject: async ({ item, description }, context) => `向管理员反馈“${(await givenItem(context, item)).display_text}”：${description}`,
    otherwise: '提交反馈',
  },
  async work(args, context) {
    const { feedbackType: feedback_type, description } = args
    // Made from the user, the operation and the arguments before anything is saved, since the
    // reading back has only this id to find the new record by.
    const id = await stableId(context.identity.userId, context.operationId, args)
    const item = await givenItem(context, args.item)
    const word_text = item.display_text.trim()
    if (!word_text) throw new AppError('请先读取反馈对应的真实词条', { code: 'CONTENT_NOT_FOUND' })
    // Takes the first name that holds something, as a string, or null where none does. An item
    // with no source_id but bookId 12 gives '12'; a 0 or an empty string is passed over like a
    // missing field.
    const from = (...names: string[]) => String(names.map(name => item[name]).find(Boolean) ?? '') || null
    const source = { source_id: from('source_id', 'bookId', 'userWordbookId'), source_name: from('source_name', 'bookName') }
    const report = { id, word_text, word_snapshot: item, ...source, feedback_type, description }
    await confirmedPrivate(context, () => submitFeedback(report))
    const saved = (await run(context, () => loadWordFeedbackRecords())).find(each => each.id === id)
    // A record under this id is not enough: its text and word must be those just sent, or the save
    // counts as unconfirmed.
    if (saved?.description !== description || saved.word_text !== word_text) throw unread('反馈保存尚未回读确认')
    return { ...saved, saved: true, verified: true, modelResult: { ...shown(saved), saved: true, verified: true } }
  },
})

/** Without the copy of the word. */
const shown = ({ id, user_id, word_text, feedback_type, description, status, admin_note, created_at }: WordReport) => ({
  reportId: id,
  ownerId: user_id,
  word: word_text,
  feedbackType: feedback_type,
  description,
  status,
  reply: admin_note,
  createdAt: created_at,
})

export const listFeedback = tool({
  name: 'list_feedback',
  title: '查询反馈',
  reads: true,
  description: '读取本人反馈或管理员有权处理的反馈。',
  inputSchema: object({ admin: boolean, ...paging }),
  accountData: true,
  async work({ admin = false, ...wanted }, context) {
    if (admin) requireRole('admin')
    const items = await run(context, () => loadWordFeedbackRecords(admin))
    const page = pageOf(items, wanted)
    return { items, modelResult: { ...page, items: page.items.map(shown) } }
  },
})

/**
 * Needs both the report's id and its owner's to match, so a mistaken pair ends in an error instead
 * of touching somebody else's report. Reads afresh on each call, which is why the work can use it
 * again as its reading back.
 */
async function reportOf(context: ToolContext, { reportId, ownerId }: { reportId: string; ownerId: string }): Promise<WordReport> {
  const reports = await run(context, () => loadWordFeedbackRecords(true))
  const report = reports.find(({ id, user_id }) => id === reportId && user_id === ownerId)
  if (!report) throw nothingThere('这份反馈')
  return report
}

export const processFeedback = tool({
  name: 'process_feedback',
  title: '处理反馈',
  description: '管理员按实际反馈身份更新处理状态与回复并回读。不给note时保留已有的回复。',
  inputSchema: object(
    { reportId: text(100), ownerId: text(100), status: enumeration(['in_progress', 'resolved', 'rejected']), note: text(2000) },
    ['reportId', 'ownerId', 'status'],
  ),
  roles: ['admin'],
  accountData: true,
  // Who dictates the answer says nothing of whom it is for.
  confirmation: {
    async subject({ status, note, ...whose }, context) {
      const report = await reportOf(context, whose)
      const said = note?.trim() ?? ''
      // The old reply is quoted only if it would be lost. With "好的" stored, no note or the note "
      // 好的 " quotes nothing, "已改" announces a replacement, and a blank note announces a deletion.
      const before = note === undefined || said === report.admin_note?.trim() ? '' : report.admin_note
      const lost = before && (said ? `\n取代原来的回复：${before}` : `，并删去回复：${before}`)
      const answer = (said && `，并回复：${note}`) + (lost || '')
      const author = nameOf(await accounts(context, 'all'), report.user_id)
      return `${author}对“${report.word_text}”的反馈改为${feedbackStatusMeta(status).label}${answer}`
    },
    otherwise: '处理反馈',
  },
  async work({ status, note, ...whose }, context) {
    const before = await reportOf(context, whose)
    // Only a note that was not given keeps the old reply; an empty one is a value of its own and
    // clears it.
    const answer = note ?? before.admin_note ?? ''
    await run(context, () => updateFeedback(before, status, answer))
    const report = await reportOf(context, whose)
    // No reply may come back as null, so it is compared as an empty string.
    if (report.status !== status || (report.admin_note ?? '') !== answer) throw unread('反馈处理尚未回读确认')
    return { ...report, saved: true, verified: true, modelResult: { ...shown(report), saved: true, verified: true } }
  },
})
