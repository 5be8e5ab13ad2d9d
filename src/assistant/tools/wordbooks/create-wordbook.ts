/*
 * Makes a wordbook in one go: it settles who gets it, makes a draft, saves that and then assigns,
 * starts or activates the book if asked. The draft comes from listed pairs, from a source as it
 * stands or from generation, and all three end in the same checks. What each tool returns is
 * compared with what went before, and the next step runs only if they agree. Once the book is
 * saved, a failed follow-up throws an error that carries its id.
 */
import { AppError } from '../../../cloud/errors.ts'
import { wordListIn } from '../../../library/import/pasted-list.ts'
import { findAppendices } from '../content/builtin.ts'
import { normalize, stableId } from '../keys.ts'
import { boolean, enumeration, integer, object, type SourceRef, sourceSchema, strings, text, type ValueOf } from '../schema.ts'
import { openWordbook, startPractice } from '../studying/practice.ts'
import { resolveStudents, studentsSchema } from '../teaching/accounts.ts'
import { assignWordbook, datesOf, endText, finishedText } from '../teaching/assignments.ts'
import { requireRole, type ToolContext, type ToolResult, tool } from '../tool.ts'
import { askUser, askWith, fixedWorkflow, unconfirmed, type Workflow } from '../workflow.ts'
import { prepareWordbook } from './drafts.ts'
import { generateWordbook } from './generation.ts'
import { saveWordbook } from './save-wordbook.ts'

/** To whom a book is given, and how much of it a day. */
export const assignmentSchema = object({
  studentIds: studentsSchema,
  dailyNewWords: integer(),
  completionDays: integer(1, 3650),
  startDate: text(10),
  dueDate: text(10),
})

const inputSchema = object(
  {
    title: text(120),
    mode: enumeration(['source', 'generate']),
    sourceRef: sourceSchema,
    pairs: text(150_000),
    instructions: text(16_000),
    attachmentIds: strings,
    quantity: integer(1, 1000),
    allowSupplementaryExamples: boolean,
    includeExamples: boolean,
    includePhrases: boolean,
    activate: boolean,
    startStudy: boolean,
    displayFormat: enumeration(['lemma', 'with_forms']),
    assignment: assignmentSchema,
  },
  ['title'],
)
type CreateArguments = ValueOf<typeof inputSchema>

/** The source with the appendix that is really meant. */
async function sourceOf(context: ToolContext, args: CreateArguments): Promise<SourceRef | undefined> {
  if (!args.sourceRef) return undefined
  const { displayFormat, includeExamples, includePhrases } = args
  // Only options left out are dropped; an explicit `false` is kept, so “no examples” stays
  // different from “not said”.
  const asked = Object.fromEntries(
    Object.entries({ displayFormat, includeExamples, includePhrases }).filter(([, value]) => value !== undefined),
  )
  // A value within `sourceRef` wins: with `lemma` outside and `with_forms` inside, the source gets
  // `with_forms`.
  const source: SourceRef = { ...asked, ...args.sourceRef }
  if (source.kind !== 'appendix') return source
  const listed = await findAppendices(context, source.id)
  const named = listed.find(({ id, title }) => id === source.id || normalize(title) === normalize(source.id))
  // An exact id or title comes first. Failing that, a single hit is taken although its name
  // differs, while several are put to the user.
  const found = named ?? (listed.length === 1 ? listed[0] : undefined)
  if (found) return { ...source, id: found.id }
  if (!listed.length) return askUser('没有找到这份内置资料，请提供实际名称')
  return askUser(
    '找到多个附录，请指定要整理的那一项',
    listed.map(({ id, title }) => ({ label: title, value: id })),
  )
}

