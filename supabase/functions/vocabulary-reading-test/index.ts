/*
 * Hands the vocabulary test's action handler to the shared `serve`.
 */
import { serve } from '../_shared/serve.ts'
import vocabularyReadingTest from './handler.ts'

serve(vocabularyReadingTest)
