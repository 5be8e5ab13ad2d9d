/*
 * Answers the assistant's questions about the app: route, account, current book, daily number,
 * preferences, features and search statistics. getContext gathers its answer from shared state at
 * each call, and pageActions offers it with two further lookups as host actions.
 */
import type { HostAction } from '../assistant/tool.ts'
import { state } from '../core/state.ts'
import { currentBook, currentBookTitle, hasActiveUserWordbookStudy } from '../learning/current-book.ts'
import { getAppFeatures, platformName } from './feature-map.ts'
import { getPreferences } from './memory.ts'
import { getSearchLibraryStats } from './search-statistics.ts'

/** Opening pages, and looking at what they show. */

/** Where the user is, and with what. */
export function getContext() {
  const { cloudProfile, library, route, settings } = state
  const own = hasActiveUserWordbookStudy()
  // Without a current book, id and code are undefined instead of the reading failing.
  const { id, code } = currentBook() ?? {}
  const memories = getPreferences()
  return {
    ...{ route, platform: platformName(), account: { id: cloudProfile?.id, role: cloudProfile?.role } },
    currentBook: {
      ...{ id, code, title: currentBookTitle() },
      wordbookId: own ? library.activeUserWordbookId : '',
      revisionId: own ? library.activeUserRevisionId : '',
    },
    dailyNew: settings.dailyNew || 30,
    ...(memories.length > 0 && { memories }),
    appFeatures: getAppFeatures(),
    // An account's articles exist on this device only.
    ...{ availableArticleDevice: 'current', articlesStayOnDevice: true },
  }
}

/**
 * The async wrappers make a thrown error a rejected promise. The statistics also get the caller's
 * signal.
 */
export const pageActions: Record<string, HostAction> = {
  getContext: async () => getContext(),
  getAppFeatures: async () => getAppFeatures(),
  getSearchLibraryStats: (_, { signal }) => getSearchLibraryStats({ signal }),
}
