/*
 * Draws the vocabulary sizes of completed tests as an SVG chart, with a line for each kind of
 * test. Tests without a usable size or date are dropped first, and the rest are placed together in
 * order of time before they are split by kind, so all lines share one horizontal scale.
 */
import type { CompletedTest } from '../../cloud/learning/vocabulary-tests.ts'
import { html, type Markup } from '../../core/markup.ts'
import { dateLabel } from '../../core/page/display.ts'
import { TEST_KINDS, tellsSize } from './kinds.ts'
import { sizeLabel, sizeOf } from './labels.ts'

/**
 * The edges of the plot within the 340 by 150 view box. Heights count downwards, so TOP is the
 * smaller number.
 */
const [LEFT, RIGHT, TOP, BOTTOM] = [42, 331, 10, 105]
const MOST = 20_000
/**
 * A line above MOST would fall on the top one, so the two have to change together.
 */
const LINES = [0, 5000, 10_000, 15_000, 20_000]

/**
 * Sizes outside 0 to MOST are drawn on the edge: 5000 gives 105 - 0.25 * 95 = 81.25, and 25,000
 * gives 10 like 20,000.
 */
const heightOf = (size: number) => BOTTOM - (Math.min(MOST, Math.max(0, size)) / MOST) * (BOTTOM - TOP)

export const shortDate = (value: string | null) => dateLabel(value).slice(5)

/** Every size that was found, one beside the other in the order of time. */
export function trendMarkup(tests: readonly CompletedTest[]): Markup {
  // A missing or unreadable date parses to NaN and drops the test, which is why the sort can rely
  // on dates. filter makes a new array, so the caller's list keeps its order.
  const found = tests
    .filter(test => tellsSize(test.test_type) && sizeOf(test.estimated_vocabulary_size) !== null && Date.parse(test.completed_at ?? ''))
    .sort((a, b) => Date.parse(a.completed_at!) - Date.parse(b.completed_at!))
  if (found.length === 0) return html`<section class="card muted">完成测试后显示词汇变化</section>`
  // Each test stands in the middle of an equal slot, whatever time lies between them. A single one
  // gets 42 + 0.5 * 289 = 186.5.
  const points = found.map((test, i) => ({
    test,
    x: (LEFT + ((i + 0.5) / found.length) * (RIGHT - LEFT)).toFixed(1),
    y: heightOf(sizeOf(test.estimated_vocabulary_size)!).toFixed(1),
  }))
  // A kind without any test here is left out of the legend too.
  const series = Object.entries(TEST_KINDS).flatMap(([type, { series }]) => {
    const own = points.filter(({ test }) => test.test_type === type)
    return series && own.length > 0 ? [{ ...series, own }] : []
  })
  // A kind with one test shows only its dot, as a line needs two points.
  return html`<section class="card">
    <div class="chart"><svg viewBox="0 0 340 150" role="img" aria-label="词汇量变化趋势">
      ${LINES.map(size => {
        const y = heightOf(size)
        return html`<text class="value" x="2" y="${y + 3}">${size ? `${size / 1000}K` : '0'}</text><line x1="${LEFT}" x2="${RIGHT}" y1="${y}" y2="${y}"/>`
      })}
      ${series.map(
        ({ label, colour, own }) => html`<g class="${colour}">
          ${own.length > 1 && html`<polyline points="${own.map(({ x, y }) => `${x},${y}`).join(' ')}"/>`}
          ${own.map(({ x, y, test }) => html`<circle cx="${x}" cy="${y}" r="4"><title>${label}：${sizeLabel(test.estimated_vocabulary_size)}</title></circle>`)}
        </g>`,
      )}
    </svg></div>
    <p class="ends"><span>${shortDate(found[0].completed_at)}</span><span>${shortDate(found[found.length - 1].completed_at)}</span></p>
    <p class="legend">${series.map(({ label, colour }) => html`<span class="${colour}">${label}</span>`)}</p>
  </section>`
}
