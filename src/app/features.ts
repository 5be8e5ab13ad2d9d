/*
 * Importing this module is enough to set up the first screen: it fills the shared `features`
 * object and registers the home room with its page and click commands. It has to run before a
 * click is matched or a page drawn. Commands for the other rooms' pages don't come from here.
 */
import { cachedHomeFirstFrame, homeCommands, renderHome } from '../account/home.ts'
import type { Command } from '../core/commands.ts'
import { features } from '../core/features.ts'
import { backdropCommands, closeCommands } from '../core/page/dialogs.ts'
import { toast } from '../core/page/display.ts'
import { backCommands, routeCommands } from '../core/page/navigate.ts'
import { pageCommands } from '../core/page/render.ts'
import { startupPending } from '../core/page/startup.ts'
import { addRoom, openRoom } from '../core/rooms.ts'
import { change } from '../engine/change.ts'
import { libraryCommands } from '../library/page-parts.ts'
import { prepareStudying } from '../library/study-ahead.ts'
import * as studyTimer from '../study/plan/timer.ts'
import * as profileRefresh from './profile-refresh.ts'
import { doors } from './rooms.ts'

change(features, { doors, profileRefresh, sendAndLook: profileRefresh.sendAndLook, studyTimer })

/** Buttons on the pages of many rooms read a text aloud; the voice comes with the cards. */
const speechCommand: Command = {
  on: '[data-speak]',
  // The second handler answers only for a room that could not be opened. An error while speaking
  // isn't reported as a failed loading.
  run: ({ dataset }) =>
    openRoom('study').then(
      room => room.speak(dataset.speak ?? '', dataset.accent),
      () => toast('加载失败，请检查网络后重试'),
    ),
}

/** What is there from the first screen on. */
addRoom('home', {
  pages: {
    home: {
      // Until startup is over, the page is drawn from the cached first frame, afterwards from the
      // current state. The preparation for studying isn't waited for, so it doesn't hold up the
      // drawing.
      draw() {
        renderHome(startupPending() ? cachedHomeFirstFrame() : null)
        void prepareStudying()
      },
    },
  },
  clicks: [
    ...homeCommands,
    ...routeCommands,
    ...backCommands,
    ...pageCommands,
    speechCommand,
    ...libraryCommands,
    ...closeCommands,
    ...backdropCommands,
  ],
})
