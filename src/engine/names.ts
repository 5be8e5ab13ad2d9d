const chinese = new Intl.Collator('zh-CN')

/** People as a class list has them: by pinyin. */
export const byPinyin = <Person>(people: readonly Person[], nameOf: (person: Person) => string | null | undefined): Person[] =>
  people.toSorted((a, b) => chinese.compare(nameOf(a) ?? '', nameOf(b) ?? ''))

interface Named {
  display_name: string | null
  email?: string | null
}

/** Whoever has the same name as somebody else is told apart by the address: its beginning, or all of it. */
export function toldApart<Person extends Named>(people: readonly Person[]): Person[] {
  const often = new Map<string, number>()
  const names = people.map(({ display_name: name, email }) => {
    const ways = name && email ? [name, `${name}（${email.split('@')[0]}）`, `${name}（${email}）`] : [name ?? '']
    for (const way of ways) often.set(way, (often.get(way) ?? 0) + 1)
    return ways
  })
  return people.map((person, i) => ({ ...person, display_name: names[i].find(way => often.get(way) === 1) ?? names[i].at(-1)! }))
}

/** A teacher's students, wherever they are listed. */
export const classList = <Person extends Named>(students: readonly Person[]): Person[] =>
  byPinyin(toldApart(students), ({ display_name }) => display_name)
