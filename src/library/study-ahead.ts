import { yieldBackgroundWork } from '../core/idle.ts'
import { latest, pinPage } from '../core/pin.ts'
import { openRoom } from '../core/rooms.ts'
import { state } from '../core/state.ts'
import { libraryStatus } from '../learning/current-book.ts'

const newest = latest()

/** In a quiet moment, gets ready what studying would begin with. Call it when a page is shown from which studying begins. */
export async function prepareStudying() {
  const owner = state.cloudProfile?.id
  if (!owner || libraryStatus !== 'ready') return
  const [page, last] = [pinPage(), newest()]
  const current = () => page() && last()
  if (!(await yieldBackgroundWork(owner)) || !current()) return
  const study = await openRoom('study').catch(() => null)
  if (!study || !current()) return
  study.scheduleNextStudyPrefetch()
  void study.prepareStudyOptions()
}
