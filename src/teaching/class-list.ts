import { getRoleProfiles, type ProfileSummary } from '../cloud/people.ts'
import { normalizedProfileRole } from '../core/routes.ts'
import { signedInId } from '../core/state.ts'
import { classList } from '../engine/names.ts'
import { cachedView } from './views.ts'

/** A teacher sees no other students. */
const students = cachedView(async () => classList(await getRoleProfiles('student')))
export const loadStudents = async (force = false): Promise<ProfileSummary[]> => (await students.load(signedInId(), force)) ?? []

/** A student as the teacher's list has them: another one may have the same name. */
export async function asListed<Profile extends ProfileSummary | null | undefined>(profile: Profile): Promise<Profile> {
  if (!profile || normalizedProfileRole() !== 'teacher') return profile
  const listed = await loadStudents().catch(() => [])
  return { ...profile, display_name: listed.find(({ id }) => id === profile.id)?.display_name ?? profile.display_name }
}
