const STORE = 'keys'

const done = <T>(request: IDBRequest<T>) =>
  new Promise<T>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })

/** This browser's key for secrets: scripts can use it, but nobody can read it. The first page that needs it makes it. */
async function deviceKey(): Promise<CryptoKey> {
  const fresh = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt'])
  const opening = indexedDB.open('quillora_keys', 1)
  opening.onupgradeneeded = () => opening.result.createObjectStore(STORE)
  const database = await done(opening)
  try {
    const store = database.transaction(STORE, 'readwrite').objectStore(STORE)
    const stored: CryptoKey | undefined = await done(store.get('device'))
    if (!stored) await done(store.put(fresh, 'device'))
    return stored ?? fresh
  } finally {
    database.close()
  }
}

const algorithm = (iv: Uint8Array<ArrayBuffer>, owner: string) => ({ name: 'AES-GCM', iv, additionalData: new TextEncoder().encode(owner) })

/** The text in a form that only this browser can open, and only for the same owner. */
export async function seal(text: string, owner: string): Promise<string> {
  const iv = crypto.getRandomValues(new Uint8Array(12))
  const sealed = await crypto.subtle.encrypt(algorithm(iv, owner), await deviceKey(), new TextEncoder().encode(text))
  return btoa(String.fromCharCode(...iv, ...new Uint8Array(sealed)))
}

/** The text, or empty text when this browser can't open it any more. */
export async function unseal(sealed: string, owner: string): Promise<string> {
  try {
    const bytes = Uint8Array.from(atob(sealed), sign => sign.charCodeAt(0))
    const text = await crypto.subtle.decrypt(algorithm(bytes.slice(0, 12), owner), await deviceKey(), bytes.slice(12))
    return new TextDecoder().decode(text)
  } catch {
    return ''
  }
}
