/** The application's own files, as the build wrote them: each path below the page's folder with the digest of its bytes. */
export interface Shell {
  /** Another one for every build. */
  build: string
  files: Record<string, string>
}

/** Differs between deployments of one build, and changes without a new one. */
export const CONFIGURATION = 'configuration.js'
/** Data that may be replaced on the server without a new build. */
const RENEWED = new Set([
  'Quillora_knowledge_class.json',
  'Quillora_word_relations.json',
  'Quillora_grammar_content.json',
  'Quillora_grammar_catalog_v3_strict.json',
  'Quillora_grammar_questions_v3_strict.jsonl',
])

const BACKEND = /\/(api|auth|oauth|rest|rpc|graphql|realtime|storage|functions|dictation|dictation-answer)(\/|$)/i
const SECRETS = ['authorization', 'apikey', 'x-api-key']

/** An address at which the application itself opens. */
export const isApplication = (path: string) => path === 'index.html' || !path.includes('.')

/** `page`: a document. `renewed`: what the server has now, where it answers. `kept`: the copy on the device. */
export interface Answer {
  kind: 'page' | 'renewed' | 'kept'
  path: string
}

/** Which file answers a request of a page, if it is one of ours; everything else goes its usual way. `scope` is the page's folder. */
export function answerFor({ method, mode, url, headers }: Request, scope: string, { files }: Shell): Answer | null {
  const { origin, pathname, search, username, password } = new URL(url)
  if (method !== 'GET' || !(origin + pathname).startsWith(scope) || search || username || password) return null
  if (BACKEND.test(pathname) || SECRETS.some(name => headers.has(name))) return null

  const path = (origin + pathname).slice(scope.length)
  if (mode === 'navigate') {
    // Some hosts leave ".html" out of addresses.
    const document = [path, `${path}.html`].find(name => name.endsWith('.html') && name in files)
    if (document) return { kind: 'page', path: document }
    return isApplication(path) ? { kind: 'page', path: 'index.html' } : null
  }
  if (path === CONFIGURATION || RENEWED.has(path)) return { kind: 'renewed', path }
  // A page that was opened before an update asks for files of its own build.
  return path in files || path.startsWith('assets/') ? { kind: 'kept', path } : null
}
