import { spawnSync } from 'node:child_process'
import { globSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Benchmark } from '../test/benchmark.ts'
import { hasPast, startsWithYear } from '../test/harness/past.ts'
import { ensureBrowser } from './browser.ts'
import { NODE_OPTIONS } from './node-options.ts'
import { ensureSshServer } from './ssh-server.ts'

// With words on the command line only the benchmarks run whose file or name holds one of them. Each file gets a process
// of its own, as the application does: what one benchmark leaves in memory would slow the next one. Those that open the
// database of an installation run again in one with a year of work, within the same limits.
const root = join(import.meta.dirname, '..')
const [first = '', ...rest] = process.argv.slice(2)

if (first.startsWith('--file=')) {
  const file = first.slice('--file='.length)
  const met = await measure(file, rest)
  const metWithYear = startsWithYear() || !hasPast() || run(file, rest, { ORLEND_BENCH_PAST: 'year' })
  process.exit(met && metWithYear ? 0 : 1)
}

ensureBrowser()
ensureSshServer()
// What builds the page would take room in each process that measures.
const { buildPage } = await import('./build.ts')
await buildPage()

const folder = mkdtempSync(join(tmpdir(), 'orlend-bench-'))
const env = { ORLEND_BENCH_YEAR: join(folder, 'year.db') }
const files = globSync('{shared,main,renderer,platform,test}/**/*.bench.ts', { cwd: root }).toSorted()
const failed = files.filter((file) => !run(file, process.argv.slice(2), env))
rmSync(folder, { recursive: true })
process.exit(failed.length > 0 ? 1 : 0)

function run(file: string, words: readonly string[], env: Readonly<Record<string, string>>): boolean {
  const args = [...NODE_OPTIONS, import.meta.filename, `--file=${file}`, ...words]
  const options = { cwd: root, stdio: 'inherit', env: { ...process.env, ...env } } as const
  return spawnSync(process.execPath, args, options).status === 0
}

async function measure(file: string, words: readonly string[]): Promise<boolean> {
  const { default: benchmarks } = (await import(join(root, file))) as { default: readonly Benchmark[] }
  let met = true
  for (const { name, limit, notAfterYear, measure } of benchmarks) {
    if (words.length > 0 && !words.some((word) => file.includes(word) || name.includes(word))) continue
    if (startsWithYear() && notAfterYear) {
      console.log(`       after a year: ${name}: ${notAfterYear}  [${file}]`)
      continue
    }
    const { ours, yardstick, unit } = await measure()
    const ratio = ours / yardstick
    const ok = ratio <= limit
    met &&= ok
    const figures = `${readable(ours)} ${unit} against ${readable(yardstick)} ${unit}`
    const title = startsWithYear() ? `after a year: ${name}` : name
    console.log(
      `${ok ? 'ok    ' : 'MISSED'} ${ratio.toFixed(2)}x (limit ${limit}x)  ${title}: ${figures}  [${file}]`,
    )
  }
  return met
}

function readable(value: number): string {
  return value >= 100 ? String(Math.round(value)) : value.toPrecision(3)
}
