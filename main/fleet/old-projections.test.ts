/*
 * Checks how many saved projections a pair of stations keeps with their bodies, and the in-memory
 * record of what each machine may still show. The first test drives real databases through many
 * saves and reopens one from disk, while the second walks a record through sends and
 * confirmations.
 */
import { expect, it, vi } from 'vitest'
import { note } from '../../shared/canvas/fixtures.ts'
import { factory } from '../work/factory.fixture.ts'
import { openPair, openStation } from './api/stations.fixture.ts'
import type { OpenStation } from './api/stations.fixture.ts'
import { ShownProjections } from './shown-projections.ts'

const projectionsOf = ({ run, state }: OpenStation) =>
  run(
    state.read('projections', (db) =>
      db.get<{ all: number; kept: number }>(
        `SELECT count(*) AS "all", count(*) FILTER (WHERE body <> '{}') AS kept FROM station_projection_versions`,
      ),
    ),
  )

it('many saves leave the canvases of some of them, in databases that are known by their schema', async () => {
  const pair = await openPair()
  const { center, remote, connect } = pair
  const edit = async (text: string) => {
    const nodes = [...factory.nodes, note('n', {}, { text })]
    await center.run(center.canvases.write('factory', { ...factory, nodes }))
    await connect()
  }
  // Expected below are 46 versions: the one that the pair starts with and these 45 edits.
  for (let save = 0; save < 45; save++) await edit(`edit ${save}`)
  for (const station of [center, remote]) {
    // Bodies may be emptied some time after a save has returned, so the count is polled. The rows
    // themselves stay, which is why the total is still 46.
    await vi.waitFor(async () => expect((await projectionsOf(station))!.kept).toBeLessThan(25))
    expect((await projectionsOf(station))!.all).toBe(46)
    expect(await station.run(station.station.projectionHead)).toMatchObject({ generation: '46' })
  }
  const { path } = remote.state.info
  await remote.close()
  const again = await openStation(path.slice(0, path.lastIndexOf('/')))
  expect((await again.run(again.canvases.read('factory'))).doc.nodes.at(-1)).toMatchObject({
    text: 'edit 44',
  })
})

it('what a machine may still show is kept while it is away', () => {
  const shown = new ShownProjections()
  const needed = (...remotes: string[]) => ['1', '2', '3', '4'].filter((one) => shown.isNeeded(remotes, one))
  expect(needed('box')).toEqual(['1', '2', '3', '4'])
  shown.sent('box', '3')
  expect(needed('box')).toEqual(['1', '2', '3'])
  // Until now box could show anything up to 3. Once it has caught up with 3, the versions 1 and 2
  // are free.
  shown.caughtUp('box', '3')
  expect(needed('box')).toEqual(['3'])
  shown.sent('box', '4')
  expect(needed('box')).toEqual(['3', '4'])
  expect(needed('box', 'away')).toEqual(['1', '2', '3', '4'])
  expect(needed()).toEqual([])
})
