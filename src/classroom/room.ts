/*
 * Gathers the classroom's styles, commands, Escape key and page hooks into one room's exports.
 */
import '../styles/rooms.css'
import './classroom.css'
import { classCommands, followPage, putAway } from './session.ts'

export { choose, groupActive, handleBack, history, inClass } from './session.ts'

export const pages = {}
export const clicks = classCommands
export const keys = [putAway]
export const opened = followPage
