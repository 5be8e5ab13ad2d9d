/*
 * Lets the assistant change the learner's settings and tells what they are now. updateSettings
 * completes a partly given reminder, checks every value and looks up the wanted books, so that a
 * bad name or value fails before anything is saved. It then saves in a fixed order: the books in
 * study, the prompt for complete entries, the columns of the settings row, and the reminder last.
 * Prompt, row and reminder are read back and compared; one that can't be confirmed ends the call,
 * and what was saved before it stays. The summary's texts are made before the first save, because
 * they name the old values.
 */
import { getPublishedPhraseBooks, getPublishedWordbooks } from '../../../cloud/content.ts'
import { AppError } from '../../../cloud/errors.ts'
import { getSettingsForUser } from '../../../cloud/settings.ts'
import { android } from '../../../core/host.ts'
import { unsentMark } from '../../../core/outbox.ts'
import { applyAppTheme, applyGlobalTextScale } from '../../../core/page/appearance.ts'
import { render } from '../../../core/page/render.ts'
import {
  DETAIL_READ_ALOUD_MODES,
  type FontLevel,
  GLOBAL_FONT_LEVELS,
  ITEM_STUDY_TABS,
  REVIEW_HISTORY_DAYS,
} from '../../../core/settings/choices.ts'
import {
  type DailyReminder,
  dailyReminder,
  isOpenReminderClient,
  requestBrowserReminderPermission,
  timeText,
} from '../../../core/settings/reminder-settings.ts'
import { changeSettings } from '../../../core/settings/settings.ts'
import { normalizedBookCode, type SettingName } from '../../../core/settings/table.ts'
import { APP_THEMES } from '../../../core/settings/themes.ts'
import { type ContentKind, state } from '../../../core/state.ts'
import { saveState } from '../../../core/store/save.ts'
import { isRecord } from '../../../engine/loose.ts'
import { currentBookTitle } from '../../../learning/current-book.ts'
import { completeWordbookPrompt } from '../../../library/import/import-prompts.ts'
import { setDailyReminder } from '../../../platform/reminder.ts'
import { flush } from '../../../private_library/outbox.ts'
import { configured } from '../../../private_library/requests.ts'
import { getSettings, patchSettings } from '../../../private_library/settings.ts'
import { plannedTarget, setGlobalDailyTarget } from '../../../study/plan/today.ts'
import { settingsRow } from '../../../sync/settings.ts'
import { isShortFor } from '../keys.ts'
import { finders } from '../names.ts'
import { described, freeObject, object } from '../schema.ts'
import { studyOfficialBook } from '../studying/book-source.ts'
import { actionFailed, DONE, question, run, sentToBackend, type ToolContext, type ToolResult, tool } from '../tool.ts'

// What can be changed

interface SettingChanges {
  /**
   * A code, a name or a part of a name when it comes in; updateSettings puts the book's code in
   * its place before saving.
   */
  selectedBookCode?: string
  selectedPhraseBookCode?: string
  completeWordbookPrompt?: string
  reminder?: DailyReminder
  [name: string]: unknown
}

/**
 * The message goes into the error when the value is refused; the name is what the summary calls
 * the setting.
 */
type Check = [isValid: (value: unknown) => boolean, message: string, name: string]

/**
 * Both ends are allowed. Number.isInteger refuses a number given as text, so '30' fails where 30
 * passes.
 */
const whole = (least: number, most: number) => (value: unknown) =>
  Number.isInteger(value) && Number(value) >= least && Number(value) <= most
const among = (choices: readonly unknown[]) => (value: unknown) => choices.includes(value)
const isSwitch = (value: unknown) => typeof value === 'boolean'
const isCode = (value: unknown) => typeof value === 'string' && value.trim() !== ''
const isPrompt = (value: unknown) => typeof value === 'string' && value.length <= 6000
/**
 * A list with only some of the tabs passes, even an empty one; updateSettings adds the rest. A tab
 * named twice makes the set smaller than the list and fails.
 */
const isOrder = (tabs: unknown) => Array.isArray(tabs) && new Set(tabs).size === tabs.length && tabs.every(among(ITEM_STUDY_TABS))
/**
 * Wants all three parts, so withWholeReminder has to run first. Null becomes an empty object here
 * and fails on the missing switch instead of throwing.
 */
