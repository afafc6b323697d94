import { globSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'vite'

const root = join(import.meta.dirname, '..')
const stamp = join(root, 'dist', '.built')

/** Builds the page and its bridge into dist/, unless nothing that they are made of has changed. */
export async function buildPage(): Promise<void> {
  const sources = globSync(['{renderer,bridge,shared}/**/*.*', 'vite*.config.ts', 'package-lock.json'], {
    cwd: root,
  })
  const state = sources
    .toSorted()
    .map((file) => `${file} ${statSync(join(root, file)).mtimeMs}`)
    .join('\n')
  if (readStamp() === state) return

  rmSync(stamp, { force: true })
  for (const config of ['vite.config.ts', 'vite.bridge.config.ts']) {
    await build({ configFile: join(root, config), logLevel: 'warn' })
  }
  writeFileSync(stamp, state)
}

function readStamp(): string | undefined {
  try {
    return readFileSync(stamp, 'utf8')
  } catch {
    return undefined
  }
}
