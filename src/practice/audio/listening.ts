/*
 * Plays the words of one run at a time and shows them on the listening page and in the dock.
 * `begin` makes the player and puts it into `listening`, which the commands, the sheets and the
 * dock row read; `end` sets it back to null, so code that runs later has to check it. Commands act
 * on the player, the player answers through `follow`, and from there the progress, the page and
 * the dock are brought up to date. A single word or sentence goes past the player, through `say`,
 * once the player has been paused.
 */
import { isAbortError } from '../../cloud/errors.ts'
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { android, desktop, hostTakes } from '../../core/host.ts'
import { content, drawPage, html, type Markup } from '../../core/markup.ts'
import { meaningMarkup } from '../../core/meanings.ts'
import { dialogOpen } from '../../core/page/dialogs.ts'
import { toast } from '../../core/page/display.ts'
import { type DockRow, dockRows, syncDock } from '../../core/page/dock.ts'
import { icon } from '../../core/page/room-icons.ts'
import { scheduleStudyWordFit } from '../../core/page/viewport.ts'
import { isGuestMode } from '../../core/routes.ts'
import { speakText, spokenWord } from '../../core/sound/speech.ts'
import { state } from '../../core/state.ts'
import { ensurePronunciations, hydrateStudyPhonetics, shownIpa } from '../../study/card/pronunciations.ts'
import { endTraining, noteProgress, type Training, type TrainingRun } from './audio-training.ts'
import { sendCheckpoints } from './checkpoints.ts'
import { createPlayer, type Player, SLEEP_OVER } from './player.ts'
import { itemKey, type TrainingItem, withExample } from './training-items.ts'
import { emptyScopeMarkup, toolbarMarkup } from './training-page.ts'

/** Words that are played like music, also while the learner is on other pages. */

interface Listening {
  run: TrainingRun
  player: Player
  /** The current item with its sentence, once that is at hand. */
  shown: { key: string; item: TrainingItem } | null
  /** Something of it has been heard. */
  played: boolean
  /** A record turns in place of the word. */
  minimal: boolean
  /** It stands still for a reason that the learner sees only in the dock. */
  heldInDock: boolean
  ticker: ReturnType<typeof setInterval>
}
export let listening: Listening | null = null

interface ListeningProgress {
  index?: number
  currentKey?: string
  played?: boolean
}

export const listeningTraining: Training = {
  kind: 'listening',
  begin(run) {
    // The place is found again by the item's key, not by the saved index, so it holds even if the
    // items have moved. An unknown or absent key gives -1, which `Math.max` turns into the first
    // item.
    const { currentKey, played = false } = (run.progress ?? {}) as ListeningProgress
    const player = createPlayer({
      items: run.items,
      settings: run.settings,
      index: Math.max(
        0,
        run.items.findIndex(item => itemKey(item) === currentKey),
      ),
      resolve: withExample,
      changed: follow,
      failed(message) {
        // The mark keeps the dock row there even when nothing plays, so that the learner can go on
        // from another page.
        if (listening && state.route !== 'listening') listening.heldInDock = true
        toast(message)
        syncDock()
      },
    })
    // The time that is left is told each second.
    const ticker = setInterval(() => player.sleepAt && draw(), 1000)
    listening = { run, player, played, shown: null, minimal: false, heldInDock: false, ticker }
    return {
      draw,
      plays: () => player.playing,
      progress: () => ({ index: player.index, currentKey: player.item ? itemKey(player.item) : '', played: listening?.played }),
      end() {
        clearInterval(ticker)
        stopPreview()
        player.dispose()
        listening = null
      },
    }
  },
}

/** The phone's application lets the page play on while others are in front of it. */
let playsBehind = false
/**
 * What the application was last told; `follow` runs far more often than this changes.
 */
let asked = false
function askToPlayBehind(playing: boolean) {
  const host = android()
  if (!host?.setListeningBackground || playing === asked) return
  asked = playing
  // True only if the application took the request and the request was to play; a pause that it
  // takes gives false.
  playsBehind = hostTakes('Listening', () => host.setListeningBackground?.(playing)) && playing
}

export function stopPlayingBehind(event: Event) {
  playsBehind = false
  // A detail of true pauses even while the page is in view; any other event does so only when the
  // page is hidden.
  if (!listening || !((event as CustomEvent).detail === true || document.hidden)) return
  listening.heldInDock = false
  listening.player.pause()
}

let place = ''
/** After every step of the player. */
function follow() {
  if (!listening) return
  const { player } = listening
  // Stays true once anything has played, and is set before `noteProgress`, since the progress
  // given to the training includes it.
  listening.played ||= player.playing
  askToPlayBehind(player.playing)
  if (player.error === SLEEP_OVER) {
    listening.heldInDock = false
    stopPreview()
  }
  const now = `${player.index}`
  // Another pass of the same word, or a pause, keeps the index and isn't noted here.
  if (now !== place) noteProgress()
  place = now
  draw()
  syncDock()
}

// What the page shows

const MODES = { rapid: '速刷模式', basic: '基础模式', advanced: '进阶模式' } as const
const LONG_WORD = 16

