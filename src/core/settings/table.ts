import { type Loose, textOf } from '../../engine/loose.ts'
import {
  DEFAULT_WORDBOOK_PROMPT,
  DETAIL_READ_ALOUD_MODES,
  type DetailReadAloudMode,
  type FontLevel,
  HOME_SHORTCUT_IDS,
  type HomeShortcutId,
  ITEM_STUDY_TABS,
  type ItemStudyTab,
  REVIEW_HISTORY_DAYS,
  type ReviewHistoryDays,
} from './choices.ts'
import { APP_THEMES, type ThemeKey } from './themes.ts'

export interface Setting<Value> {
  default: Value
  /** The valid value in whatever was typed or stored, or nothing. `copy`: all that was stored with it. */
  check(value: unknown, copy: Loose): Value | null | undefined
  /** Its column in the backend. A setting without one stays on the device. */
  column?: string
  /** Where the backend spells it differently. */
  toRow?(value: Value): Loose
  fromRow?(row: Loose): unknown
}
const setting = <Value>(row: Setting<Value>) => row
/** Tells today's copies from older ones. */
const fixed = <Value>(value: Value) => setting({ default: value, check: () => value })

const oneOf =
  <Value>(choices: readonly Value[]) =>
  (value: unknown) =>
    choices.find(choice => choice === value)
const positive = (value: unknown) => (Number(value) > 0 && Number.isFinite(Number(value)) ? Number(value) : null)
/** The nearest number of a scale that has so many steps between 0 and 1. */
const inSteps = (least: number, most: number, steps: number) => (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) ? Math.min(most, Math.max(least, Math.round(value * steps) / steps)) : null
/** The known ones in the order given, then those that are missing. */
const ordered =
  <Name extends string>(known: readonly Name[]) =>
  (order: unknown): Name[] => {
    const first = Array.isArray(order) ? order.filter((name): name is Name => known.includes(name)) : []
    return [...new Set([...first, ...known])]
  }

/** Older codes of official books, as they still stand in saved copies and backend rows. */
export const BOOK_CODE_ALIASES: Readonly<Record<string, string>> = {
  zhongkao_2025: 'zhongkao',
  gaokao_2027: 'gaokao',
  cet4_2025: 'cet4',
  postgrad_2027: 'postgrad',
  ielts_vocabulary_bible: 'ielts',
}

/** A book code in its present form; empty when there is none. */
export function normalizedBookCode(code: unknown): string {
  const name = textOf(code)
  return Object.hasOwn(BOOK_CODE_ALIASES, name) ? BOOK_CODE_ALIASES[name] : name
}

/** The older scale had two steps: normal and large. */
function fontLevel(level: unknown, scaleVersion: unknown): FontLevel {
  const step = Number(level ?? 2)
  if (step >= 3) return 3
  return step <= 1 && Number(scaleVersion) >= 2 ? 1 : 2
}

