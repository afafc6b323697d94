import { spawnSync } from 'node:child_process'
import { globSync } from 'node:fs'
import { join } from 'node:path'
import type { Benchmark } from '../test/benchmark.ts'
import { NODE_OPTIONS } from './node-options.ts'

// With words on the command line only the benchmarks run whose file or name holds one of them. Each file gets a process
// of its own, as the application does: what one benchmark leaves in memory would slow the next one.
const root = join(import.meta.dirname, '..')
const [first = '', ...rest] = process.argv.slice(2)

if (first.startsWith('--file=')) process.exit((await measure(first.slice('--file='.length), rest)) ? 0 : 1)

const files = globSync('{shared,main,renderer,platform,test}/**/*.bench.ts', { cwd: root }).toSorted()
const failed = files.filter((file) => {
  const args = [...NODE_OPTIONS, import.meta.filename, `--file=${file}`, ...process.argv.slice(2)]
  return spawnSync(process.execPath, args, { cwd: root, stdio: 'inherit' }).status !== 0
})
process.exit(failed.length > 0 ? 1 : 0)

async function measure(file: string, words: readonly string[]): Promise<boolean> {
  const { default: benchmarks } = (await import(join(root, file))) as { default: readonly Benchmark[] }
  let met = true
  for (const { name, limit, measure } of benchmarks) {
    if (words.length > 0 && !words.some((word) => file.includes(word) || name.includes(word))) continue
    const { ours, yardstick, unit } = await measure()
    const ratio = ours / yardstick
    const ok = ratio <= limit
    met &&= ok
    const figures = `${readable(ours)} ${unit} against ${readable(yardstick)} ${unit}`
    console.log(
      `${ok ? 'ok    ' : 'MISSED'} ${ratio.toFixed(2)}x (limit ${limit}x)  ${name}: ${figures}  [${file}]`,
    )
  }
  return met
}

function readable(value: number): string {
  return value >= 100 ? String(Math.round(value)) : value.toPrecision(3)
}
