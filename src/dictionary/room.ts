export { prepareDictionary, searchGlobalDictionary } from './search.ts'
export { refreshSearchPackSilently } from './search-pack.ts'

export const pages = {}