function draw() {
  // A hidden page is not drawn, though the ticker goes on; `followVisibility` draws it when it is
  // in view again.
  if (!listening || state.route !== 'listening' || document.hidden) return
  const { run, player } = listening
  const page = player.item
    ? playerMarkup(listening, shownItem(listening, player.item))
    : emptyScopeMarkup('随身听', 'listen', run.scope, '播放')
  drawPage(html`<section class="study-screen run listening">${page}</section>`)
  scheduleStudyWordFit()
}

/** The current item; its sentence is looked for when it is needed. */
function shownItem(mine: Listening, item: TrainingItem): TrainingItem {
  const { settings } = mine.player
  // The mode is part of the key, so that going over to the advanced mode starts the search for a
  // sentence while the word stays the same. With the key unchanged, the draw of each second asks
  // for nothing again.
  const key = `${itemKey(item)} ${settings.mode}`
  if (mine.shown?.key !== key) {
    const shown = { key, item }
    mine.shown = shown
    // Books of the learner's own don't tell how their words sound.
    if (!item.ipaUs && !item.ipaUk) {
      void Promise.all([ensurePronunciations(item), hydrateStudyPhonetics(item)]).then(() => mine.shown === shown && draw())
    }
    if (settings.mode === 'advanced' && !isGuestMode()) {
      void withExample(item, settings).then(
        found => {
          // A change of word or mode makes a new object, so an answer that comes late for an
          // earlier one is dropped. One in time goes into the same object, and the next draw finds
          // it under the unchanged key.
          if (mine.shown !== shown) return
          shown.item = found
          draw()
        },
        () => {},
      )
    }
  }
  return mine.shown.item
}

function playerMarkup({ run, player, minimal }: Listening, item: TrainingItem): Markup {
  const { playing, completed, settings } = player
  // With `repeats` at 0 play is endless, and the page shows ∞ and no marks. From 1 to 3 there is a
  // mark for each pass: at 3 with `completed` 1 the first is filled. From 4 on the numbers stand
  // alone.
  const { mode, repeats } = settings
  const control = (action: string, label: string, name: Parameters<typeof icon>[0]) =>
    html`<button class="icon-button" type="button" data-audio-action="${action}" aria-label="${label}">${icon(name)}</button>`
  const timer = html`<button class="icon-button" type="button" data-audio-action="timer" aria-label="定时关闭" aria-pressed="${String(player.sleepAt > 0)}">${icon('timer')}</button>`
  return html`${toolbarMarkup({ title: '随身听', at: player.index, of: run.items.length, item, source: run.sourceName, before: timer })}
    ${
      minimal
        ? html`<div class="prompt" role="img" aria-label="极简播放视图"><i class="disc" ${playing || html`data-still`}><b>词屿</b><small>QUILLORA</small></i></div>`
        : html`<div class="prompt">${wordMarkup(item, mode)}</div>`
    }
    <section class="card player">
      <button class="button text compact mode" type="button" data-audio-action="settings">${MODES[mode]}${icon('down', 'small')}</button>
      <div class="controls">
        ${control('settings', '播放设置', 'repeat')}${control('previous', '上一词', 'previous')}
        <button class="main" type="button" data-audio-action="toggle-play" aria-label="${playing ? '暂停' : '播放'}">${icon(playing ? 'pause' : 'play')}</button>
        ${control('next', '下一词', 'forward')}${control('toggle-display', minimal ? '显示单词' : '极简显示', minimal ? 'eye' : 'listen')}
      </div>
      <div class="where">
        <p>播放次数 <b>${completed} / ${repeats || '∞'}</b>${
          repeats > 0 &&
          repeats <= 3 &&
          html`<span class="passes" aria-hidden="true">${Array.from({ length: repeats }, (_, i) => html`<i${i < completed && html` class="done"`}></i>`)}</span>`
        }</p>
        <p role="status">${statusOf(player)}</p>
      </div>
    </section>`
}

function wordMarkup(item: TrainingItem, mode: keyof typeof MODES): Markup {
  const { word, exampleEn, exampleZh, exampleSource } = item
  const british = state.settings.accent === 'en-GB'
  const ipa = shownIpa(item, british ? 'ipaUk' : 'ipaUs')
  const example = html`<div class="example"><p lang="en">${exampleEn}</p>${exampleZh && html`<p>${exampleZh}</p>`}
    <footer><small>${exampleSource || '例句'}</small><button class="icon-button" type="button" data-audio-action="example" aria-label="播放例句">${icon('speaker', 'small')}</button></footer></div>`
  // A word of 16 characters keeps its size and one of 17 gets the small class; `--chars` hands the
  // length to the stylesheet.
  return html`<h2 class="study-word${/\s/.test(word) && ' is-phrase'}${word.length > LONG_WORD && ' small'}" lang="en" style="--chars:${word.length}">${word}</h2>
    <p class="ipa"><button type="button" data-audio-action="pronounce" aria-label="播放单词发音">${british ? '英' : '美'} ${ipa && html`<span>/${ipa}/</span>`}${icon('speaker', 'small')}</button></p>
    ${mode === 'basic' && html`<p class="meaning">${meaningMarkup(item)}</p>`}
    ${mode === 'advanced' && (exampleEn ? example : html`<p class="muted">暂无例句，当前仅播放单词</p>`)}`
}

