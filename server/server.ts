/** A running system: the page and its backend behind one address. */
export interface RunningServer {
  url: string
  publishableKey: string
  /** Stands for the service role, which row level security does not bind. Never leaves this machine. */
  serviceKey: string
  /** Sends a request with the service key and gives the parsed answer; fails on any status outside 2xx. */
  serviceRequest(path: string, init?: { method?: string; body?: unknown; prefer?: string }): Promise<unknown>
  close(): Promise<void>
}

export interface ServerOptions {
  /** 0 picks a free port. */
  port: number
  /** null keeps everything in memory. */
  dataDir: string | null
  /** `built` serves dist/, `dev` the sources with hot reload. */
  page?: 'built' | 'dev' | 'none'
}

export async function startServer(_options: ServerOptions): Promise<RunningServer> {
  throw new Error('The server is being written')
}
