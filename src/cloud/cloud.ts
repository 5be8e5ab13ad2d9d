import { QUILLORA_SUPABASE } from './configuration.ts'
import { ReportsLayer } from './reports.ts'

/** The backend's client. Every file here adds a layer of operations; this is the whole. */
export class CloudClient extends ReportsLayer {}

/** The page's one client. */
export const cloud = new CloudClient(QUILLORA_SUPABASE)
