/*
 * Starts the account-management handler on the hosted service.
 */
import { serve } from '../_shared/serve.ts'
import accountManagement from './handler.ts'

serve(accountManagement)
