import { expect, it } from 'vitest'
import { openTestPage } from '../core/page.fixture.ts'
import { type CloudProfile, state } from '../core/state.ts'
import { changeProfile } from './profile.ts'

it("takes over changes of the signed-in profile, and of nobody else's", () => {
  openTestPage()
  state.cloudProfile = { id: 'ann', role: 'user', display_name: 'Ann' } as CloudProfile
  changeProfile({ id: 'bob', display_name: 'Bob' })
  expect(state.cloudProfile?.display_name).toBe('Ann')
  // A picture takes long to upload: a teacher may be looking at a student by then.
  state.ui.studentId = 'carl'
  changeProfile({ id: 'ann', display_name: 'Anna' })
  expect(state.cloudProfile).toMatchObject({ display_name: 'Anna', role: 'user' })
  expect(state.ui.studentId).toBe('carl')
})
