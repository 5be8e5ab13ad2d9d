/*
 * Shows the learner's diagnosis from facts that the backend counts, and starts a session with the
 * words those facts name. Drawing the facts already begins preparing the words, and the button
 * later picks up the same promise through `trainings`, which is keyed by the facts object. A start
 * then checks after each wait whether the reader is still there, drops words marked as known and
 * hands the others to the study session. The markup functions below are given the facts and return
 * `false` for a section that has nothing to show.
 */
import { type DiagnosisFacts, getLearningDiagnosisFacts } from '../cloud/learning/diagnosis.ts'
import type { Command } from '../core/commands.ts'
import { inTime } from '../core/failure.ts'
import { html, type Markup } from '../core/markup.ts'
import { loadingMarkup, toast } from '../core/page/display.ts'
import { pinPage } from '../core/pin.ts'
import { signedInId } from '../core/state.ts'
import { normalizeProgress } from '../engine/progress.ts'
import type { SessionItem } from '../engine/session.ts'
import type { ItemIdentity, StudyItem } from '../engine/types.ts'
import { studyItemsForProgressEntries } from '../learning/item-content.ts'
import { isManualMastered } from '../learning/mastery.ts'
import { type ProgressEntryRecord, progressFor, progressStateKey } from '../learning/progress.ts'
import { studyStart } from '../learning/study-day.ts'
import { beginStudySession } from '../study/begin.ts'
import { loadEasyConfusionLibrary } from '../study/confusions.ts'
import { hydrateProgressStudyItems } from '../study/content/hydrate.ts'
import { warmPersonalizedDistractorContext } from '../study/personal-distractors.ts'
import { runStudyButton } from '../study/start-commands.ts'
import { build, countOf, errorLabel, listOf, percent, repeatedWords, seconds } from './diagnosis-rules.ts'
import { answersToday, sendAnswers } from './own-answers.ts'
import { cachedView, unreadMarkup } from './views.ts'

/** The learner's diagnosis: what the answers of all time show, and a session with the words that it names. */

const PATIENCE_MS = 10_000

const diagnosis = cachedView(
  async () => {
    // Has to finish before the read, because the backend can only count answers that have reached
    // it. `sendAnswers` swallows its own failure, so a slow line delays the facts but doesn't
    // prevent them.
    await sendAnswers()
    return getLearningDiagnosisFacts()
  },
  60_000,
  answersToday,
)

export const render = () =>
  diagnosis.show(signedInId(), {
    loading: html`${titleMarkup}${loadingMarkup('正在汇总完整学习历史...')}`,
    // A failure is ignored here because nobody has asked for the training yet. `prepareTraining`
    // forgets a failed attempt, so the button tries again and can then report the error.
    draw(facts) {
      // So that the button starts at once.
      prepareTraining(facts).catch(() => {})
      return diagnosisMarkup(facts)
    },
    failed: error => html`${titleMarkup}${unreadMarkup('诊断读取失败', error)}`,
  })

// Training

type TrainingItem = StudyItem & Pick<SessionItem, 'diagnosticDirection'>

/**
 * Recommendations after the first 50 are left out, in the order in which the facts list them.
 */
const MOST_WORDS = 50
/** As many as one request asks about. */
const FIRST_WORDS = 32

/**
 * Holds promises rather than finished items, so a click during the preparation joins it instead of
 * starting a second one. Facts read anew are another object and get their own preparation, and the
 * weak keys let the old entry go with its facts.
 */
const trainings = new WeakMap<DiagnosisFacts, Promise<TrainingItem[]>>()

/** The words that the facts name, each with the direction in which to ask it. The same facts are prepared once, unless that has failed. */
function prepareTraining(facts: DiagnosisFacts): Promise<TrainingItem[]> {
  const known = trainings.get(facts)
  if (known) return known
  const mine = trainingItems(facts)
  trainings.set(facts, mine)
  // Only removes the failed entry. The caller still gets `mine` itself and sees the rejection.
  mine.catch(() => trainings.delete(facts))
  return mine
}

/**
 * Turns recommendations into study items: an entry for each named word, then its content, then its
 * direction. A word for which no item comes out, such as `gone` in the test, is simply missing
 * from the result.
 */
