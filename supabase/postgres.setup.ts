import type { TestProject } from 'vitest/node'
import { startPostgres } from './postgres.ts'

export default async function setup(project: TestProject) {
  const { url, close } = await startPostgres()
  project.config.env = { ...project.config.env, POSTGRES: url }
  return close
}
