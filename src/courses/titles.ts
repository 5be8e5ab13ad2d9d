/** A title as people name it, without blanks, brackets and signs. */
export const titleKey = (title: unknown): string =>
  String(title ?? '')
    .normalize('NFKC')
    .trim()
    .toLowerCase()
    .replace(/[\s:：,，;；。()（）[\]【】/_\-–—]+/g, '')

/** What a lesson may be called: its title, or a part of it between strokes. */
export const titleLabels = (title: string): string[] => [title, ...title.split(/[/／]/)].map(titleKey).filter(Boolean)

/** The title without the word that only says for whom the lesson is. */
export const plainTitleKey = (title: string): string => titleKey(title.replace(/(?:基础|入门|初步)$/, ''))
