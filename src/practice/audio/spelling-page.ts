/*
 * Asks for one word at a time, by its sound or its meaning, checks what is typed and shows the
 * score. Everything hangs on the one variable `spelling`, which begin fills and end empties, so
 * late timers and taps look at it before they act. A press on the form goes through submit to the
 * rules in spelling.ts, and go stores the progress they return, reports it and redraws. Drawing
 * may in turn say the word of a new question. A choice in the settings sheet is only marked there,
 * and holds once takeMarked has run.
 */
import { isAbortError } from '../../cloud/errors.ts'
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { content, drawPage, html, type Markup } from '../../core/markup.ts'
import { meaningMarkup } from '../../core/meanings.ts'
import { closeDialog, dialogOpen, openDialog } from '../../core/page/dialogs.ts'
import { toast } from '../../core/page/display.ts'
import { icon } from '../../core/page/room-icons.ts'
import { scheduleStudyWordFit } from '../../core/page/viewport.ts'
import { patch } from '../../core/patch.ts'
import { pinPage } from '../../core/pin.ts'
import { isGuestMode } from '../../core/routes.ts'
import { speakText, spokenWord } from '../../core/sound/speech.ts'
import { state } from '../../core/state.ts'
import { withoutWord } from '../../engine/asked-meaning.ts'
import { change } from '../../engine/change.ts'
import { meansAllOf, wordKey } from '../../engine/meaning.ts'
import type { StudyItem } from '../../engine/types.ts'
import { WORDS } from '../../learning/current-book.ts'
import { hydrateStudyPhonetics, shownIpa } from '../../study/card/pronunciations.ts'
import { changeScope, changeTrainingSettings, noteProgress, type Training, type TrainingRun } from './audio-training.ts'
import {
  beginSpelling,
  checkSpelling,
  isLast,
  leadsToMistakes,
  nextSpelling,
  restoreSpelling,
  type SpellingProgress,
  soundingAlike,
} from './spelling.ts'
import type { TrainingScope, TrainingSettings } from './training.ts'
import { itemKey } from './training-items.ts'
import { choicesMarkup, emptyScopeMarkup, plainToolbarMarkup, scopesMarkup, toolbarMarkup } from './training-page.ts'

/** The learner hears a word, or reads what it means, and types it. */

interface Spelling {
  run: TrainingRun
  /**
   * By itemKey, the same keys that stand in the progress. Two items with one key are asked as one.
   */
  items: ReadonlyMap<string, StudyItem>
  progress: SpellingProgress
  settings: TrainingSettings
  /** The words that others sound like: what they mean tells which one is asked. */
  alike: ReadonlySet<string>
  /** The question that was said by itself. */
  said: SpellingProgress['queue'] | null
  /**
   * Goes with `said`: the second pass starts at index 0 again, but with another queue array, so
   * its first word still counts as new. The -1 at the beginning fits no question.
   */
  saidIndex: number
}
let spelling: Spelling | null = null

/**
 * Compares by the phonetics that are shown. A word that has none yet is like no other, so this
 * must be worked out again once more have been loaded.
 */
const alikeAmong = (items: readonly StudyItem[]) =>
  soundingAlike(items.map(item => ({ word: item.word, ipaUs: shownIpa(item, 'ipaUs'), ipaUk: shownIpa(item, 'ipaUk') })))

export const spellingTraining: Training = {
  kind: 'dictation',
  begin(run) {
    const items = new Map(run.items.map(item => [itemKey(item), item]))
    const keys = [...items.keys()]
    const restored = restoreSpelling(run.progress, keys)
    // The whole book counts, not just what is asked: if only “sea” is in the scope and “see” is in
    // the book, “sea” still needs its meaning beside the sound.
    const words = [...WORDS, ...run.items]
    const progress = restored ?? beginSpelling(keys)
    spelling = { run, items, progress, settings: run.settings, alike: alikeAmong(words), said: null, saidIndex: -1 }
    const own = words.filter(({ userWordbookId }) => userWordbookId)
    // These don't tell how they sound: the device's dictionary does.
    if (own.length > 0) {
      Promise.all(own.map(hydrateStudyPhonetics)).then(() => {
        // Loading may end after this run was closed or another was begun. The run object tells
        // them apart, so an old answer can't touch a new run.
        if (spelling?.run !== run) return
        spelling.alike = alikeAmong(words)
        draw()
      })
    }
    // After the page has been drawn, unless it was begun by then.
    const asks = () => spelling?.run === run && !spelling.progress.started && state.route === 'audio-dictation'
    // A restored run was started before, so it goes on without the sheet. Otherwise the question
    // stands silent behind the sheet until start sets `started`.
    if (!restored && keys.length > 0) setTimeout(() => asks() && openSettings())
    return {
      draw,
      progress: () => spelling?.progress ?? {},
      // Speech and sheet go first, while the state still exists. With `spelling` empty, a start
      // that was still waiting does nothing.
      end() {
        stopSpeech()
        if (sheet?.isConnected) closeDialog(sheet)
        spelling = null
      },
    }
  },
}

