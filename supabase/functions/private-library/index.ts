/*
 * Hands the private library's request handler to the shared `serve`.
 */
import { serve } from '../_shared/serve.ts'
import privateLibrary from './handler.ts'

serve(privateLibrary)
