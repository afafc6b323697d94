/*
 * Fills dist/, but only when its sources have changed. buildPage lists the path and modification
 * time of each source and compares the list with the stamp of the last complete build. On a
 * difference both Vite builds run, then the programs, and last the new stamp is written.
 */
import { globSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'vite'
import { buildPrograms } from './programs.ts'
import { lastChange, versionOf } from './version.ts'

const root = join(import.meta.dirname, '..')
const stamp = join(root, 'dist', '.built')

/** Builds the page, its bridge and the programs of cli/ into dist/, unless nothing that they are made of has changed. */
export async function buildPage(): Promise<void> {
  mkdirSync(join(root, 'dist'), { recursive: true })
  // Written before the comparison, so the version is current even when nothing is built.
  writeFileSync(join(root, 'dist', 'version'), versionOf(lastChange(root)))
  const sources = globSync(
    ['{renderer,bridge,shared,cli}/**/*.*', 'vite*.config.ts', 'scripts/programs.ts', 'package-lock.json'],
    { cwd: root },
  )
  // Sorted, so that only real changes count. An added or removed file alters the list too.
  const state = sources
    .toSorted()
    .map((file) => `${file} ${statSync(join(root, file)).mtimeMs}`)
    .join('\n')
  if (readStamp() === state) return

  // The stamp goes first and returns last: a build that fails leaves none, and the next call
  // builds again.
  rmSync(stamp, { force: true })
  for (const config of ['vite.config.ts', 'vite.bridge.config.ts']) {
    await build({ configFile: join(root, config), logLevel: 'warn' })
  }
  await buildPrograms(join(root, 'dist'), join(root, 'node_modules', '.bin', 'node'))
  writeFileSync(stamp, state)
}

function readStamp(): string | undefined {
  try {
    return readFileSync(stamp, 'utf8')
  } catch {
    return undefined
  }
}
