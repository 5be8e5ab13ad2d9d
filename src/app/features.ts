import { cachedHomeFirstFrame, renderHome } from '../account/home.ts'
import { renderMe } from '../account/me.ts'
import { renderAccountProfile } from '../account/profile.ts'
import { renderReviewBacklog } from '../account/review-history.ts'
import { type Features, features } from '../core/features.ts'
import { cancelPreview, renderDisplay, renderTheme } from '../core/page/display-settings.ts'
import { startupPending } from '../core/page/startup.ts'
import { renderBooks } from '../library/books-page.ts'
import { renderQuick } from '../study/browse/quick-page.ts'
import * as studyCard from '../study/card/card.ts'
import { scheduleNextStudyPrefetch } from '../study/content/warmups.ts'
import * as studyTimer from '../study/plan/timer.ts'
import { studyPage } from '../study/screen/screen.ts'
import * as flush from '../sync/flush.ts'
import * as profileRefresh from './profile-refresh.ts'

/** For a page from which studying begins. */
const preparing = (draw: () => void) => () => {
  draw()
  scheduleNextStudyPrefetch()
}

/** One line for each page: what draws it, what leaving it ends, what on it takes a step back. */
const pages: Features['pages'] = {
  home: { draw: preparing(() => renderHome(startupPending() ? cachedHomeFirstFrame() : null)) },
  books: { draw: preparing(renderBooks) },
  me: { draw: renderMe },
  study: studyPage,
  quick: { draw: renderQuick },
  'review-backlog': { draw: renderReviewBacklog },
  'account-profile': { draw: renderAccountProfile },
  'display-settings': { draw: renderDisplay },
  'theme-settings': { draw: renderTheme, leave: cancelPreview },
}

Object.assign(features, { pages, flush, profileRefresh, studyCard, studyTimer } satisfies Partial<Features>)
