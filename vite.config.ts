import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

// The page is served by the application itself, so every file it needs is part of the build.
export default defineConfig({
  root: 'renderer',
  base: './',
  plugins: [react()],
  build: {
    outDir: '../dist/renderer',
    emptyOutDir: true,
    target: 'chrome140',
    chunkSizeWarningLimit: 4000,
    rollupOptions: {
      // React's compiler marks its own files; that has no meaning for a bundle.
      onLog: (level, log, report) => log.code !== 'MODULE_LEVEL_DIRECTIVE' && report(level, log),
    },
  },
})
