/*
 * Starts a real Vite server with the project's configuration on a temporary folder and listens on
 * its update socket as a page would. The test then saves changes and checks which messages the
 * page is told.
 */
import { mkdtempSync, realpathSync, writeFileSync } from 'node:fs'
import { once } from 'node:events'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createServer } from 'vite'

test('what the page shares begins anew with the page, unless what was saved cannot be read', async () => {
  // The temporary folder can be a symbolic link, while file watching and module paths go by the
  // real one.
  const root = mkdtempSync(join(realpathSync(tmpdir()), 'dev-'))
  const save = (text: string) => writeFileSync(join(root, 'state.ts'), text)
  save('export const open = 1')
  const configFile = join(import.meta.dirname, '..', 'vite.config.ts')
  const server = await createServer({ configFile, root, cacheDir: join(root, 'cache'), logLevel: 'silent' })
  onTestFinished(() => server.close())
  await server.listen()
  const [address] = server.resolvedUrls!.local
  const page = new WebSocket(`${address}?token=${server.config.webSocketToken}`, 'vite-hmr')
  const told: string[] = []
  page.addEventListener('message', ({ data }) => told.push(JSON.parse(data).type))
  await once(page, 'open')
  // The server follows a module for the page only once it has been requested.
  await fetch(`${address}state.ts`)

  // A component with other things in its file cannot be exchanged alone.
  page.send(JSON.stringify({ type: 'custom', event: 'vite:invalidate', data: { path: '/card.tsx' } }))
  await expect.poll(() => told).toEqual(['connected', 'full-reload'])

  // Each poll saves the text again, every 200 ms, until the wanted answer arrives.
  const answered = (text: string, answer: string) => {
    told.length = 0
    // What follows another change too soon is overlooked.
    return expect.poll(() => (save(text), told), { interval: 200 }).toContain(answer)
  }
  // Unfinished code brings an error and the next good save a reload.
  await answered('export const open =', 'error')
  await answered('export const open = 2', 'full-reload')
})
