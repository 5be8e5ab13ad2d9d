/*
 * Gives the assistant two tools over the live page: one reads the visible controls and text into a
 * record, the other does a single action on one control of that record. They share the snapshot
 * held in this module. A read replaces it, and an action looks its ref up there and is refused
 * once the root, route, user or session is no longer the same. So an action needs a read before
 * it, and its result names inspect_ui as the next step. Labels, texts and values pass through a
 * mask on their way out, and a protected control turns the action into a question to the user.
 */
import { cloud } from '../../../cloud/cloud.ts'
import { AppError } from '../../../cloud/errors.ts'
import type { SessionIdentity } from '../../../cloud/session.ts'
import { content } from '../../../core/markup.ts'
import type { Route } from '../../../core/routes.ts'
import { state } from '../../../core/state.ts'
import { enumeration, object, type Schema, text, type ValueOf } from '../schema.ts'
import { assertCurrent, question, type ToolResult, tool } from '../tool.ts'
import { isField, isProtected, isProtectedForm, maskFor, needsOwnWords } from './ui-privacy.ts'

/** The assistant looks at the page, and does one thing on it. What it can name is what it has just seen. */

interface Snapshot {
  identity: SessionIdentity
  route: Route
  root: HTMLElement
  controls: ReadonlyMap<string, HTMLElement>
  /** What each is called, as it was told. */
  labels: ReadonlyMap<string, string>
}
/**
 * Null until the first read, and again after a read that is refused on the assistant's own page.
 * While it is null, no ref can be resolved.
 */
let snapshot: Snapshot | null = null
let version = 0

const CONTROLS = 'button, a, input, textarea, select, [role="button"], [role="switch"]'
const MOST_CONTROLS = 150
const LONGEST = { text: 12_000, label: 200, value: 500 }

/** The top sheet, or else the page. */
const shownRoot = () => document.querySelector<HTMLElement>('.modal:not([inert])') ?? content()

/** An attachment is read as such. */
const OWN_SHEET = '.attachment, [data-attachment-cancel]'

/**
 * None of the three tests looks at the viewport, so a control that is merely scrolled out of sight
 * still counts as visible.
 */
const isVisible = (control: HTMLElement) =>
  control.checkVisibility({ visibilityProperty: true }) &&
  control.getClientRects().length > 0 &&
  !control.closest('[hidden], [aria-hidden="true"], [inert]')

/** What a person can read of it. */
// biome-ignore lint/performance/useDomNodeTextContent: it leaves out what is hidden.
const read = (part?: HTMLElement | null) => part?.innerText ?? ''

const everythingDrawn = new CSSStyleSheet()
everythingDrawn.replaceSync('* { content-visibility: visible !important }')

/** Rows far below aren't drawn before somebody scrolls there. They would be read as empty. */
function readWhole<Value>(look: () => Value): Value {
  // The callback has to be synchronous. The sheet is taken away as soon as it returns, so anything
  // read after an await would miss it. Reading innerText forces a layout, which is why the sheet
  // takes effect at once.
  document.adoptedStyleSheets.push(everythingDrawn)
  try {
    return look()
  } finally {
    // Runs after a throw too, and removes by identity, so the page's other adopted sheets stay.
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter(sheet => sheet !== everythingDrawn)
  }
}

const isToggle = (control: Element): control is HTMLInputElement =>
  control instanceof HTMLInputElement && ['checkbox', 'radio'].includes(control.type)

// Looking

