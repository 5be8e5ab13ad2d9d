import { AppError } from '../../cloud/errors.ts'
import { signedInId, state } from '../../core/state.ts'
import type { ArticleChapter, ArticleInput, LocalArticle, Translatable } from '../article.ts'
import { articleById, changeArticle } from '../list.ts'
import { type ClassicBook, displayTitle } from './classic-books.ts'

/** What the reading page shows: an article of the learner's own or a classic book, in one form. */

export interface Work {
  id: string
  title: string
  author: string
  /** Its text is divided, and the page begins with the contents. */
  hasChapters: boolean
  sections: Section[]
  /** Only of the learner's own. */
  article?: LocalArticle
  book?: ClassicBook
}

/** A text that is read in one piece: a chapter, or an article that has none. */
export interface Section extends Translatable, Pick<LocalArticle, 'sourceType' | 'sourceName'> {
  /** Names it among all texts of the account. */
  id: string
  title: string
  at: Address
}

/** Where the device keeps a section. */
export interface Address {
  articleId: string
  /** Empty for an article without chapters. */
  chapterId: string
  /** What is stored first, if nothing of it is there yet. */
  create?: ArticleInput
}

export function articleWork(article: LocalArticle): Work {
  const { id, title, author, chapters, sourceType, sourceName } = article
  const sections = chapters.map((chapter, i) => ({
    ...chapter,
    id: `${id}:${chapter.id}`,
    title: displayTitle(chapter, i),
    sourceType,
    sourceName,
    at: { articleId: id, chapterId: chapter.id },
  }))
  const whole = { ...article, at: { articleId: id, chapterId: '' } }
  return { id, title, author, article, hasChapters: sections.length > 0, sections: sections.length > 0 ? sections : [whole] }
}

const untranslated = (): Omit<Translatable, 'content' | 'translation' | 'sentencePairs'> => ({
  sourceLanguage: 'en',
  translatedFromLanguage: '',
  translationOperationId: '',
  translationProvider: '',
  translationModel: '',
  translationBatches: [],
  sentenceTranslations: {},
  paragraphPairs: [],
})

/** Marks an article that holds what somebody has added to a chapter of a classic book. */
const CLASSIC = 'gutenberg:'
export const isClassicChapter = ({ sourceName }: Pick<LocalArticle, 'sourceName'>) => sourceName.startsWith(CLASSIC)

export function bookWork(book: ClassicBook): Work {
  const { title, author } = book
  const sections = book.chapters.map((chapter, i): Section => {
    // Every account on the device has its own.
    const id = `classic:${signedInId()}:${book.id}:${chapter.id}`
    const { content, translation, sentencePairs } = chapter
    const from = { sourceType: 'curated', sourceName: CLASSIC + book.id } as const
    const create = { ...untranslated(), ...from, id, title: displayTitle(chapter, i), content, translation, sentencePairs }
    return { ...create, ...articleById(id), title: create.title, at: { articleId: id, chapterId: '', create } }
  })
  return { id: `classic-book:${book.id}`, title, author, book, hasChapters: true, sections }
}

/** The chapter that is open; none on the contents page. */
export const openChapterId = () => (state.ui.readerBookId ? state.ui.readerChapterId : state.ui.articleChapterId)
/** A chapter's own id, in its work. */
export const chapterIdOf = ({ at, id }: Section) => at.chapterId || id.slice(id.lastIndexOf(':') + 1)

export function openSection(work: Work): Section | undefined {
  const open = openChapterId()
  return work.hasChapters ? work.sections.find(section => chapterIdOf(section) === open) : work.sections[0]
}

/** The part of an article that holds a section's text. */
export const textAt = (article: LocalArticle, chapterId: string): Translatable | undefined =>
  chapterId ? article.chapters.find(({ id }) => id === chapterId) : article

/** Changes a section as it is stored by now. `change` fails when its change doesn't fit any more. */
export const changeSection = ({ articleId, chapterId, create }: Address, change: (text: Translatable) => Partial<Translatable>) =>
  changeArticle(
    articleId,
    article => {
      if (!chapterId) return { ...article, ...change(article) }
      const before = article.chapters.find(({ id }) => id === chapterId)
      if (!before) throw new AppError('未找到对应章节，请重新打开文章')
      const changed = change(before)
      const chapters = article.chapters.map(chapter => (chapter === before ? { ...chapter, ...changed } : chapter))
      return { ...article, chapters, ...('content' in changed && wholeText(chapters)) }
    },
    create,
  )

/** The chapters' texts, or their translations, as one. */
export const joinedChapters = (
  chapters: readonly Pick<ArticleChapter, 'title' | 'content' | 'translation'>[],
  side: 'content' | 'translation',
) => chapters.map(chapter => `## ${chapter.title}\n${chapter[side]}`).join('\n\n')

/** An article's text and translation from those of its chapters. */
function wholeText(chapters: readonly ArticleChapter[]) {
  const translated = chapters.every(({ translation }) => translation)
  return { content: joinedChapters(chapters, 'content'), translation: translated ? joinedChapters(chapters, 'translation') : '' }
}
