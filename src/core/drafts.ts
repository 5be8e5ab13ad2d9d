import { onAccountSwitch, state } from './state.ts'
import { keepText } from './store/kept-texts.ts'

/** What somebody is writing outlives a reload and a closed tab: phones throw pages away by themselves. Each account has its own. */

const PREFIX = 'quillora_drafts_v1'
const PAUSE_MS = 1000
const GUEST = 'guest'

interface Kept {
  owner: string
  /** As this page knows them. Other tabs write too. */
  texts: Record<string, string>
  /** What has changed here and isn't stored yet, with the texts from before. */
  changed: Map<string, string>
}
let kept: Kept | null = null
let timer: ReturnType<typeof setTimeout> | undefined

const keyOf = (owner: string) => `${PREFIX}:${owner}`

function drafts(): Kept {
  const owner = state.cloudProfile?.id ?? GUEST
  if (kept?.owner === owner) return kept
  store()
  kept = { owner, texts: {}, changed: new Map() }
  return kept
}

function stored(owner: string): Kept['texts'] {
  try {
    return JSON.parse(localStorage.getItem(keyOf(owner)) ?? '{}')
  } catch (error) {
    console.warn('Drafts were not read', error)
    return {}
  }
}

function store() {
  if (timer === undefined || !kept) return
  clearTimeout(timer)
  timer = undefined
  const { owner, changed } = kept
  // What another tab has left under a name isn't this one's to forget.
  const texts = stored(owner)
  for (const [name, before] of changed) {
    const text = kept.texts[name]
    if (text) texts[name] = text
    else if (texts[name] === before) delete texts[name]
  }
  try {
    // Also when none is left: what was sent must not come back.
    keepText(owner === GUEST ? '' : owner, keyOf(owner), JSON.stringify(texts))
    changed.clear()
  } catch (error) {
    // Without room the text is still on the page.
    console.warn('Drafts were not stored', error)
  }
}
addEventListener('pagehide', store)
onAccountSwitch(() => {
  store()
  kept = null
})

/** The text that was left under this name; empty when there is none. */
export function draftOf(name: string): string {
  const { owner, texts, changed } = drafts()
  if (!changed.has(name)) texts[name] = stored(owner)[name] ?? ''
  return texts[name]
}

/** Call it with every change of a text, and with an empty one when it was sent or given up. */
export function keepDraft(name: string, text: string) {
  const { texts, changed } = drafts()
  if (!changed.has(name)) changed.set(name, texts[name] ?? draftOf(name))
  texts[name] = text
  timer ??= setTimeout(store, PAUSE_MS)
}
