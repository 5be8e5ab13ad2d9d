/*
 * Reads the text on affixes and roots into categories of items with examples, checks that each
 * example is really built as its item says, and writes the JSON of the course. readCategories()
 * does the reading and hands example lines to readAffixed() or readRooted(), depending on the type
 * of the item. correctCategories() refuses faulty text before anything is made of it. In the other
 * direction, lessonsOf() starts from the parts of a word and finds the items that teach them.
 */
import { affixesOf } from '../../../src/courses/word-formation-quiz.ts'
import type { KnowledgeExample, KnowledgeItem } from '../../../src/study/word-formation.ts'
import { type Fault, faultsIn, refuseFaults } from '../faults.ts'
import { readText } from '../texts.ts'
import { chinese, listOf } from './questions.ts'

/**
 * The hyphen in the form tells the kind: “un-” is a prefix, “-er” a suffix, and a form without one
 * at either end a root.
 */
type Part = { form: string; meaning: string }
interface Item extends KnowledgeItem {
  line: number
  examples: (KnowledgeExample & { parts: Part[] })[]
}
export interface Category {
  id: string
  title: string
  description: string
  items: Item[]
}

/** `public/Quillora_knowledge_class.json` */
export default function wordFormation(): string {
  // Line numbers and parts serve the work on the text and are left out of the JSON.
  const categories = correctCategories().map(({ items, ...category }) => ({
    ...category,
    items: items.map(({ line, examples, ...item }) => ({ ...item, examples: examples.map(({ parts, ...example }) => example) })),
  }))
  return JSON.stringify({ schemaVersion: '1.0', title: '英语构词规律', categories })
}

export function correctCategories(): Category[] {
  const { categories, faults } = readCategories(readText('courses/word-formation.txt'))
  refuseFaults(faultsIn('courses/word-formation.txt', faults))
  return categories
}

/**
 * Meanings can't contain spaces here, since a space ends them. In the pattern for roots,
 * everything behind “=” is taken as one piece and split later.
 */
const suffixed = /^([a-z]+) (\S+) → ([a-z-]+) (\S+)$/
const rooted = /^([a-z]+) (\S+) = (\S.+)$/
const bare = (form: string) => form.replaceAll('-', '')

/** Affixes and roots with their examples, and what can't be right in them. */
export function readCategories(text: string): { categories: Category[]; faults: Fault[] } {
  const categories: Category[] = []
  const faults: Fault[] = []
  // Id and title of the current group. Each new category empties it, so items that stand before
  // the first “##” belong to no group.
  let group = ['', '']
  text.split(/\r?\n/).forEach((line, index) => {
    const refuse = (reason: string) => faults.push({ line: index + 1, reason })
    const category = categories.at(-1)
    const item = category?.items.at(-1)
    // Drops the sign whatever its length, so that “#”, “##” and “==” need no separate treatment.
    const body = line.replace(/^\S+ /, '')
    if (!line) return
    if (line.startsWith('# ')) {
      const [head = '', description = ''] = listOf(body)
      const [id = '', title = ''] = head.split(' ')
      if (!title || !description) refuse('not “# id 名称 | 说明。”')
      categories.push({ id, title, description, items: [] })
      group = ['', '']
    } else if (line.startsWith('## ')) {
      group = body.split(' ')
      if (group.length !== 2) refuse('not “## id 名称”')
    } else if (!category) refuse('belongs to no category')
    else if (line.startsWith('== ')) {
      // The letters at the start of the category id decide how examples are read, so an id has to
      // begin with prefix, suffix or root. The id may go on after other characters than small
      // letters.
      const type = /^[a-z]+/.exec(category.id)![0]
      // A title such as “-able / -ible 能…的” gives the forms able and ible, and in the category
      // “suffix” the id suffix_able_ible. Changing the spelling of a title therefore changes the
      // id.
      const forms = body.match(/[a-z]+/g) ?? []
      const id = [category.id, ...forms].join('_')
      const [groupId = '', groupTitle = ''] = group
      if (!forms.length || !chinese.test(body)) refuse('not “== -affix 意思”')
      if (category.items.some(other => other.id === id)) refuse(`“${id}” stands there twice`)
      category.items.push({ line: index + 1, id, title: body, type, rule: '', pattern: '', note: '', groupId, groupTitle, examples: [] })
    } else if (!item) refuse('belongs to no affix or root')
    else if (line.startsWith('* ')) item.rule = body
    else if (line.startsWith('= ')) item.pattern = body
    else if (line.startsWith('! ')) item.note = body
    else if (line.startsWith('> ')) {
      const [formed = '', explanation = ''] = listOf(body)
      const example = item.type === 'root' ? readRooted(item, formed, refuse) : readAffixed(item, formed, refuse)
      // Checked before the example is added, or it would be found as its own duplicate. The check
      // covers all items of the category.
      if (category.items.some(other => other.examples.some(({ to }) => to === example.to))) refuse(`“${example.to}” stands there twice`)
      item.examples.push({ ...example, explanation })
    } else refuse('begins with no known sign')
  })
  for (const { line, title, rule, pattern, examples } of categories.flatMap(({ items }) => items)) {
    if (!rule || !pattern) faults.push({ line, reason: `${title}: no rule or no pattern` })
    if (examples.length < 5) faults.push({ line, reason: `${title}: fewer than 5 examples` })
  }
  return { categories, faults }
}

