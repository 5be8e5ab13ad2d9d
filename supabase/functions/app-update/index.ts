/*
 * Starts the endpoint that names the newest release for a platform.
 */
import { serve } from '../_shared/serve.ts'
import appUpdate from './handler.ts'

serve(appUpdate)
