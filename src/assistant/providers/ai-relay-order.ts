import { content } from '../../core/markup.ts'
import { arrange } from '../../core/patch.ts'

const FORM = '[data-ai-provider-form]'

export const relayList = () => content().querySelector<HTMLElement>('[data-ai-provider-list]')
export const relayForms = () => [...(relayList()?.querySelectorAll<HTMLFormElement>(FORM) ?? [])]
export const priorityField = (form: HTMLFormElement) => form.elements.namedItem('priority') as HTMLInputElement

function placeOf(form: HTMLFormElement) {
  const priority = Number(priorityField(form).value)
  return Number.isInteger(priority) && priority >= 1 ? priority : Infinity
}

/** Puts the relays' forms in the order of their priorities as typed, with everything else that is typed in them. Tells whether one has moved. */
export function reorderAiProviderForms(): boolean {
  const list = relayList()
  if (!list) return false
  const key = (form: HTMLFormElement) => form.dataset.aiProviderForm!
  const before = relayForms()
  const places = new Map(before.map(form => [form, placeOf(form)]))
  const forms = before.toSorted((one, other) => {
    const [first, second] = [places.get(one)!, places.get(other)!]
    return first === second ? key(one).localeCompare(key(other)) : first - second
  })
  arrange(list, forms)
  return forms.some((form, i) => form !== before[i])
}

/** A relay goes to its place when its priority has been typed. */
export function followPriority({ target }: FocusEvent) {
  const form = (target as Element).closest<HTMLFormElement>(FORM)
  if (!form || target !== priorityField(form) || !priorityField(form).checkValidity()) return
  if (reorderAiProviderForms()) form.scrollIntoView({ block: 'nearest' })
}
