/*
 * Lists the words due for review and marks a batch of them as mastered in two steps. A first call
 * matches the wanted texts against the due words, remembers the list with its turn and returns a
 * question. A call in a later turn marks them only if it is confirmed and yields the same list; a
 * press on the button right after the list spares the learner a further confirmation. Marks are
 * made locally first, and success is reported only when nothing of them waits to be sent.
 */
import { unsentMark } from '../../../core/outbox.ts'
import { onAccountSwitch, state } from '../../../core/state.ts'
import { progressIsWhole } from '../../../core/store/persist.ts'
import { keyOf, studyItemCacheKey } from '../../../engine/items.ts'
import type { StudyItem } from '../../../engine/types.ts'
import { WORDS } from '../../../learning/current-book.ts'
import { allDueProgressEntries, historicalDueProgressEntries } from '../../../learning/lists.ts'
import { isManualMastered } from '../../../learning/mastery.ts'
import { progressFor, progressStateKey } from '../../../learning/progress.ts'
import { warmDueStudyItems } from '../../../study/content/hydrate.ts'
import { toggleManualMaster } from '../../../study/mastery.ts'
import { boolean, enumeration, integer, object, strings, text, type ValueOf } from '../schema.ts'
import { actionFailed, DONE, question, run, sentToBackend, type ToolContext, type ToolResult, tool } from '../tool.ts'

/** What is due for review, and marking what of it the learner knows. */

/** On one line: many stand in a list. */
const meaningOf = ({ meaning, userMeaningZh }: StudyItem) => (userMeaningZh || meaning || '').replace(/\s+/g, ' ')

// Reading

export const listReviewWords = tool({
  name: 'list_review_words',
  title: '读取待复习词汇',
  reads: true,
  description:
    '读取当前账号待复习词条列表（含词义、复习次数、错题次数与薄弱分），用于筛选简单词或查看复习队列。只有到期的（history是其中积压已久的）；某个词背过没有，看search_dictionary。',
  inputSchema: object({ scope: enumeration(['due', 'history']), query: text(120), offset: integer(0, 10_000), limit: integer(1, 200) }),
  accountData: true,
  /** `history`: what is due and lies outside the review window. */
  async work(args, context): Promise<ToolResult> {
    const history = args.scope === 'history'
    // Kept as a function because it is called again after the wait: what is due by then, less what
    // was read, gives the number of unread words.
    const entries = history ? historicalDueProgressEntries : allDueProgressEntries
    const due = await run(context, () => warmDueStudyItems(Number.POSITIVE_INFINITY, history, entries()))
    const query = args.query?.trim().toLowerCase() ?? ''
    // An empty query matches every item, as every text includes the empty string.
    const found = due.filter(item => [item.word, meaningOf(item)].some(text => text.toLowerCase().includes(query)))
    const { offset = 0, limit = 50 } = args
    const items = found.slice(offset, offset + (limit || 50)).map(item => {
      const { status = 'learning', reviewCount = 0, wrongCount = 0, weaknessScore = 0 } = progressFor(item) ?? {}
      const { word, contentType } = item
      return { id: studyItemCacheKey(item), word, meaning: meaningOf(item), contentType, status, reviewCount, wrongCount, weaknessScore }
    })
    // Some may have been reviewed meanwhile.
    const unread = entries().length - due.length
    // `total` counts what matched the query, not the page: with 120 found, offset 50 and 50 items,
    // 100 < 120 means there is more.
    return {
      total: found.length,
      offset,
      limit,
      hasMore: offset + items.length < found.length,
      items,
      ...(unread > 0 && { summary: `另有 ${unread} 个待复习词尚未读取，请联网后重试` }),
    }
  },
})

// Marking

const MOST = 200
const SHOWN_MEANING = 24

/** The list that the learner was shown, and in which turn. */
let preview: { key: string; signature: string; userTurn: number; items: readonly StudyItem[] } | null = null
// A list shown to one account must not serve as agreement for the next.
onAccountSwitch(() => {
  preview = null
})

/** Has the backend all that the mark has changed? */
function isManualMasterSynced(item: StudyItem): boolean {
  // A mark can wait in three places, each with its own key: the event by content id, the mark by
  // cache key and the progress by progress key.
  const waits = state.pendingSync.events.some(({ word_id, metadata }) => word_id === item.contentId && metadata.source === 'manual_master')
  return (
    !waits && unsentMark('marks', studyItemCacheKey(item)) === undefined && unsentMark('progress', progressStateKey(item)) === undefined
  )
}

