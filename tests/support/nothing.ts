import { expect } from 'vitest'

/** A record without entries, for `toMatchObject`: there `{}` fits any. */
export const NOTHING = expect.toSatisfy((value: object) => Object.keys(value).length === 0, 'has no entries')
