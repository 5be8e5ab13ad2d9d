import { defineConfig, type Rolldown } from 'vite'
import buildContent from './content/scripts/build.ts'
import { offlineShell, WORKER } from './src/platform/shell-build.ts'

const roomOf = ({ facadeModuleId }: { facadeModuleId: string | null }) => facadeModuleId?.match(/\/src\/(?:\w+\/)*(\w+)\/room\.ts$/)?.[1]

/** The files that each room needs besides those that the page loads at once with `entry`. */
function filesOfRooms(bundle: Rolldown.OutputBundle, entry: Rolldown.OutputChunk, base: string) {
  const chunks = Object.values(bundle).filter(file => file.type === 'chunk')
  const behind = (chunk: Rolldown.OutputChunk, found = new Set<Rolldown.OutputChunk>()) => {
    if (found.has(chunk)) return found
    found.add(chunk)
    for (const name of chunk.imports) {
      const imported = chunks.find(({ fileName }) => fileName === name)
      if (imported) behind(imported, found)
    }
    return found
  }
  const first = behind(entry)
  const rooms = chunks.flatMap(chunk => {
    const room = roomOf(chunk)
    if (!room) return []
    const own = [...behind(chunk)].filter(needed => !first.has(needed))
    const files = own.flatMap(({ fileName, viteMetadata }) => [fileName, ...(viteMetadata?.importedCss ?? [])])
    return [[room, [...new Set(files)].map(file => base + file)] as const]
  })
  return Object.fromEntries(rooms)
}

let base = '/'

export default defineConfig({
  build: {
    target: 'es2023',
    cssTarget: ['chrome99', 'safari16.4', 'firefox105'],
    sourcemap: true,
    assetsInlineLimit: 0,
    reportCompressedSize: false,
    // The media service's client is one piece; only a class loads it.
    chunkSizeWarningLimit: 700,
    rolldownOptions: {
      // The second shows the answers of a dictation paper to whoever has scanned its code.
      input: ['index.html', 'answers.html', 'src/platform/service-worker.ts'],
      output: {
        entryFileNames: ({ name }) => (WORKER.startsWith(name) ? WORKER : 'assets/[name]-[hash].js'),
        // Many servers don't know what .mjs is, and browsers run no script without its type.
        assetFileNames: ({ names }) => `assets/[name]-[hash]${names[0]?.endsWith('.mjs') ? '.js' : '[extname]'}`,
        chunkFileNames: chunk => `assets/${roomOf(chunk) ?? '[name]'}-[hash].js`,
      },
    },
  },
  plugins: [
    // The page ships with content that is made first.
    { name: 'content', apply: 'build', configResolved: () => buildContent() },
    offlineShell(),
    {
      // What is seen first is the first page in its theme, not an empty one in the default colours.
      name: 'first-paint',
      transformIndexHtml: {
        order: 'post',
        handler: page => page.replaceAll('<script type="module"', '<script type="module" blocking="render"'),
      },
    },
    {
      // The page fetches a room's files before it imports them.
      name: 'room-files',
      configResolved(config) {
        base = config.base
      },
      transformIndexHtml: {
        order: 'post',
        handler: (_, { bundle, chunk, path }) => {
          if (!bundle || !chunk || path !== '/index.html') return []
          const children = JSON.stringify(filesOfRooms(bundle, chunk, base))
          return [{ tag: 'script', attrs: { type: 'application/json', id: 'roomFiles' }, children, injectTo: 'head' }]
        },
      },
    },
  ],
})
