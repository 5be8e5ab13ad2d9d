/** Sets fields of a record that stands elsewhere. Unlike `Object.assign`, a misspelt field or a value of another type doesn't compile. */
export const change = <T extends object>(target: T, changes: NoInfer<Partial<T>>): T => Object.assign(target, changes)
