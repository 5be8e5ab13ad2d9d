/*
 * Plays a new learner's first day as a list of named steps, run in order on one page. The steps
 * build on each other: the account of the first is used by the rest, and the ten words learnt in
 * the second are counted again by the dictation paper and the last step. Most begin with tab,
 * which leads back from wherever the step before ended, so a step needn't tidy up the page. A step
 * fails by throwing, be it from a helper of walk that waits in vain or from its own check.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pdfFile } from '../../src/articles/import/pdf.fixture.ts'
import type { Walk } from './walk.ts'

/** What a learner does on the first day. Each step ends with something that is to be seen. */
export const firstDay: [step: string, run: (walk: Walk, address: string) => Promise<unknown>][] = [
  ['a new account', register],
  ['ten words learnt', study],
  ['a word looked up', lookUp],
  ['a PDF read', readPdf],
  ['a text sent to the assistant', sendFile],
  ['a dictation paper made', makePaper],
  ['its answers read, and the way back', readAnswers],
  ['a list of words read', readList],
  ["home's figures after a reload", reload],
]

/** Back to the main pages, from wherever the learner is, and to one of them. */
async function tab({ until, press }: Walk, route: string) {
  // The script is repeated until it returns true, and each try closes at most one layer. From a
  // sheet opened over a page without the bottom bar, one try closes the sheet, a later one leaves
  // the page, and the next finds the bar. An open sheet counts as not yet back even if the bar
  // shows. Controls without a box on screen are passed over, as several views may lie in the
  // document at once.
  await until(
    'the way back',
    `const back = [...document.querySelectorAll('.modal .close, [data-action="navigate-back"], [data-action="exit-study"]')]
    const sheet = document.querySelector('.modal')
    const found = !sheet && !document.querySelector('#bottomNav').hidden
    if (!found) back.findLast(control => control.getClientRects().length > 0)?.click()
    return found`,
  )
  await press(`#bottomNav [data-route="${route}"]`)
}

/**
 * White space is dropped so that the text can be compared whatever its layout: "10 / 10" reads
 * "10/10". While the figures are missing the script gives undefined, and the wait goes on.
 */
const figures = ({ until }: Walk) =>
  until<string>('the figures', `return document.querySelector('.home .figures')?.textContent.replace(/\\s/g, '')`)

async function register({ open, press, fill, until, ask }: Walk, address: string) {
  await open(address)
  await press('创建账号')
  await fill('[name="displayName"]', 'Lin')
  // The engines run against one server at the same time, so each needs an address of its own.
  await fill('[name="email"]', `${crypto.randomUUID()}@example.com`)
  await fill('[name="password"]', 'learns-every-day')
  // Counts anew after each press instead of assuming how many boxes the form has. With two boxes,
  // the first press leaves 1 and the second leaves 0. Starting at 1 means that at least one box
  // must be there.
  for (
    let left = 1;
    left > 0;
    left = await ask<number>('return document.querySelectorAll("#authForm [type=checkbox]:not(:checked)").length')
  ) {
    await press('#authForm [type=checkbox]:not(:checked)')
  }
  await press('#authForm [type=submit]')
  await until('the home page', 'return document.querySelector(".home .book") !== null')
}

interface Question {
  phase: string
  word: string
  /** The right option, once it was answered. */
  right: string
  options: string[]
  done: boolean
}
/**
 * Reads everything in one script, so that phase, word and options belong to the same moment. A
 * phase marked as busy reads as empty, which makes the wait in study go on until the page has
 * settled.
 */
const QUESTION = `
  const find = selector => document.querySelector(selector)
  return {
    phase: find('[data-study-phase]:not([aria-busy])')?.dataset.studyPhase ?? '',
    word: find('.prompt h1')?.textContent ?? '',
    right: find('[data-study-option].correct')?.dataset.studyOption ?? '',
    options: [...document.querySelectorAll('[data-study-option]:enabled')].map(({ dataset }) => dataset.studyOption),
    done: find('.completion') !== null,
  }`

/**
 * Sets ten new words a day and answers until the round is complete. The number must agree with the
 * "共 10 题" that makePaper expects and the "10/10" that reload expects.
 */
async function study(walk: Walk) {
  const { press, fill, until, ask, see } = walk
  await tab(walk, 'me')
  await fill('#dailyNewInput', '10')
  await press('[data-action="save-daily-new"]')
  await tab(walk, 'home')
  await see('/10')
  await press('[data-home-study="new"]')
  // The right option by word, learnt from the page itself. A word met for the first time gets the
  // first option, right or wrong; once the answer has shown the right one, the next question for
  // that word is answered with it. So the round comes to an end without a word list here.
  const known = new Map<string, string>()
  for (let steps = 0; ; steps++) {
    if (steps > 300) throw new Error('The round has no end')
    const { phase, word, right, options, done } = await until<Question>('a question', QUESTION, now => now.done || now.phase)
    if (done) break
    if (phase === 'QUESTION') {
      // The question is there but its options can't be pressed yet, so the page is read again.
      // This counts as a step too.
      if (options.length === 0) continue
      await press(`[data-study-option="${known.get(word) ?? options[0]}"]`)
      // Waits until the question is answered or busy; otherwise the next turn could read the same
      // question and press a second time.
      await until('the answer', 'return !document.querySelector("[data-study-phase=QUESTION]:not([aria-busy])")')
    } else {
      if (right) known.set(word, right)
      // After an answer the page offers one of two ways on: into the study of the word, or to the
      // next item.
      const next = await ask<string>(
        'return document.querySelector("[data-action=enter-item-study]") ? "enter-item-study" : "next-study-item"',
      )
      await press(`[data-action="${next}"]`)
    }
  }
}

