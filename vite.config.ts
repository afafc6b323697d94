import react from '@vitejs/plugin-react'
import { defineConfig, transformWithOxc } from 'vite'
import type { Plugin } from 'vite'

/** What components share begins anew only with the whole page: a new copy of it alone would be told nothing. */
const reloadForSharedState: Plugin = {
  name: 'reload-for-shared-state',
  apply: 'serve',
  configureServer({ environments: { client } }) {
    // A component that is not alone in its file takes those along that use it, and what they share.
    client.hot.on('vite:invalidate', () => client.hot.send({ type: 'full-reload' }))
  },
  async hotUpdate({ file, modules, read }) {
    if (!file.endsWith('.ts') || modules.length === 0) return undefined
    try {
      await transformWithOxc(await read(), file)
      this.environment.hot.send({ type: 'full-reload' })
    } catch (error) {
      // The page stays, and says it: without this file it would come up empty.
      const { message } = error as Error
      this.environment.hot.send({ type: 'error', err: { message, stack: '', id: file } })
    }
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
      // The browser reads several scripts at the same time, and each as long as it is.
      output: {
        codeSplitting: {
          groups: [
            { name: 'react', test: /node_modules\/(react|react-dom|scheduler)\//, tags: ['$initial'] },
            // Their styles stay with ours, which they follow in the cascade.
            { name: 'libraries', test: /node_modules\/.*\.m?js$/, tags: ['$initial'] },
            { name: 'page', tags: ['$initial'] },
          ],
        },
      },
      // React's compiler marks its own files; that has no meaning for a bundle.
      onLog: (level, log, report) => log.code !== 'MODULE_LEVEL_DIRECTIVE' && report(level, log),
    },
  },
})
