/*
 * For each of three seeds, simulates a center and a remote, then requires that both hold equal
 * remote work and that neither keeps a pending command without a resolution.
 */
import { expect, it } from 'vitest'
import { temporaryHome } from '../state/home.fixture.ts'
import { workRecordContentSha256 } from './records.ts'
import { openStations } from './replication.fixture.ts'
import { simulate, workOfRemote } from './replication-simulation.fixture.ts'

it.each([1, 2, 3])('two stations agree in the end, whatever happens on the way (seed %i)', (seed) => {
  const { center, remote } = openStations(temporaryHome())
  simulate({ center, remote }, seed, 400)
  expect(workOfRemote(center)).toEqual(workOfRemote(remote))
  for (const { run, work } of [center, remote]) {
    expect(run(work.pendingCommands).filter(({ resolution }) => resolution === undefined)).toEqual([])
  }
})
