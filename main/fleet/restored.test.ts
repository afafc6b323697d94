import { expect, it } from 'vitest'
import { note } from '../../shared/canvas/fixtures.ts'
import { done, factory } from '../work/factory.fixture.ts'
import { backupOf, joined, openPair } from './api/stations.fixture.ts'
import type { OpenStation } from './api/stations.fixture.ts'

const create = async ({ work }: OpenStation, ...texts: string[]) => {
  for (const text of texts) await done(work.workTaskCreate('factory', 'far', text))
}
const textsOf = async ({ run, repository }: OpenStation) =>
  (await run(repository.readSnapshot('factory', 'far'))).tasks.items.map(({ history }) =>
    history[0]!.parts.map((part) => part.kind === 'text' && part.text).join(),
  )

it('a Ruvoded Center that was restored from a backup gets everything again, and works on', async () => {
  const { center, remote, connect } = await openPair()
  await create(center, 'monday')
  await connect()
  const restore = await backupOf(center)
  await center.run(center.canvases.create('lost'))
  await create(center, 'tuesday')
  await create(remote, 'over there')
  await connect()
  await create(center, 'wednesday')
  await connect()
  await center.close()

  const { center: again, connect: connectAgain } = joined(await restore(), remote)
  await create(again, 'thursday')
  await connectAgain()
  await connectAgain()
  const all = ['monday', 'tuesday', 'over there', 'wednesday', 'thursday']
  expect(new Set(await textsOf(again))).toEqual(new Set(all))
  expect(new Set(await textsOf(remote))).toEqual(new Set(all))
  expect((await remote.run(remote.canvases.list)).map(({ name }) => name)).toEqual(['factory'])
})

it('what nobody can judge any more counts only on canvases on which the machine has a card', async () => {
  const { center, remote, connect } = await openPair()
  const restore = await backupOf(center)
  await center.run(center.canvases.create('lost'))
  await connect()
  await create(center, 'asked for')
  await create(remote, 'over there')
  await connect()
  await center.close()

  const { center: again, connect: connectAgain } = joined(await restore(), remote)
  await again.run(again.canvases.write('factory', { nodes: [note('n')], edges: [] }))
  await connectAgain()
  expect(await textsOf(again)).toEqual([])
  await again.run(again.canvases.write('factory', factory))
  await connectAgain()
  await create(remote, 'later')
  await connectAgain()
  expect(await textsOf(again)).toEqual(['later'])
  expect((await remote.run(remote.api.prepareReport(again.id))).batch.records).toEqual([])
})

it.each([
  ['has done nothing since', 0],
  ['has done something else since', 1],
  ['has done as much again', 3],
])('a Remote that was restored from a backup is told apart when it %s', async (_, tasks) => {
  const { center, remote, connect } = await openPair()
  await create(remote, 'monday')
  await connect()
  await connect()
  const restore = await backupOf(remote)
  await create(remote, 'tuesday', 'wednesday', 'thursday')
  await connect()
  await remote.close()
  const again = await restore()
  for (let task = 0; task < tasks; task++) await create(again, 'another')
  const { connect: connectAgain } = joined(center, again)
  for (let attempt = 0; attempt < 2; attempt++) {
    await expect(connectAgain()).rejects.toMatchObject({ reason: 'remote-restored' })
  }
})

it('a Remote of an older version, which sends nothing again, is said to need an update', async () => {
  const { center, remote, connect } = await openPair()
  const restore = await backupOf(center)
  await create(remote, 'monday')
  await connect()
  await connect()
  await center.close()
  await create(remote, 'tuesday')

  const older: OpenStation = {
    ...remote,
    answer: async (request) => {
      if (request.op !== 'report') return remote.answer(request)
      const { acknowledged } = await remote.run(remote.station.cursorsWith(center.id))
      return remote.answer({ ...request, batch: { ...request.batch, acknowledge: acknowledged } })
    },
  }
  await expect(joined(await restore(), older).connect()).rejects.toMatchObject({ reason: 'remote-outdated' })
})
