import { AppError } from '../../cloud/errors.ts'
import { type AndroidHost, android } from '../host.ts'

/** Data files that come with the phone's application, and the member that gives their text. */
const MEMBERS = {
  'material_match_index.json': 'loadMaterialMatchIndex',
  'dictionary_search_alias_index.json': 'loadDictionarySearchAliasIndex',
  'Quillora_word_relations.json': 'loadWordRelations',
  'Quillora_grammar_content.json': 'loadGrammarContent',
  'Quillora_grammar_catalog_v3_strict.json': 'loadGrammarCatalog',
  'Quillora_grammar_questions_v3_strict.jsonl': 'loadGrammarQuestions',
  'Quillora_knowledge_class.json': 'loadKnowledgeClass',
  'common-appendices.json': 'loadCommonAppendices',
  'tianjin-gaokao-2027-materials.json': 'loadTianjinGaokaoMaterials',
  'postgrad-rare-examples.json': 'loadPostgradRareExamples',
  'easy_confusion_questions.json': 'loadEasyConfusionQuestions',
} as const satisfies Record<string, keyof AndroidHost>

const BOOKS = 'reader-books/'

/** A data file's text; null when the application doesn't bring it. `name` is what a failure calls the file. */
export function hostFile(file: string, name: string): string | null {
  const host = android() ?? {}
  const member = file.startsWith(BOOKS) ? 'loadReaderBookAsset' : MEMBERS[file as keyof typeof MEMBERS]
  if (!member || !host[member]) return null
  const text = host[member](file.slice(BOOKS.length))
  if (!text?.trim()) throw new AppError(`${name}未打包到 Android 资源`)
  return text
}