const currentItem = () => spelling?.items.get(spelling.progress.currentKey)

/**
 * For steps that change what is seen. Typing goes round it, as the field already shows its own
 * text.
 */
function go(progress: SpellingProgress) {
  if (!spelling) return
  spelling.progress = progress
  noteProgress()
  draw()
}

// The page

/** Only what has changed: the field keeps the focus, and the phone its keyboard. */
function draw() {
  // Also called when loading ends, by which time another page may be open. That page must not be
  // drawn over.
  if (!spelling || state.route !== 'audio-dictation') return
  const item = currentItem()
  const { progress, run } = spelling
  // A missing item is tested first: an empty queue has the key '' and finds nothing. A finished
  // run keeps its last key, so it passes here and is caught by `finished`.
  const page = !item
    ? emptyScopeMarkup('随手拼', 'spell', run.scope, '练习')
    : progress.finished
      ? resultMarkup(progress)
      : questionMarkup(spelling, item)
  // Must be read before drawPage, which puts `.spelling` there itself. So the focus is set when
  // the page opens and not at each redraw.
  const opens = !content().querySelector('.spelling')
  drawPage(html`<section class="study-screen run spelling">${page}</section>`)
  // On a phone the keyboard would hide what is asked.
  if (opens && matchMedia('(pointer: fine)').matches) setTimeout(() => !dialogOpen() && answerField()?.focus({ preventScroll: true }))
  scheduleStudyWordFit()
  if (answerField()) sayOnce()
}

const answerField = () => content().querySelector<HTMLInputElement>('.spelling .answer input')

/** The item with its meaning as it is asked. */
const askedItem = (item: StudyItem): StudyItem => ({ ...item, meaning: withoutWord(item.meaning ?? '', item.word) })

function questionMarkup({ progress, run, settings, alike }: Spelling, item: StudyItem): Markup {
  const { index, queue, answer, result, reviewing, correct, answered, reviewCorrect, reviewAnswered } = progress
  // A checked question counts as done: the third of 8 stands at index 2 and gives 25% before the
  // answer, 38% after it. The queue can't be empty here, since an item was found.
  const done = Math.round(((index + Number(result !== null)) / queue.length) * 100)
  // A last question with mistakes behind it fits both tests, so the way to the second pass has to
  // be asked first.
  const next = leadsToMistakes(progress) ? '进入错词复习' : isLast(progress) ? '查看本轮结果' : '下一题'
  const score = reviewing ? ['复习答对', reviewCorrect, '已复习', reviewAnswered] : ['本轮答对', correct, '已作答', answered]
  // Before the answer the meaning is shown without the word itself, which would give it away.
  // Afterwards it is shown whole.
  const asked = result ? item : askedItem(item)
  return html`${toolbarMarkup({
    title: reviewing ? '错词复习' : '随手拼',
    at: index,
    of: queue.length,
    item,
    source: `${run.sourceName} · 随机顺序`,
    after: html`<button class="icon-button" type="button" data-audio-action="settings" aria-label="拼写与范围设置">${icon('more')}</button>`,
    bar: html`<i class="bar thin" style="--value:${done}%"></i>`,
  })}
  <div class="question">
    <form class="answer" novalidate>
      <input class="field${result && (result.correct ? ' correct' : ' wrong')}" lang="en" aria-label="英文拼写" placeholder="在这里输入单词或词组" autocomplete="off"
        autocapitalize="off" autocorrect="off" spellcheck="false" inputmode="text" enterkeyhint="done" maxlength="300" value="${answer}" ${result && html`readonly`}>
      <button class="button primary wide">${result ? next : '提交答案'}</button>
    </form>
    ${
      settings.dictationMode === 'meaning'
        ? html`<div class="prompt"><h2 class="study-meaning meaning">${meaningMarkup(asked, '这个词暂无中文释义，请切换到听发音模式')}</h2></div>`
        : html`<div class="prompt"><button class="button secondary" type="button" data-audio-action="pronounce" aria-label="播放单词发音">${icon('speaker', 'small')}播放发音</button>
            ${alike.has(item.word) && html`<p class="meaning">${meaningMarkup(asked)}</p>`}</div>`
    }
    <section class="feedback${result && (result.correct ? ' correct' : ' wrong')}" role="status">${result && feedbackMarkup(result, item)}</section>
    <dl class="score">${score.map((part, at) => (at % 2 ? html`<dd>${part}</dd>` : html`<dt>${part}</dt>`))}</dl>
  </div>`
}

