/*
 * Brings stored settings of uncertain age and shape into the present form, and passes on changes
 * to the live ones. normalizeSettings sends the fields that need it through the small normalizers,
 * which also serve other callers one value at a time. saveStudyPreferenceChanges works on
 * `state.settings` after the caller has changed it.
 */
import { clockAfter } from '../engine/study-day.ts'
import {
  APP_THEMES,
  DETAIL_READ_ALOUD_MODES,
  type DetailReadAloudMode,
  type FontLevel,
  HOME_SHORTCUT_IDS,
  type HomeShortcutId,
  ITEM_STUDY_TABS,
  type ItemStudyTab,
  REVIEW_HISTORY_DAYS,
  type ReviewHistoryDays,
  type ThemeKey,
} from './choices.ts'
import { features } from './features.ts'
import { markUnsent } from './outbox.ts'
import { defaultState, type Settings, state } from './state.ts'
import { saveState } from './store/save.ts'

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
  // Codes without an alias pass through trimmed, so an unknown book keeps its code.
  const name = String(code ?? '').trim()
  return Object.hasOwn(BOOK_CODE_ALIASES, name) ? BOOK_CODE_ALIASES[name] : name
}

/**
 * The comparison is strict, so callers convert first. A chosen 0 survives, because `??` replaces
 * only null and undefined.
 */
const chosen = <T>(choices: readonly T[], value: unknown, fallback: T): T => choices.find(choice => choice === value) ?? fallback

/** The known ones in the order given, then those that are missing. */
function ordered<T extends string>(known: readonly T[], order: unknown): T[] {
  const first = Array.isArray(order) ? order.filter((name): name is T => known.includes(name)) : []
  // A Set keeps the first place of each name, which drops duplicates: known a, b, c with the order
  // c, x, c gives c, a, b.
  return [...new Set([...first, ...known])]
}

export const normalizedItemStudyTabOrder = (order: unknown): ItemStudyTab[] => ordered(ITEM_STUDY_TABS, order)
export const normalizedHomeShortcutOrder = (order: unknown): HomeShortcutId[] => ordered(HOME_SHORTCUT_IDS, order)
export const normalizedDetailReadAloudMode = (mode: unknown): DetailReadAloudMode => chosen(DETAIL_READ_ALOUD_MODES, mode, 'word')
export const normalizedReviewHistoryDays = (days: unknown): ReviewHistoryDays => chosen(REVIEW_HISTORY_DAYS, Number(days ?? 60), 60)
export const normalizedThemeKey = (key: unknown): ThemeKey => (Object.hasOwn(APP_THEMES, String(key)) ? (key as ThemeKey) : 'clear-blue')

/** The older scale had two steps: normal and large. */
export function normalizedFontLevel(level: unknown, scaleVersion: unknown = 2): FontLevel {
  // Level 1 is kept only from scale version 2 on; from version 1 it becomes 2. A value that isn't
  // a number fails both comparisons and ends at 2.
  const step = Number(level ?? 2)
  if (step >= 3) return 3
  return step <= 1 && Number(scaleVersion) >= 2 ? 1 : 2
}

/** Settings from a saved copy of any age. */
export function normalizeSettings(saved: Partial<Record<keyof Settings, unknown>>): Settings {
  const defaults = defaultState().settings
  const number = (name: 'rate' | 'dailyNew' | 'extraBatch' | 'homeShortcutOrderPending' | 'updatedAt') => {
    const value = Number(saved[name] ?? defaults[name])
    // Numeric text is converted, while NaN and infinities give way to the default. No range is
    // enforced here.
    return Number.isFinite(value) ? value : defaults[name]
  }
  // Later entries win: saved values cover the defaults, and the named fields cover both. A copy
  // without `fontScaleVersion` counts as version 1, so its level 1 becomes 2. The result is marked
  // as version 2; otherwise a level 1 chosen later would be raised again at the next load.
  return {
    ...defaults,
    ...saved,
    accent: saved.accent === 'en-GB' ? 'en-GB' : 'en-US',
    rate: number('rate'),
    excludeMastered: saved.excludeMastered !== false,
    dailyNew: number('dailyNew'),
    extraBatch: number('extraBatch'),
    reviewHistoryDays: normalizedReviewHistoryDays(saved.reviewHistoryDays),
    studyFontLevel: normalizedFontLevel(saved.studyFontLevel, saved.fontScaleVersion ?? 1),
    fontScaleVersion: 2,
    themeKey: normalizedThemeKey(saved.themeKey),
    themeVersion: 1,
    selectedBookCode: normalizedBookCode(saved.selectedBookCode) || defaults.selectedBookCode,
    sequenceMode: 'smart',
    wordbookPrompt: typeof saved.wordbookPrompt === 'string' ? saved.wordbookPrompt : defaults.wordbookPrompt,
    itemStudyTabOrder: normalizedItemStudyTabOrder(saved.itemStudyTabOrder),
    detailReadAloudMode: normalizedDetailReadAloudMode(saved.detailReadAloudMode),
    homeShortcutOrder: normalizedHomeShortcutOrder(saved.homeShortcutOrder),
    homeShortcutOrderPending: number('homeShortcutOrderPending'),
    updatedAt: number('updatedAt'),
  }
}

/** Call it after changing a setting: the change is stamped, saved and sent, and the study screen shows it. */
export function saveStudyPreferenceChanges() {
  // The stamp comes first, since both the unsent mark and the saved copy have to carry the new
  // time.
  state.settings.updatedAt = clockAfter(state.settings.updatedAt)
  markUnsent('settings', 'all', state.settings.updatedAt)
  saveState()
  if (state.route === 'study') features.pages.study.draw()
}
