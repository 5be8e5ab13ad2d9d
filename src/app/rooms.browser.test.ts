/*
 * Loads the room of each route that names one, and expects that route among the room's `pages`.
 */
import { expect, it } from 'vitest'
import { type Route, routes, row } from '../core/routes.ts'
import { doors } from './rooms.ts'

it('has every page behind the door that its route names', async () => {
  for (const route of Object.keys(routes) as Route[]) {
    const { room } = row(route)
    if (room) expect((await doors[room]()).pages).toHaveProperty([route])
  }
})