function statusOf({ error, sleepAt, playing }: Player) {
  if (error) return error
  // Rounded up and at least 1: 90 seconds left read as 2 minutes, 20 seconds as 1.
  if (sleepAt) return `定时关闭 ${Math.max(1, Math.ceil((sleepAt - Date.now()) / 60_000))} 分钟后`
  return playing ? '正在播放' : '已暂停 · 点击播放继续'
}

// One word or sentence, because the learner asked for it

let preview: AbortController | null = null
export function stopPreview() {
  preview?.abort()
  preview = null
}

export function fallSilent() {
  stopPreview()
  if (!listening) return
  listening.heldInDock = false
  listening.player.pause()
}

async function say(text: string) {
  if (!listening) return
  const { player } = listening
  // Ends an earlier preview and pauses the run, so that two voices don't overlap. It also clears
  // `preview`, which is why the new controller is stored only afterwards.
  fallSilent()
  const mine = new AbortController()
  preview = mine
  try {
    await speakText(text, { lang: state.settings.accent, rate: player.settings.rate, signal: mine.signal })
  } catch (error) {
    // A preview that was stopped or replaced ends without a message; only a failure of the current
    // one is told.
    if (!isAbortError(error) && preview === mine) toast(failureText(error, '发音播放失败'))
  }
}

// Commands

function togglePlay(fromDock: boolean) {
  if (!listening) return
  const { player } = listening
  stopPreview()
  // Has to be worked out before the pause: it is true only when the dock's button pauses a run.
  // The row then stays, with its button to go on, while a pause on the page itself lets it go.
  listening.heldInDock = fromDock && player.playing
  if (!player.playing) return player.play()
  player.pause()
  // Who pauses may go on with another device.
  sendCheckpoints()
}

function step(by: number) {
  stopPreview()
  listening?.player.step(by)
}

const on = (action: string, run: () => unknown): Command => ({ on: `.listening [data-audio-action="${action}"]`, run })

export const listeningCommands: Command[] = [
  on('toggle-play', () => togglePlay(false)),
  on('previous', () => step(-1)),
  on('next', () => step(1)),
  on('toggle-display', () => {
    if (listening) listening.minimal = !listening.minimal
    draw()
  }),
  on('pronounce', () => listening?.player.item && say(spokenWord(listening.player.item.word))),
  on('example', () => say(listening?.shown?.item.exampleEn ?? '')),
  { on: '[data-action="dock-toggle-listening"]', run: () => togglePlay(true) },
  { on: '[data-action="dock-close-listening"]', run: endTraining },
]

const KEYS: Record<string, string> = { ' ': 'toggle-play', ArrowLeft: 'previous', ArrowRight: 'next' }

/** The space bar plays and pauses, the arrows step. On another control the space bar is that one's. */
export function playerKey({ key, target, altKey, ctrlKey, metaKey, repeat }: KeyboardEvent): boolean {
  // Works through the button in the page, so a key does just what a click does, and nothing where
  // the button isn't drawn.
  const button = KEYS[key] && content().querySelector<HTMLElement>(`.listening [data-audio-action="${KEYS[key]}"]`)
  if (!button || altKey || ctrlKey || metaKey || dialogOpen() || (key === ' ' && !(target as Element).matches('body, main'))) return false
  // A key held down is still claimed, but it steps or toggles only once.
  if (!repeat) button.click()
  return true
}

// Other pages, and none

/** Starts the run, unless it plays already. */
export function playListening() {
  // The check matters because `togglePlay` would pause a run that plays.
  if (!listening?.player.playing) togglePlay(true)
}

dockRows.push((): DockRow | null => {
  if (!listening || !(listening.player.playing || listening.heldInDock)) return null
  const { run, player } = listening
  const { playing, error } = player
  const status = error || (playing ? '正在播放' : '已暂停')
  return {
    route: 'listening',
    icon: 'listen',
    title: '随身听',
    status: `${player.item?.word || '准备播放'} · ${player.index + 1}/${run.items.length} · ${status}`,
    before: html`<button class="icon-button" type="button" data-action="dock-toggle-listening" aria-label="${playing ? '暂停' : '继续播放'}">${icon(playing ? 'pause' : 'play')}</button>`,
    after: html`<button class="icon-button" type="button" data-action="dock-close-listening" aria-label="关闭随身听">${icon('close')}</button>`,
  }
})

/** A phone's browser goes on playing behind other applications, and so does our own if it can; on a desk the learner has gone to something else. */
export function followVisibility() {
  if (!document.hidden) return draw()
  stopPreview()
  const inBrowser = !android() && !desktop()
  // In a browser a touch screen lets the run go on; in the applications `playsBehind` decides,
  // which only the Android host can make true, so on a desktop the run pauses.
  if (inBrowser ? !matchMedia('(pointer: coarse)').matches : !playsBehind) listening?.player.pause()
}
