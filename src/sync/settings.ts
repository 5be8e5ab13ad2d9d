import type { CloudSettingsRow, Remote } from '../cloud/rows.ts'
import { DEFAULT_WORDBOOK_PROMPT } from '../core/choices.ts'
import { markUnsent, waitingKeys } from '../core/outbox.ts'
import {
  normalizedBookCode,
  normalizedDetailReadAloudMode,
  normalizedFontLevel,
  normalizedHomeShortcutOrder,
  normalizedItemStudyTabOrder,
  normalizedReviewHistoryDays,
  normalizedThemeKey,
} from '../core/settings.ts'
import { type Settings, state } from '../core/state.ts'
import { progressIsWhole } from '../core/store/persist.ts'
import { applyAppTheme, applyGlobalTextScale } from '../core/themes.ts'
import { timestampOf } from '../engine/study-day.ts'
import { isoTime } from './progress-rows.ts'

/** The learner's settings as the backend gets them. */
export function cloudSettingsRow(): CloudSettingsRow {
  const { settings, library } = state
  return {
    daily_new_words: settings.dailyNew || 30,
    extra_batch_size: settings.extraBatch || 10,
    preferred_accent: settings.accent === 'en-GB' ? 'uk' : 'us',
    exclude_mastered: Boolean(settings.excludeMastered),
    speech_rate: settings.rate || 0.9,
    review_history_days: normalizedReviewHistoryDays(settings.reviewHistoryDays) || null,
    study_font_level: normalizedFontLevel(settings.studyFontLevel),
    font_scale_version: 2,
    theme_key: normalizedThemeKey(settings.themeKey),
    theme_version: 1,
    selected_book_code: library.selectedBookCode,
    sequence_mode: library.sequenceMode,
    wordbook_prompt: settings.wordbookPrompt.trim() || DEFAULT_WORDBOOK_PROMPT,
    item_study_tab_order: normalizedItemStudyTabOrder(settings.itemStudyTabOrder),
    detail_read_aloud_mode: normalizedDetailReadAloudMode(settings.detailReadAloudMode),
    home_shortcut_order: normalizedHomeShortcutOrder(settings.homeShortcutOrder),
    updated_at: isoTime(settings.updatedAt) ?? new Date().toISOString(),
  }
}

/** The settings of a row. What an older backend doesn't have stays as it is here. */
function settingsFrom(row: Remote<CloudSettingsRow>, local: Settings): Partial<Settings> {
  return {
    dailyNew: row.daily_new_words || 30,
    extraBatch: row.extra_batch_size || 10,
    accent: row.preferred_accent === 'uk' ? 'en-GB' : 'en-US',
    excludeMastered: row.exclude_mastered !== false,
    rate: Number(row.speech_rate) || 0.9,
    itemStudyTabOrder: normalizedItemStudyTabOrder(row.item_study_tab_order ?? local.itemStudyTabOrder),
    detailReadAloudMode: normalizedDetailReadAloudMode(row.detail_read_aloud_mode ?? local.detailReadAloudMode),
    ...(row.home_shortcut_order !== undefined &&
      !local.homeShortcutOrderPending && { homeShortcutOrder: normalizedHomeShortcutOrder(row.home_shortcut_order) }),
    ...(row.review_history_days !== undefined && { reviewHistoryDays: normalizedReviewHistoryDays(row.review_history_days ?? 0) }),
    ...(row.wordbook_prompt !== undefined && { wordbookPrompt: row.wordbook_prompt?.trim() || DEFAULT_WORDBOOK_PROMPT }),
    studyFontLevel: normalizedFontLevel(row.study_font_level, row.font_scale_version || 1),
    fontScaleVersion: 2,
    themeKey: normalizedThemeKey(row.theme_key || local.themeKey),
    themeVersion: 1,
    selectedBookCode: normalizedBookCode(row.selected_book_code) || local.selectedBookCode || 'ielts',
    sequenceMode: 'smart',
  }
}

/**
 * Takes over the backend's settings, unless this device's are newer: then those are sent. Not where the account is new on the device:
 * what was chosen there was changed from the defaults, which must not replace the account's own.
 */
export function mergeRemoteSettings(row: Remote<CloudSettingsRow>): void {
  const { settings, library } = state
  const remoteClock = timestampOf(row.updated_at)
  const localClock = progressIsWhole() ? settings.updatedAt || 0 : 0
  // Changed on two devices in the same moment, the version that the backend kept stands for both.
  if (remoteClock > localClock || (remoteClock === localClock && waitingKeys('settings').length === 0)) {
    const newer = { ...settings, ...settingsFrom(row, settings) }
    if (JSON.stringify(newer) !== JSON.stringify(settings)) {
      Object.assign(settings, newer)
      Object.assign(library, { selectedBookCode: settings.selectedBookCode, sequenceMode: 'smart' })
      applyGlobalTextScale()
      applyAppTheme()
    }
    // A text size of the older scale has been converted: the backend gets it as it is now.
    const converted = (row.font_scale_version || 1) < 2
    settings.updatedAt = converted ? Math.max(Date.now(), remoteClock + 1) : remoteClock
    state.pendingSync.settings = {}
    if (converted) markUnsent('settings', 'all', settings.updatedAt)
  } else if (localClock > remoteClock) markUnsent('settings', 'all', localClock)
  if (row.home_shortcut_order !== undefined && settings.homeShortcutOrderPending) {
    settings.updatedAt = Math.max(Date.now(), remoteClock + 1)
    markUnsent('settings', 'all', settings.updatedAt)
  }
}
