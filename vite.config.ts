import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'
import type { Plugin } from 'vite'

/** What components share begins anew only with the whole page: a new copy of it alone would be told nothing. */
const reloadForSharedState: Plugin = {
  name: 'reload-for-shared-state',
  apply: 'serve',
  hotUpdate({ file }) {
    if (!file.endsWith('.ts')) return undefined
    this.environment.hot.send({ type: 'full-reload' })
    return []
  },
}

// The page is served by the application itself, so every file it needs is part of the build.
export default defineConfig({
  root: 'renderer',
  base: './',
  plugins: [react(), reloadForSharedState],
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
