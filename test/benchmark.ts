/** A file named `*.bench.ts` exports a list of these by default; `npm run bench` runs them all. */
export interface Benchmark {
  readonly name: string
  /** The result may be at most this many times the yardstick. */
  readonly limit: number
  /** Both numbers come from the same run. A fixed budget is its own yardstick, with a limit of 1. */
  readonly measure: () => Promise<Measurement>
  /** Why it is not measured again in an installation with a year of work. */
  readonly notAfterYear?: string
}

export interface Measurement {
  readonly ours: number
  readonly yardstick: number
  readonly unit: string
}

export function median(values: readonly number[]): number {
  const sorted = values.toSorted((a, b) => a - b)
  const middle = sorted.length >> 1
  return sorted.length % 2 === 1 ? sorted[middle]! : (sorted[middle - 1]! + sorted[middle]!) / 2
}

/** The median time of one call in milliseconds, after a warm-up. */
export async function timeOf(run: () => unknown, rounds = 200): Promise<number> {
  for (let round = 0; round < Math.ceil(rounds / 10); round++) await run()
  const times: number[] = []
  for (let round = 0; round < rounds; round++) {
    const start = performance.now()
    await run()
    times.push(performance.now() - start)
  }
  return median(times)
}
