/*
 * Measures what projecting, preparing reports and exchanging them cost between a paired center and
 * remote with large canvases. It prints the times and expects nothing of them, so it fails just on
 * an error or after 60 seconds.
 */
import { it } from 'vitest'
import { agent, canvas, edge, queue } from '../../../shared/canvas/fixtures.ts'
import { done } from '../../work/factory.fixture.ts'
import { openPair } from './stations.fixture.ts'
it('costs', async () => {
  const { center, remote, project, centerReports, remoteReports } = await openPair()
  // Thirty canvases of 200 nodes each: every tenth node is an agent, which makes 20, half of them
  // on "studio". The 199 edges join the nodes into one chain.
  for (let c = 0; c < 30; c++) {
    const nodes = Array.from({ length: 200 }, (_, n) =>
      n % 10
        ? queue(`q${n}`)
        : agent(`a${n}`, {
            terminal: { bindingId: `b-${c}-${n}`, harness: 'claude' },
            host: n % 20 ? 'studio' : undefined,
          } as never),
    )
    await center.run(
      center.canvases.write(
        `canvas-${c}`,
        canvas(
          nodes,
          nodes.slice(1).map((n, i) => edge(nodes[i]!.id, n.id)),
        ),
      ),
    )
  }
  const time = async (name: string, run: () => Promise<unknown>, times = 20) => {
    const all: number[] = []
    for (let i = 0; i < times; i++) {
      const a = performance.now()
      await run()
      all.push(performance.now() - a)
    }
    // The first time is read before the sort reorders the array in place. Of 20 runs the median is
    // the eleventh smallest.
    console.log(
      name,
      'first',
      all[0]!.toFixed(1),
      'median',
      all.sort((a, b) => a - b)[times >> 1]!.toFixed(2),
    )
  }
  await time('project', project, 3)

  console.log('idle bytes', JSON.stringify(await remote.run(remote.api.prepareReport(center.id))).length)
  await time('prepare center', () => center.run(center.api.prepareReport(remote.id)))
  await time('prepare remote', () => remote.run(remote.api.prepareReport(center.id)))
  await time('idle exchange, center starts', () => centerReports())
  await time('idle exchange, remote starts', () => remoteReports())
  // Each round creates another task, so this exchange has something to carry, unlike the idle
  // ones.
  await time('task + exchange', async () => {
    await done(remote.work.workTaskCreate('factory', 'far', 'x'))
    await remoteReports()
  })
}, 60000)
