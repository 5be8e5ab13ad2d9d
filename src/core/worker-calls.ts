import { AppError } from '../cloud/errors.ts'

/** Functions that a worker runs for the page. */
// biome-ignore lint/suspicious/noExplicitAny: each has parameters of its own.
export type WorkerWork = Record<string, (...values: any[]) => unknown>

interface Call {
  id: number
  name: string
  values: unknown[]
}
type Answer = { id: number; value: unknown } | { id: number; failure: string }

interface Waiting {
  resolve(value: unknown): void
  reject(error: Error): void
}

interface Patience {
  ms: number
  /** What the caller is told after that time. */
  late: string
}

/** Calls of a worker's functions. The first one starts it; one that doesn't start, or breaks down, is replaced by the next call. */
export function workerCalls<Work extends WorkerWork>(start: () => Worker, broken: string) {
  let worker: Worker | null = null
  let calls = 0
  const waiting = new Map<number, Waiting>()

  function open() {
    if (worker) return worker
    const started = start()
    started.onmessage = ({ data }: MessageEvent<Answer>) => {
      const call = waiting.get(data.id)
      waiting.delete(data.id)
      if ('failure' in data) call?.reject(new AppError(data.failure || broken))
      else call?.resolve(data.value)
    }
    started.onerror = () => end(broken)
    worker = started
    return started
  }

  /** Everybody who waits learns the reason. */
  function end(reason: string) {
    worker?.terminate()
    worker = null
    for (const { reject } of waiting.values()) reject(new AppError(reason))
    waiting.clear()
  }

  function ask<Name extends keyof Work & string>(
    name: Name,
    values: Parameters<Work[Name]>,
    patience?: Patience | null,
    /** What the worker takes over for good. */
    given: Transferable[] = [],
  ): Promise<Awaited<ReturnType<Work[Name]>>> {
    const id = ++calls
    let timer: ReturnType<typeof setTimeout> | undefined
    const answer = new Promise<unknown>((resolve, reject) => {
      waiting.set(id, { resolve, reject })
      if (patience) timer = setTimeout(() => waiting.delete(id) && reject(new AppError(patience.late)), patience.ms)
      open().postMessage({ id, name, values } satisfies Call, given)
    })
    return answer.finally(() => clearTimeout(timer)) as Promise<Awaited<ReturnType<Work[Name]>>>
  }

  return { ask, end }
}

/** The worker's side. */
export function serveCalls(work: WorkerWork) {
  self.addEventListener('message', async ({ data: { id, name, values } }: MessageEvent<Call>) => {
    let answer: Answer
    try {
      answer = { id, value: await work[name](...values) }
    } catch (error) {
      answer = { id, failure: error instanceof Error ? error.message : '' }
    }
    self.postMessage(answer)
  })
}
