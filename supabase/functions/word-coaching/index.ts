/*
 * Passes the word-coaching handler to serve as soon as it loads.
 */
import { serve } from '../_shared/serve.ts'
import wordCoaching from './handler.ts'

serve(wordCoaching)
