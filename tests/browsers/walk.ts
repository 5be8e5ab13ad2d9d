import type { Visitor } from './engines.ts'

const PATIENCE_MS = 60_000
/** Who presses faster makes double clicks. */
const PACE_MS = 350

/** What a person sees and does, in any browser. */
export type Walk = ReturnType<typeof walk>

/** In the page: what can be pressed and has this name or fits this selector, where a finger would meet it. */
const FIND = `
  const CONTROLS = 'button, a, label, summary, [role="button"], [data-route], [data-action]'
  const named = element => [element.getAttribute('aria-label'), element.textContent].some(text => text?.replace(/\\s+/g, ' ').trim() === wanted)
  const all = /^[#.[]/.test(wanted) ? document.querySelectorAll(wanted) : [...document.querySelectorAll(CONTROLS)].filter(named)
  for (const element of all) {
    if (element.matches(':disabled') || !element.getClientRects().length) continue
    element.scrollIntoView({ block: 'center', behavior: 'instant' })
    const { x, y, width, height } = element.getBoundingClientRect()
    const place = [x + width / 2, y + height / 2]
    if (element.contains(document.elementFromPoint(...place))) return place
  }
  return null`

export function walk(visitor: Visitor) {
  const ask = <T>(script: string) => visitor.ask<T>(script)

  /** Asks until there is an answer. */
  async function until<T>(what: string, script: string, accept: (answer: T) => unknown = Boolean): Promise<T> {
    const end = Date.now() + PATIENCE_MS
    for (;;) {
      const answer = await ask<T>(script)
      if (accept(answer)) return answer
      if (Date.now() > end) throw new Error(`${what}: not there`)
      await new Promise(resolve => setTimeout(resolve, 50))
    }
  }

  let pressedAt = 0
  async function press(wanted: string) {
    // What still moves is waited for.
    let last = ''
    const place = await until<[number, number] | null>(wanted, `const wanted = ${JSON.stringify(wanted)}; ${FIND}`, place => {
      const still = place !== null && String(place) === last
      last = String(place)
      return still
    })
    await new Promise(resolve => setTimeout(resolve, pressedAt + PACE_MS - Date.now()))
    await visitor.press(...place!)
    pressedAt = Date.now()
  }

  return {
    ask,
    until,
    press,
    choose: visitor.choose,
    /** Opens an address; from then on every uncaught error is noted. */
    async open(address: string) {
      await visitor.open(address)
      await ask(`
        globalThis.uncaught = []
        addEventListener('error', ({ message }) => uncaught.push(message))
        addEventListener('unhandledrejection', ({ reason }) => uncaught.push(String(reason?.stack ?? reason)))`)
    },
    uncaught: () => ask<string[]>('return globalThis.uncaught'),
    see: (text: string) => until(text, `return document.body.innerText.includes(${JSON.stringify(text)})`),
    text: (selector: string) => ask<string>(`return document.querySelector(${JSON.stringify(selector)})?.textContent ?? ''`),
    /** Writes into a field in place of what stands there. */
    async fill(selector: string, text: string) {
      await press(selector)
      await ask(`document.querySelector(${JSON.stringify(selector)}).select()`)
      await visitor.type(text)
    },
    /** Chooses in a list, which drivers can't open everywhere. */
    select: (selector: string, value: string) =>
      until(
        selector,
        `const list = document.querySelector(${JSON.stringify(selector)})
        if (!list) return false
        list.value = ${JSON.stringify(value)}
        return list.dispatchEvent(new Event('change', { bubbles: true }))`,
      ),
  }
}
