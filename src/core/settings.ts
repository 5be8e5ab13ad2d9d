import type { DetailReadAloudMode, FontLevel, HomeShortcutId, ItemStudyTab, ReviewHistoryDays, ThemeKey } from './choices.ts'
import type { Settings } from './state.ts'

/** Older codes of official books. */
export const BOOK_CODE_ALIASES: Record<string, string> = {
  zhongkao_2025: 'zhongkao',
  gaokao_2027: 'gaokao',
  cet4_2025: 'cet4',
  postgrad_2027: 'postgrad',
  ielts_vocabulary_bible: 'ielts',
}
/** A stored or remote book code in its present form. */
export const currentCode = (code: unknown): string =>
  typeof code === 'string' && Object.hasOwn(BOOK_CODE_ALIASES, code) ? BOOK_CODE_ALIASES[code] : String(code ?? '')

export declare function normalizedItemStudyTabOrder(order: unknown): ItemStudyTab[]
export declare function normalizedHomeShortcutOrder(order: unknown): HomeShortcutId[]
export declare function normalizedDetailReadAloudMode(mode: unknown): DetailReadAloudMode
export declare function normalizedReviewHistoryDays(days: unknown): ReviewHistoryDays
export declare function normalizedThemeKey(key: unknown): ThemeKey
export declare function normalizedFontLevel(level: unknown, scaleVersion?: unknown): FontLevel
/** Settings of any stored form in their present one. */
export declare function normalizeSettings(saved: unknown): Settings
/** Call it after changing a setting: it is stamped, saved and sent. */
export declare function saveStudyPreferenceChanges(): void