/**
 * Cuts what stands before the first Chinese character or “…”: “un- 不” becomes 不.
 */
const meaningOf = ({ title }: Item) => title.replace(/^[^\p{Script=Han}…]+/u, '')

/** `teach 教 → teacher 教师` */
function readAffixed(item: Item, text: string, refuse: (reason: string) => void) {
  const [, from = '', fromMeaning = '', to = '', meaning = ''] = suffixed.exec(text) ?? []
  const isPrefix = item.type === 'prefix'
  // The longest affix is tried first, so that a word in -ation isn't taken for one in -ion when
  // the item has both. A prefix must give the word exactly: un + happy is unhappy. For a suffix
  // the ending is enough, because the base may change its spelling, as happy does in happiness.
  const affix = affixesOf(item)
    .sort((a, b) => b.length - a.length)
    .find(affix => (isPrefix ? bare(to) === affix + from : to.endsWith(affix)))
  if (!to) refuse('not “> base 意思 → derived 意思”')
  else if (!affix) refuse(`“${to}” isn't made with ${item.title}`)
  const base = { form: from, meaning: fromMeaning }
  const parts = isPrefix ? [{ form: `${affix}-`, meaning: meaningOf(item) }, base] : [base, { form: `-${affix}`, meaning: meaningOf(item) }]
  return { from, fromMeaning, to, meaning, parts }
}

/** `inspect 检查 = in- 向里 + spect 看` */
function readRooted(item: Item, text: string, refuse: (reason: string) => void) {
  const [, to = '', meaning = '', formed = ''] = rooted.exec(text) ?? []
  // “in- 向里 + spect 看” gives two parts, each with a form and a meaning.
  const parts = formed.split(' + ').map(part => {
    const [form = '', meaning = ''] = part.split(' ')
    return { form, meaning }
  })
  const root = parts.find(({ form }) => affixesOf(item).includes(form))
  // One reason is given for each example, the first that applies. Joined without hyphens, the
  // parts must give the word or the word without a final e: de- + scrib fits describe.
  if (!to || parts.some(({ meaning }) => !chinese.test(meaning))) refuse('not “> word 意思 = part 意思 + part 意思”')
  else if (!root) refuse(`no part of “${to}” is the root`)
  else if (![to, to.replace(/e$/, '')].includes(parts.map(({ form }) => bare(form)).join(''))) refuse(`the parts don't make “${to}”`)
  return { from: root?.form ?? '', fromMeaning: root?.meaning ?? '', to, meaning, parts }
}

/** The lessons about the parts of a word. Where two affixes are spelled alike, the part's meaning tells which one it is. */
export function lessonsOf(parts: readonly Part[], categories: readonly Category[]): { categoryId: string; itemId: string }[] {
  // The title of the category is searched together with that of the item, so a meaning may match
  // either.
  const lessons = categories.flatMap(({ id, title, items }) => items.map(item => ({ categoryId: id, about: title + item.title, item })))
  return parts.flatMap(({ form, meaning }) => {
    const type = form.endsWith('-') ? 'prefix' : form.startsWith('-') ? 'suffix' : 'root'
    const fitting = lessons.filter(
      ({ item }) => item.type === type && [form, form.replace(/e$/, '')].some(text => affixesOf(item).includes(bare(text))),
    )
    // One shared character is enough to match, which is why those that name the kind of part are
    // removed first: 缀 would fit every item of a category called 前缀. For “in-” with the meaning
    // 向里, an item about 里 fits and one about 不 doesn't.
    const known = fitting.filter(({ about }) => [...meaning.replace(/[的…后缀词尾]/g, '')].some(sign => about.includes(sign)))
    // A part that fits several items leads to the first in the order of the text, and a part that
    // fits none is left out.
    return known.slice(0, 1).map(({ categoryId, item }) => ({ categoryId, itemId: item.id }))
  })
}
