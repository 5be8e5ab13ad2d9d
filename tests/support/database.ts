import { openData } from '../../server/database/data.ts'

/** Makes the database with all learning content that the tests' systems copy, unless it is there. */
export default async () => (await openData(null, 'supabase')).close()
