import type { DistinctionWord } from '../../cloud/ai/ai.ts'
import { state } from '../../core/state.ts'
import { saveState } from '../../core/store/save.ts'
import { itemOfKey, sameItem } from '../../engine/items.ts'
import { partOfSpeech } from '../../engine/meaning.ts'
import type { StudyItem } from '../../engine/types.ts'
import { wordRelationsOf } from '../card/word-relations.ts'
import { confusionLibrary } from '../confusions.ts'
import { studyContentForQueueItem, studyContentOf } from '../content/content.ts'
import { distractorKey } from '../question.ts'
import { currentStudyItem, excludeOption } from '../session.ts'
import { viewFor } from '../source-materials.ts'
import { buildPreset, type Distinction } from './preset.ts'

export interface DistinctionContext {
  preset: Distinction
  target: StudyItem
  selected: StudyItem
}

const distinctionWord = (item: StudyItem, meaning: string): DistinctionWord => {
  const part = partOfSpeech({ meaning: meaning || item.meaning })
  return { word: item.word, partOfSpeech: part && `${part}.`, meaning: meaning || item.meaning }
}

/** The two words that were mixed up in the answer on the screen, with the meanings that the question gave them. Null when it wasn't a mix-up of words. */
export function getStudyDistinctionContext(): DistinctionContext | null {
  const { route, study } = state
  const { phase, feedback, question } = study
  const target = studyContentForQueueItem(currentStudyItem())
  if (route !== 'study' || phase !== 'FEEDBACK' || !feedback || feedback.correct || !question || target?.contentType !== 'word') return null
  const looked = itemOfKey(feedback.detail)
  // Who looks at the right answer is still told of the first wrong one.
  const chosen = sameItem(looked, question) ? itemOfKey(feedback.viewed[0]) : looked
  const selected = chosen.contentType === 'word' ? studyContentOf(chosen) : null
  if (!selected) return null

  const { direction, prompt } = question
  const found = question.options.flatMap(option => {
    const item = studyContentOf(option)
    const meaning = direction === 'zh_to_en' && sameItem(option, question) ? prompt : option.meaningLabel
    return item ? { item, word: distinctionWord(item, meaning) } : []
  })
  const wordOf = (item: StudyItem) => found.find(option => sameItem(option.item, item))?.word ?? distinctionWord(item, '')
  const preset = buildPreset({
    target: wordOf(target),
    selected: wordOf(selected),
    options: found.map(({ word }) => word),
    direction,
    prompt,
    relations: found.flatMap(({ item }) => wordRelationsOf(item) ?? []),
    groups: confusionLibrary.value?.groups,
    bookDistinctions: viewFor(target)?.entry?.distinctions,
  })
  return preset && { preset, target, selected }
}

/** Returns what keeps the chosen word out of this session's later questions about the target: both answers were right. */
export function captureStudyDistinctionAmbiguity({ target, selected }: DistinctionContext) {
  const { session } = state.study
  const entry = currentStudyItem()
  return () => {
    if (!entry || state.study.session?.sessionId !== session?.sessionId) return
    excludeOption(distractorKey(target, entry), selected.contentId)
    saveState()
  }
}