async function trainingItems({ training_recommendations }: DiagnosisFacts): Promise<TrainingItem[]> {
  const named = listOf(training_recommendations).slice(0, MOST_WORDS)
  const entries = named.flatMap(({ word_id }) => (word_id ? entryOf({ contentType: 'word', contentId: word_id }) : []))
  // Must come before the items are built from the same entries below, since it fetches the content
  // that they are built from.
  await hydrateProgressStudyItems(entries)
  // Anything but `en_to_zh` is asked as `zh_to_en`, so `word-5` with an undefined direction
  // becomes `zh_to_en`. If a word is named twice, its last direction counts.
  const directions = new Map(named.map(({ word_id, direction }) => [word_id, direction === 'en_to_zh' ? direction : 'zh_to_en'] as const))
  const items = studyItemsForProgressEntries(entries).map(item => ({ ...item, diagnosticDirection: directions.get(item.contentId) }))
  loadEasyConfusionLibrary().catch(() => {})
  // Like the library above, this runs on without being awaited, and its failure is ignored:
  // neither may hold up or prevent the session.
  warmPersonalizedDistractorContext(items.slice(0, FIRST_WORDS)).catch(() => {})
  return items
}

/**
 * A word that the learner has no progress for still gets an entry, with progress made from its
 * identity alone. The fixed `word:` prefix fits because `trainingItems` passes words only.
 */
const entryOf = (item: ItemIdentity): ProgressEntryRecord => ({
  key: progressStateKey(item),
  progress: progressFor(item) ?? normalizeProgress(item),
  identity: { ...item, cacheKey: `word:${item.contentId}` },
})

/** Opens a session with the words that the diagnosis names. Leaving the page or starting something else ends it without a word. */
export async function startDiagnosisTraining(): Promise<void> {
  // Both are taken before the first wait, so that they stand for the moment of the click. Taken
  // later, they would accept a page that the reader has since moved to.
  const [page, newest] = [pinPage(), studyStart()]
  const current = () => page() && newest()
  try {
    // Uses the facts held for this account where there are any, which are normally the ones on the
    // page and thus already being prepared.
    const facts = diagnosis.peek(signedInId()) ?? (await diagnosis.load(signedInId()))
    if (!facts || !current()) return
    // Limits the wait to 10 seconds, not the work: a preparation that is still running stays in
    // `trainings`, and a later click can use it.
    const prepared = await inTime(() => prepareTraining(facts), PATIENCE_MS, '学习内容准备超时')
    if (!current()) return
    // Words can be marked as known after they were prepared.
    const items = prepared.filter(item => !isManualMastered(item))
    // The list is empty when no content could be had, and also when the words have all been marked
    // as known since.
    if (items.length === 0) toast('针对词尚未缓存，请联网后重试')
    else await beginStudySession('weak', { items })
  } catch (error) {
    // An error is passed on to the button's runner only while the reader still waits for the
    // session. After that it is dropped, so no message appears on another page.
    if (current()) throw error
  }
}

export const diagnosisCommands: Command[] = [
  { on: '[data-action="start-diagnosis-training"]', run: button => runStudyButton(button, startDiagnosisTraining) },
]

// What it looks like

const titleMarkup = html`<h1 class="visually-hidden">学习诊断</h1>`

/**
 * Only an explicit `true` counts as having data; a missing flag leads to the empty card, with
 * neither figures nor button.
 */
function diagnosisMarkup(facts: DiagnosisFacts): Markup {
  if (facts.has_learning_data !== true)
    return html`<div class="diagnosis">${titleMarkup}<section class="verdict"><article class="card finding">
      <h3>还没有可诊断的答题数据</h3><p>完成正式学习后，这里会按事实指标生成诊断；没有数据时不会给出推测。</p>
    </article></section></div>`
  const findings = build(facts)
  // Counted from the facts alone, without waiting for the words, so the session can be shorter:
  // the test names 4 and gets a queue of 2.
  const trained = listOf(facts.training_recommendations).length
  // Sections without rows are `false` and are filtered out here, so that the length tells whether
  // the surrounding block is needed.
  const words = [repeatedMarkup(facts), stubbornMarkup(facts), confusedMarkup(facts), mistakesMarkup(facts)].filter(Boolean)
  return html`<div class="diagnosis">
    ${titleMarkup}
    <section class="verdict">
      ${figuresMarkup(facts)}
      ${
        trained > 0 &&
        html`<button class="button primary wide" type="button" data-action="start-diagnosis-training">进行针对训练 · ${trained}词</button>`
      }
      <header class="section-head"><h2>规则结论</h2><span>${findings.length} 条</span></header>
      <div class="list">${
        findings.length > 0
          ? findings.map(
              ({ code, title, text }) => html`<article class="finding" data-rule-code="${code}"><h3>${title}</h3><p>${text}</p></article>`,
            )
          : html`<article class="finding"><h3>当前没有触发需要干预的规则</h3><p>继续按复习计划学习，数据变化后诊断会自动更新。</p></article>`
      }</div>
    </section>
    ${words.length > 0 && html`<div class="named">${words}</div>`}
  </div>`
}

