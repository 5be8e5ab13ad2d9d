import type { ContentKind } from '../core/state.ts'

export interface LoadOptions {
  /** Ask the backend, however young the device's copy is. */
  refresh?: boolean
  /** Resolve only after the backend has answered. */
  waitForRefresh?: boolean
}

/** Loads the chosen book: the device's copy at once, a newer one behind it. Fails only when no usable book is left. */
export async function loadLibrary(_force = false, _options: LoadOptions = {}): Promise<void> {}

/** Makes a published book the one in study and opens it for browsing. */
export async function selectStudyBook(_kind: ContentKind, _code: string): Promise<void> {}
