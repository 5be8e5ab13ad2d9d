/*
 * Draws the display settings and the theme page, and carries out what is pressed there. A theme
 * that is pressed is only tried on: `tryOn` colours the page and keeps the key in `draft`, while
 * the settings stay as they are until `saveTheme` writes them. A font level has no preview and is
 * saved at once.
 */
import type { Command } from '../commands.ts'
import { drawPage, html } from '../markup.ts'
import { GLOBAL_FONT_LEVELS } from '../settings/choices.ts'
import { saveStudyPreferenceChanges } from '../settings/settings.ts'
import { APP_THEMES, type ThemeKey } from '../settings/themes.ts'
import { onAccountSwitch, state } from '../state.ts'
import { applyAppTheme, applyGlobalTextScale } from './appearance.ts'
import { titleMarkup, toast } from './display.ts'
import { icon } from './icons.ts'
import { handleNavigationBack, navigateTo } from './navigate.ts'
import { render } from './render.ts'

/** The theme that is being tried on. */
let draft: ThemeKey | null = null
// A theme tried on under one account must not show up as the choice of the next.
onAccountSwitch(() => {
  draft = null
})

/**
 * The theme being tried on goes before the saved one; with no draft, the saved one counts.
 */
const chosen = () => draft ?? state.settings.themeKey

export function renderDisplay() {
  // The saved theme is named here, not the draft.
  const { themeKey, studyFontLevel } = state.settings
  const levels = Object.entries(GLOBAL_FONT_LEVELS)
  drawPage(html`${titleMarkup('显示设置')}
    <div class="list">
      <button class="row" type="button" data-route="theme-settings">
        <span class="label">界面皮肤</span><span class="value">${APP_THEMES[themeKey].name}</span>${icon('next', 'small')}
      </button>
      <div class="row">
        <span class="label" id="fontLevelLabel">全局字号</span>
        <div class="segmented" role="radiogroup" aria-labelledby="fontLevelLabel">
          ${levels.map(
            ([level, { label }]) =>
              html`<button type="button" role="radio" aria-checked="${String(level === String(studyFontLevel))}" data-font-level="${level}">${label}</button>`,
          )}
        </div>
      </div>
    </div>`)
}

/**
 * Draws the theme page and colours the document again on each drawing. The key that
 * `applyAppTheme` returns decides which option is checked, so the mark and the colours can't
 * differ.
 */
export function renderTheme() {
  // Settings that have come meanwhile have put the saved one back.
  const selected = applyAppTheme(chosen())
  drawPage(html`<header class="page-head"><h1 class="page-title">界面皮肤</h1><p>选择后可直接预览</p></header>
    <div class="theme-grid" role="radiogroup" aria-label="界面皮肤">
      ${Object.entries(APP_THEMES).map(
        ([key, { name, description }]) => html`<button class="theme-option" type="button" role="radio"
            aria-checked="${String(key === selected)}" data-theme-option="${key}">
          <span class="mini" data-theme="${key}" aria-hidden="true"><span lang="en">isle</span><span class="swatches"><i></i><i></i><i></i></span></span>
          <b>${name}</b><small>${description}</small>${icon('check', 'small')}
        </button>`,
      )}
    </div>
    <div class="theme-actions">
      <button class="button secondary" type="button" data-action="cancel-theme">取消</button>
      <button class="button primary" type="button" data-action="save-theme">保存皮肤</button>
      <button class="button text" type="button" data-action="reset-theme">${icon('undo', 'small')}恢复默认</button>
    </div>`)
}

/**
 * The draft keeps the key that was really applied, not the raw value from the button's attribute.
 * Drawing again moves the check mark.
 */
function tryOn(theme: unknown) {
  draft = applyAppTheme(theme)
  render()
}

/** Leaving the theme page without saving ends the preview. */
export function cancelPreview() {
  // `applyAppTheme` without an argument goes by the saved settings and never looks at the draft.
  // Clearing the draft keeps a later `renderTheme` from bringing the preview back.
  draft = null
  applyAppTheme()
}

/**
 * The key is taken before the draft is cleared; the other way round, `chosen` would give the old
 * saved theme and the choice would be lost.
 */
function saveTheme() {
  const key = applyAppTheme(chosen())
  draft = null
  saveStudyPreferenceChanges({ themeKey: key })
  toast(`已应用${APP_THEMES[key].name}`)
  navigateTo('display-settings', { recordParent: false })
}

/**
 * `applyGlobalTextScale` takes no level but reads it from `state.settings`, so the saving has to
 * come first. The level arrives as the text of a data attribute, which is why `renderDisplay`
 * compares levels as strings.
 */
function setFontLevel(studyFontLevel: unknown) {
  saveStudyPreferenceChanges({ studyFontLevel })
  applyGlobalTextScale()
  render()
}

/**
 * Going back to the default is a preview as well: it tries on `clear-blue`, and nothing is kept
 * until it is saved.
 */
export const displayCommands: Command[] = [
  { on: '[data-theme-option]', run: option => tryOn(option.dataset.themeOption) },
  { on: '[data-action="save-theme"]', run: saveTheme },
  { on: '[data-action="reset-theme"]', run: () => tryOn('clear-blue') },
  { on: '[data-action="cancel-theme"]', run: () => handleNavigationBack('ui') },
  { on: 'button[data-font-level]', run: button => setFontLevel(button.dataset.fontLevel) },
]
