import { AppError } from '../cloud/errors.ts'
import type { MaterialAnalysis, MaterialVocabularyRow } from './material-analysis.ts'
import type { Association } from './material-match.ts'
import type { MaterialAnswer, MaterialCall, MaterialWork } from './material-worker.ts'

/** More could not be looked through by hand. */
const MAX_CANDIDATES = 1500

let worker: Worker | null = null
let calls = 0
const waiting = new Map<number, (answer: MaterialAnswer) => void>()

/** Started by the first call. One that doesn't start, or breaks down, is replaced by the next call. */
function openWorker() {
  if (worker) return worker
  const started = new Worker(new URL('./material-worker.ts', import.meta.url), { type: 'module' })
  started.onmessage = ({ data }: MessageEvent<MaterialAnswer>) => {
    waiting.get(data.id)?.(data)
    waiting.delete(data.id)
  }
  started.onerror = () => {
    started.terminate()
    worker = null
    for (const [id, answer] of waiting) answer({ id, failure: '' })
    waiting.clear()
  }
  worker = started
  return started
}

async function ask<T>(name: keyof MaterialWork, ...values: unknown[]): Promise<T> {
  const id = ++calls
  const url = new URL('material_match_index.json', document.baseURI).href
  const answer = await new Promise<MaterialAnswer>(resolve => {
    waiting.set(id, resolve)
    openWorker().postMessage({ id, url, name, values } satisfies MaterialCall)
  })
  if ('failure' in answer) throw new AppError(answer.failure || '材料分析失败')
  return answer.value as T
}

/** Loads the word lists. Call it when somebody is about to choose a material. */
export const prepareMaterial = (): Promise<unknown> => ask('resolve', '')

/** The words and phrases of a material that may be worth learning. Nothing of it leaves the device. */
export const readMaterial = (text: string, rows?: readonly MaterialVocabularyRow[] | null): Promise<MaterialAnalysis> =>
  ask('analyze', text, rows, { maxCandidates: MAX_CANDIDATES })

/** How a word sounds, as far as the device knows; null when it doesn't know the word. */
export async function lookupLocalPhonetics(spelling: string): Promise<{ ipaUs: string; ipaUk: string } | null> {
  const { matchType, targetType, ipaUs, ipaUk } = await ask<Association>('resolve', spelling.trim())
  return matchType === 'exact' && targetType === 'word' ? { ipaUs, ipaUk } : null
}
