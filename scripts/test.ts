import { spawnSync } from 'node:child_process'
import { ensureBrowser } from './browser.ts'
import { buildPage } from './build.ts'

const steps = [
  ['types', 'tsc', '--noEmit'],
  ['types of the page', 'tsc', '--noEmit', '-p', 'renderer'],
  ['linter', 'oxlint', '--quiet'],
  ['format', 'oxfmt', '--check', '.'],
  ['unit tests', 'vitest', 'run', '--project', 'unit'],
  ['end-to-end tests', 'vitest', 'run', '--project', 'e2e'],
] as const

ensureBrowser()
await buildPage()

for (const [name, command, ...args] of steps) {
  console.log(`\n${name}`)
  const start = performance.now()
  const { status } = spawnSync(command, args, { stdio: 'inherit' })
  if (status !== 0) {
    console.error(`\nfailed: ${name}`)
    process.exit(1)
  }
  console.log(`${name}: ${((performance.now() - start) / 1000).toFixed(1)} s`)
}