const isReminder = (value: unknown) => {
  const { enabled, hour, minute, ...unknown } = (value ?? {}) as Record<string, unknown>
  // Of {time:"21:30"}, only what stood there before would be left.
  return isSwitch(enabled) && whole(0, 23)(hour) && whole(0, 59)(minute) && Object.keys(unknown).length === 0
}

const NO_BOOK = '指定词书不存在'
/**
 * A setting can be changed only if it stands here. Object keys are strings, so the font levels are
 * turned back into numbers: 2 is accepted, '2' is not.
 */
const CHECKS: Record<string, Check> = {
  dailyNew: [whole(1, 1000), '学习数量无效', '每日新词'],
  extraBatch: [whole(1, 200), '学习数量无效', '临时加量'],
  accent: [among(['en-US', 'en-GB']), '请选择英式或美式发音', '发音'],
  rate: [value => typeof value === 'number' && value >= 0.5 && value <= 1.5, '语速须在0.5–1.5之间', '语速'],
  excludeMastered: [isSwitch, '排除已学词设置无效', '新学排除已学词'],
  reviewHistoryDays: [among(REVIEW_HISTORY_DAYS), '复习范围设置无效', '复习历史范围'],
  studyFontLevel: [among(Object.keys(GLOBAL_FONT_LEVELS).map(Number)), '字号设置无效', '字号'],
  themeKey: [among(Object.keys(APP_THEMES)), '主题不存在', '皮肤'],
  // No other order is kept.
  sequenceMode: [among(['smart']), '词序设置无效', '词序'],
  detailReadAloudMode: [among(DETAIL_READ_ALOUD_MODES), '朗读方式无效', '朗读方式'],
  itemStudyTabOrder: [isOrder, '词条资料顺序无效', '词条资料顺序'],
  wordbookPrompt: [isPrompt, '提示词不能超过6000字', '词书提示词'],
  selectedBookCode: [isCode, NO_BOOK, '正在背的词书'],
  selectedPhraseBookCode: [isCode, NO_BOOK, '正在背的词书'],
  completeWordbookPrompt: [isPrompt, '提示词不能超过6000字', '完整词条提示词'],
  reminder: [isReminder, '提醒时间无效', '每日提醒'],
}

/** Fails with the first change that can't be made. */
function validateSettings(changes: SettingChanges): void {
  const invalid = (message: string) => new AppError(message, { code: 'ASSISTANT_ACTION_FAILED', details: { allowed: SETTINGS_HELP } })
  if (Object.keys(changes).length === 0) throw invalid('设置参数无效')
  for (const [name, value] of Object.entries(changes)) {
    // Object.hasOwn keeps out names that every object inherits, such as toString, for which
    // CHECKS[name] would give something that is no check.
    if (!Object.hasOwn(CHECKS, name)) throw invalid(`不支持的设置：${name}`)
    const [isValid, message] = CHECKS[name]
    if (!isValid(value)) throw invalid(message)
  }
}

// What is told of it

const ACCENTS: Record<string, string> = { 'en-US': '美式', 'en-GB': '英式' }
const themes: Record<string, { name: string }> = APP_THEMES

/** Whoever switches the reminder off doesn't have to know its time, who names a time wants to be reminded then, and “9点” is on the hour. */
function withWholeReminder(changes: SettingChanges): SettingChanges {
  // What was given comes last and wins; the gaps are filled from the reminder as it stands. With
  // 21:30 switched off, {hour: 9} becomes 9:00 switched on, and {enabled: false} stays off at
  // 21:30. A minute alone keeps the hour and the switch. What isn't a record is passed on
  // unchanged, for validateSettings to refuse.
  const given: Partial<DailyReminder> | undefined = changes.reminder
  if (!isRecord(given)) return changes
  const { enabled, hour, minute } = dailyReminder()
  const timed = given.hour !== undefined
  return { ...changes, reminder: { enabled: enabled || timed, hour, minute: timed ? 0 : minute, ...given } }
}

