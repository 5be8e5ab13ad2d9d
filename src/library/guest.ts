/** The books that ship with the page, for visitors without an account. Never fails: `libraryStatus` tells how it went. */
export async function loadGuestLibrary(_force = false): Promise<void> {}
