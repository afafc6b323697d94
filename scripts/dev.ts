import { join } from 'node:path'
import { createServer } from 'vite'

// As `npm start` does it, but the page comes from a server that hands each saved change to the open window.
const server = await createServer({ configFile: join(import.meta.dirname, '..', 'vite.config.ts') })
await server.listen()
process.env.ORLEND_RENDERER_URL = server.resolvedUrls!.local[0]!
await import('./start.ts')
