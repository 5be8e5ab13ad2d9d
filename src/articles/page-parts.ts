import { html, type Markup } from '../core/markup.ts'
import { icon } from '../core/page/room-icons.ts'
import type { LocalArticle, SourceType } from './article.ts'
import type { ClassicBookEntry } from './reading/classic-books.ts'

/** What the library and the reading page share. */

export const SOURCES: Record<SourceType, string> = {
  ai: 'AI 记忆文章',
  curated: '精选文章',
  imported: '已获授权文章',
  manual: '自建文章',
}

/** Short facts in a line that breaks between them. */
export function factsMarkup(facts: readonly (string | false)[]): Markup {
  const known = facts.flatMap(fact => (fact ? fact.split(' · ') : []))
  return html`${known.map((fact, i) => html`<span>${fact}${i < known.length - 1 && ' ·'}</span> `)}`
}

export const coverMarkup = ({ id, title, titleEn }: Pick<ClassicBookEntry, 'id' | 'title' | 'titleEn'>): Markup =>
  html`<i class="classic" data-book="${id}" data-letter="${title[0]}"><span lang="en">${titleEn}</span></i>`

/** The star, as a sign in the library or in words under a text. */
export const starMarkup = ({ id, favorite }: LocalArticle): Markup =>
  html`<button class="icon-button" type="button" data-toggle-local-article-favorite="${id}" aria-pressed="${String(favorite)}"
    aria-label="${favorite ? '取消收藏' : '收藏文章'}">${icon('star')}</button>`

export const articleActionsMarkup = ({ id, favorite }: LocalArticle): Markup =>
  html`<div class="pager"><button class="button text" type="button" data-toggle-local-article-favorite="${id}" aria-pressed="${String(favorite)}">
      ${icon('star', 'small')}${favorite ? '已收藏' : '收藏文章'}</button>
    <button class="button text danger" type="button" data-confirm-delete-local-article="${id}">删除文章</button></div>`