/** Empty for what no short text tells. */
function shownValue(name: string, value: unknown): string {
  if (name === 'reminder') {
    const reminder = value as DailyReminder
    return reminder.enabled ? timeText(reminder) : '关'
  }
  if (name === 'themeKey') return themes[String(value)]?.name ?? ''
  if (name === 'studyFontLevel') return GLOBAL_FONT_LEVELS[value as FontLevel]?.label ?? ''
  if (name === 'accent') return ACCENTS[String(value)] ?? ''
  // 0 stands for no limit, so it must not be shown as a number of days.
  if (name === 'reviewHistoryDays') return value ? `${value}天` : '不限'
  if (typeof value === 'boolean') return value ? '开' : '关'
  return typeof value === 'number' ? String(value) : ''
}

/** With what stood there, so that the user can put it back. */
function changeText(name: string, value: unknown, before: unknown): string {
  // The old value is told only if both have a short text and they differ. Daily words from 20 to
  // 30 give 每日新词由20改为30; from 30 to 30 only 每日新词改为30. For a prompt or a tab order both texts are
  // empty and just the name is left.
  const [then, now] = [before, value].map(each => shownValue(name, each))
  return `${CHECKS[name][2]}${then && now && then !== now ? `由${then}` : ''}${now && `改为${now}`}`
}

/** As they are now: “读慢点” doesn't say how slow that is. */
export function currentSettings() {
  // The prompts and the book codes are left out; the reminder is read through dailyReminder,
  // because it isn't taken from state.settings.
  const { dailyNew, extraBatch, accent, rate, excludeMastered, reviewHistoryDays, studyFontLevel, themeKey } = state.settings
  const { detailReadAloudMode, itemStudyTabOrder } = state.settings
  const { enabled, hour, minute } = dailyReminder()
  const shown = { studyFontLevel, themeKey, detailReadAloudMode, itemStudyTabOrder, reminder: { enabled, hour, minute } }
  return { dailyNew, extraBatch, accent, rate, excludeMastered, reviewHistoryDays, ...shown }
}

// Changing it

const pending = (message: string) => actionFailed(message, 'ASSISTANT_SAVE_PENDING')

/**
 * Serves twice: as the description of the tool's input, and as the allowed values in the error of
 * validateSettings. Themes, read-aloud modes and tabs come from the same constants as the checks;
 * the ranges and the other choices are typed by hand and must be kept equal to CHECKS.
 */
const SETTINGS_HELP = [
  'dailyNew 1-1000（今天和以后每天，不能只改今天）；extraBatch 1-200（首页“再学”一次加几个，本身不加词）；accent en-US/en-GB；rate 0.5-1.5；excludeMastered 布尔；reviewHistoryDays 0(不限)/7/14/30/60',
  'studyFontLevel 1小/2标准/3大',
  `themeKey ${Object.entries(APP_THEMES)
    .map(([key, { name }]) => key + name)
    .join('/')}`,
  `detailReadAloudMode ${DETAIL_READ_ALOUD_MODES.join('/')}；itemStudyTabOrder [${ITEM_STUDY_TABS}]`,
  'wordbookPrompt、completeWordbookPrompt 文字；selectedBookCode、selectedPhraseBookCode 官方词书名或code（一次只背一本，单词和词组也不能一起背）；reminder {enabled,hour,minute}，不改的可省略',
].join('；')

/**
 * An empty prompt counts too, so clearing one also needs the user's confirmation; only a prompt
 * that wasn't given is dropped.
 */
const promptsIn = ({ wordbookPrompt, completeWordbookPrompt }: Record<string, unknown>) =>
  [wordbookPrompt, completeWordbookPrompt].filter(prompt => prompt !== undefined).map(String)

