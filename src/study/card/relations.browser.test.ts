/*
 * Checks how the word card copes when its extra material fails to load and later arrives. Requests
 * go through a mocked fetch that first rejects and then answers with data built from the current
 * question. The tests share the page's state: the second takes the question and the loaded word
 * relations that the first leaves behind, so they have to run in this order.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { state } from '../../core/state.ts'
import { beginStudySession } from '../begin.ts'
import { studyContentOf } from '../content/content.ts'
import { loadFor } from '../source-materials.ts'
import { openLearner } from '../study.fixture.ts'
import { loadKnowledgeClassData } from '../word-formation.ts'
import { loadItemWordRelations, relationsStatus } from './relations.ts'
import { extensionMarkup } from './tabs.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it('tries again a minute after a failure, and then replaces a question with two right answers', async () => {
  // Faking the date alone lets the test jump over the retry delay while promises settle normally.
  vi.useFakeTimers({ toFake: ['Date'] })
  const fetched = vi.spyOn(window, 'fetch').mockRejectedValue(new Error('offline'))
  await openLearner()
  await beginStudySession('new')
  await loadItemWordRelations()
  // The load also asks for lessons and easily confused words, so only requests for the relations
  // file are counted.
  const tries = fetched.mock.calls.filter(
    ([address, options]) => address === 'Quillora_word_relations.json' && options?.cache === 'no-cache',
  )
  expect([relationsStatus, tries.length]).toEqual(['error', 1])

  const { question } = state.study
  const target = studyContentOf(question!)
  const other = question!.options.find(({ contentId }) => contentId !== question!.contentId)!
  // Takes the first sense without its part of speech: “n. 漫步；闲逛” becomes “漫步”.
  const sense = (meaning = '') => meaning.split(/[；\n]/)[0].replace(/^\S+ /, '')
  // Declares one of the wrong options a synonym of the target, with the very meaning that the
  // option shows, which makes the question unfair.
  const items = [{ word: other.word, meaning: sense(studyContentOf(other)?.meaning), distinction: '' }]
  const entries = [{ word: target?.word, reviewStatus: 'agent_checked', synonyms: [{ meaning: sense(target?.meaning), items }] }]
  fetched.mockImplementation(async () => Response.json({ schemaVersion: '1.0', entries }))
  vi.advanceTimersByTime(60_000)
  await loadItemWordRelations()
  expect(relationsStatus).toBe('ready')
  // The new question still asks for the same word; only its options differ.
  expect(state.study.question?.contentId).toBe(question?.contentId)
  expect(state.study.question?.options.map(({ contentId }) => contentId)).not.toContain(other.contentId)
})

it('offers to read again what a word’s book says of it, and the lessons about it', async () => {
  const fetched = vi.spyOn(window, 'fetch').mockRejectedValue(new Error('offline'))
  const item = { ...studyContentOf(state.study.question!)!, bookCode: 'tianjin_gaokao_2027' }
  state.ui.itemStudyTabs[item.contentId] = 'synonyms'
  // The rejection is expected here. What matters is the failed state that it leaves for the card
  // to show.
  await loadFor(item).catch(() => {})
  // The word relations are ready, so the panel isn't replaced by a general error; the synonyms
  // list adds this button for the book's part alone.
  expect(extensionMarkup(item)?.text).toContain('retry-book-materials')

  const distinctions = [{ title: 'One and two', paragraphs: ['One is less.'] }]
  const words = { [item.normalizedLemma || item.word]: { distinctions } }
  fetched.mockImplementation(async () => Response.json({ schema_version: 1, book_code: 'tianjin_gaokao_2027', words }))
  // Forced, so that the material is read again at once after the failure.
  await loadFor(item, true)
  expect(extensionMarkup(item)?.text).toContain('One is less.')

  // The relations themselves are still ready, so the retry button on the roots tab comes from the
  // failure of the lessons.
  await loadKnowledgeClassData(true).catch(() => {})
  state.ui.itemStudyTabs[item.contentId] = 'roots'
  expect(extensionMarkup(item)?.text).toContain('retry-word-relations')
})
