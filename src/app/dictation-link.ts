import { toast } from '../core/page/display.ts'
import { openRoom } from '../core/rooms.ts'

/**
 * The code of a dictation paper leads here: the device tells that it was scanned, or the page with the answers brings it along after "#".
 * The paper opens as soon as the page is `ready`.
 */
export function followDictationLinks(ready: Promise<unknown>) {
  const open = async (token: unknown) => {
    await ready
    try {
      await (await openRoom('dictation')).openDictationAnswerToken(token)
    } catch (error) {
      console.warn('The dictation paper could not be opened', error)
      toast('加载失败，请检查网络后重试')
    }
  }
  window.addEventListener('quillora:dictation-link', event => open((event as CustomEvent<{ token?: unknown } | null>).detail?.token))
  const [, token] = /^#dictation=(.*)/.exec(location.hash) ?? []
  if (token === undefined) return
  history.replaceState(history.state, '', location.pathname + location.search)
  void open(token)
}