/** Changes the learner's settings, and finds each of them again where it is kept. */
export const updateSettings = tool({
  name: 'update_settings',
  title: '修改设置',
  description: '修改本人原有学习、发音、显示和提醒设置，使用原保存流程。',
  inputSchema: object({ changes: described(freeObject, SETTINGS_HELP) }, ['changes']),
  stages: ['校验设置值', '调用原保存流程', '读取保存结果'],
  accountData: true,
  // They become part of later instructions.
  confirmation: {
    when: ({ changes }) => promptsIn(changes).length > 0,
    texts: ({ changes }) => promptsIn(changes),
    subject: async ({ changes }) => `生成词书的提示词改为：${promptsIn(changes).join('\n') || '（空）'}`,
    otherwise: '修改设置',
  },
  async work({ changes: given }: { changes: SettingChanges }, context): Promise<ToolResult> {
    // A copy, because the tab order and the book codes are replaced in it below and the caller's
    // object should stay as it was.
    const changes = { ...withWholeReminder(given) }
    validateSettings(changes)
    // Who wants one of them first leaves the others as they stand.
    const order = changes.itemStudyTabOrder as string[] | undefined
    // A set keeps the place where a value first came in. With a, b, c, d in use, a wish for [c]
    // gives c, a, b, d.
    if (order) changes.itemStudyTabOrder = [...new Set([...order, ...state.settings.itemStudyTabOrder])]
    const books: Record<string, OfficialBook> = {}
    // Both books are found before either is put in study, so an unknown second name can't leave
    // the first one already changed.
    for (const [field, kind] of Object.entries(BOOK_FIELDS)) {
      if (changes[field]) books[field] = await officialBook(kind, String(changes[field]), context)
    }
    for (const [field, { code }] of Object.entries(books)) changes[field] = code
    // Has to be taken before the saving below, or the old values in the summary would be the new
    // ones. The same holds for currentBookTitle in the next step.
    const before: Record<string, unknown> = { ...state.settings, reminder: dailyReminder() }
    const told = Object.entries(changes).map(([name, value]) =>
      books[name] ? `${CHECKS[name][2]}由${currentBookTitle()}改为${books[name].name}` : changeText(name, value, before[name]),
    )
    // selectedBookCode stays in regular on purpose of this split: saveRegular writes it with the
    // other columns and reads it back. The three taken out here are saved in their own ways.
    const { selectedPhraseBookCode, completeWordbookPrompt: prompt, reminder, ...regular } = changes
    const { selectedBookCode } = changes
    // Both can be chosen; the phrase book is then the one in study.
    if (selectedBookCode) await run(context, () => studyOfficialBook('word', selectedBookCode))
    if (selectedPhraseBookCode) await run(context, () => studyOfficialBook('phrase', selectedPhraseBookCode))
    // Compared with undefined, so that an empty prompt is saved as well.
    if (prompt !== undefined) await saveCompletePrompt(prompt, context)
    await saveRegular(regular, context)
    if (reminder) {
      // told was made from the entries of changes and no key has been added since, so both lists
      // run in the same order and the index finds the reminder's text.
      const others = told.filter((_, i) => Object.keys(changes)[i] !== 'reminder')
      const saved = await saveReminder(reminder, context, others.length ? `已保存：${others.join('、')}。` : '')
      // Without permission for notifications the result is a question to the user, which is passed
      // on as it is instead of the summary.
      if (!saved.saved) return saved
    }
    // The target in force can differ from the one just saved; then the summary says which number
    // counts for the book in study.
    const byTeacher = changes.dailyNew !== undefined && plannedTarget() !== changes.dailyNew
    const today = byTeacher ? `；正在背的词书按老师的任务，每天${plannedTarget()}个` : ''
    return { ...DONE, changes, summary: `设置已保存：${told.join('、')}${today}` }
  },
})

interface OfficialBook {
  id: string
  code: string
  name: string
}
const BOOK_FIELDS: Record<string, ContentKind> = { selectedBookCode: 'word', selectedPhraseBookCode: 'phrase' }

/** The one that is meant by its code, its name or a part of it: 雅思. */
async function officialBook(kind: ContentKind, wanted: string, context: ToolContext): Promise<OfficialBook> {
  // An exact code or name goes before a partial match, so a book whose whole name is also part of
  // another's can still be chosen. A partial match counts only if it is the only one. With two,
  // the error lists those two; with none, it lists all books.
  const books = await run<OfficialBook[]>(context, kind === 'phrase' ? getPublishedPhraseBooks : getPublishedWordbooks)
  const code = kind === 'phrase' ? wanted.trim() : normalizedBookCode(wanted)
  const exact = books.find(book => [book.code, book.name].includes(code))
  const alike = books.filter(({ name }) => isShortFor(code, name))
  const book = exact ?? (alike.length === 1 ? alike[0] : null)
  if (book) return book
  const names = (alike.length ? alike : books).map(({ name }) => name).join('、')
  throw actionFailed(`${NO_BOOK}，可选：${names}`)
}

