const chinese = new Intl.Collator('zh-CN')

/** People as a class list has them: by pinyin. */
export const byPinyin = <Person>(people: readonly Person[], nameOf: (person: Person) => string | null | undefined): Person[] =>
  people.toSorted((a, b) => chinese.compare(nameOf(a) ?? '', nameOf(b) ?? ''))