/** Every setting of the learner, with all that is known of it. */
export const SETTINGS = {
  accent: setting<'en-US' | 'en-GB'>({
    default: 'en-US',
    check: oneOf(['en-US', 'en-GB']),
    column: 'preferred_accent',
    toRow: accent => ({ preferred_accent: accent === 'en-GB' ? 'uk' : 'us' }),
    fromRow: row => (row.preferred_accent === 'uk' ? 'en-GB' : 'en-US'),
  }),
  rate: setting({ default: 0.9, check: positive, column: 'speech_rate' }),
  excludeMastered: setting({ default: true, check: oneOf([true, false]), column: 'exclude_mastered' }),
  /** New items a day. */
  dailyNew: setting({ default: 30, check: positive, column: 'daily_new_words' }),
  extraBatch: setting({ default: 10, check: positive, column: 'extra_batch_size' }),
  reviewHistoryDays: setting<ReviewHistoryDays>({
    default: 60,
    check: days => oneOf(REVIEW_HISTORY_DAYS)(Number(days ?? 60)),
    column: 'review_history_days',
    toRow: days => ({ review_history_days: days || null }),
    fromRow: row => row.review_history_days ?? 0,
  }),
  studyFontLevel: setting<FontLevel>({
    default: 2,
    check: (level, copy) => fontLevel(level, copy.fontScaleVersion),
    column: 'study_font_level',
    toRow: level => ({ study_font_level: level, font_scale_version: 2 }),
    fromRow: row => fontLevel(row.study_font_level, row.font_scale_version),
  }),
  fontScaleVersion: fixed(2),
  themeKey: setting<ThemeKey>({ default: 'clear-blue', check: oneOf(Object.keys(APP_THEMES) as ThemeKey[]), column: 'theme_key' }),
  themeVersion: fixed(1),
  selectedBookCode: setting({ default: 'ielts', check: code => normalizedBookCode(code) || null, column: 'selected_book_code' }),
  /** The user's word book that was opened last, as `wordbookKey` names it; empty when an official one was. */
  wordbookInStudy: setting({
    default: '',
    check: key => (typeof key === 'string' ? key : null),
    column: 'wordbook_in_study',
    toRow: key => ({ wordbook_in_study: key || null }),
    fromRow: row => row.wordbook_in_study ?? '',
  }),
  sequenceMode: fixed('smart'),
  wordbookPrompt: setting({
    default: DEFAULT_WORDBOOK_PROMPT,
    check: prompt => (typeof prompt === 'string' && prompt.trim()) || null,
    column: 'wordbook_prompt',
  }),
  itemStudyTabOrder: setting<ItemStudyTab[]>({
    default: [...ITEM_STUDY_TABS],
    check: ordered(ITEM_STUDY_TABS),
    column: 'item_study_tab_order',
  }),
  detailReadAloudMode: setting<DetailReadAloudMode>({
    default: 'word',
    check: oneOf(DETAIL_READ_ALOUD_MODES),
    column: 'detail_read_aloud_mode',
  }),
  homeShortcutOrder: setting<HomeShortcutId[]>({
    default: [...HOME_SHORTCUT_IDS],
    check: ordered(HOME_SHORTCUT_IDS),
    column: 'home_shortcut_order',
  }),
  /** How fast texts are read aloud, and how large they are written. */
  articleReadingRate: setting({ default: 1, check: inSteps(0.6, 1.3, 10) }),
  articleReadingFontScale: setting({ default: 1, check: inSteps(0.85, 1.35, 20) }),
}

export type SettingName = keyof typeof SETTINGS
type Values = { [Name in SettingName]: (typeof SETTINGS)[Name]['default'] }
export interface Settings extends Values {
  /** When each was last changed, on any device. */
  changedAt: Partial<Record<SettingName, number>>
}

export const SETTING_NAMES = Object.keys(SETTINGS) as SettingName[]
export const rowOf = (name: SettingName) => SETTINGS[name] as Setting<unknown>

/** The setting's valid value in a copy of any age. */
export const settingFrom = (name: SettingName, copy: Loose): unknown => {
  const row = rowOf(name)
  return row.check(copy[name], copy) ?? row.default
}

/** Settings from a saved copy of any age, or the defaults. */
export function settingsFrom(saved: Loose = {}): Settings {
  const values = Object.fromEntries(SETTING_NAMES.map(name => [name, settingFrom(name, saved)])) as unknown as Values
  // Older copies have one clock for all.
  const known = SETTING_NAMES.filter(name => Boolean(saved[name]) || saved[name] === false)
  const clocks = saved.changedAt ?? Object.fromEntries(known.map(name => [name, Number(saved.updatedAt) || 1]))
  return { ...values, changedAt: { ...(clocks as Settings['changedAt']) } }
}

/** Of two copies of the settings, what was changed last. */
export function laterSettings(mine: Settings, others: Settings): Settings {
  const later = SETTING_NAMES.filter(name => (others.changedAt[name] ?? 0) > (mine.changedAt[name] ?? 0))
  const taken = Object.fromEntries(later.map(name => [name, others[name]]))
  const clocks = Object.fromEntries(later.map(name => [name, others.changedAt[name]]))
  return { ...mine, ...taken, changedAt: { ...mine.changedAt, ...clocks } }
}
