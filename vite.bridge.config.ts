import { defineConfig } from 'vite'

// The bridge runs before the page's own code, where nothing can be imported: it is one file.
export default defineConfig({
  build: {
    outDir: 'dist',
    emptyOutDir: false,
    copyPublicDir: false,
    target: 'chrome140',
    minify: false,
    lib: {
      entry: 'bridge/main.ts',
      formats: ['iife'],
      name: 'orlendBridge',
      fileName: () => 'bridge.js',
    },
  },
})
