import { globSync } from 'node:fs'
import { join, relative } from 'node:path'
import type { Benchmark } from '../test/benchmark.ts'

// With words on the command line only the benchmarks run whose file or name holds one of them.
const root = join(import.meta.dirname, '..')
const wanted = process.argv.slice(2)
let missed = 0

for (const file of globSync('{shared,main,renderer,platform,test}/**/*.bench.ts', { cwd: root }).toSorted()) {
  const { default: benchmarks } = (await import(join(root, file))) as { default: readonly Benchmark[] }
  for (const { name, limit, measure } of benchmarks) {
    if (wanted.length > 0 && !wanted.some((word) => file.includes(word) || name.includes(word))) continue
    const { ours, yardstick, unit } = await measure()
    const ratio = ours / yardstick
    const ok = ratio <= limit
    if (!ok) missed++
    const figures = `${ours.toPrecision(3)} ${unit} against ${yardstick.toPrecision(3)} ${unit}`
    console.log(
      `${ok ? 'ok    ' : 'MISSED'} ${ratio.toFixed(2)}x (limit ${limit}x)  ${name}: ${figures}  [${relative('.', file)}]`,
    )
  }
}
process.exit(missed > 0 ? 1 : 0)
