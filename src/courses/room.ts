/*
 * Gathers the pages, guards, commands and key handlers of the grammar, word formation, appendix
 * and confusion modules into one list of each kind, and loads their styles.
 */
import '../styles/rooms.css'
import '../styles/words.css'
import './courses.css'
import { needsAccount } from '../core/page/gate.ts'
import { appendixCommands, appendixInputs, appendixPages } from './appendices.ts'
import { confusionCommands, confusionPages } from './confusion.ts'
import { grammarCommands, grammarPages } from './grammar-pages.ts'
import { topicCommands } from './open-course.ts'
import { practiceInputs, pressMain } from './practice.ts'
import { followSwipes, swipeClickGuard } from './swipe.ts'
import { wordFormationCommands, wordFormationPages, wordFormationSubmits } from './word-formation-pages.ts'

export { openCoursePractice } from './open-course.ts'

/**
 * Where two modules name the same page, the later one in this line wins.
 */
export const pages = { ...grammarPages, ...wordFormationPages, ...appendixPages, ...confusionPages }
export const guards = [
  swipeClickGuard,
  needsAccount('[data-grammar-point], [data-action="grammar-start-practice"]'),
  needsAccount('[data-knowledge-item], [data-action="knowledge-start-mixed-quiz"], [data-action="knowledge-start-quiz"]'),
  needsAccount('[data-action^="confusion-"], [data-confusion-option], [data-action="toggle-confusion-group"]'),
]
export const clicks = [...grammarCommands, ...wordFormationCommands, ...appendixCommands, ...confusionCommands, ...topicCommands]
export const inputs = [...practiceInputs, ...appendixInputs]
export const submits = [...wordFormationSubmits]
export const keys = [pressMain]

export const opened = followSwipes
