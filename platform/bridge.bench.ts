import type { Benchmark } from '../test/benchmark.ts'
import { ORIGIN, startDesktop } from './testing/desktop.ts'

/** The median of a call that brings back its own argument, measured in the page. */
async function timeOfEcho(argument: string, rounds: number): Promise<number> {
  const desktop = startDesktop()
  try {
    desktop.platform.channels.handle('echo', (_, text) => text)
    desktop.pages.echo = 'echo'
    await desktop.open().loadUrl(`${ORIGIN}/echo`)
    const page = await desktop.userAt('/echo')
    const times = await page.evaluate<number[]>(`(async () => {
      const text = ${argument}
      const times = []
      for (let round = 0; round < ${rounds}; round++) {
        const start = performance.now()
        const back = await desktop.invoke('echo', text)
        times.push(performance.now() - start)
        if (back !== text) throw new Error('something else came back')
      }
      return times.sort((a, b) => a - b)
    })()`)
    return times[rounds >> 1]!
  } finally {
    await desktop.end()
  }
}

export default [
  {
    name: 'a call from the page to the main process and back',
    limit: 1,
    measure: async () => ({ ours: await timeOfEcho('"hello"', 500), yardstick: 1, unit: 'ms' }),
  },
  {
    name: '1 MiB of text from the page to the main process and back',
    limit: 1,
    measure: async () => ({ ours: await timeOfEcho('"x".repeat(2 ** 20)', 21), yardstick: 100, unit: 'ms' }),
  },
] satisfies Benchmark[]
