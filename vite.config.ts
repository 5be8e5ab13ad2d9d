import { defineConfig } from 'vite'
import buildContent from './content/build.ts'

await buildContent()

export default defineConfig({
  build: { target: 'es2023', sourcemap: true, assetsInlineLimit: 0, reportCompressedSize: false },
  plugins: [
    {
      // What is seen first is the first page in its theme, not an empty one in the default colours.
      name: 'first-paint',
      transformIndexHtml: {
        order: 'post',
        handler: page => page.replaceAll('<script type="module"', '<script type="module" blocking="render"'),
      },
    },
  ],
})