async function lookUp(walk: Walk) {
  const { press, fill, see } = walk
  await tab(walk, 'home')
  await press('打开全局查词')
  await fill('#lookupQuery', 'hesitate')
  await press('[data-lookup-result]')
  await see('完成查看')
  await press('完成查看')
}

async function readPdf(walk: Walk) {
  const { press, choose, see } = walk
  // A folder of its own keeps engines that run at the same time from removing each other's file.
  // It goes even when the step fails.
  const folder = mkdtempSync(join(tmpdir(), 'quillora-'))
  const path = join(folder, 'lighthouse.pdf')
  try {
    const file = pdfFile('lighthouse.pdf', [
      [
        ['The Lighthouse', 72, 800, 20],
        ['A light was burning over the sea.', 72, 760],
      ],
    ])
    writeFileSync(path, new Uint8Array(await file.arrayBuffer()))
    await tab(walk, 'home')
    await press('[data-action="open-article-library"]')
    await press('导入文章')
    await choose('[data-article-file]', path)
    await see('文字已提取')
    await press('保存文章')
    await see('A light was burning over the sea.')
  } finally {
    rmSync(folder, { recursive: true })
  }
}

/** Safari's engine runs in a private window, in which it stores no files. */
async function sendFile(walk: Walk) {
  const { ask, press, fill, choose, until } = walk
  const folder = mkdtempSync(join(tmpdir(), 'quillora-'))
  const path = join(folder, 'essay.txt')
  try {
    writeFileSync(path, 'A light was burning over the sea.')
    await tab(walk, 'home')
    await press('[data-route="ai-assistant"]')
    // Drivers can't use the browser's own window that this opens.
    await ask('HTMLInputElement.prototype.click = () => {}')
    await press('.assistant .attach')
    await press('[data-attachment-source="file"]')
    // The file field hangs directly under the body, outside the assistant, hence the selector.
    await choose('body > [type=file]', path)
    await fill('.assistant textarea', 'What does it say?')
    await press('.assistant .send')
    // Any visible message that isn't the learner's own will do; its wording isn't checked.
    await until('the answer', `return document.querySelector('.assistant .message:not(.user, [hidden])') !== null`)
  } finally {
    rmSync(folder, { recursive: true })
  }
}

async function makePaper(walk: Walk) {
  const { press, fill, select, see, until } = walk
  await tab(walk, 'home')
  await press('默写导出')
  // Only the words learnt today are asked for, which are the ten of study.
  await select('#exportStatus', 'today')
  await see('共 10 题')
  await fill('#dictationTitle', 'First day')
  // Right after typing: the field is left with this press.
  await press('创建试卷并导出 PDF')
  await until('the address of the answers', 'return document.querySelector("#dictationAnswerUrl")?.value')
}

/** Safari keeps the page that is left: the next one must not wait for it. */
async function readAnswers(walk: Walk, address: string) {
  // Read first, since the field is out of reach once the page is left.
  const answers = await walk.ask<string>('return document.querySelector("#dictationAnswerUrl").value')
  // What was begun is stored once more when the page is hidden.
  await tab(walk, 'books')
  await walk.press('＋ 创建')
  await walk.fill('.modal [name="title"]', 'Words of the sea')
  await walk.press('.modal .close')
  // Leaves the app with a book begun but not created. Its title must be back in the form after the
  // app is opened again, which shows that the draft outlived the change of page.
  await walk.open(answers)
  await walk.see('First day')
  await walk.open(address)
  await tab(walk, 'books')
  await walk.press('＋ 创建')
  await walk.until('the book that was begun', `return document.querySelector('.modal [name="title"]')?.value === 'Words of the sea'`)
}

async function readList(walk: Walk) {
  const { press, fill, until } = walk
  await tab(walk, 'books')
  await press('＋ 创建')
  await fill('.modal [name="title"]', 'Verbs')
  // A line with three forms and a meaning: the preview must keep "go" as the word and leave "went
  // gone" out of it.
  await fill('.modal [name="source"]', 'go went gone 去')
  await press('预览匹配结果')
  await until('the word without its forms', `return document.querySelector('.import li input')?.value === 'go'`)
}

async function reload(walk: Walk, address: string) {
  await tab(walk, 'home')
  const before = await figures(walk)
  // Checked before the reload as well: two equal but wrong figures would otherwise pass the
  // comparison below.
  if (!before.startsWith('今日新学10/10')) throw new Error(`Home says ${before}`)
  await walk.open(address)
  const after = await figures(walk)
  if (after !== before) throw new Error(`Home said ${before}, and says ${after} after the reload`)
}
