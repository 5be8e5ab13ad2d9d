/*
 * Hands the gateway's handler to the shared server entry.
 */
import { serve } from '../_shared/serve.ts'
import aiGateway from './handler.ts'

serve(aiGateway)
