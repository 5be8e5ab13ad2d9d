/*
 * Starts the endpoint that a dictation paper's code leads to.
 */
import { serve } from '../_shared/serve.ts'
import dictationAnswer from './handler.ts'

serve(dictationAnswer)
