/*
 * Turns a list of shortcut ids into a grid of buttons, in the order given. Title and icon come
 * from the table under the id, and the attributes of a button say what it opens: the route named
 * like the id, or whatever the entry sets in its place.
 */
import { html, type Markup } from '../markup.ts'
import { type IconName, icon } from '../page/icons.ts'
import type { HomeShortcutId } from './choices.ts'

interface Shortcut {
  title: string
  icon: IconName
  /** What it does instead of opening the page of its own name. */
  opens?: Markup
}
/**
 * The Record type makes an id without an entry a type error, so the lookups need no check.
 */
const SHORTCUTS: Record<HomeShortcutId, Shortcut> = {
  'ai-assistant': { title: 'AI助手', icon: 'spark' },
  quick: { title: '快速筛词', icon: 'filter' },
  export: { title: '默写导出', icon: 'export' },
  confusion: { title: '易错辨析', icon: 'compare' },
  listening: { title: '随身听', icon: 'listen' },
  'audio-dictation': { title: '随手拼', icon: 'spell' },
  'ai-story': { title: 'AI编故事背单词', icon: 'story' },
  'knowledge-class': { title: '构词规律', icon: 'parts' },
  'grammar-learning': { title: '语法学习', icon: 'grammar' },
  'common-appendices': { title: '常用附录', icon: 'table' },
  'article-library': { title: '个人文章', icon: 'article', opens: html`data-room="articles" data-action="open-article-library"` },
}

/**
 * With quick this gives data-route="quick"; article-library brings its own attributes and gets no
 * data-route.
 */
const opening = (id: HomeShortcutId) => SHORTCUTS[id].opens ?? html`data-route="${id}"`

/** The grid of the given shortcuts. */
export const shortcutsMarkup = (shortcuts: readonly HomeShortcutId[]): Markup =>
  html`<div class="shortcut-grid" data-home-shortcuts>${shortcuts.map(id => {
    const { title, icon: name } = SHORTCUTS[id]
    return html`<button class="shortcut-card" type="button" ${opening(id)} data-shortcut-id="${id}" aria-label="${title}，长按拖动排序">
      ${icon(name)}<b>${title}</b>
    </button>`
  })}</div>`