function feedbackMarkup({ correct, answer }: NonNullable<SpellingProgress['result']>, { word }: StudyItem): Markup {
  const asked = html`<b class="study-word small" lang="en" style="--chars:${word.length}">${word}</b>`
  // An answer can be right and still not be the book's word, as “though” for “although”. Then the
  // book's word is shown as well.
  if (correct) return wordKey(answer) === wordKey(word) ? html`<p>拼写正确！</p>` : html`<p>拼写正确！词书中是</p>${asked}`
  return html`<p>再留意一下正确拼写</p>${asked}
      <p class="muted">你的答案：${answer ? html`<span lang="en">${answer}</span>` : '（未填写）'}</p>`
}

function resultMarkup({ reviewing, correct, answered, reviewCorrect, reviewAnswered }: SpellingProgress): Markup {
  // Only the first pass counts: 7 of 9 gives 78%. With nothing answered it is 0 instead of a
  // division by zero.
  const share = answered > 0 ? Math.round((correct / answered) * 100) : 0
  const left = reviewAnswered - reviewCorrect
  return html`${plainToolbarMarkup('随手拼')}
    <div class="completion">
      <i class="mark" aria-hidden="true">${icon('check')}</i>
      <h2 class="page-title">本轮随手拼完成</h2>
      <p class="muted">${reviewing && '首轮'}答对 ${correct} / ${answered}，正确率 ${share}%</p>
      ${reviewing && html`<p class="muted">错词复习答对 ${reviewCorrect} / ${reviewAnswered}${left > 0 && `，仍需练习 ${left} 个`}</p>`}
      <div class="actions">
        <button class="button primary wide" type="button" data-audio-action="restart-spelling">再来一轮</button>
        <button class="button secondary wide" type="button" data-action="navigate-back">返回</button>
      </div>
    </div>`
}

// What is heard

/** The page is drawn and the tap's own sound is over. */
const DELAY_MS = 180
/**
 * The one speech that is waiting or sounding. Its identity also tells a late failure whether it
 * has been replaced.
 */
let speech: { abort: AbortController; timer?: ReturnType<typeof setTimeout> } | null = null

export function stopSpeech() {
  // Ends both stages: the timer of a speech that hasn't begun and the signal of one that has. With
  // no speech it does nothing.
  clearTimeout(speech?.timer)
  speech?.abort.abort()
  speech = null
}

/** Says a new question's word, once. */
function sayOnce() {
  if (!spelling || isGuestMode() || sheet?.isConnected) return
  const { progress, settings } = spelling
  const { queue, index } = progress
  const said = spelling.said === queue && spelling.saidIndex === index
  if (!progress.started || progress.result || settings.dictationMode !== 'pronunciation' || said) return
  // Noted before the timer runs, so that a redraw within the delay doesn't begin the same word
  // again.
  change(spelling, { said: queue, saidIndex: index })
  stopSpeech()
  speech = { abort: new AbortController(), timer: setTimeout(pronounce, DELAY_MS) }
}

async function pronounce() {
  const item = currentItem()
  if (!spelling || !item) return
  stopSpeech()
  const mine = { abort: new AbortController() }
  speech = mine
  try {
    await speakText(spokenWord(item.word), { lang: state.settings.accent, rate: spelling.settings.rate, signal: mine.abort.signal })
  } catch (error) {
    // Being stopped is no failure, and a speech that another has replaced must not complain over
    // the new one.
    if (!isAbortError(error) && speech === mine) toast(failureText(error, '发音播放失败'))
  }
}

// The answer

/** A second tap of the same press counts no more. */
const DOUBLE_MS = 250
let pressedAt = 0

/** The word that an answer is compared with. Who only reads “虽然；尽管” may write “though” for “although”. */
function wantedWord({ settings, items }: Spelling, item: StudyItem, answer: string): string {
  if (settings.dictationMode !== 'meaning') return item.word
  const written = wordKey(answer)
  // Both must fit: the word is the one written, and its meaning covers the one asked, compared as
  // the learner sees them. If none does, the answer is checked against the asked word.
  const other = [...items.values(), ...WORDS].find(
    known => wordKey(known.word) === written && meansAllOf(askedItem(known), askedItem(item)),
  )
  return other?.word ?? item.word
}

