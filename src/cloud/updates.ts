import { type Configuration, isSecureAddress, QUILLORA_SUPABASE } from './configuration.ts'
import { AppError } from './errors.ts'

/** A release of the application for Android. */
export interface UpdateRelease {
  versionCode: number
  versionName: string
  downloadUrl: string
  /** The main one is among them. */
  downloadUrls: string[]
  /** Of the package, which the host checks before it installs it. */
  sha256: string
  bytes: number
  title?: string
  notes?: string[]
  mandatory?: boolean
  publishedAt?: string
}

export interface ReleaseDownload {
  versionName: string
  downloadUrl: string
}

const MOST_FEEDS = 4
const MOST_ADDRESSES = 5
const FEED_TIMEOUT_MS = 4000

const updateFunction = ({ url }: Configuration) => `${String(url ?? '').replace(/\/+$/, '')}/functions/v1/app-update`

/** Without a session, and past every copy. */
const read = (address: string, signal?: AbortSignal) => fetch(address, { cache: 'no-store', credentials: 'omit', signal })

/** The newest release for Android by the first feed that tells one; null when the backend offers none. */
export async function checkUpdate(configuration: Configuration = QUILLORA_SUPABASE): Promise<UpdateRelease | null> {
  const own = configuration.updateUrl || `${updateFunction(configuration)}?platform=android`
  const feeds = [...new Set([...(configuration.updateSources ?? []), own])].filter(Boolean).slice(0, MOST_FEEDS)
  for (const feed of feeds) {
    try {
      const answer = await read(feed, AbortSignal.timeout(FEED_TIMEOUT_MS))
      const { release } = answer.ok ? await answer.json() : {}
      if (feed === own && release === null) return null
      if (isRelease(release, feed === own)) return completed(release)
    } catch {
      // The next one may answer.
    }
  }
  throw new AppError('无法连接更新服务，请检查网络后重试')
}

/** A query may choose the file. */
const isDownload = (address: unknown) =>
  typeof address === 'string' && !address.includes('#') && isSecureAddress(address.replace(/\?.*/s, ''))
const isText = (value: unknown) => typeof value === 'string'
const isCount = (value: unknown) => Number.isSafeInteger(value) && Number(value) > 0

/** Nothing is installed that can't be checked. The backend's own feed may leave out what is only shown. */
function isRelease(value: unknown, own: boolean): value is UpdateRelease {
  const release = (value ?? {}) as Record<string, unknown>
  const { versionName, downloadUrl, downloadUrls = [downloadUrl], notes } = release
  return (
    isCount(release.versionCode) &&
    isText(versionName) &&
    (versionName as string).trim() !== '' &&
    isDownload(downloadUrl) &&
    Array.isArray(downloadUrls) &&
    downloadUrls.length > 0 &&
    downloadUrls.every(isDownload) &&
    new Set([...downloadUrls, downloadUrl]).size <= MOST_ADDRESSES &&
    /^[0-9a-f]{64}$/i.test(String(release.sha256)) &&
    isCount(Number(release.bytes)) &&
    (own ||
      (isText(release.title) &&
        Array.isArray(notes) &&
        notes.every(isText) &&
        typeof release.mandatory === 'boolean' &&
        !Number.isNaN(Date.parse(String(release.publishedAt)))))
  )
}

const completed = (release: UpdateRelease): UpdateRelease => ({
  ...release,
  downloadUrls: [...new Set([...(release.downloadUrls ?? []), release.downloadUrl])],
  sha256: release.sha256.toLowerCase(),
  bytes: Number(release.bytes),
})

/** Where to get a package for another device; null when there is none. */
export async function getReleaseDownload(platform: 'android' | 'windows'): Promise<ReleaseDownload | null> {
  if (platform === 'android') return checkUpdate()
  const answer = await read(`${updateFunction(QUILLORA_SUPABASE)}?platform=windows&target=windows-x86_64`)
  const { version, url, error } = (await answer.json().catch(() => null)) ?? {}
  if (!answer.ok) throw new AppError(error || '暂时无法读取下载地址')
  return isDownload(url) ? { versionName: String(version ?? ''), downloadUrl: url } : null
}
