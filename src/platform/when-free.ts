import { content } from '../core/markup.ts'
import { dialogOpen } from '../core/page/dialogs.ts'
import { openedRoom } from '../core/rooms.ts'

const LOOK_MS = 1000

let waiting: { show(): void; busy(): unknown } | null = null
let looking: ReturnType<typeof setInterval> | undefined

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

function isChanged(field: Field) {
  if (!(field instanceof HTMLSelectElement)) return field.value !== field.defaultValue
  const given = [...field.options].findIndex(({ defaultSelected }) => defaultSelected)
  return field.selectedIndex !== Math.max(given, 0)
}

/** Something was typed or chosen on the page that loading it anew would lose, or is being typed: the next keys would go nowhere. */
const typing = () =>
  [...content().querySelectorAll<Field>('textarea, input, select')].some(
    field => field.checkVisibility() && (isChanged(field) || (field === document.activeElement && field.value !== '')),
  )

/** The sheet would lie over the answers, and be pressed in their place. */
function answering() {
  const screen = content().querySelector('.study-screen')
  return screen !== null && !screen.querySelector('.completion')
}

export const inLesson = () => openedRoom('classroom')?.inClass()
/** Who has asked for a sheet sees it beside what is typed on the page. */
export const inSheet = () => dialogOpen() || inLesson()
const inAnything = () => inSheet() || typing() || answering() || openedRoom('assistant')?.isWorking()

/** Shows a sheet that nobody has asked for, as soon as it interrupts nothing: no other sheet, lesson or question, no half-written text, no AI. */
export function showWhenFree(show: () => void, busy: () => unknown = inAnything) {
  waiting = { show, busy }
  clearInterval(looking)
  looking = setInterval(showWaiting, LOOK_MS)
  showWaiting()
}

function showWaiting() {
  if (!waiting || waiting.busy()) return
  const { show } = waiting
  waiting = null
  clearInterval(looking)
  show()
}
