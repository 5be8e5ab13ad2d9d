import '../styles/rooms.css'
import './answer.css'
import { answerCommands, dictationAnswerPage } from './answer.ts'
import { onlinePaperCommands } from './online-paper.ts'

export { openDictationAnswerToken, resumePendingDictationAnswer } from './answer.ts'

export const pages = { 'dictation-answer': dictationAnswerPage }
export const clicks = [...answerCommands, ...onlinePaperCommands]
