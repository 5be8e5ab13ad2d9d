import { translateArticle as askForTranslation } from '../../cloud/ai/ai.ts'
import { ANSWER_UNUSABLE, AppError, isAbortError, serverCode } from '../../cloud/errors.ts'
import { failureText } from '../../core/failure.ts'
import { toast } from '../../core/page/display.ts'
import { render } from '../../core/page/render.ts'
import { onAccountSwitch, signedInId, state } from '../../core/state.ts'
import { change } from '../../engine/change.ts'
import type { Translatable, TranslationBatch } from '../article.ts'
import { load } from '../list.ts'
import { changeSection, type Section, textAt, type Work } from '../reading/works.ts'
import { get } from '../store.ts'
import { alignedPairs, hasLineParagraphs, hasOwnTranslation, translationBatches, translationSource } from './translation-text.ts'

/**
 * Translates an article or chapters piece by piece. Before a piece is sent, its operation id is stored, and its translation before the next
 * one is sent: whatever ends the work, the next attempt goes on from there and pays for nothing twice.
 */

interface Job {
  abort: AbortController
  /** How many pieces there are, and how many of them are translated. */
  total: number
  done: number
}
const jobs = new Map<string, Job>()
onAccountSwitch(() => {
  for (const id of jobs.keys()) stopTranslation(id)
})

export const translationJob = (workId: string) => jobs.get(workId)

export function stopTranslation(workId: string) {
  jobs.get(workId)?.abort.abort()
  jobs.delete(workId)
}

const redraw = () => state.route === 'article-detail' && render()

/** The answer can't be had under this operation id any more. */
export const needsNewOperation = (error: unknown) =>
  error instanceof AppError && (error.code === ANSWER_UNUSABLE || serverCode(error) === 'OPERATION_CONFLICT')

/** Runs a translation, unless another one of the same work is under way in some page of this browser. */
export async function translateAlone<Value>(workId: string, translate: () => Promise<Value>): Promise<Value> {
  const done = await navigator.locks.request(`translation:${signedInId()}:${workId}`, { ifAvailable: true }, async lock =>
    lock ? { value: await translate() } : null,
  )
  if (!done) throw new AppError('这篇文章正在翻译，请稍后再试')
  return done.value
}

/** Translates the sections and stores them on the device. True when all of them are there. */
export async function translateArticle(work: Work, sections: readonly Section[]): Promise<boolean> {
  if (!signedInId() || jobs.has(work.id) || sections.length === 0) return false
  const pieces = (section: Section) => translationBatches(section, hasLineParagraphs(section))
  const all = sections.flatMap(pieces)
  const job: Job = { abort: new AbortController(), total: all.length, done: 0 }
  jobs.set(work.id, job)
  redraw()
  try {
    await translateAlone(work.id, async () => {
      for (const section of sections) await translateSection(section, job)
    })
    toast('译文已保存到本机')
    return true
  } catch (error) {
    if (!job.abort.signal.aborted && !isAbortError(error)) toast(`翻译失败：${failureText(error, '请稍后重试')}`)
    return false
  } finally {
    if (jobs.get(work.id) === job) jobs.delete(work.id)
    redraw()
  }
}

async function translateSection(section: Section, job: Job) {
  const { signal } = job.abort
  const { at } = section
  const stored = await get(signedInId(), at.articleId)
  const begun = (stored && textAt(stored, at.chapterId)) ?? section
  // The learner has seen and agreed to replace another one, or none.
  if (hasOwnTranslation(begun) && begun.translation !== section.translation) {
    await load(true)
    throw new AppError(CHANGED)
  }
  const lineBreaks = hasLineParagraphs(section)
  const { source, target } = translationSource(begun)
  const batches = translationBatches(begun, lineBreaks)

  const save = async (change: Partial<Translatable>) => {
    signal.throwIfAborted()
    await changeSection(at, text => {
      signal.throwIfAborted()
      if (!isSameText(text, begun)) throw new AppError(CHANGED)
      return change
    })
    signal.throwIfAborted()
  }
  const saveBatches = () => save({ translationBatches: batches })

  for (const batch of batches) {
    if (!batch.content) {
      if (!batch.operationId) {
        batch.operationId = crypto.randomUUID()
        await saveBatches()
      }
      try {
        change(batch, await translatePiece(batch, signal))
      } catch (error) {
        if (needsNewOperation(error)) {
          batch.operationId = ''
          await saveBatches()
        }
        throw error
      }
      signal.throwIfAborted()
      // The last one is stored with the whole.
      if (batch !== batches.at(-1)) await saveBatches()
    }
    job.done += 1
    redraw()
  }

  const [{ provider, model }] = batches
  const pairs = alignedPairs(source, target, batches, lineBreaks)
  const translated = pairs.paragraphPairs.map(pair => pair[target]).join('\n\n')
  await save({
    ...pairs,
    content: target === 'en' ? translated : source,
    translation: target === 'en' ? source : translated,
    sourceLanguage: 'en',
    translatedFromLanguage: target === 'en' ? 'zh' : 'en',
    sentenceTranslations: {},
    translationBatches: [],
    translationOperationId: '',
    translationProvider: provider,
    translationModel: model,
  })
}

/** A piece in the other language, with its pairs. One that doesn't fit the text is as good as none. */
async function translatePiece(batch: TranslationBatch, signal: AbortSignal): Promise<Partial<TranslationBatch>> {
  const { source, targetLanguage, operationId, lineBreaks } = batch
  const options = { targetLanguage, operationId, lineBreaks, alignment: 'sentence-v1', signal } as const
  const { content, provider, model, sentencePairs = [], paragraphPairs = [] } = await askForTranslation(source, options)
  const answer = { content: content.trim(), provider, model, sentencePairs, paragraphPairs }
  alignedPairs(source, targetLanguage, [{ ...batch, ...answer }], lineBreaks)
  return answer
}

const CHANGED = '文章内容已修改，请重新选择翻译'
const TEXTS = ['content', 'translation', 'translatedFromLanguage'] as const
const isSameText = (text: Translatable, other: Translatable) =>
  TEXTS.every(name => (text[name] || '').trim() === (other[name] || '').trim())