/** The draft, of the source as it is or as the model writes it. */
async function draftOf(
  { use }: Workflow,
  { taskId, userTurn }: ToolContext,
  args: CreateArguments,
  sourceRef: SourceRef | undefined,
): Promise<ToolResult> {
  const { title, mode, pairs, quantity, attachmentIds = [], instructions, allowSupplementaryExamples } = args
  // When only giving it away or studying it has failed, the model may call again without that: the book is there already.
  const { assignment: _, activate: __, startStudy: ___, ...book } = args
  // Changing `completionDays` from 10 to 20 within a turn leaves all that goes into this id as it
  // was, while another `quantity` goes into it.
  const operation = await stableId(taskId, userTurn, 'create_wordbook', book)
  // Pairs win over the mode, the source and attachments. `quantity` isn't passed on here, but
  // `create` still compares it with the number of entries.
  if (pairs) return use('draft', prepareWordbook, { title, pairs }, operation)
  if (mode === 'source' && (!sourceRef || attachmentIds.length)) {
    throw new AppError('原资料模式需要sourceRef且不能同时添加附件', { code: 'INVALID_ARGUMENTS' })
  }
  // Without a mode, a source alone is taken as it is, but a source with one attachment is
  // generated from, and so is a request with no source. Past this test `sourceRef` is there, since
  // source mode without one has thrown above.
  const generated = mode === 'generate' || (mode !== 'source' && (attachmentIds.length > 0 || !sourceRef))
  if (!generated) {
    // A limit of the source's own stays: with `quantity` 50 and a limit of 20 it is 20, and
    // without that limit it is 50.
    const limited = { ...sourceRef, ...(quantity && { limit: sourceRef!.limit ?? quantity }) }
    return use('draft', prepareWordbook, { title, sourceRef: limited }, operation)
  }
  // A title alone isn't enough to generate from, and instructions of nothing but spaces count as
  // none.
  if (!instructions?.trim() && !attachmentIds.length && !sourceRef) askUser('请提供词书主题或要整理的资料')
  const wanted = {
    title,
    instructions: instructions?.trim() || `将所选资料整理成《${title}》完整词书`,
    sourceRef,
    quantity,
    attachmentIds: attachmentIds.length ? attachmentIds : undefined,
    allowSupplementaryExamples,
  }
  return use('draft', generateWordbook, wanted, operation)
}

