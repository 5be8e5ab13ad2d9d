import accountManagement, { type Env } from './handler.ts'

declare const Deno: {
  env: { toObject(): Record<string, string> }
  serve(handler: (request: Request) => Promise<Response>): unknown
}

Deno.serve(request => accountManagement(request, Deno.env.toObject() as unknown as Env))
