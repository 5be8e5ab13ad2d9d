import { workerCalls } from '../core/worker-calls.ts'
import type { MaterialAnalysis, MaterialVocabularyRow } from './material-analysis.ts'
import type { MaterialWork } from './material-worker.ts'

/** More could not be looked through by hand. */
const MAX_CANDIDATES = 1500

const reader = workerCalls<MaterialWork>(
  () => new Worker(new URL('./material-worker.ts', import.meta.url), { type: 'module' }),
  '材料分析失败',
)
const lists = () => new URL('material_match_index.json', document.baseURI).href

/** Loads the word lists. Call it when somebody is about to choose a material. */
export const prepareMaterial = (): Promise<unknown> => reader.ask('resolve', [lists(), ''])

/** The words and phrases of a material that may be worth learning. Nothing of it leaves the device. */
export const readMaterial = (text: string, rows?: readonly MaterialVocabularyRow[] | null): Promise<MaterialAnalysis> =>
  reader.ask('analyze', [lists(), text, rows, { maxCandidates: MAX_CANDIDATES }])

/** How a word sounds, as far as the device knows; null when it doesn't know the word. */
export async function lookupLocalPhonetics(spelling: string): Promise<{ ipaUs: string; ipaUk: string } | null> {
  const { matchType, targetType, ipaUs, ipaUk } = await reader.ask('resolve', [lists(), spelling.trim()])
  return matchType === 'exact' && targetType === 'word' ? { ipaUs, ipaUk } : null
}
