import { isAbortError } from '../../cloud/errors.ts'
import { content } from '../../core/markup.ts'
import { meaningLines } from '../../core/meanings.ts'
import { speakText, spokenMeaningParts, spokenWord } from '../../core/sound/speech.ts'
import { state } from '../../core/state.ts'
import { keyOf } from '../../engine/items.ts'
import type { StudyItem } from '../../engine/types.ts'
import { studyContentForQueueItem } from '../content/content.ts'
import { currentStudyItem } from '../session.ts'
import { shownExamples } from './examples.ts'
import { detailMeaning } from './meaning.ts'

/** The page is drawn and the tap's own sound is over. */
const DELAY_MS = 180

/** What is being read, or was read last: a redraw of the same view doesn't begin again. */
let run: { key: string; abort: AbortController; timer: ReturnType<typeof setTimeout> } | null = null

interface Segment {
  text: string
  lang: string
}

const mode = () => state.settings.detailReadAloudMode

/** What is shown: account, session, entry, phase, and when the detail was opened. */
function viewKey() {
  const { session, phase, detailViewedAt } = state.study
  return JSON.stringify([
    state.cloudProfile?.id,
    session?.sessionId,
    currentStudyItem()?.itemId,
    phase,
    phase === 'ITEM_STUDY' && detailViewedAt,
  ])
}

/** Reads the question's word aloud, or in the detail phase the whole card. */
export function autoSpeakStudyWord(word: string) {
  if (state.study.phase === 'ITEM_STUDY') {
    const item = studyContentForQueueItem(currentStudyItem())
    if (item && keyOf(item.word) === keyOf(word)) scheduleItemStudyReadAloud(item)
    return
  }
  const onScreen = () => content().querySelector<HTMLElement>('[data-current-word]')?.dataset.currentWord === word
  read(() => (onScreen() ? [inEnglish(spokenWord(word))] : []))
}

/** Reads the card aloud, as far as the learner wants it, once for each time that it is opened. */
export const scheduleItemStudyReadAloud = (item: StudyItem) => read(() => cardSegments(item))

/** `forget` false: the same view isn't read again. */
export function stopItemStudyReadAloud(forget = true) {
  clearTimeout(run?.timer)
  run?.abort.abort()
  if (forget) run = null
}

function read(segments: () => Segment[]) {
  if (mode() === 'none') return stopItemStudyReadAloud(false)
  const key = viewKey()
  if (run?.key === key) return
  stopItemStudyReadAloud()
  const mine = { key, abort: new AbortController(), timer: setTimeout(() => say(mine, segments()), DELAY_MS) }
  run = mine
}

async function say(mine: NonNullable<typeof run>, segments: readonly Segment[]) {
  const { signal } = mine.abort
  try {
    for (const { text, lang } of segments) {
      if (run !== mine || state.route !== 'study' || viewKey() !== mine.key || mode() === 'none') return
      await speakText(text, { lang, rate: state.settings.rate, signal })
    }
  } catch (error) {
    if (!isAbortError(error) && run === mine) console.warn('词条朗读失败', error)
  }
}

const inEnglish = (text: string): Segment => ({ text, lang: state.settings.accent })

/** The word, then its meanings, then the examples, as far as the setting goes. */
function cardSegments(item: StudyItem): Segment[] {
  const word = [inEnglish(spokenWord(item.word))]
  if (mode() === 'word') return word
  const meaning = meaningLines({ ...item, meaning: detailMeaning(item) }).join('；')
  const meanings = spokenMeaningParts(meaning).map(text => ({ text, lang: 'zh-CN' }))
  const examples = mode() === 'meaning_examples' ? [...new Set(shownExamples(item).map(({ english }) => english))] : []
  return [...word, ...meanings, ...examples.map(inEnglish)]
}
