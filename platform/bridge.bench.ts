import type { Benchmark } from '../test/benchmark.ts'
import { ORIGIN, startDesktop } from './testing/desktop.ts'

const STRETCHES = 8

/**
 * The median of a call that brings back its own argument, measured in the page. A fixed budget cannot know what
 * else the machine is doing, so the quietest of several stretches counts.
 */
async function timeOfEcho(argument: string, rounds: number): Promise<number> {
  const desktop = startDesktop()
  try {
    desktop.platform.channels.handle('echo', (_, text) => text)
    desktop.pages.echo = 'echo'
    await desktop.open().loadUrl(`${ORIGIN}/echo`)
    const page = await desktop.userAt('/echo')
    return await page.evaluate<number>(`(async () => {
      const text = ${argument}
      const medians = []
      for (let stretch = 0; stretch < ${STRETCHES}; stretch++) {
        const times = []
        for (let round = 0; round < ${rounds}; round++) {
          const start = performance.now()
          const back = await desktop.invoke('echo', text)
          times.push(performance.now() - start)
          if (back !== text) throw new Error('something else came back')
        }
        medians.push(times.sort((a, b) => a - b)[${rounds >> 1}])
      }
      return Math.min(...medians)
    })()`)
  } finally {
    await desktop.end()
  }
}

export default [
  {
    name: 'a call from the page to the main process and back',
    limit: 1,
    measure: async () => ({ ours: await timeOfEcho('"hello"', 101), yardstick: 1, unit: 'ms' }),
  },
  {
    name: '1 MiB of text from the page to the main process and back',
    limit: 1,
    measure: async () => ({ ours: await timeOfEcho('"x".repeat(2 ** 20)', 7), yardstick: 100, unit: 'ms' }),
  },
] satisfies Benchmark[]
