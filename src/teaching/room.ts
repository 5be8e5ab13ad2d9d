/*
 * Joins the teaching pages into one table by route name, and their commands into one list for each
 * kind of event. Whoever draws a page or answers an event works from these, as the browser tests
 * do. A feature with both buttons and a form has to be spread into clicks and submits alike, or
 * half of it gets no answer here.
 */
import '../styles/rooms.css'
import '../styles/words.css'
import './papers.css'
import './teaching.css'
import { accountCommands } from './admin-accounts.ts'
import { deletionCommands, deletionSubmits } from './admin-deletion.ts'
import { assignCommands, assignSubmits } from './assign.ts'
import { contentCommands } from './content.ts'
import * as diagnosis from './diagnosis.ts'
import { paperCommands, paperSubmits, teacherDictationsPage } from './papers.ts'
import * as people from './people.ts'
import * as reports from './reports.ts'
import { statisticsCommands, statsPage } from './statistics-page.ts'
import * as detail from './student-detail.ts'
import { taskCommands, taskInputs, taskSubmits } from './task-form.ts'
import { renderWeakWords } from './weak-words.ts'
import { wordbookCommands } from './wordbook-card.ts'

export { openDeletion } from './admin-deletion.ts'
export { invalidateTeacherContentDashboard } from './content.ts'
export { askedBeside, clear as clearPeople } from './people.ts'
export { scheduleManagementPreload } from './preload.ts'
export { dropEveryView } from './views.ts'
export { teacherWordbookManagementMarkup } from './wordbook-card.ts'

/**
 * An entry's draw shows the page. The weekly-report entry switches the route to reports and picks
 * the weekly kind, so both addresses end on one page.
 */
export const pages = {
  people: { draw: people.render },
  'teacher-dictations': teacherDictationsPage,
  'weak-words': { draw: renderWeakWords },
  'student-detail': { draw: detail.render },
  'learning-records': { draw: detail.renderRecords },
  reports: { draw: reports.render },
  'weekly-report': { draw: reports.renderWeekly },
  stats: statsPage,
  diagnosis: { draw: diagnosis.render },
}
export const clicks = [
  ...people.peopleCommands,
  ...accountCommands,
  ...deletionCommands,
  ...contentCommands,
  ...assignCommands,
  ...wordbookCommands,
  ...paperCommands,
  ...taskCommands,
  ...reports.clicks,
  ...statisticsCommands,
  ...diagnosis.diagnosisCommands,
]
/**
 * Keys are plain functions rather than commands; the one here returns true when it has dealt with
 * the key itself.
 */
export const { changes, keys } = reports
export const inputs = [...reports.inputs, ...taskInputs]
export const submits = [...deletionSubmits, ...assignSubmits, ...paperSubmits, ...taskSubmits, ...reports.submits]
