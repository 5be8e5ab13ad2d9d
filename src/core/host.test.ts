/*
 * Stubs the hosts as globals, which works after the import because `host.ts` looks them up at each
 * call. The desktop version is different: it stays in a module variable that `unstubAllGlobals`
 * doesn't reset and that goes before a phone's answers, so the test that reads it has to come
 * last.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { version } from '../../package.json'
import {
  type AndroidHost,
  canCheckAppUpdates,
  currentVersionCode,
  currentVersionName,
  type DesktopHost,
  isAndroidClient,
  isDesktopClient,
  nativeDiagnostics,
  readDesktopVersion,
  versionCodeOf,
} from './host.ts'

afterEach(() => {
  vi.unstubAllGlobals()
})

const broken = () => {
  throw new Error('桥已断开')
}
const phone: AndroidHost = { platform: () => 'android', currentVersionName: () => '17.5.1', currentVersionCode: () => 115 }

// The expected values are Android client, update check, version name and version code. A member
// that is missing or throws counts as no answer: the name then comes from the package, and the
// code is worked out from that name.
test.each<[string, AndroidHost | undefined, [boolean, boolean, string, number]]>([
  ['a browser', undefined, [false, false, version, versionCodeOf(version)]],
  ['a phone', phone, [true, true, '17.5.1', 115]],
  ['a phone with a debug build', { ...phone, isDebugBuild: () => true }, [true, false, '17.5.1', 115]],
  ['a host without a version', { platform: () => 'android' }, [true, true, version, versionCodeOf(version)]],
  ['a host that fails', { platform: broken, currentVersionName: broken }, [false, false, version, versionCodeOf(version)]],
])('tells %s', (_, host, expected) => {
  vi.stubGlobal('QuilloraAndroid', host)
  expect([isAndroidClient(), canCheckAppUpdates(), currentVersionName(), currentVersionCode()]).toEqual(expected)
})

test('reads what a phone tells about itself, or why it cannot', () => {
  // Without an argument the member is undefined, which is read as `{}` just like an empty string.
  const read = (notificationDiagnostics?: () => string) => {
    vi.stubGlobal('QuilloraAndroid', { notificationDiagnostics })
    return nativeDiagnostics('notificationDiagnostics')
  }
  expect(read()).toEqual({})
  expect(read(() => '')).toEqual({})
  expect(read(() => '{"importance":3}')).toEqual({ importance: 3 })
  expect(read(broken)).toEqual({ error: '桥已断开' })
})

test('knows the desktop application and its version', async () => {
  const host: DesktopHost = { version: async () => ' 18.0.2 ', updater: { check: async () => null } }
  vi.stubGlobal('QuilloraDesktop', host)
  expect([isDesktopClient(), canCheckAppUpdates()]).toEqual([true, true])
  expect(await readDesktopVersion()).toBe(true)
  // The spaces are trimmed, and 18 × 1,000,000 + 0 × 1000 + 2 gives the code.
  expect([currentVersionName(), currentVersionCode()]).toEqual(['18.0.2', 18_000_002])
})
