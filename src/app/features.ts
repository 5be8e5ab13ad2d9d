import { cachedHomeFirstFrame, renderHome } from '../account/home.ts'
import { features } from '../core/features.ts'
import { backdropCommands, closeCommands } from '../core/page/dialogs.ts'
import { backCommands, routeCommands } from '../core/page/navigate.ts'
import { pageCommands } from '../core/page/render.ts'
import { startupPending } from '../core/page/startup.ts'
import { addRoom } from '../core/rooms.ts'
import { speechCommands } from '../core/speech.ts'
import { libraryCommands } from '../library/page-parts.ts'
import { prepareStudying } from '../library/study-ahead.ts'
import * as studyTimer from '../study/plan/timer.ts'
import * as profileRefresh from './profile-refresh.ts'
import { doors } from './rooms.ts'

Object.assign(features, { doors, flush: { flushCloudSync: profileRefresh.sendAndLook }, profileRefresh, studyTimer } satisfies Partial<
  typeof features
>)

/** What is there from the first screen on. */
addRoom('home', {
  pages: {
    home: {
      draw() {
        renderHome(startupPending() ? cachedHomeFirstFrame() : null)
        void prepareStudying()
      },
    },
  },
  clicks: [
    ...routeCommands,
    ...backCommands,
    ...pageCommands,
    ...speechCommands,
    ...libraryCommands,
    ...closeCommands,
    ...backdropCommands,
  ],
})