/** How many words the user has listed to be made into the book. Of a text, words are chosen: these stand in no list. */
function listedIn(instruction: string, sample: readonly { lemma: string }[]): number {
  const list = wordListIn(instruction, 10_000)
  if (list) return list.items.length
  const parts = new Set(instruction.split(/[,，、;；:：\n]/).map(part => part.trim().toLowerCase()))
  // One sample word that isn't a part by itself means the message is no plain list. The result is
  // then 0, which never exceeds the number of entries.
  const isFromList = sample.every(({ lemma }) => parts.has(lemma.toLowerCase()))
  // Of “做词书：apple，Apple，ice cream” this counts 2: the Chinese part isn't a word to learn, and the
  // set holds “apple” once.
  return isFromList ? [...parts].filter(part => /^[a-z][a-z'’ -]*$/.test(part)).length : 0
}

async function create(workflow: Workflow, context: ToolContext, args: CreateArguments): Promise<ToolResult> {
  const { use, step } = workflow
  const { assignment, quantity, startStudy, activate } = args
  const title = args.title.trim()
  if (assignment) {
    requireRole('teacher', 'admin')
    // The result isn't used; the call stands here so that dates it rejects stop the work before a
    // draft exists.
    datesOf({ ...assignment, durationDays: assignment.completionDays })
  }
  // Whoever is to get the book is certain before anything is made.
  const students = assignment ? await resolveStudents(context, assignment.studentIds) : []
  const studentIds = students.map(({ id }) => id)
  if (assignment) {
    const first = await step('students', async () => ({ studentIds }))
    // These differ only if the step gives back a list other than the one just passed in. Order
    // counts, as “a,b” is compared with “b,a” as text.
    if (String(first.studentIds) !== String(studentIds)) {
      throw new AppError('接收学生已变化，请重新指定账号', { code: 'STUDENT_SCOPE_DENIED' })
    }
  }

  const draft = await draftOf(workflow, context, { ...args, title }, await sourceOf(context, args))
  const { draftId, itemCount, complete, remaining, completeGeneration } = draft
  // A draft from pairs must say `complete: false`, any other `complete: true`. A missing value
  // fails either way, as does a missing count.
  if (!draftId || !(Number(itemCount) > 0) || complete !== !args.pairs) {
    throw unconfirmed('没有得到完整有效的词书草稿', 'WORDWORKFLOW_DRAFT_UNCONFIRMED')
  }
  // Any one sign of a shortfall is enough to ask before saving: 80 entries for a `quantity` of 100
  // are, for example. Without a `quantity` the count is compared with 0 and passes.
  if (Number(remaining) > 0 || completeGeneration === false || Number(itemCount) < (quantity ?? 0)) {
    const requestedQuantity = quantity ?? draft.requestedQuantity
    askWith(
      { draftId, actualQuantity: itemCount, requestedQuantity },
      `目前只有${itemCount}个有效词条，尚未满足原要求，请补充资料或明确调整数量`,
    )
  }

  const saved = await use('saved', saveWordbook, { draftId })
  const { wordbookId, revisionId } = saved
  // The saved book must have the count and completeness of the draft, so a partial save isn't
  // reported as done.
  const confirmed = saved.saved === true && saved.verified === true && saved.itemCount === itemCount && saved.complete === complete
  if (!confirmed || !wordbookId || !revisionId) throw unconfirmed('词书保存尚未得到权威确认', 'WORDWORKFLOW_SAVE_UNCONFIRMED')
  const ids = { wordbookId, revisionId }
  // A hasty model copies the first lines of a long list.
  const listed = args.pairs ? listedIn(context.said.at(-1) ?? '', saved.sampleEntries as { lemma: string }[]) : 0
  const leftOut = (draft.leftOut as string[] | undefined) ?? []
  // Only a remark in the summary, as the book is saved by now. If the user listed 40 words and 12
  // were passed as pairs, it names the 40, and this goes before words not found in the source.
  const notAll =
    listed > Number(itemCount) ? `（你列出了${listed}个）` : leftOut.length > 0 ? `（资料里没有找到，未收录：${leftOut.join('、')}）` : ''
  const about = `已保存《${title}》，共${itemCount}个词条${notAll}`

  // The first follow-up asked for is the only one: an assignment returns before `startStudy` and
  // `activate` are looked at.
  if (assignment) {
    const { dailyNewWords, completionDays: durationDays, startDate, dueDate } = assignment
    const given = await use('assigned', assignWordbook, { ...ids, studentIds, dailyNewWords, durationDays, startDate, dueDate })
    const assignments = given.assignments as Parameters<typeof finishedText>[0] | undefined
    // Each student needs an assignment, and of the very revision just saved; 2 for 3 students is a
    // failure.
    if (given.assigned !== true || given.revisionId !== revisionId || !assignments || assignments.length !== students.length) {
      throw unconfirmed('词书已保存，布置尚未得到权威确认，请继续原任务', 'WORDWORKFLOW_ASSIGN_UNCONFIRMED', ids)
    }
    const names = students.map(({ display_name }) => display_name).join('、')
    // The daily number and due date are those the assignment returned, since the arguments may
    // have left them out.
    const summary = `${about}，并布置给${names}，每天${given.dailyNewWords}个${endText(given.dueDate)}${finishedText(assignments)}`
    return { ...saved, assigned: true, assignment: given, summary }
  }
  if (startStudy) {
    const started = await use('started', startPractice, { mode: 'new', ...ids })
    if (started.started !== true || started.verified !== true || started.wordbookId !== wordbookId) {
      throw unconfirmed('词书已保存，学习尚未成功启动，请继续原任务', 'WORDWORKFLOW_START_UNCONFIRMED', { wordbookId })
    }
    // Starting also reports the book as activated, so `activate` needs no call of its own beside
    // `startStudy`.
    return { ...saved, activated: true, started: true, summary: `${about}。${started.summary}` }
  }
  if (activate) {
    const opened = await use('activated', openWordbook, { ...ids, activate: true })
    if (opened.activated !== true || opened.verified !== true || opened.wordbookId !== wordbookId) {
      throw unconfirmed('词书已保存，尚未设为当前在背词书，请继续原任务', 'WORDWORKFLOW_ACTIVATE_UNCONFIRMED', { wordbookId })
    }
    return { ...saved, activated: true, summary: `${about}。${opened.summary}` }
  }
  return { ...saved, summary: about }
}

export const createWordbook = tool({
  name: 'create_wordbook',
  title: '创建词书',
  description:
    '一次取材/生成、保存并可选assignment布置/activate开始背。对话里现成的词用pairs（每行英文和中文释义；整段照用时只写第一行和最后一行，中间一行……，软件取全部）；sourceRef附录保留全表、favorite_wordbook的id可default/本名/all、weak_words用me或学生姓名、error_history为错词。三态displayFormat:with_forms，不要例句includeExamples:false；无附件source默认source模式，主题/附件默认generate。无assignment保存本人；默认30/日，不造截止日期。',
  inputSchema,
  preserveOnEdit: () => true,
  stages: ['确认来源和接收人', '整理或生成', '保存原书和版本', '可选布置并核验'],
  accountData: true,
  confirmation: false,
  // `create` calls the other tools through the `use` it is given here, each under a fixed name;
  // the three ways to a draft share the name “draft”.
  work: (args, context) => fixedWorkflow(context, 'create_wordbook', args, workflow => create(workflow, context, args)),
})
