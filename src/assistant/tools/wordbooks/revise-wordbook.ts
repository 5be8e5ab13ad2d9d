import { AppError } from '../../../cloud/errors.ts'
import type { WordbookItemRow } from '../../../cloud/wordbooks.ts'
import type { CompleteEntry } from '../../../engine/complete-vocabulary.ts'
import { COMPLETE_VOCABULARY_SCHEMA } from '../../../engine/items.ts'
import { isRecord, textOf } from '../../../engine/loose.ts'
import { normalizeVocabularyText } from '../../../engine/spelling.ts'
import { completeVocabularyMeaning } from '../../../library/import/complete-entry.ts'
import { lexicalTypeOf } from '../../../library/import/vocabulary-rows.ts'
import { correctedEntry } from '../../../library/own/corrected-entry.ts'
import { toStudyItem } from '../../../library/own/revision-items.ts'
import { getRichRevision } from '../../../private_library/rich-documents.ts'
import { boolean, described, list, object, strings, text } from '../schema.ts'
import { nothingThere, run, tool } from '../tool.ts'
import { parseDocument } from './documents.ts'
import { type DraftItem, documentSchema, draftSummary, itemsOf, prepare } from './drafts.ts'
import { saveWordbook } from './save-wordbook.ts'
import { readUserWordbook, resolveWordbook } from './wordbooks.ts'

/** The next revision of a word book: what the user wants added, changed or removed, and all else as it stands there. */

// As the book has it now

/** A plain entry with the official content that it is, as the page studies it. */
function draftItem(row: WordbookItemRow, context: Parameters<typeof toStudyItem>[1]): DraftItem {
  const { contentType, contentId, matchStatus, word, meaning } = toStudyItem(row, context)
  const normalizedText = normalizeVocabularyText(word)
  return {
    inputText: word,
    normalizedText,
    meaningZh: meaning,
    lexicalType: lexicalTypeOf(normalizedText),
    matchStatus: matchStatus as DraftItem['matchStatus'],
    matchedWordId: contentType === 'word' ? contentId : null,
    matchedPhraseId: contentType === 'phrase' ? contentId : null,
  }
}

/** Words and their meanings as full entries, of which nothing else is known. */
function plainEntries(pairs: readonly (readonly [word: string, meaning: string])[]): CompleteEntry[] {
  const entries = pairs.map(([lemma, meaning]) => ({ lemma, senses: meaning.split('\n').map(meaning_zh => ({ meaning_zh })) }))
  return parseDocument({ schema: COMPLETE_VOCABULARY_SCHEMA, entries }).document.entries
}

// As it is to be

interface Changes {
  /** Full entries that are new, or take the place of those that are there. */
  given: readonly CompleteEntry[]
  /** Words that are new, or get another meaning. */
  pairs: readonly DraftItem[]
  removed: ReadonlySet<string>
}

/** The rows with the changes, each in the place of the row that it names, and the new ones behind them. */
function changed<Row>(
  rows: readonly Row[],
  changes: readonly Row[],
  namesOf: (row: Row) => readonly string[],
  change: (row: Row, to: Row) => Row,
): Row[] {
  const result = [...rows]
  const names = rows.map(namesOf)
  // The first name counts most: “left” is the entry of that headword, not the one of “leave” that is shown so.
  const places = new Map([
    ...names.flatMap((all, at) => all.map(name => [name, at] as const)),
    ...names.map(([name], at) => [name, at] as const),
  ])
  for (const to of changes) {
    const at = namesOf(to).flatMap(name => places.get(name) ?? [])[0]
    if (at === undefined) result.push(to)
    else result[at] = change(result[at], to)
  }
  return result
}

/** As it is written from now on. Who gives the same meaning once more speaks of that: Japan, not japan. */
const written = (before: string, to: string, sameMeaning: boolean) =>
  sameMeaning && normalizeVocabularyText(before) === normalizeVocabularyText(to) ? to : before

function changedItems(items: readonly DraftItem[], { pairs, removed }: Changes): DraftItem[] {
  const kept = items.filter(({ normalizedText }) => !removed.has(normalizedText))
  return changed(
    kept,
    pairs,
    ({ normalizedText }) => [normalizedText],
    (item, { inputText, meaningZh }) => ({
      ...item,
      inputText: written(item.inputText, inputText, item.meaningZh === meaningZh),
      meaningZh,
    }),
  )
}

const namesOf = ({ lemma, display }: CompleteEntry) => [lemma, display].map(normalizeVocabularyText)

/** The entry as it is given anew. What that says nothing of stays: its sound, its collocations, and the examples of each meaning. */
function renewed(before: CompleteEntry, to: CompleteEntry): CompleteEntry {
  const senses = to.senses.map(sense => {
    const alone = before.senses.length === 1 && to.senses.length === 1
    const same = alone ? before.senses[0] : before.senses.find(({ meaning_zh }) => meaning_zh === sense.meaning_zh)
    return same ? withRest(sense, same) : sense
  })
  return { ...withRest(to, before), senses }
}

/** With what the other has where this one is empty. */
const withRest = <Part extends object>(part: Part, other: Part): Part => {
  const isEmpty = (value: unknown) => value === '' || (Array.isArray(value) && value.length === 0)
  return { ...part, ...Object.fromEntries(Object.entries(other).filter(([field]) => isEmpty(part[field as keyof Part]))) }
}

