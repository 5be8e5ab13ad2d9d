/*
 * Keeps one tile for each participant, with the page itself as the only record: `data-identity` is
 * the key by which tiles are found, removed and marked as speaking. Adding or removing one also
 * renews the number on the gallery button.
 */
import { element, html } from '../core/markup.ts'
import type { Lesson } from './lesson.ts'
import { isTeacher, type Participant } from './room-client.ts'

// One tile for everybody in the room, in the order in which they came

const listOf = ({ dialog }: Lesson) => dialog.querySelector<HTMLElement>('.tiles')!
const tilesOf = (lesson: Lesson) => [...listOf(lesson).children] as HTMLElement[]

/** The first letter stands for the picture until there is one. */
export function tileOf(lesson: Lesson, participant: Participant): HTMLElement {
  // Repeated calls for one identity return the same element, so callers needn't check first.
  const { identity, isLocal, name } = participant
  const known = tilesOf(lesson).find(({ dataset }) => dataset.identity === identity)
  if (known) return known
  const caption = isLocal ? '我' : name || '同学'
  const tile = element(html`<div class="tile ${!isLocal && isTeacher(participant) && 'teacher'}" data-identity="${identity}">
    ${[...caption][0]}<video muted playsinline autoplay></video><span>${caption}</span>
  </div>`)
  listOf(lesson).append(tile)
  count(lesson)
  return tile
}

/**
 * An identity without a tile changes nothing.
 */
export function removeTile(lesson: Lesson, { identity }: Participant) {
  tilesOf(lesson)
    .find(({ dataset }) => dataset.identity === identity)
    ?.remove()
  count(lesson)
}

function count(lesson: Lesson) {
  lesson.dialog.querySelector('[data-gallery] > span')!.textContent = `${tilesOf(lesson).length} 人`
}

/**
 * Takes the full list of current speakers: whoever is missing from it loses the mark, and an empty
 * list clears all.
 */
export function showSpeakers(lesson: Lesson, speakers: readonly Participant[]) {
  const names = new Set(speakers.map(({ identity }) => identity))
  for (const tile of tilesOf(lesson)) tile.classList.toggle('speaking', names.has(tile.dataset.identity!))
}
