import '../styles/rooms.css'
import { completionCommands } from './completion.ts'
import { clearMarks } from './reading-marks.ts'
import { clearOwner as clearArticles } from './store.ts'

export { syncReadingProgress } from './completion.ts'

export const pages = {}
export const clicks = [...completionCommands]

export const clearOwner = (owner: string) => Promise.all([clearArticles(owner), clearMarks(owner)])
