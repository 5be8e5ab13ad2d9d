/*
 * Loads the word-building rules from a static JSON file and turns its loosely filled rows into
 * categories, items and groups that a page can show directly. The loaded result is shared, and the
 * two lookups at the end read it without starting a load, so they give undefined while there is no
 * value.
 */
import { AppError } from '../cloud/errors.ts'
import { readStaticData, sharedData } from '../core/static-data.ts'

/** How English words are built: affixes and roots, each with words that are made with it. */

export interface KnowledgeExample {
  /** The base or root, and what it means. */
  from: string
  fromMeaning: string
  to: string
  meaning: string
  explanation: string
}
export interface KnowledgeItem {
  id: string
  title: string
  /** `prefix`, `root`, or any other for a suffix. */
  type: string
  rule: string
  pattern: string
  note: string
  groupId: string
  groupTitle: string
  examples: KnowledgeExample[]
}
export interface KnowledgeGroup {
  id: string
  title: string
  items: KnowledgeItem[]
}
export interface KnowledgeCategory {
  id: string
  title: string
  items: KnowledgeItem[]
  groups: KnowledgeGroup[]
}
interface KnowledgeClassData {
  categories: KnowledgeCategory[]
}

/** They stand first, in this order, also while nothing is written for one of them. */
const CATEGORIES = { suffix_noun: '名词后缀', suffix_adj: '形容词后缀', suffix_verb: '动词后缀', prefix: '高频前缀', root: '词根' }
const ROOT_GROUPS: Record<string, string> = { core: '核心词根', high: '高频词根', extension: '扩展词根' }

function normalizeKnowledgeClass(raw: unknown): KnowledgeClassData {
  const file = raw as { categories?: Partial<KnowledgeCategory>[] } | null
  // Only this outer shape is checked. A file without a list of categories throws here instead of
  // passing for an empty one.
  if (!Array.isArray(file?.categories)) throw new AppError('构词规律内容格式无效')
  const read = file.categories.map(categoryFrom)
  const first = Object.entries(CATEGORIES).map(
    ([id, title]) => read.find(category => category.id === id || category.title === title) ?? { id, title, items: [], groups: [] },
  )
  // The Set compares objects by identity: a category that was already put in front isn't repeated,
  // and the remaining ones follow in the order of the file.
  return { categories: [...new Set([...first, ...read])] }
}

function categoryFrom({ id = '', title = '', items: rows = [] }: Partial<KnowledgeCategory>): KnowledgeCategory {
  // A field of the row replaces its default even when it is an empty string; only an empty id is
  // replaced too. The third row of `prefix` without an id becomes `prefix-3`, so such an id shifts
  // when a row is inserted before it.
  const items = rows.map(
    (row, at): KnowledgeItem => ({
      ...{ title: '知识点', type: '', rule: '暂无规则说明', pattern: '', note: '', groupId: '', groupTitle: '' },
      ...row,
      id: row.id || `${id}-${at + 1}`,
      examples: (row.examples ?? []).filter(({ to }) => to),
    }),
  )
  // A Map keeps the order of insertion, so groups stand in the order in which their first items
  // appear.
  const groups = new Map<string, KnowledgeGroup>()
  for (const item of items) {
    const groupId = item.groupId || 'all'
    // The first item of a group settles its title. In `root`, the group `high` is called 高频词根
    // whatever the item says; in another category it takes the item's groupTitle, or else the bare
    // id `high`.
    const named = (id === 'root' && ROOT_GROUPS[groupId]) || item.groupTitle
    const group = groups.get(groupId) ?? { id: groupId, title: named || (groupId === 'all' ? '全部知识点' : groupId), items: [] }
    group.items.push(item)
    groups.set(groupId, group)
  }
  return { id, title: id === 'root' ? CATEGORIES.root : title || '未命名分类', items, groups: [...groups.values()] }
}

export const knowledgeClass = sharedData(async force =>
  normalizeKnowledgeClass(await readStaticData('Quillora_knowledge_class.json', '构词规律数据', force)),
)
export const loadKnowledgeClassData = knowledgeClass.load

export const knowledgeClassCategory = (id: string): KnowledgeCategory | undefined =>
  knowledgeClass.value?.categories.find(category => category.id === id)
export const knowledgeClassItem = (categoryId: string, itemId: string): KnowledgeItem | undefined =>
  knowledgeClassCategory(categoryId)?.items.find(item => item.id === itemId)