/** Sorts the wanted texts: what can be marked, what is marked already, and what isn't due. */
function matchDue(targets: readonly string[], due: readonly StudyItem[], shown: readonly StudyItem[]) {
  // The first item to claim a name keeps it, so due words win over the current book, and both over
  // the list shown before. That last source still resolves words that have meanwhile dropped out
  // of the due ones.
  const known = new Map<string, StudyItem>()
  for (const item of [...due, ...WORDS, ...shown]) {
    for (const name of [studyItemCacheKey(item), item.contentId, keyOf(item.word)]) if (!known.has(name)) known.set(name, item)
  }
  const dueKeys = new Set(due.map(studyItemCacheKey))
  const seen = new Set<string>()
  const [matched, mastered, notFound]: [StudyItem[], StudyItem[], string[]] = [[], [], []]
  for (const target of targets) {
    // The text is tried as it stands, which finds ids and cache keys, and then in the form that
    // spellings are stored under.
    const item = known.get(target) ?? known.get(keyOf(target))
    const key = item && studyItemCacheKey(item)
    // A word given by id and again by spelling counts once. Texts that match nothing have no key,
    // so their repeats all land in `notFound`.
    if (key && seen.has(key)) continue
    if (key) seen.add(key)
    // Tested before being due, so a marked word never reaches the marking step. A known word that
    // is neither marked nor due is reported as not found.
    if (item && isManualMastered(item)) mastered.push(item)
    else if (item && dueKeys.has(studyItemCacheKey(item))) matched.push(item)
    else notFound.push(target)
  }
  return { matched, mastered, notFound }
}

const masterSchema = object({ words: strings, confirmed: boolean }, ['words'])
type MasterArguments = ValueOf<typeof masterSchema>

/** What is asked for, as the due words are now; `agreed`: an earlier turn has shown the learner this very list. */
async function wanted({ words, confirmed }: MasterArguments, context: ToolContext) {
  const targets = words.map(word => word.trim()).filter(Boolean)
  if (targets.length === 0) throw actionFailed('请提供要标记为已掌握的单词列表')
  // Counted after blanks are dropped but before duplicates are merged, so 201 texts are refused
  // even if some name the same word.
  if (targets.length > MOST) throw actionFailed(`单次最多批量标记${MOST}个词条`)
  // What is marked keeps the progress that it had.
  if (!progressIsWhole()) throw actionFailed('以往的学习记录尚未同步到本机，请联网后重试')
  const key = `${context.identity.userId}|${context.taskId}`
  // A list belongs to one user and one task; a call from another discards it.
  if (preview?.key !== key) preview = null
  const due = await run(context, () => warmDueStudyItems())
  const found = matchDue(targets, due, preview?.items ?? [])
  // Sorted, so the same words in another order still agree. Only words that can be marked count,
  // so one that has stopped being due changes the signature and the list has to be shown again.
  const signature = found.matched.map(studyItemCacheKey).sort().join('|')
  // All three must hold. For a list shown in turn 2, a confirmed call in turn 2 is too early and
  // one in turn 3 counts, unless its words differ.
  const agreed = confirmed === true && preview?.signature === signature && context.userTurn > preview.userTurn
  return { ...found, key, signature, agreed }
}

/** That the learner has agreed to the list is only what the model says, unless they have pressed the button below it. */
async function masterSubject(args: MasterArguments, context: ToolContext): Promise<string | null> {
  const { matched, agreed } = await wanted(args, context)
  // The press counts only in the turn right after the list, and only if the label carries the
  // current number of words: a list from turn 2 needs its press in turn 3.
  const pressed = context.userTurn - 1 === preview?.userTurn && context.pressed === yesTo(matched)
  // Null means there is nothing to ask here: the words are not agreed yet and `work` will list
  // them, none can be marked, or the button has already answered.
  if (!agreed || matched.length === 0 || pressed) return null
  return `将这 ${matched.length} 个词标记为已掌握，不再安排学习或复习：\n${matched.map(({ word }) => word).join('、')}`
}

