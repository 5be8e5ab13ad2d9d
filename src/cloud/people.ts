/*
 * Reads account profiles by id or by role, in the few columns that `summary` lists and
 * `ProfileSummary` is derived from.
 */
import { cloud } from './cloud.ts'
import { at, distinct, inBatches, select } from './rest.ts'
import type * as rows from './rows.ts'

/** What others see of an account. */
const summary = ['id', 'email', 'display_name', 'avatar_url', 'role'] as const
export type ProfileSummary = Pick<typeof rows.profile, (typeof summary)[number]>
export type Role = typeof rows.profile.role

export const PAGE = 100

export const summaries = select('profiles', summary)

/**
 * The order holds within one batch's request. An id without a readable profile is simply absent
 * from the result.
 */
export const getProfilesByIds = (ids: readonly unknown[]): Promise<ProfileSummary[]> =>
  inBatches(distinct(ids), batch => cloud.pagedRest(summaries + at`&id=in.(${batch})&order=display_name,id`))

export const getRoleProfiles = (role: Role): Promise<ProfileSummary[]> =>
  cloud.pagedRest(summaries + at`&role=eq.${role}&order=created_at,id`)
