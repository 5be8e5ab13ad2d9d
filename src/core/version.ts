import { version } from '../../package.json'

/** The installed version, as people read it. */
export const currentVersionName = () => version

/** The same as a number that rises: 17.4.0 is 17,004,000. */
export const versionCodeOf = (name: string) => {
  const [a = 0, b = 0, c = 0] = (name.match(/\d+/g) ?? []).map(Number)
  return a * 1_000_000 + b * 1000 + c
}