export const inspectUi = tool({
  name: 'inspect_ui',
  title: '查看当前界面',
  reads: true,
  description: '读取词屿业务页面的可见控件。优先使用专用工具，界面操作后核验。答复、批改和读附件不读取助手界面。',
  inputSchema: object({}),
  async work(_, { identity }): Promise<ToolResult> {
    const { route } = state
    const root = shownRoot()
    // On the assistant's route the bare page is refused, and so is a sheet that holds an
    // attachment. Another sheet open above it can still be read.
    if (route === 'ai-assistant' && (root === content() || root.querySelector(OWN_SHEET))) {
      // Without this, refs from an earlier read could still be acted on after the refusal.
      snapshot = null
      throw new AppError('请直接答复。已添加的附件可通过读取材料获取，无需操作助手界面。', { code: 'ASSISTANT_CHAT_USE_REPLY' })
    }
    // Keeps refs of different reads apart: the first control of the third read is ui-3-0, and
    // ui-2-0 is then no longer in the map.
    version += 1
    const found = [...root.querySelectorAll<HTMLElement>(CONTROLS)]
    // Built from everything found, before hidden controls and those past the limit are dropped,
    // because the page text is masked with it as well.
    const mask = maskFor(found)
    // Filtering comes before the cut, so hidden controls use up none of the 150 places.
    const shown = found.filter(isVisible).slice(0, MOST_CONTROLS)
    const refs = shown.map((_, at) => `ui-${version}-${at}`)
    const seen = readWhole(() => ({
      route,
      title: mask(read(root.querySelector<HTMLElement>('h1, h2, h3'))).trim(),
      text: mask(read(root)).trim().slice(0, LONGEST.text),
      controls: shown.map((control, at) => ({ ref: refs[at], ...recordOf(control, mask) })),
    }))
    const controls = new Map(shown.map((control, at) => [refs[at], control]))
    // The labels kept are the masked and shortened ones from the record, so a later summary
    // repeats only what was already told.
    snapshot = { identity, route, root, controls, labels: new Map(seen.controls.map(({ ref, label }) => [ref, label])) }
    return seen
  },
})

/**
 * The options and value of a protected control are left out altogether, so their absence goes
 * together with protected being true.
 */
function recordOf(control: HTMLElement, mask: ReturnType<typeof maskFor>) {
  const theirs = isProtected(control)
  // The cast is loose: a link has no disabled property, hence the default.
  const { type, disabled = false, name } = control as HTMLInputElement
  const [label] = isField(control) ? (control.labels ?? []) : []
  // In order of preference, and the first that isn't blank wins. A button with the aria-label
  // "Close" and the text "X" is called "Close".
  const called = [control.ariaLabel, read(label), read(control), control.getAttribute('placeholder'), name]
  return {
    kind: control.localName,
    type: type || control.role || '',
    label: mask(called.find(text => text?.trim()))
      .trim()
      .slice(0, LONGEST.label),
    disabled,
    protected: theirs,
    ...(control instanceof HTMLSelectElement &&
      !theirs && { options: [...control.options].map(({ value, text }) => ({ value: mask(value), label: mask(text) })) }),
    ...(isField(control) && !theirs && { value: mask(control.value).slice(0, LONGEST.value) }),
    ...(isToggle(control) && { checked: control.checked }),
  }
}

// Doing

const typedValue: Schema<string | boolean> = { type: ['string', 'boolean'], maxLength: 100_000 }
const interaction = object(
  {
    ref: text(120),
    action: enumeration(['click', 'fill', 'select', 'check', 'submit', 'scroll']),
    value: typedValue,
    direction: enumeration(['up', 'down']),
  },
  ['ref', 'action'],
)

const VERBS = { click: '点击', fill: '填写', select: '选择', check: '勾选', submit: '提交', scroll: '滚动' }

const failure = (code: string, message: string) => new AppError(message, { code })
const unfit = (message: string) => failure('ASSISTANT_UI_ACTION', message)

/** The control as it was seen, if it is all still there. */
function controlOf(ref: string, userId: string | null): HTMLElement {
  // An unknown ref gives undefined here. That becomes null below, which contains answers with
  // false, so it ends as a stale page.
  const control = snapshot?.controls.get(ref)
  const same =
    snapshot &&
    snapshot.root === shownRoot() &&
    snapshot.root.contains(control ?? null) &&
    snapshot.route === state.route &&
    snapshot.identity.userId === userId &&
    cloud.isSessionIdentityCurrent(snapshot.identity)
  if (!control || !same) throw failure('ASSISTANT_UI_STALE', '页面已变化，请重新读取当前界面')
  // Tested again at the time of the action, since the control may have changed after it was read.
  // The :disabled selector also catches one inside a disabled fieldset.
  if (control.matches(':disabled') || !isVisible(control)) throw failure('ASSISTANT_UI_UNAVAILABLE', '该操作当前不可用')
  return control
}

