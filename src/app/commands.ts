import { type Command, match } from '../core/commands.ts'
import { toast } from '../core/page/display.ts'
import { showGuestLoginPrompt } from '../core/page/gate.ts'
import { markBusy, waitForStartupClick } from '../core/page/startup.ts'
import { noteHeard } from '../core/patch.ts'
import { latest, pinPage } from '../core/pin.ts'
import { enterRoom, openedRoom, type RoomName, rowsOf } from '../core/rooms.ts'
import { isGuestMode } from '../core/routes.ts'

/** Runs the command that fits a click. While the account is still being read, or its room is closed, the click has to wait. */
export async function handleClick(event: MouseEvent) {
  const target = event.target
  if (!(target instanceof Element)) return
  const held = waitForStartupClick(target)
  if (held) {
    event.preventDefault()
    if (!(await held)) return
  }
  await click(event)
}

async function click(event: MouseEvent) {
  const found = match(rowsOf('guards'), event) ?? match([ofClosedRoom, ...rowsOf('clicks')], event)
  await found?.command.run(found.element, event)
}

const newest = latest()

/** An element names the room that serves it where that may still be closed. */
const ofClosedRoom: Command = {
  on: '[data-room]',
  when: ({ dataset }) => !openedRoom(dataset.room as RoomName),
  async run(control, event) {
    event.preventDefault()
    // The reader may have gone on to something else meanwhile.
    const [page, last] = [pinPage(), newest()]
    const current = () => page() && last()
    const done = markBusy(control)
    try {
      await enterRoom(control.dataset.room as RoomName)
    } catch {
      if (current()) toast('加载失败，请检查网络后重试')
      return
    } finally {
      done()
    }
    if (current()) await click(event as MouseEvent)
  },
}

export const handleInput = (event: Event) => run(rowsOf('inputs'), event)
export const handleChange = (event: Event) => run(rowsOf('changes'), event)

function run(commands: readonly Command[], event: Event) {
  const found = match(commands, event)
  if (found) noteHeard(found.element)
  return found?.command.run(found.element, event)
}

const OPEN_TO_GUESTS = '#authForm, .audio-custom-repeats'

/** A form never loads the page anew. */
export async function handleSubmit(event: SubmitEvent) {
  event.preventDefault()
  const found = match(rowsOf('submits'), event)
  if (!found) return
  if (isGuestMode() && !found.element.matches(OPEN_TO_GUESTS)) return showGuestLoginPrompt()
  await found.command.run(found.element, event)
}
