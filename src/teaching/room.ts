import '../styles/rooms.css'
import '../styles/words.css'
import './teaching.css'
import * as diagnosis from './diagnosis.ts'
import * as reports from './reports.ts'
import { statisticsCommands, statsPage } from './statistics-page.ts'
import { taskCommands, taskSubmits } from './task-form.ts'
import { renderWeakWords } from './weak-words.ts'

export const pages = {
  'weak-words': { draw: renderWeakWords },
  reports: { draw: reports.render },
  'weekly-report': { draw: reports.renderWeekly },
  stats: statsPage,
  diagnosis: { draw: diagnosis.render },
}
export const clicks = [...taskCommands, ...reports.clicks, ...statisticsCommands, ...diagnosis.diagnosisCommands]
export const { inputs, changes } = reports
export const submits = [...taskSubmits, ...reports.submits]
