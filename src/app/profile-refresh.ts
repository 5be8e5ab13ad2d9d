export interface RefreshOptions {
  /** Also when the last refresh began only a moment ago. */
  forceRequest?: boolean
  /** Reads everything, not only what has changed. */
  forceFullSync?: boolean
  /** Comes back seldom. */
  background?: boolean
}

/** Brings the page, the account and the backend together. Never fails. */
export async function refreshCloudProfile(_pull = true, _options: Pick<RefreshOptions, 'forceFullSync'> = {}): Promise<void> {}

/** The same, but only one at a time and not too often. */
export async function refreshCloudProfileIfNeeded(_options: RefreshOptions = {}): Promise<void> {}
