import '../styles/rooms.css'
import '../styles/words.css'
import './teaching.css'
import { renderWeakWords } from './weak-words.ts'

export const pages = { 'weak-words': { draw: renderWeakWords } }
