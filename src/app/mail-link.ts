import { toast } from '../core/page/display.ts'
import { openRoom } from '../core/rooms.ts'

declare global {
  /** What a link in a mail has brought along after "#", taken out of the address. */
  var mailLink: string | undefined
}

const RETRY_MS = 5000

/** Shows what came of a link in a mail as soon as the page is `ready`. What it brought along can't be had a second time: on a bad line the page tries on. */
export async function followMailLink(ready: Promise<unknown>) {
  const { mailLink } = globalThis
  if (!mailLink) return
  delete globalThis.mailLink
  await ready
  for (;;) {
    try {
      return (await openRoom('account')).showMailLink(new URLSearchParams(mailLink.slice(1)))
    } catch (error) {
      console.warn('What came of a link could not be shown', error)
      toast('网络连接失败，正在重试...')
      await new Promise(resolve => setTimeout(resolve, RETRY_MS))
    }
  }
}
