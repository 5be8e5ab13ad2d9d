import { QUILLORA_SUPABASE } from './configuration.ts'
import { CloudClient } from './rest.ts'

/** The page's one client. Each call on it is a function in the file of its subject. */
export const cloud = new CloudClient(QUILLORA_SUPABASE)
