import { onAccountSwitch, state } from './state.ts'

/** What somebody is writing outlives a reload and a closed tab: phones throw pages away by themselves. Each account has its own. */

const PREFIX = 'quillora_drafts_v1'
const PAUSE_MS = 1000

interface Kept {
  owner: string
  texts: Record<string, string>
}
let kept: Kept | null = null
let timer: ReturnType<typeof setTimeout> | undefined

const keyOf = (owner: string) => `${PREFIX}:${owner}`

function drafts(): Kept {
  const owner = state.cloudProfile?.id ?? 'guest'
  if (kept?.owner === owner) return kept
  store()
  let texts: Kept['texts'] = {}
  try {
    texts = JSON.parse(localStorage.getItem(keyOf(owner)) ?? '{}')
  } catch (error) {
    console.warn('Drafts were not read', error)
  }
  kept = { owner, texts }
  return kept
}

function store() {
  if (timer === undefined || !kept) return
  clearTimeout(timer)
  timer = undefined
  const { owner, texts } = kept
  try {
    if (Object.keys(texts).length > 0) localStorage.setItem(keyOf(owner), JSON.stringify(texts))
    else localStorage.removeItem(keyOf(owner))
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
export const draftOf = (name: string): string => drafts().texts[name] ?? ''

/** Call it with every change of a text, and with an empty one when it was sent or given up. */
export function keepDraft(name: string, text: string) {
  const { texts } = drafts()
  if (text) texts[name] = text
  else delete texts[name]
  timer ??= setTimeout(store, PAUSE_MS)
}