function figuresMarkup({ directions, response_time, continuity, overdue, history }: DiagnosisFacts): Markup {
  // Without answers in a direction there is a dash, so that a percentage of 0 means answers that
  // were wrong rather than none at all.
  const accuracy = (name: 'en_to_zh' | 'zh_to_en') =>
    countOf(directions?.[name]?.total_count) > 0 ? percent(directions?.[name]?.accuracy_percent) : '—'
  // Only a missing average gives the dash. The spread below then leaves the unit out, making a
  // cell of two parts instead of three.
  const time = response_time?.average_ms ?? null
  const cells: [string, string | number, string?][] = [
    ['英→中正确率', accuracy('en_to_zh')],
    ['中→英正确率', accuracy('zh_to_en')],
    ['平均反应时间', ...(time === null ? (['—'] as const) : ([seconds(time), '秒'] as const))],
    ['连续学习', countOf(continuity?.current_streak_days), '天'],
    ['逾期复习', countOf(overdue?.total_count), '项'],
    ['完整历史', countOf(history?.event_count), '次作答'],
  ]
  return html`<div class="card" role="group" aria-label="学习诊断指标"><dl class="figures cells">${cells.map(
    ([label, value, unit]) => html`<div><dt>${label}</dt><dd>${value}${unit && html`<small>${unit}</small>`}</dd></div>`,
  )}</dl></div>`
}

interface WordRow {
  word?: string
  target_word?: string
  meaning_zh?: string
}

/**
 * Serves rows of different lists: some carry the word as `word`, others as `target_word`. An empty
 * string falls through to the next choice as well.
 */
const rowMarkup = ({ word, target_word, meaning_zh }: WordRow, value: string): Markup =>
  html`<li class="row"><span class="label"><b lang="en">${word || target_word || '未知单词'}</b><small>${meaning_zh}</small></span>
    <span class="value">${value}</span></li>`

const sectionMarkup = (title: string, content: Markup): Markup =>
  html`<section><header class="section-head"><h2>${title}</h2></header>${content}</section>`

const listMarkup = (rows: readonly Markup[]): Markup => html`<ul class="list weak">${rows}</ul>`

/** So many repeated errors are shown at once, and so many rows of the other lists. */
const [SHOWN_REPEATED, SHOWN] = [12, 6]

/**
 * The title counts all the words, while those after the twelfth are folded away. With 15 words, 12
 * are open and the fold offers the other 3.
 */
function repeatedMarkup(facts: DiagnosisFacts): Markup | false {
  const rows = repeatedWords(facts).map(row => rowMarkup(row, `近7天错 ${row.wrong_7d} 次`))
  const rest = rows.slice(SHOWN_REPEATED)
  return (
    rows.length > 0 &&
    sectionMarkup(
      `近 7 天重复错词（${rows.length} 个）`,
      html`${listMarkup(rows.slice(0, SHOWN_REPEATED))}${
        rest.length > 0 &&
        html`<details><summary class="button text wide">展开其余 ${rest.length} 个错词</summary>${listMarkup(rest)}</details>`
      }`,
    )
  )
}

function stubbornMarkup({ stubborn_words }: DiagnosisFacts): Markup | false {
  const rows = listOf(stubborn_words).slice(0, SHOWN)
  return (
    rows.length > 0 && sectionMarkup('顽固易错词', listMarkup(rows.map(row => rowMarkup(row, `累计错 ${countOf(row.wrong_all_time)} 次`))))
  )
}

function confusedMarkup({ confusion_pairs }: DiagnosisFacts): Markup | false {
  const rows = listOf(confusion_pairs).slice(0, SHOWN)
  const value = ({ selected_word, wrong_count }: (typeof rows)[number]) => `误选为 ${selected_word || '其他词'} ${countOf(wrong_count)} 次`
  return rows.length > 0 && sectionMarkup('高频误选组合', listMarkup(rows.map(row => rowMarkup(row, value(row)))))
}

/**
 * Unlike the word lists, this one isn't cut: each error type that the facts list gets its figure.
 */
function mistakesMarkup({ self_assessment_errors }: DiagnosisFacts): Markup | false {
  const rows = listOf(self_assessment_errors?.by_type)
  const cells = rows.map(({ error_type, count }) => html`<div><dt>${errorLabel(error_type)}</dt><dd>${countOf(count)}</dd></div>`)
  return rows.length > 0 && sectionMarkup('自评错误类型', html`<div class="card"><dl class="figures">${cells}</dl></div>`)
}