/** The page's handlers have run, and it is drawn. */
const SETTLED_MS = 80
const SCROLL = 400

export const interactUi = tool({
  name: 'interact_ui',
  title: '操作当前界面',
  description:
    '通过最新inspect_ui返回的ref操作当前账号可见控件。仅click/fill/select/check/submit/scroll，无JS/选择器/任意请求。密码、系统授权、真实答题计分须由本人完成。',
  inputSchema: interaction,
  // The page keeps from it what only the person may press.
  confirmation: false,
  async work(args, context): Promise<ToolResult> {
    const control = controlOf(args.ref, context.identity.userId)
    const isWritten = args.action === 'fill' && needsOwnWords(control, String(args.value ?? ''), context.said)
    if (isProtected(control) || isWritten) return question('这一步需要你本人完成输入、答题或系统授权。')
    // The form property also finds a form tied by the form attribute. Links and elements with a
    // role have no such property, so the nearest ancestor form is taken.
    const form = (control as HTMLInputElement).form ?? control.closest('form')
    // A button without a type attribute reports "submit", so clicking a plain button inside a form
    // is judged like a submission.
    const submits = args.action === 'submit' || (args.action === 'click' && (control as HTMLButtonElement).type === 'submit')
    // Without a form, an explicit submit goes to the user, while a click on a formless button
    // passes, as it submits nothing.
    if (submits && (form ? isProtectedForm(form) : args.action === 'submit')) return question('请在当前窗口完成本人验证或答题。')
    // The user finds it among what was done.
    const summary = `${VERBS[args.action]}“${snapshot?.labels.get(args.ref) ?? ''}”`
    act(control, form, args)
    await new Promise(done => setTimeout(done, SETTLED_MS))
    assertCurrent(context)
    // The tool knows only that the action was carried out, not what came of it, so completed stays
    // false and the next read has to show the result.
    return { submitted: true, completed: false, route: state.route, next: 'inspect_ui', summary }
  },
})

/**
 * The events bubble, so listeners placed on an ancestor hear them too.
 */
const tell = (control: HTMLElement, ...events: string[]) => {
  for (const event of events) control.dispatchEvent(new Event(event, { bubbles: true }))
}

function act(control: HTMLElement, form: HTMLFormElement | null, { action, value = '', direction }: ValueOf<typeof interaction>) {
  switch (action) {
    case 'click':
      return control.click()
    case 'fill':
      if (!isField(control) || control instanceof HTMLSelectElement || isToggle(control) || control.readOnly)
        throw unfit('该控件不能填写文字')
      // Setting the value by script fires no events, so they are sent by hand afterwards.
      control.value = String(value)
      return tell(control, 'input', 'change')
    case 'select':
      // Options are matched by value, not by the label shown. A missing value counts as the empty
      // string.
      if (!(control instanceof HTMLSelectElement) || ![...control.options].some(option => option.value === String(value))) {
        throw unfit('该选项不存在')
      }
      control.value = String(value)
      return tell(control, 'change')
    case 'check':
      // Only true or "true" asks for a tick. With anything else, or no value, a ticked checkbox is
      // cleared, and one already in the wanted state isn't clicked.
      if (!isToggle(control)) throw unfit('该控件不是勾选项')
      // As a person would, so that the page hears of it.
      if (control.checked !== (value === true || value === 'true')) control.click()
      return
    case 'submit':
      // Unlike submit(), requestSubmit validates the form and fires the submit event. It throws
      // for a submitter that isn't a submit button, so null goes in then.
      return form?.requestSubmit((control as HTMLButtonElement).type === 'submit' ? control : null)
    case 'scroll':
      // Moves by 400 pixels, downwards unless "up" is given.
      return control.scrollBy({ top: direction === 'up' ? -SCROLL : SCROLL, behavior: 'instant' })
    default:
      throw unfit('不支持该操作')
  }
}