function submit() {
  const field = answerField()
  const item = currentItem()
  // One button both checks and goes on, so a double tap would skip the feedback. After a press at
  // 1000 ms, one at 1180 is dropped and one at 1260 counts. A dropped press doesn't lengthen the
  // wait.
  if (!spelling || !field || !item || performance.now() - pressedAt < DOUBLE_MS) return
  pressedAt = performance.now()
  const { progress } = spelling
  if (progress.result) stopSpeech()
  // The first press checks the answer, the next one moves on. The result decides which it is.
  go(progress.result ? nextSpelling(progress) : checkSpelling(progress, wantedWord(spelling, item, field.value), field.value))
  answerField()?.focus({ preventScroll: true })
}

function typed(field: HTMLElement) {
  if (!spelling || spelling.progress.result) return
  // Kept at each keystroke, so a restored run brings back a half-typed word. After the result the
  // answer stays as it was checked.
  spelling.progress = { ...spelling.progress, answer: (field as HTMLInputElement).value }
  noteProgress()
}

// Settings

let sheet: HTMLElement | null = null
/** The way of asking that is marked in the sheet. */
let marked: TrainingSettings['dictationMode'] = 'pronunciation'

const sheetMarkup = ({ run }: Spelling) =>
  html`${scopesMarkup(run.scope)}
    <h3>拼写方式</h3>
    ${choicesMarkup(
      'data-spelling-mode',
      [
        ['pronunciation', '听发音拼写'],
        ['meaning', '看释义拼写'],
      ],
      marked,
    )}
    <div class="actions"><button class="button primary" type="button" data-audio-action="save-spelling-mode">开始拼写</button></div>`

function openSettings() {
  if (!spelling) return
  stopSpeech()
  // Starts from what holds now, so a mark left from an earlier opening isn't taken over by
  // mistake.
  marked = spelling.settings.dictationMode
  const stillHere = pinPage()
  const dismiss = () => {
    // Closed without a choice: it goes on as it was.
    if (stillHere()) setTimeout(start)
  }
  sheet = openDialog('随手拼设置', html`<div class="training-sheet">${sheetMarkup(spelling)}</div>`, { dismiss })
}

function start() {
  if (!spelling) return
  // Setting `started` is what lets the redraw say the first word. Guests get only the focus.
  if (!isGuestMode()) go({ ...spelling.progress, started: true })
  answerField()?.focus({ preventScroll: true })
}

/** Ends the choice in the sheet, if it is open: what is marked there holds. */
function takeMarked() {
  if (!spelling || !sheet?.isConnected) return
  closeDialog(sheet)
  spelling.settings = { ...spelling.settings, dictationMode: marked }
  changeTrainingSettings(spelling.settings)
}

/** Begins, with the way of asking that is marked in the sheet. False when there is nothing to ask. */
export function startSpelling(): boolean {
  if (!spelling || spelling.items.size === 0) return false
  takeMarked()
  // Forgets that the current question was said. Without this, opening the sheet halfway and going
  // on would leave the same question silent.
  change(spelling, { said: null })
  start()
  return true
}

const on = (action: string, run: () => unknown): Command => ({ on: `.spelling [data-audio-action="${action}"]`, run })

export const spellingCommands: Command[] = [
  on('settings', openSettings),
  on('pronounce', pronounce),
  on('restart-spelling', () => {
    if (!spelling) return
    // The same items in a new random order with all scores at 0, and already started, so no sheet
    // comes first.
    go(beginSpelling([...spelling.items.keys()], true))
    answerField()?.focus({ preventScroll: true })
  }),
  { on: '[data-audio-action="save-spelling-mode"]', run: startSpelling },
  {
    on: '[data-spelling-mode]',
    run({ dataset }) {
      marked = dataset.spellingMode as typeof marked
      const body = sheet?.querySelector('.training-sheet')
      // Redraws only the sheet to move the mark. The question behind it keeps its old way of
      // asking until takeMarked.
      if (spelling && body) patch(body, sheetMarkup(spelling))
    },
  },
  {
    on: '[data-audio-scope]',
    when: () => spelling !== null,
    run({ dataset }) {
      // Comes before the scope changes, while this run and its sheet are still there. Otherwise a
      // way of asking that was just marked would be lost.
      takeMarked()
      changeScope(spellingTraining, dataset.audioScope as TrainingScope, openSettings)
    },
  },
]
export const spellingInputs: Command[] = [{ on: '.spelling .answer input', run: typed }]
export const spellingSubmits: Command<SubmitEvent>[] = [{ on: '.spelling .answer', run: submit }]
/** Who holds Enter down gives one answer. */
export const heldEnter = ({ key, repeat, target }: KeyboardEvent) => key === 'Enter' && repeat && target === answerField()
export const currentSpellingItem = currentItem
