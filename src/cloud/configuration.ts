import { textOf } from '../engine/loose.ts'
/** Where this deployment's services are and which legal texts apply. The page's configuration script sets it before anything else loads. */
export interface Configuration {
  /** Base address of the backend. */
  url?: string
  publishableKey?: string
  /** Older name of the publishable key. */
  anonKey?: string
  /** Where favourites, notes and reports go: the function `private-library` of the backend, unless it runs elsewhere. */
  privateLibraryUrl?: string
  /** Where requests to AI models go: the function `ai-gateway` of the backend, unless it runs elsewhere. */
  aiGatewayUrl?: string
  /** Where the dictionary for offline use lies: in the backend's storage, unless it is kept elsewhere. */
  searchPackUrl?: string
  /** Where the learner's own AI clients reach their word books, notes and articles: `https://…/mcp`. */
  remoteMcpUrl?: string
  /** Where releases for Android are told, in this order; the function `app-update` of the backend comes last unless it is named here. */
  updateSources?: string[]
  /** That function, where it runs elsewhere. */
  updateUrl?: string
  /** Where the application runs in a browser: here, unless this page lies in a host. */
  pwaUrl?: string
  legal?: Partial<Legal>
}

export interface Legal {
  operatorName: string
  contactEmail: string
  supabaseRegion: string
  termsVersion: string
  policyVersion: string
}

export const QUILLORA_SUPABASE: Configuration = (globalThis as { QUILLORA_SUPABASE?: Configuration }).QUILLORA_SUPABASE ?? {}

export const privateLibraryUrl = ({ url, privateLibraryUrl }: Configuration = QUILLORA_SUPABASE) =>
  (privateLibraryUrl ?? (url ? `${url.replace(/\/+$/, '')}/functions/v1/private-library` : '')).replace(/\/+$/, '')

export const searchPackUrl = ({ url, searchPackUrl }: Configuration = QUILLORA_SUPABASE) =>
  searchPackUrl || (url ? `${url.replace(/\/+$/, '')}/storage/v1/object/public/app-releases/search-packs/v2` : '')

const LEGAL_VERSION = '2027-01-02-r9'

/** The operator's details with what stands in for the missing ones. */
export function legalDetails({ legal = {} }: Configuration = QUILLORA_SUPABASE): Legal {
  return {
    operatorName: legal.operatorName || 'QARN',
    contactEmail: legal.contactEmail || 'contact@quillora.example',
    supabaseRegion: legal.supabaseRegion || '当前项目配置的境外区域，具体位置请联系运营者核实',
    termsVersion: legal.termsVersion || legal.policyVersion || LEGAL_VERSION,
    policyVersion: legal.policyVersion || LEGAL_VERSION,
  }
}

const LOOPBACK = /^(localhost|.+\.localhost|127(\.\d{1,3}){3}|\[::1\])$/

export const isThisMachine = (address: string) => URL.canParse(address) && LOOPBACK.test(new URL(address).hostname)

/**
 * Nobody on the way can read or change what goes there: HTTPS, or this machine. Credentials, query and fragment have no place in a
 * base address.
 */
export function isSecureAddress(address: unknown): boolean {
  const text = textOf(address)
  if (!URL.canParse(text)) return false
  const { protocol, hostname, username, password } = new URL(text)
  // What is appended to an address that ends with “?” would be its query.
  if (username || password || /[?#]/.test(text)) return false
  return protocol === 'https:' || (protocol === 'http:' && LOOPBACK.test(hostname))
}
