/*
 * Turns what the desktop host's updater reports into the release that the update sheet takes, or
 * gives null when there is no host, no updater or nothing found.
 */
import { type DesktopUpdate, desktop, noteDesktopVersion, versionCodeOf } from '../core/host.ts'
import type { Release } from './update-sheet.ts'

const lines = (notes: unknown) =>
  Array.isArray(notes)
    ? notes.map(String)
    : String(notes ?? '')
        .split(/\r?\n/)
        .map(line => line.trim())
        .filter(Boolean)

/** What the desktop host's updater has found, with what its publisher says about it. */
export function desktopReleaseFromUpdate(native: DesktopUpdate): Release {
  const { version, notes, title, mandatory, versionCode, version_code } = native.rawJson ?? {}
  noteDesktopVersion(native.currentVersion)
  const versionName = String(native.version || version || '').trim()
  // With neither field this is NaN, which fails the `> 0` test below just as 0 does, so the code
  // is then worked out from the version name.
  const code = Number(versionCode ?? version_code)
  return {
    versionCode: code > 0 ? code : versionCodeOf(versionName),
    versionName,
    title: String(title || '词屿桌面版更新'),
    notes: lines(native.body || notes),
    mandatory: mandatory === true,
    native,
  }
}

export async function findDesktopUpdate(): Promise<Release | null> {
  const update = await desktop()?.updater?.check?.()
  return update ? desktopReleaseFromUpdate(update) : null
}
