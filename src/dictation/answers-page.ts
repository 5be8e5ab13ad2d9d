/*
 * Shows the answers of a scanned paper without signing in. `show` takes the code from the address,
 * fetches the paper within a time limit and draws the page that fits its status. It runs on
 * loading, when the part after "#" changes and when a button is pressed. Nothing is judged here:
 * the link at the end hands the code to the application.
 */
import '../core/page/older-browsers.ts'
import '../styles/index.css'
import '../styles/rooms.css'
import './answer.css'
import { QUILLORA_SUPABASE } from '../cloud/configuration.ts'
import { inTime } from '../core/failure.ts'
import { drawPage, html, type Markup } from '../core/markup.ts'
import '../core/page/styled.ts'
import { answerEndpoint, buildAccessUrl, TOKEN_PATTERN } from './access-link.ts'
import { answersMarkup, messageMarkup, notOpenMarkup, paperHead, plainHead, readingMarkup } from './answer-parts.ts'
import { type AnswerPaper, normalizeAccess } from './assessment.ts'

// The answers of a dictation paper for whoever has scanned its code, without an account. The code follows "#"

async function readPaper(token: string, signal: AbortSignal): Promise<AnswerPaper> {
  // A malformed code costs no request; null is normalized to the status `invalid`.
  if (!TOKEN_PATTERN.test(token)) return normalizeAccess(null)
  const address = buildAccessUrl(answerEndpoint(QUILLORA_SUPABASE.url ?? ''), token)
  const answer = await fetch(address, { headers: { Accept: 'application/json' }, signal })
  // A failed request throws and leads to the offline message. A refused code is instead told by
  // the status in the body.
  if (!answer.ok) throw new Error(`Answers: ${answer.status}`)
  return normalizeAccess(await answer.json())
}

const retry = (label: string) => html`<button class="button secondary compact" type="button">${label}</button>`

function pageMarkup(paper: AnswerPaper, token: string) {
  if (paper.status === 'invalid') {
    return messageMarkup(
      plainHead('访问验证失败'),
      'key',
      '试卷暂不可访问',
      '访问令牌无效、已撤销或已过期，请联系出题人。',
      retry('重新读取'),
    )
  }
  if (paper.status === 'not_open') return notOpenMarkup(paper, retry('刷新开放状态'))
  return html`<div class="dictation-answer stack">
    ${paperHead(paper)}
    <p class="notice"><b>答案已开放</b>核对之后，可以在词屿里逐题自评，答错的词会加入重点加强。</p>
    ${answersMarkup(paper)}
    <footer class="action-bar"><a class="button primary" href="./#dictation=${token}">在词屿里自评</a></footer>
  </div>`
}

async function show() {
  const token = location.hash.slice(1)
  // Another paper's code may have been scanned meanwhile.
  const draw = (markup: Markup) => token === location.hash.slice(1) && drawPage(markup)
  draw(readingMarkup())
  try {
    // `normalizeAccess` may throw as well, so damaged data ends in the same message as a lost
    // connection.
    draw(pageMarkup(await inTime(signal => readPaper(token, signal)), token))
  } catch (error) {
    console.warn('The answers could not be read', error)
    draw(messageMarkup(plainHead('访问验证失败'), 'offline', '暂时无法读取答案', '请检查网络后重试。', retry('重新读取')))
  }
}

document.addEventListener('click', event => {
  // The retry buttons carry no action of their own, so one listener on the document also serves
  // those that are drawn later.
  if ((event.target as Element).closest('button')) void show()
})
addEventListener('hashchange', show)
void show()
