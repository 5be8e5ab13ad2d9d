import '../styles/rooms.css'
import '../styles/words.css'
import './teaching.css'
import * as reports from './reports.ts'
import { taskCommands, taskSubmits } from './task-form.ts'
import { renderWeakWords } from './weak-words.ts'

export const pages = {
  'weak-words': { draw: renderWeakWords },
  reports: { draw: reports.render },
  'weekly-report': { draw: reports.renderWeekly },
}
export const clicks = [...taskCommands, ...reports.clicks]
export const { inputs, changes } = reports
export const submits = [...taskSubmits, ...reports.submits]
