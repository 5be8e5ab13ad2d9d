import { compare } from './figures.ts'
import { tab } from './people.ts'
import { type Device, open, type Person, studyDayOf } from './school.ts'

/** An answer that was given on a page, and whose feedback was seen there. */
export interface Answer {
  /** As the page names it: `word:…` or `unmatched:…`. */
  item: string
  right: boolean
  at: number
  day: string
  /** The device had no network. */
  offline: boolean
  mode: Mode
}
/** What is new, beyond the day's task as well; what is due; or the book that the teacher has made. */
type Mode = 'new' | 'more' | 'review' | 'given'

export interface Student extends Person {
  id: string
  phone: Device
  /** The plain account of all answers, in their order. */
  answers: Answer[]
  /** Items that were wrong in a dictation: each counts as one more wrong answer of the item, and for no day. */
  slips: string[]
  /** What the student has learnt to answer: the right option of each question. */
  known: Record<string, string>
}

interface Visit {
  mode: Mode
  /** The student stops after so many answers. */
  most: number
  known: Record<string, string>
}

/** Runs in the page: answers questions until the session is over. What the student knows is right, nine times out of ten. */
async function answerQuestions({ mode, most, known }: Visit) {
  const given: { item: string; right: boolean; at: number }[] = []
  /** Answers after which a question stood there, and no card. */
  const unseen: string[] = []
  const find = (selector: string) => document.querySelector<HTMLElement>(selector)
  const more = '[data-home-study="new"], [data-action="add-more"]'
  const start = { new: '[data-home-study="new"]', more, review: '[data-home-study="review"]:enabled', given: '' }[mode]
  const patience = performance.now() + 60_000 + 2000 * most
  let asked: { item: string; right: boolean; at: number } | null = null
  for (let idle = performance.now(); performance.now() < patience; ) {
    await new Promise(resolve => setTimeout(resolve, 5))
    const phase = find('[data-study-phase]')?.dataset.studyPhase
    if (!phase) {
      if (find('.completion')) return { given, unseen, known, end: 'done' }
      if (!start) continue
      if (find(start)) {
        find(start)?.click()
        // Meanwhile the button is disabled.
        idle = performance.now() + 20_000
      }
      // There is nothing to do: the button stays as it is.
      else if (find('.home') && performance.now() - idle > 3000) return { given, unseen, known, end: 'nothing' }
      continue
    }
    idle = performance.now()
    if (phase === 'QUESTION') {
      if (asked && !find('[data-study-phase][aria-busy]')) {
        unseen.push(`${asked.item} ${asked.right ? 'right' : 'wrong'}, then ${find('.prompt h1')?.textContent}`)
        asked = null
      }
      if (asked) continue
      if (given.length >= most) return { given, unseen, known, end: 'enough' }
      const options = [...document.querySelectorAll<HTMLElement>('[data-study-option]:enabled')]
      const prompt = find('.prompt h1')?.textContent ?? ''
      if (options.length === 0) continue
      const right = options.find(option => option.dataset.studyOption === known[prompt])
      const tapped = right && Math.random() < 0.9 ? right : options[Math.floor(Math.random() * options.length)]
      const at = Date.now()
      tapped.click()
      // The choice is painted at once, and with it the right option. Otherwise the question is asked anew.
      const item = find('[data-study-option].correct')?.dataset.studyOption
      if (!item) continue
      known[prompt] = item
      asked = { item, right: tapped.dataset.studyOption === item, at }
    } else {
      if (asked) given.push(asked)
      asked = null
      ;(find('[data-action="enter-item-study"]') ?? find('[data-action="next-study-item"]'))?.click()
    }
  }
  return { given, unseen, known, end: 'stuck' }
}

interface Session {
  mode?: Mode
  most?: number
}

/** The student opens the device, answers, and adds everything to the account. Gives how many answers it were. */
export async function study(student: Student, device: Device, { mode = 'new', most = 100 }: Session = {}): Promise<number> {
  const page = await open(device)
  const { given, unseen, known, end } = await page.evaluate(answerQuestions, { mode, most, known: student.known })
  student.known = known
  if (unseen.length > 0) compare(`${student.name} on the ${device.name}: answers that were not shown`, unseen, [])
  student.answers.push(...given.map(answer => ({ ...answer, day: studyDayOf(answer.at), offline: device.offline, mode })))
  // A study screen that is left open goes on with the next day, and its time counts.
  await tab(page, '首页')
  if (end === 'stuck') throw new Error(`${student.name} can't go on studying on the ${device.name}`)
  return given.length
}
