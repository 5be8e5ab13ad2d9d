/*
 * Gathers what the dictionary offers the rest of the program: its styles, its click, input, submit
 * and key handlers, and its entry points, while opened() attaches the pull gesture to the content
 * element.
 */
import '../styles/rooms.css'
import '../styles/words.css'
import './dictionary.css'
import { content } from '../core/markup.ts'
import { exampleLookupCommands } from './example-lookup.ts'
import { lookupCommands, lookupInputs, lookupSubmits, moveInResults } from './lookup-sheet.ts'
import { installPull } from './pull.ts'
import { translationCommands } from './word-translation.ts'

/** It lies over every page. */
export const pages = {}
export const clicks = [...lookupCommands, ...exampleLookupCommands, ...translationCommands]
export const inputs = lookupInputs
export const submits = lookupSubmits
export const keys = [moveInResults]

export { showExampleWordLookup } from './example-lookup.ts'
export { open } from './lookup-sheet.ts'
export { openFavoriteLibraryItem } from './open-favourite.ts'
export { prepareDictionary, searchGlobalDictionary } from './search.ts'
export { refreshSearchPackSilently } from './search-pack.ts'

/**
 * Meant to run once per content element: installPull adds a fresh touchstart closure on each call,
 * which the browser would not recognise as a duplicate.
 */
export function opened() {
  installPull(content())
}