export const batchMasterWords = tool({
  name: 'batch_master_words',
  title: '批量标记已掌握',
  description:
    '将一批待复习的单词批量标记为已掌握（斩词）；其他词由本人在学习卡片上点“掌握”，或打开快速筛词。必须先confirmed:false列出候选名单请用户确认，用户确认后再confirmed:true真正执行。',
  inputSchema: masterSchema,
  accountData: true,
  confirmation: { subject: masterSubject, otherwise: '标记为已掌握' },
  async work(args, context): Promise<ToolResult> {
    // Worked out afresh, not taken over from `masterSubject`, so a list that has changed in
    // between fails the `agreed` test and is shown again.
    const { matched, mastered, notFound, key, signature, agreed } = await wanted(args, context)
    const alreadyMastered = mastered.map(({ word }) => word)
    if (matched.length === 0) {
      // An earlier mark may still be waiting on this device, so `saved` is claimed only after its
      // delivery is confirmed.
      if (mastered.length > 0) await assertSent(mastered, context)
      return {
        saved: mastered.length > 0,
        verified: true,
        goalCompleted: mastered.length > 0 && notFound.length === 0,
        masteredCount: 0,
        alreadyMastered,
        notFound,
        summary: mastered.length > 0 ? '这些词此前都已标记为已掌握，无需重复操作' : '在待复习词库中没有找到对应的词条',
      }
    }
    if (!agreed) {
      // Stored whatever `confirmed` said, so a premature yes also counts as showing the list.
      // Showing it again moves the turn forward, and agreement must come later than that.
      preview = { key, signature, userTurn: context.userTurn, items: matched }
      return { ...listQuestion(matched, notFound), alreadyMastered, notFound }
    }
    const words = matched.map(({ word }) => word)
    // `matched` holds no word that is already marked. The marks come before the check for delivery
    // and stay if it fails; a retry then finds these words under `mastered` and only checks that
    // they were sent.
    for (const item of matched) toggleManualMaster(item, { desiredActive: true })
    await assertSent([...matched, ...mastered], context)
    return { ...DONE, masteredCount: words.length, masteredWords: words, alreadyMastered, notFound, summary: doneText(words) }
  },
})

/**
 * Serves both as the button's label and as the text that a press is compared with, so the two must
 * keep coming from here.
 */
const yesTo = ({ length }: readonly StudyItem[]) => `确认将这 ${length} 个词标记为已掌握`

function listQuestion(items: readonly StudyItem[], notFound: readonly string[]): ToolResult {
  const shown = items.map(item => {
    // Only the text for the learner is cut to this length; `candidates` keeps the full meaning.
    const meaning = meaningOf(item).slice(0, SHOWN_MEANING)
    return meaning ? `${item.word}（${meaning}）` : item.word
  })
  // Names at most ten missing texts; the result of the tool carries them all.
  const missing = notFound.length > 0 ? `\n（未匹配：${notFound.slice(0, 10).join('、')}）` : ''
  const text = `以下共 ${items.length} 个词拟标记为已掌握（斩词），请确认是否执行：\n${shown.join('、')}${missing}`
  const options = [
    { label: yesTo(items), value: '确认斩掉这些单词' },
    { label: '取消', value: '取消' },
  ]
  const candidates = items.map(item => ({ id: studyItemCacheKey(item), word: item.word, meaning: meaningOf(item) }))
  return { ...question(text, options), requiresConfirmation: true, candidates }
}

/**
 * Names the first 15 but counts all: for 20 words it says 20, lists 15 and ends with 等.
 */
const doneText = (words: readonly string[]) =>
  `已将 ${words.length} 个词标记为已掌握：${words.slice(0, 15).join('、')}${words.length > 15 ? ' 等' : ''}`

/**
 * Passed on as a function so that each call reads the current state. One word that is unsent, or
 * no longer marked, is enough to withhold success for the whole batch.
 */
async function assertSent(items: readonly StudyItem[], context: ToolContext) {
  const isSent = () => items.every(item => isManualMastered(item) && isManualMasterSynced(item))
  if (!(await sentToBackend(context, isSent))) {
    throw actionFailed('斩词已保存在本机，尚未同步到云端，请联网后重试', 'ASSISTANT_SAVE_PENDING')
  }
}