/** The document, with the meanings of words that the book has where it gives none: who adds an example says nothing of them. */
function withMeanings(document: Record<string, unknown>, entries: readonly CompleteEntry[]) {
  if (!Array.isArray(document.entries)) return document
  const given = document.entries.map(entry => {
    const senses: unknown[] = isRecord(entry) && Array.isArray(entry.senses) ? entry.senses : []
    const name = normalizeVocabularyText(textOf(entry?.lemma))
    const known = entries.find(each => namesOf(each).includes(name))?.senses ?? []
    const isNew = senses.length > known.length || senses.some(sense => !isRecord(sense) || textOf(sense.meaning_zh))
    if (isNew) return entry
    return { ...entry, senses: known.map((sense, i) => ({ ...sense, ...(senses[i] as object), meaning_zh: sense.meaning_zh })) }
  })
  return { ...document, entries: given }
}

function changedEntries(entries: readonly CompleteEntry[], { given, pairs, removed }: Changes): CompleteEntry[] {
  const kept = entries.filter(entry => !namesOf(entry).some(name => removed.has(name)))
  const plain = pairs.length ? plainEntries(pairs.map(({ inputText, meaningZh }) => [inputText, meaningZh])) : []
  return changed(changed(kept, given, namesOf, renewed), plain, namesOf, (entry, to) => {
    const meaning = completeVocabularyMeaning(to)
    return correctedEntry(entry, written(entry.display, to.display, meaning === completeVocabularyMeaning(entry)), meaning)
  })
}

const withoutExamples = (entry: CompleteEntry) => ({ ...entry, senses: entry.senses.map(sense => ({ ...sense, examples: [] })) })

export const reviseWordbook = tool({
  name: 'revise_wordbook',
  title: '修改词书',
  description:
    '为本人词书准备新版本草稿，保留同书ID、学习身份与旧版。只传要改的：pairs（每行英文和中文释义）或document里的词条会加在最后，书中已有的换成新写法（没写的音标、释义、例句、搭配保留，写了例句就取代原来的）；removeLemmas移除；removeExamples只删词书自己的例句，学习时仍有词典里的，要告诉用户；其余词条不变，不必重传。save:true当即保存，应用会请用户确认；布置过的词书，学生仍是旧版，要换上再用assign_existing_wordbook；还要分批添加时不传，最后save_wordbook。撤销修改也用它改回去（旧版内容凭previousRevisionId用get_wordbook读），不要只把旧版布置回去。',
  inputSchema: object(
    {
      wordbookId: text(100),
      revisionId: text(100),
      title: text(120),
      description: text(1000),
      document: documentSchema,
      pairs: text(150_000),
      removeLemmas: strings,
      removeExamples: list(described(text(), '单词，整本写“全部”')),
      save: boolean,
    },
    ['wordbookId'],
  ),
  preserveOnEdit: () => true,
  accountData: true,
  // It is a draft, and saving it asks.
  confirmation: false,
  async work(args, context) {
    const { kind, id, revisionId } = await resolveWordbook(context, args.wordbookId)
    if (kind !== 'user') throw new AppError('请从自建词书中选择自己创建的词书', { code: 'WORDBOOK_READ_DENIED' })
    const { wordbook, revision, items: rows } = await readUserWordbook(context, id, { revisionId: args.revisionId || revisionId })
    if (wordbook.owner_id !== context.identity.userId) throw new AppError('只能修改当前账号拥有的词书', { code: 'OWNER_DENIED' })

    const title = args.title?.trim() || wordbook.title
    const rich = await run(context, () => getRichRevision(revision.id))
    // A simple book stays one, with what its entries mean and however many they are, until it is given full entries.
    const present = rich
      ? rich.entries.map((entry, i) => (rows[i].correction_id ? correctedEntry(entry, rows[i].display_text, rows[i].meaning_zh) : entry))
      : args.document && plainEntries(rows.map(row => [row.display_text, row.meaning_zh]))
    const bare = (args.removeExamples ?? []).map(normalizeVocabularyText)
    const isBare = (entry: CompleteEntry) => [...namesOf(entry), '全部'].some(name => bare.includes(name))
    if (bare.length > 0 && !present?.some(entry => isBare(entry) && entry.senses.some(({ examples }) => examples.length > 0))) {
      throw nothingThere('这本词书自己的例句')
    }
    // Before all else: whoever wants other examples may give them in the same call.
    const standing = present?.map(entry => (isBare(entry) ? withoutExamples(entry) : entry))
    const changes: Changes = {
      given: args.document ? parseDocument(withMeanings(args.document, standing!)).document.entries : [],
      pairs: args.pairs?.trim() ? await itemsOf(context, args.pairs) : [],
      removed: new Set((args.removeLemmas ?? []).map(normalizeVocabularyText)),
    }
    const names = [...rows.map(row => normalizeVocabularyText(row.display_text)), ...(rich?.entries.flatMap(namesOf) ?? [])]
    const unknown = [...changes.removed].find(name => !names.includes(name))
    if (unknown !== undefined) throw nothingThere(`词条“${unknown}”`)

    const entries = (rich || changes.given.length > 0) && standing
    const about = { wordbookId: id, revisionId: revision.id }
    const draft = await prepare(
      context,
      {
        title,
        description: args.description?.trim() || wordbook.description,
        ...(entries && { document: { schema: COMPLETE_VOCABULARY_SCHEMA, title, entries: changedEntries(entries, changes) } }),
      },
      {
        wordbookId: id,
        audience: wordbook.audience,
        expectedRevisionId: revision.id,
        ...(!entries && {
          items: changedItems(
            rows.map(row => draftItem(row, about)),
            changes,
          ),
        }),
      },
      new Set(names),
    )
    return args.save ? saveWordbook.execute({ draftId: draft.id }, context) : draftSummary(draft)
  },
})
