import { isAndroidClient } from '../core/host.ts'
import { content } from '../core/markup.ts'
import { dialogOpen, dismissTopLayer, tabInSheet } from '../core/page/dialogs.ts'
import { handleNavigationBack } from '../core/page/navigate.ts'
import { rowsOf } from '../core/rooms.ts'
import { state } from '../core/state.ts'

const EDITABLE = 'input, textarea, select, [contenteditable="true"]'
const editing = ({ target }: KeyboardEvent) => target instanceof Element && target.matches(EDITABLE)

/** What a key does on every page, in this order; the first that answers true has used it. */
const rows: ((event: KeyboardEvent) => boolean)[] = [
  event => event.key === 'Escape' && dismissTopLayer('keyboard'),
  tabInSheet,
  lookUp,
  event =>
    ((event.altKey && event.key === 'ArrowLeft' && !editing(event)) || event.key === 'BrowserBack') && handleNavigationBack('keyboard'),
  moveInGroup,
  chooseOption,
  clickByKey,
]

/** While an input method puts a word together, the keys are its own. For the one that ends the word, Safari tells it by the code alone. */
export function handleDocumentKeydown(event: KeyboardEvent) {
  if (event.defaultPrevented || event.isComposing || event.keyCode === 229) return
  if ([...rowsOf('keys'), ...rows].some(row => row(event))) event.preventDefault()
}

/** Ctrl K stands for the button that opens the dictionary, also where there is no room for it. */
function lookUp(event: KeyboardEvent) {
  if (event.key.toLowerCase() !== 'k' || !(event.ctrlKey || event.metaKey) || editing(event) || dialogOpen() || !state.cloudProfile)
    return false
  document.getElementById('desktopSearchButton')?.click()
  return true
}

/** A test has two more answers below its options: none of these, and not known. */
const OPTIONS = '.options > .option:enabled, .options > .none > button:enabled'

/** The keys from 1 on choose among a question's options until the right one shows; on a phone a key is only ever pressed for something else. */
function chooseOption(event: KeyboardEvent) {
  const { key, repeat, altKey, ctrlKey, metaKey, shiftKey } = event
  if (!/^[1-6]$/.test(key) || repeat || altKey || ctrlKey || metaKey || shiftKey) return false
  if (isAndroidClient() || dialogOpen() || editing(event) || content().querySelector('.option.correct')) return false
  const option = content().querySelectorAll<HTMLButtonElement>(OPTIONS)[Number(key) - 1]
  option?.click()
  return Boolean(option)
}

/** Elements that only act as buttons. */
function clickByKey({ key, target }: KeyboardEvent) {
  if ((key !== 'Enter' && key !== ' ') || !(target instanceof HTMLElement)) return false
  if (target.localName === 'button' || target.getAttribute('role') !== 'button' || target.tabIndex !== 0) return false
  target.click()
  return true
}

/** The arrow keys choose in a group of which one is always chosen. */
function moveInGroup({ key, target, altKey, ctrlKey, metaKey }: KeyboardEvent) {
  const step = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[key]
  if (!step || altKey || ctrlKey || metaKey || !(target instanceof Element) || !target.matches('[role="radio"], [role="tab"]')) return false
  const members = [
    ...(target.closest('[role="radiogroup"], [role="tablist"]')?.querySelectorAll<HTMLElement>('[role="radio"], [role="tab"]') ?? []),
  ]
  const next = members.at((members.indexOf(target as HTMLElement) + step) % members.length)
  next?.focus()
  next?.click()
  return true
}
