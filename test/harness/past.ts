import { execFileSync } from 'node:child_process'
import { copyFileSync, existsSync, mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'

let opened = false

/** Whether this process has opened the database of an installation. */
export const hasPast = (): boolean => opened

/** The benchmarks run twice: in new installations, and in those with a year of work behind them. */
export const startsWithYear = (): boolean => process.env.ORLEND_BENCH_PAST === 'year'

/** Called before an installation opens its database. */
export function givePast(databasePath: string): void {
  opened = true
  if (startsWithYear() && !existsSync(databasePath)) giveYear(databasePath)
}

/** It is made once in a run of the benchmarks, which takes a while; for a single one in its place. */
export function giveYear(databasePath: string): void {
  const year = process.env.ORLEND_BENCH_YEAR ?? databasePath
  mkdirSync(dirname(databasePath), { recursive: true, mode: 0o700 })
  if (!existsSync(year)) {
    const env = { ...process.env, ORLEND_BENCH_PAST: '' }
    execFileSync(process.execPath, [join(import.meta.dirname, 'year.ts'), year], { env, stdio: 'inherit' })
  }
  if (year !== databasePath) copyFileSync(year, databasePath)
}
