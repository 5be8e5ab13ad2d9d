/*
 * Draws two static pages: one with the current version and rows that lead to the legal texts, and
 * one that lists the licences by component. Neither attaches handlers: rows carry data attributes
 * or plain links that say where they lead.
 */
import { currentVersionName } from '../core/host.ts'
import { drawPage, html } from '../core/markup.ts'
import { listSection, titleMarkup } from '../core/page/display.ts'
import { icon } from '../core/page/icons.ts'
import { type LegalKind, legalTitles } from './legal-documents.ts'

/** What is told about the application itself. */

const next = icon('next', 'small')

export function renderAboutApp() {
  // The kind picks the label and also travels in `data-legal-kind`, so that whoever handles the
  // click knows which text to open.
  const legal = (kind: LegalKind) =>
    html`<button class="row" type="button" data-account-action="legal" data-legal-kind="${kind}"><span class="label">${legalTitles[kind]}</span>${next}</button>`
  drawPage(html`${titleMarkup('关于词屿')}
    <div class="list first"><div class="row"><span class="label">当前版本</span><span class="value">${currentVersionName()}</span></div></div>
    ${listSection(
      '协议与声明',
      html`${legal('terms')}${legal('privacy')}${legal('cross-border')}
        <button class="row" type="button" data-route="open-source-licenses"><span class="label">开源许可与第三方声明</span>${next}</button>`,
    )}`)
}

/**
 * Each key is also the anchor in the licence page: `android` links to
 * `licenses/index.html#android`, so renaming a key here needs the same change there.
 */
const LICENCES = {
  web: '网页组件与工具',
  android: 'Android 组件',
  windows: 'Windows 组件与源码',
  fonts: '字体许可与源码',
  content: '内容来源与署名',
}

/** The texts themselves are a page of their own, which needs no script. */
export function renderOpenSourceLicenses() {
  const links = Object.entries(LICENCES).map(
    ([part, label]) => html`<a class="row" href="licenses/index.html#${part}"><span class="label">${label}</span>${next}</a>`,
  )
  drawPage(html`${titleMarkup('开源许可与第三方声明')}${listSection('组件许可', html`${links}`)}
    <section><div class="section-head"><h2>词汇量测试</h2></div>
      <p class="card">测试按词频分层抽词，方法参照公开发表的 Vocabulary Size Test（VST），题目由词屿编写。</p></section>`)
}
