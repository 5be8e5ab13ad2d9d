import type { Env } from './answers.ts'

declare const Deno: {
  env: { toObject(): Record<string, string> }
  serve(handler: (request: Request) => Promise<Response>): unknown
}

/** The first of a project's keys of one kind, which come by name. */
const firstOf = (keys = '{}'): string | undefined => Object.values<string>(JSON.parse(keys))[0]

/** The project's older keys can be switched off: they serve only where there are no others. */
function settings(): Env {
  const env = Deno.env.toObject() as unknown as Env
  return {
    ...env,
    SUPABASE_ANON_KEY: firstOf(env.SUPABASE_PUBLISHABLE_KEYS) ?? env.SUPABASE_ANON_KEY,
    SUPABASE_SERVICE_ROLE_KEY: firstOf(env.SUPABASE_SECRET_KEYS) ?? env.SUPABASE_SERVICE_ROLE_KEY,
  }
}

/** Runs a function on the hosted service; on one machine the server calls its handler itself. */
export const serve = (handler: (request: Request, env: Env) => Promise<Response>) => {
  const env = settings()
  return Deno.serve(request => handler(request, env))
}
