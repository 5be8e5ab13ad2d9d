import type { MaterialVocabularyRow } from '../../core/files/open-file.ts'
import { android } from '../../core/host.ts'
import { workerCalls } from '../../core/worker-calls.ts'
import type { MaterialAnalysis } from './material-analysis.ts'
import type { MaterialWork } from './material-worker.ts'
import type { WordList } from './pasted-list.ts'

/** More could not be looked through by hand. */
const MAX_CANDIDATES = 1500

const reader = workerCalls<MaterialWork>(
  () => new Worker(new URL('./material-worker.ts', import.meta.url), { type: 'module' }),
  '材料分析失败',
)

const LISTS = 'material_match_index.json'
let brought: string | null = null
/** Where the word lists lie. The worker can't ask the phone's application, which may bring them. */
async function lists(): Promise<string> {
  if (!android()?.loadMaterialMatchIndex) return new URL(LISTS, document.baseURI).href
  const { hostFile } = await import('../../core/files/host-files.ts')
  brought ??= URL.createObjectURL(new Blob([hostFile(LISTS, '本地词库') ?? '']))
  return brought
}

/** Loads the word lists. Call it when somebody is about to bring a material or a list. */
export const prepareMaterial = async (): Promise<unknown> => reader.ask('resolve', [await lists(), ''])

/** The words and phrases of a material that may be worth learning, or the entries of a word list. Nothing of it leaves the device. */
export const readMaterial = async (text: string, rows?: readonly MaterialVocabularyRow[] | null): Promise<MaterialAnalysis | WordList> =>
  reader.ask('analyze', [await lists(), text, rows, { maxCandidates: MAX_CANDIDATES }])

/** Those of the words that have a typing error; none where the lists can't be had in time. */
export async function misspeltWords(words: readonly string[]): Promise<ReadonlySet<string>> {
  try {
    return new Set(await reader.ask('misspelt', [await lists(), words], { ms: 5000, late: '' }))
  } catch {
    return new Set()
  }
}

/** How a word sounds, as far as the device knows; null when it doesn't know the word. */
export async function lookupLocalPhonetics(spelling: string): Promise<{ ipaUs: string; ipaUk: string } | null> {
  const { matchType, targetType, ipaUs, ipaUk } = await reader.ask('resolve', [await lists(), spelling.trim()])
  return matchType === 'exact' && targetType === 'word' ? { ipaUs, ipaUk } : null
}
