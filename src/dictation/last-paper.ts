import { onAccountSwitch, state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'

/** The paper that was made last, and where its answers are. The address holds the paper's secret, and stays in memory. */
let link: { paperId: string; url: string } | null = null
onAccountSwitch(() => {
  link = null
})

export function rememberPaper(paperId: string, title: string, url: string) {
  state.ui.lastDictationExport = { paperId, title }
  link = { paperId, url }
  saveState()
}

/** Its code has been revoked, or the paper is gone. */
export function forgetDictationPaper(paperId: string) {
  if (link?.paperId === paperId) link = null
  if (state.ui.lastDictationExport?.paperId !== paperId) return
  state.ui.lastDictationExport = null
  saveState()
}

/** The address, as long as it is known and opens anything. */
export const lastAccessUrl = () => (link && link.paperId === state.ui.lastDictationExport?.paperId ? link.url : '')
