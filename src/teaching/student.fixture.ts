/*
 * Prepares a signed-in reader and a chosen student for tests, then opens a page about that
 * student.
 */
import { inject } from 'vitest'
import type { Account } from '../../tests/support/accounts.ts'
import { signInAs } from '../cloud/cloud.fixture.ts'
import { QUILLORA_SUPABASE } from '../cloud/configuration.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { openTestPage } from '../core/page.fixture.ts'
import type { Role, Route } from '../core/routes.ts'
import { type CloudProfile, state } from '../core/state.ts'
import * as room from './room.ts'

/** Somebody opens a page about another account of the shared backend. */
export function openStudent(reader: Account, role: Role, studentId: string, route: Route = 'student-detail') {
  openTestPage(room.pages)
  QUILLORA_SUPABASE.url = inject('backendUrl')
  signInAs(reader)
  // Just the id and role are filled in, hence the cast. State must be complete before navigateTo,
  // since the page reads the chosen student from it.
  state.cloudProfile = { id: reader.id, role } as CloudProfile
  state.ui.studentId = studentId
  navigateTo(route)
}
