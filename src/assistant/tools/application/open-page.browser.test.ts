/*
 * Checks opening pages and the feature map against real routes, with accounts made for each test.
 * The tool's work is called directly, and the tests then look at the shared state that it leaves
 * behind. Roles are switched by writing to the profile in that state.
 */
import { beforeEach, expect, it } from 'vitest'
import { makeAccount } from '../../../../tests/support/accounts.ts'
import { doors } from '../../../app/rooms.ts'
import { features } from '../../../core/features.ts'
import { openTestPage } from '../../../core/page.fixture.ts'
import { routes } from '../../../core/routes.ts'
import { state } from '../../../core/state.ts'
import { assistantOf, newCall } from '../context.fixture.ts'
import { appFeatures, FEATURES } from './features.ts'
import { openPage } from './open-page.ts'

beforeEach(async () => {
  openTestPage()
  features.doors = doors
  assistantOf(await makeAccount('admin'), 'admin')
})

it("opens pages, a student's with that student", async () => {
  const student = await makeAccount('student', { displayName: '小雨' })
  expect(await openPage.work({ route: 'student-detail', params: { studentId: student.id } }, newCall())).toMatchObject({ verified: true })
  expect(state.ui.studentId).toBe(student.id)
  // The unknown id is rejected by the account lookup, before the page is opened.
  await expect(openPage.work({ route: 'student-detail', params: { studentId: 'nobody' } }, newCall())).rejects.toThrow('没有找到这名学生')
  state.cloudProfile!.role = 'student'
  await expect(openPage.work({ route: 'student-detail' }, newCall())).rejects.toThrow('当前账号不能打开此页面')
  expect(await openPage.work({ route: 'weekly-report' }, newCall())).toMatchObject({ verified: true })
  // A learner who names no student gets their own id, replacing the one chosen above.
  expect(state.ui.studentId).toBe(state.cloudProfile!.id)
})

it('tells of every page, and which are closed to the account', () => {
  const told: string[] = FEATURES.flatMap(([, routes]) => routes)
  // A route added without a feature in the map fails here.
  expect(Object.keys(routes).filter(route => !told.includes(route))).toEqual([])
  state.cloudProfile!.role = 'teacher'
  const { access, functionMap } = appFeatures()
  expect(functionMap.split('\n').slice(1, 3)).toEqual(['词条详情→read_dictionary', '首页(home)→open_page；账号排序'])
  expect(access).toMatchObject({ role: 'teacher', platform: 'web', authenticated: true, studentData: 'own-and-related-students' })
  // The list keeps the order of the feature table, and role and platform both add to it.
  expect(access.unavailableRoutes).toEqual([
    ...['learning-surfaces', 'notification-settings', 'notification-advanced', 'local-ai-config', 'word-corrections', 'admin-ai-config'],
  ])
})
