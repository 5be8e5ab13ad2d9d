import { yieldBackgroundWork } from '../core/idle.ts'
import { render } from '../core/page/render.ts'
import { startupPending } from '../core/page/startup.ts'
import { hasTeachingWorkspace } from '../core/routes.ts'
import { signedInId, state } from '../core/state.ts'
import { libraryStatus } from '../learning/current-book.ts'
import { preload } from './people.ts'

const LATER_MS = 64

/** Reads ahead what teachers, their students and administrators see first. The learner's own things come before. */
export async function scheduleManagementPreload(): Promise<void> {
  const owner = signedInId()
  if (!owner || !hasTeachingWorkspace()) return
  while (await yieldBackgroundWork(owner)) {
    if (libraryStatus !== 'loading' && !startupPending()) {
      await preload()
      // The home page names what is asked beside the book in study.
      if (signedInId() === owner && state.route === 'home') render()
      return
    }
    await new Promise(resolve => setTimeout(resolve, LATER_MS))
  }
}
