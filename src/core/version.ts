import { version } from '../../package.json'

/** The installed version, as people read it. */
export const currentVersionName = () => version
