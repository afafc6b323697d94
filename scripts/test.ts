import { spawnSync } from 'node:child_process'
import { ensureBrowser } from './browser.ts'
import { buildPage } from './build.ts'
import { ensureSshServer } from './ssh-server.ts'

type Step = readonly [name: string, command: string, ...args: string[]]

const everything: readonly Step[] = [
  ['types', 'tsc', '--noEmit'],
  ['types of the page', 'tsc', '--noEmit', '-p', 'renderer'],
  ['linter', 'oxlint', '--quiet'],
  ['format', 'oxfmt', '--check', '.'],
  ['unit tests', 'vitest', 'run', '--project', 'unit'],
  ['end-to-end tests', 'vitest', 'run', '--project', 'e2e'],
]
/** With words on the command line only the tests run whose path holds one of them. */
const words = process.argv.slice(2)
const steps: readonly Step[] = words.length > 0 ? [['tests', 'vitest', 'run', ...words]] : everything

ensureBrowser()
ensureSshServer()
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
