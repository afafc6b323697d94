/*
 * Runs the repositories and the status service against a real database in a temporary home, one
 * for each test that needs it. The tests cover how projections are numbered and checked, how a
 * host stays tied to its installation, and what the status keeps, shortens or refuses. Where
 * damage is wanted, a test writes to the tables through the state engine, past the repository.
 */
import { join } from 'node:path'
import { Effect, Layer, ManagedRuntime } from 'effect'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { temporaryHome } from '../../state/home.fixture.ts'
import { makeStateEngineLive, StateEngine } from '../../state/state-engine.ts'
import { compileStationPortfolioBody } from '../../canvas/station-portfolio.ts'
import { StationFleetTargetRepository, StationFleetTargetRepositoryLive } from './fleet-targets.ts'
import { decideProjectionInstall } from './projection-versions.ts'
import { StationRepositoryLive } from './station-repository-live.ts'
import { StationRepository } from './station-repository.ts'
import {
  deployRecordFromResult,
  kernelRecordFromSnapshot,
  StationStatusLive,
  StationStatusService,
} from './station-status.ts'

/**
 * Each call opens a database of its own, so tests share no rows. `provideMerge` leaves the state
 * engine reachable for the tests as well, over the same database as the services. The runtime is
 * disposed of when the test ends.
 */
function openState() {
  const path = join(temporaryHome(), 'orlend.db')
  const layers = Layer.mergeAll(StationRepositoryLive, StationFleetTargetRepositoryLive, StationStatusLive)
  const runtime = ManagedRuntime.make(layers.pipe(Layer.provideMerge(makeStateEngineLive(path))))
  onTestFinished(() => runtime.dispose())
  return { run: runtime.runPromise.bind(runtime) }
}

describe('projections', () => {
  const reference = (generation: string, contentSha256 = 'a') => ({ generation, contentSha256 })
  // As text "10" would come before "9", which the second and third rows rule out. In the last row
  // the numbers differ by one, but as floating-point numbers both would be 1e30 and the answer
  // would be "idempotent".
  it.each([
    [undefined, reference('3'), 'install'],
    [reference('9'), reference('10'), 'install'],
    [reference('10'), reference('9'), 'stale'],
    [reference('10'), reference('10'), 'idempotent'],
    [reference('10'), reference('10', 'b'), 'conflict'],
    [reference('9'.repeat(30)), reference(`1${'0'.repeat(30)}`), 'install'],
  ])('after %o comes %o: %s', (current, incoming, decision) => {
    expect(decideProjectionInstall(current, incoming)).toBe(decision)
  })

  // Has neither generation nor hash: archiving adds them. Two empty maps are enough for a valid
  // body.
  const projection = {
    scope: 'full',
    sourceCanvasGeneration: '7',
    sourceIntentSha256: 'a'.repeat(64),
    body: compileStationPortfolioBody(new Map(), new Map()),
    createdAt: 'now',
  } as const

  // Goes from sound rows to a damaged one, in a single database, because the later steps build on
  // the generations given before.
  it('are numbered by what they hold, and are not handed out when the disk has changed them', async () => {
    const { run } = openState()
    const station = await run(StationRepository)
    const first = await run(station.archiveProjection(projection))
    expect(first.generation).toBe('1')
    // A later `createdAt` alone makes no new projection; the answer has the number and the time of
    // the first.
    expect(await run(station.archiveProjection({ ...projection, createdAt: 'later' }))).toEqual(first)
    // The body stays the same. Another source generation is enough for the next number.
    const next = { ...projection, sourceCanvasGeneration: '8' }
    expect(await run(station.archiveProjection(next))).toMatchObject({ generation: '2' })
    // Matched loosely, since the stored projection also has the time it was received.
    expect(await run(station.projectionByReference(first))).toMatchObject(first)
    // The hash is right but the generation is not, and a reference has to fit in both.
    expect(await run(station.projectionByReference({ ...first, generation: '3' }))).toBeUndefined()

    const state = await run(StateEngine)
    await run(
      state.transaction('damage', (db) => {
        // Copies the second row as generation 3 and adds a space to its body while the hash stays,
        // so body and hash no longer agree.
        db.run(`INSERT INTO station_projection_versions
          SELECT '3', content_sha256, '9', source_intent_sha256, body || ' ', created_at, received_at
          FROM station_projection_versions WHERE generation = '2'`)
        // Without moving the head, the repository would go on with generation 2, which it
        // remembers, and never look at the damaged row.
        db.run("UPDATE station_projection_head SET generation = '3'")
      }),
    )
    // Archiving fails as well, because it reads the active projection before it decides on a
    // number. `flip` turns the failure into the value that is compared.
    for (const operation of [station.statusFacts, station.archiveProjection(next)]) {
      expect(await run(Effect.flip(operation as Effect.Effect<unknown, unknown>))).toMatchObject({
        _tag: 'StationProjectionIntegrityError',
        generation: '3',
      })
    }
  })
})

