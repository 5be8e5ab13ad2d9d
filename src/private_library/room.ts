/** The pages that belong here. */
export const pages = {}

export { preloadFavoriteLibrary } from './favourites.ts'
export { clearRichCache } from './rich-documents.ts'
