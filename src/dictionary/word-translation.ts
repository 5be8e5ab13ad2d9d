/*
 * Puts a translate button under the empty meaning of a word in an open sheet and fills the meaning
 * in when the answer comes. `offerTranslation` makes the `offer` for the sheet, the button's
 * command runs `translate` on it, and `draw` shows whatever state it is in. Answers and operation
 * ids are kept by word in `translations`, so they outlive the sheet. After each wait the code asks
 * whether the offer is still current before it touches the sheet.
 */
import { canTranslateWord, getWordTranslationQuota, type RequestQuota, translateWord, type WordTranslation } from '../cloud/ai/ai.ts'
import { AppError, serverCode } from '../cloud/errors.ts'
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { element, html, put } from '../core/markup.ts'
import { meaningMarkup } from '../core/meanings.ts'
import { showGuestLoginPrompt } from '../core/page/gate.ts'
import { onAccountSwitch, state } from '../core/state.ts'
import { change } from '../engine/change.ts'
import { normalizeExampleWord } from '../engine/word-forms.ts'

/** The gateway's help with a word that no dictionary has, a few times a day. */

interface Translation {
  /** Repeats the same request without counting it again. */
  operationId: string
  answer: WordTranslation | null
}

const MOST = 128
/** The words that were asked for last. */
const translations = new Map<string, Translation>()

function translationOf(word: string): Translation {
  let known = translations.get(word)
  if (!known) {
    // A Map keeps the order of insertion, so the first key is the oldest: the 129th word pushes
    // out the first. Asking for a known word again doesn't move it back.
    if (translations.size >= MOST) translations.delete(translations.keys().next().value!)
    known = { operationId: crypto.randomUUID(), answer: null }
    translations.set(word, known)
  }
  return known
}

/** The offer in the open sheet. */
interface Offer {
  word: string
  translation: Translation
  meaning: Element
  block: HTMLElement
  current(): boolean
  quota: string
  spent: boolean
  error: string
  request: AbortController | null
}
let offer: Offer | null = null

/**
 * The abort also makes `wanted` in `translate` false, so an answer that still arrives is dropped.
 */
export function endTranslation() {
  offer?.request?.abort()
  offer = null
}
onAccountSwitch(() => {
  endTranslation()
  translations.clear()
})

function draw({ block, translation, request, quota, spent, error }: Offer) {
  put(
    block,
    html`${quota && html`<p class="quota" role="status">${quota}</p>`}
    ${error && html`<p class="quota failed" role="alert">${error}</p>`}
    ${
      !translation.answer &&
      html`<button class="button primary wide" type="button" data-word-ai-translate ${(spent || request) && html`disabled`}>${
        request ? '正在翻译…' : 'AI翻译'
      }</button>`
    }`,
  )
}

const isCount = (value: unknown) => Number.isSafeInteger(value) && Number(value) >= 0

/**
 * Counts that are missing, negative or not whole leave the last quota as it was.
 */
function takeQuota(mine: Offer, quota: RequestQuota | undefined) {
  if (!quota || !isCount(quota.limit) || !isCount(quota.used)) return
  const { limit, used } = quota
  // With a limit of 5 and 7 used this says 0 / 5, not -2, and the button is then disabled.
  mine.quota = `今日剩余 ${Math.max(0, limit - used)} / ${limit} 次`
  mine.spent = used >= limit
}

function take(mine: Offer, answer: WordTranslation) {
  // `translations` holds this same object, so the next sheet for the word shows the answer without
  // a request.
  mine.translation.answer = answer
  put(mine.meaning, meaningMarkup(answer.meaning_zh, ''))
  takeQuota(mine, answer.quota)
}

/** Offers to translate a word under its empty meaning, when it is one. */
export function offerTranslation(body: Element, rawWord: string, current: () => boolean) {
  const word = normalizeExampleWord(rawWord)
  const meaning = body.querySelector('.meaning')
  if (!meaning || !canTranslateWord(word)) return
  const block = element(html`<div></div>`)
  body.append(block)
  const translation = translationOf(word)
  const mine: Offer = { word, translation, meaning, block, current, quota: '', spent: false, error: '', request: null }
  offer = mine
  if (translation.answer) take(mine, translation.answer)
  else if (state.cloudProfile) void readQuota(mine)
  else mine.quota = '登录后使用'
  draw(mine)
}

/**
 * Also serves as a mark: as long as `quota` is this very text, the reading is still wanted.
 * `translate` clears it, and a slower reading then changes nothing.
 */
const READING = '正在读取额度…'

async function readQuota(mine: Offer) {
  mine.quota = READING
  // A translation that was begun meanwhile tells it newer.
  const wanted = () => mine.current() && mine.quota === READING
  try {
    const { quota } = await getWordTranslationQuota()
    if (!wanted()) return
    mine.quota = ''
    takeQuota(mine, quota)
  } catch (error) {
    if (!wanted()) return
    mine.quota = failureText(error, '额度读取失败')
  }
  draw(mine)
}

async function translate() {
  const mine = offer
  if (!mine?.current() || mine.request) return
  if (!state.cloudProfile) return showGuestLoginPrompt()
  const request = new AbortController()
  const wanted = () => mine.current() && !request.signal.aborted
  change(mine, { request, quota: mine.quota === READING ? '' : mine.quota, error: '' })
  draw(mine)
  const { word, translation } = mine
  try {
    // A second try after an ordinary failure sends the same id, so it is the same request and not
    // a new one.
    const answer = await translateWord(word, { operationId: translation.operationId, signal: request.signal })
    if (!wanted()) return
    take(mine, answer)
  } catch (error) {
    if (!wanted()) return
    const code = serverCode(error)
    if (error instanceof AppError) takeQuota(mine, (error.data as { quota?: RequestQuota } | undefined)?.quota)
    mine.error = failureText(error, '翻译失败，请重试')
    // Comes after `takeQuota`, which sets `spent` from the counts and could undo it. `||=` only
    // ever adds the limit that the server reported.
    mine.spent ||= code === 'WORD_TRANSLATION_DAILY_LIMIT'
    // After these two codes the old id is of no more use, so the next press begins a new request.
    if (code === 'WORD_TRANSLATION_RETRY_LIMIT' || code === 'WORD_TRANSLATION_OPERATION_CONFLICT')
      translation.operationId = crypto.randomUUID()
  } finally {
    // Also runs after the early returns above; otherwise `request` would stay set and block every
    // later press.
    mine.request = null
    if (mine.current()) draw(mine)
  }
}

export const translationCommands: Command[] = [{ on: '[data-word-ai-translate]', run: translate }]