it('a host and its installation stay together', async () => {
  const { run } = openState()
  const targets = await run(StationFleetTargetRepository)
  const heard: string[] = []
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Subscribed first and throws at each change. The bindings below must still succeed and the
  // second listener must still hear of them.
  targets.subscribeChanges(() => {
    throw new Error('deaf')
  })
  targets.subscribeChanges((hostId) => heard.push(hostId))
  const bind = (hostId: string, stationInstallationId: string) =>
    targets.bind({ hostId, stationInstallationId })
  const refusal = (hostId: string, id: string) => run(Effect.flip(bind(hostId, id)))

  const bound = await run(bind('host-2', 'two'))
  // Binding the same pair again answers with the same record and is not announced, as the list of
  // what was heard shows further down.
  expect(await run(bind('host-2', 'two'))).toEqual(bound)
  await run(bind('host-10', 'ten'))
  // Ordered as text, not by number or by time: "host-10" comes before "host-2", though it was
  // bound later.
  expect((await run(targets.list)).map(({ hostId }) => hostId)).toEqual(['host-10', 'host-2'])
  expect(heard).toEqual(['host-2', 'host-10'])

  expect(await run(targets.remove('host-2'))).toBe(true)
  // Removing what is already gone is no failure, it only answers false.
  expect(await run(targets.remove('host-2'))).toBe(false)
  expect(await run(targets.get('host-2'))).toBeUndefined()
  // The host can no longer be found, yet its tie to installation "two" outlasts the removal.
  expect(await refusal('host-2', 'other')).toMatchObject({
    message: 'host "host-2" is permanently bound to installation "two"; use a new host identity',
  })
  // It holds from the other side too: the installation cannot move to a new host, and the refusal
  // carries the binding it had.
  expect(await refusal('host-3', 'two')).toMatchObject({ admitted: bound })
  // Starts with a dash, so a command line could take it for an option of ssh. Such an id is
  // refused before it is bound.
  expect(await refusal('-oProxyCommand', 'three')).toMatchObject({ field: 'identity' })
  // The old pair may come back, and with the very record it had before.
  expect(await run(bind('host-2', 'two'))).toEqual(bound)
  expect(await run(targets.get('host-2'))).toEqual(bound)
  // The last two are the removal and the return. The second removal and the three refusals were
  // not announced.
  expect(heard).toEqual(['host-2', 'host-10', 'host-2', 'host-2'])
})

describe('the status of a station', () => {
  // The version has blanks around it and the detail is longer than a record may hold, so that
  // trimming and cutting show.
  const result = {
    at: 'now',
    hostId: 'studio',
    endpoint: 'me@studio',
    ok: true,
    outcome: 'ready',
    packageState: 'present',
    role: 'remote',
    version: ' 1.2.3 ',
    lastSeen: 'today',
    configurationOk: true,
    detail: 'x'.repeat(5000),
  } as const
  // A deployment still under way: what it does not know yet is "previous" or blank, and it has
  // more stages than are kept.
  const admission = {
    ...result,
    ok: false,
    outcome: 'indeterminate',
    packageState: 'previous',
    role: 'previous',
    version: ' ',
    lastSeen: '',
    detail: 'pending',
    stages: Array.from({ length: 40 }, (_, index) => `stage ${index}`),
  } as const

  it('keeps what the last deployment to the same machine had found', async () => {
    const { run } = openState()
    const status = await run(StationStatusService)
    expect(await run(status.read)).toEqual({ version: 2 })
    const completed = deployRecordFromResult(result)
    expect(completed).toMatchObject({ version: '1.2.3', stages: [] })
    // Of the 5000 characters the first 4096 stay.
    expect(completed.detail).toHaveLength(4096)
    await run(status.recordDeployment(completed))
    const pending = deployRecordFromResult(admission)
    await run(status.recordDeployment(pending))
    const { packageState, role, version, lastSeen } = completed
    // Only these four come from the completed record. Outcome, detail and stages are those of the
    // pending one, whose own blank version had become "unknown".
    const kept = { ...pending, packageState, role, version, lastSeen }
    expect((await run(status.read)).deployments).toEqual({ studio: kept })
    // The last 32 of the 40 stay, from "stage 8" to "stage 39".
    expect(kept.stages).toHaveLength(32)

    // At another endpoint nothing is taken over, so "previous" stays in the record as it was
    // given.
    const elsewhere = { ...pending, endpoint: 'me@other' }
    await run(status.recordDeployment(elsewhere))
    expect((await run(status.read)).deployments).toEqual({ studio: elsewhere })
    expect(() => deployRecordFromResult({ ...result, endpoint: '' })).toThrow('endpoint')
    // Recording does not mend its input: the empty version is refused here, where
    // `deployRecordFromResult` would have made it "unknown".
    expect(await run(Effect.flip(status.recordDeployment({ ...pending, version: '' })))).toMatchObject({
      operation: 'record-deployment.input',
    })
  })

  it('tells the last pulse and everything that is armed', async () => {
    const { run } = openState()
    const status = await run(StationStatusService)
    const pulse = (at: number, kind: string) => ({
      id: kind,
      at,
      kind,
      sourceNodeId: 'timer',
      summary: '',
      delivered: [],
      dry: false,
      canvasName: 'factory',
    })
    const armed = (...regions: string[]) => ({
      watchers: {},
      nextFire: {},
      armed: Object.fromEntries(regions.map((region) => [region, true as const])),
    })
    // Two armed regions and one make three. The pulse at NaN is passed over, and of the two at
    // 2000 the one that stands first in the log counts, hence "manual". Orphaned arming is not
    // given and counts as 0.
    const kernel = kernelRecordFromSnapshot(
      {
        canvases: { factory: armed('a', 'b'), other: armed('c') },
        pulseLog: [pulse(0, 'timer'), pulse(2000, 'manual'), pulse(2000, 'watcher'), pulse(NaN, 'timer')],
        fault: 'y'.repeat(2000),
      },
      'now',
    )
    await run(status.recordKernel(kernel))
    expect((await run(status.read)).kernel).toEqual({
      observedAt: 'now',
      armedRegionCount: 3,
      lastFireAt: '1970-01-01T00:00:02.000Z',
      lastFireKind: 'manual',
      lastFireDry: false,
      fault: 'y'.repeat(1024),
      orphanedArmingCount: 0,
    })
  })
})
