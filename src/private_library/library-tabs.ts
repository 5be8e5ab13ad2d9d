/*
 * Draws the two tabs above what a learner keeps, and answers a click on one by storing the choice
 * in the shared state, saving it and drawing the page again.
 */
import type { Command } from '../core/commands.ts'
import { html, type Markup } from '../core/markup.ts'
import { render } from '../core/page/render.ts'
import { state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'

/** The two halves of what a learner keeps. */

type Tab = typeof state.ui.favoriteLibraryTab
const TABS: [Tab, string][] = [
  ['words', '单词本'],
  ['articles', '文章收藏'],
]

export const favoriteLibraryTabs = (active: Tab): Markup =>
  html`<div class="tabs" role="tablist" aria-label="收藏类型">${TABS.map(
    ([tab, name]) =>
      html`<button type="button" role="tab" data-favorite-library-tab="${tab}" aria-selected="${String(tab === active)}" ${tab !== active && html`tabindex="-1"`}>${name}</button>`,
  )}</div>`

export const libraryTabCommands: Command[] = [
  {
    on: '[data-favorite-library-tab]',
    run({ dataset }) {
      // Any value other than 'articles' becomes 'words', so the state only ever gets a known tab.
      state.ui.favoriteLibraryTab = dataset.favoriteLibraryTab === 'articles' ? 'articles' : 'words'
      saveState()
      render()
    },
  },
]
