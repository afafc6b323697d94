import type { Benchmark } from '../test/benchmark.ts'
import { ORIGIN, startDesktop } from './testing/desktop.ts'
import { unwatchedPage } from './testing/unwatched-page.ts'

const STRETCHES = 8

declare const desktop: { invoke(channel: string, text: string): Promise<unknown> }

/**
 * The median of a call that brings back its own argument, measured in the page. A fixed budget cannot know what
 * else the machine is doing, so the quietest of several stretches counts.
 */
async function timeOfEcho(length: number, rounds: number): Promise<number> {
  const { platform, pages, open, end } = startDesktop()
  try {
    platform.channels.handle('echo', (_, text) => text)
    pages.echo = 'echo'
    await open().loadUrl(`${ORIGIN}/echo`)
    const page = await unwatchedPage(platform.app.userDataPath, '/echo')
    const medians = await page.evaluate(measureEcho, length, rounds, STRETCHES)
    page.close()
    return Math.min(...medians)
  } finally {
    await end()
  }
}

/** Runs in the page. */
async function measureEcho(length: number, rounds: number, stretches: number): Promise<number[]> {
  const text = 'x'.repeat(length)
  const medians: number[] = []
  for (let stretch = 0; stretch < stretches; stretch++) {
    const times: number[] = []
    for (let round = 0; round < rounds; round++) {
      const start = performance.now()
      const back = await desktop.invoke('echo', text)
      times.push(performance.now() - start)
      if (back !== text) throw new Error('something else came back')
    }
    medians.push(times.toSorted((a, b) => a - b)[rounds >> 1]!)
  }
  return medians
}

export default [
  {
    name: 'a call from the page to the main process and back',
    limit: 1,
    measure: async () => ({ ours: await timeOfEcho(5, 101), yardstick: 1, unit: 'ms' }),
  },
  {
    name: '1 MiB of text from the page to the main process and back',
    limit: 1,
    measure: async () => ({ ours: await timeOfEcho(2 ** 20, 7), yardstick: 100, unit: 'ms' }),
  },
] satisfies Benchmark[]