// Gives the id, where the settings keep the code, and looks among word books only.
finders.official = async (context, name) => (await officialBook('word', name, context)).id

async function saveCompletePrompt(typed: string, context: ToolContext) {
  // Checked before the patch, so that nothing is written where it could not be sent.
  if (!configured()) throw actionFailed('提示词同步暂不可用')
  const wanted = completeWordbookPrompt(typed)
  await run(context, () => patchSettings({ rich_wordbook_prompt: wanted }))
  // A failed flush becomes null and is told as pending, since the patch has already been made by
  // then.
  const sent = await run(context, () => flush().catch(() => null))
  if (!sent) throw pending('完整词条提示词尚未同步到云端，请联网后重试')
  const { rich_wordbook_prompt: kept } = await run(context, () => getSettings({ requireOnline: true }))
  // Compared with the prompt as completeWordbookPrompt returned it, not with what was typed,
  // because that is what was sent.
  if (kept !== wanted) throw pending('完整词条提示词尚未确认保存')
}

/** Those that are columns of one row in the backend. */
async function saveRegular(changes: Partial<Record<SettingName, unknown>>, context: ToolContext) {
  const names = Object.keys(changes) as SettingName[]
  // If only the reminder, the phrase book or the complete prompt changes, nothing is left for the
  // row, and neither drawing nor sending is needed.
  if (names.length === 0) return
  const { dailyNew, ...others } = changes
  // The daily number has its own setter and is kept out of changeSettings. Everything is applied,
  // saved and drawn here before the backend is asked, so a pending error below leaves the new
  // settings in use on this device.
  if (dailyNew !== undefined) setGlobalDailyTarget(dailyNew)
  changeSettings(others)
  applyGlobalTextScale()
  applyAppTheme()
  saveState()
  render()
  // As they are now: what another device sends meanwhile may take their place.
  const expected = names.map(name => {
    // One row per setting, so that a difference can be told by the setting's name. The clocks and
    // updated_at are left out of the comparison.
    const { changes: clocks, updated_at, ...columns } = settingsRow([name])
    return { name, columns }
  })
  // Reading back makes sense only once none of these settings is marked as unsent.
  if (!(await sentToBackend(context, () => names.every(name => unsentMark('settings', name) === undefined)))) {
    throw pending('设置已保留在本机，云端保存尚未确认')
  }
  const { identity: sessionIdentity, signal } = context
  const stored = await run(context, () => getSettingsForUser(sessionIdentity.userId, { sessionIdentity, signal }))
  // Compared as JSON, since a list such as the tab order comes back as another array. If there is
  // no stored row, each column with a value counts as lost.
  const isStored = ([column, value]: [string, unknown]) => JSON.stringify(stored?.[column]) === JSON.stringify(value)
  const lost = expected.find(({ columns }) => !Object.entries(columns).every(isStored))
  if (lost) throw pending(`设置尚未确认：${lost.name}`)
}

/** Sets the reminder of this device, as its page does. What else is saved by now is told where the reminder isn't. */
async function saveReminder(wanted: DailyReminder, context: ToolContext, others: string): Promise<ToolResult> {
  // Only a client that passes this test is asked for permission, and only to switch the reminder
  // on; switching it off needs none. Any other client needs the Android interface.
  if (!isOpenReminderClient()) {
    if (!android()?.setDailyReminder) throw actionFailed(`${others}当前设备没有提醒接口`)
  } else if (wanted.enabled && !(await run(context, requestBrowserReminderPermission))) {
    return { ...question(`${others}每日提醒还没有开启，请在系统或浏览器中允许通知后继续。`), saved: false }
  }
  // A truthy result is taken as failure here, so the condition must not be turned round.
  if (await run(context, () => setDailyReminder(wanted))) throw actionFailed(`${others}提醒保存失败`)
  // Read again after saving: the reminder counts as saved only if switch, hour and minute are all
  // as wanted.
  const kept = dailyReminder()
  if (kept.enabled !== wanted.enabled || kept.hour !== wanted.hour || kept.minute !== wanted.minute)
    throw actionFailed(`${others}提醒保存尚未确认`)
  return { saved: true, verified: true }
}
