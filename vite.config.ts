import { defineConfig } from 'vite'

export default defineConfig({
  build: { target: 'es2023', sourcemap: true, assetsInlineLimit: 0, reportCompressedSize: false },
})
