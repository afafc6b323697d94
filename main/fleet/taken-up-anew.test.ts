/*
 * Tries whether configuring and removing a machine survive a failure at any step. The calls run
 * against a real pair of stations, but through a run that counts its steps and fails when they are
 * used up. Each test gives one step more per round until the call succeeds, and compares the
 * stored state after each round. Between the attempts the count goes back to Infinity, so that
 * only the call under test is hit.
 */
import { Layer, ManagedRuntime } from 'effect'
import { expect, it } from 'vitest'
import type { Run } from '../base/subsystem.ts'
import { CanvasesService } from '../canvas/index.ts'
import { HostsService, HostsServiceLive } from '../hosts/hosts-service.ts'
import { WorkRepository } from '../records/index.ts'
import { SettingsLive, StateEngine } from '../state/index.ts'
import { StationFleetTargetRepository, StationRepository } from '../station/index.ts'
import type { StatusResponse } from '../station/index.ts'
import { done } from '../work/factory.fixture.ts'
import { openPair } from './api/stations.fixture.ts'
import { hostCalls } from './hosts-calls.ts'
import { HostOperationGate } from './operation-gate.ts'

/**
 * The first argument of the calls tried here. It is undefined, so a call that read a property of
 * it would throw.
 */
const page = undefined as never

/** The operator's calls of a Ruvoded Center that may end in the middle of one. */
async function mortalCenter() {
  const { center, connect } = await openPair()
  const services = ManagedRuntime.make(
    Layer.mergeAll(
      HostsServiceLive,
      SettingsLive,
      Layer.succeed(StationFleetTargetRepository)(center.targets),
      Layer.succeed(StationRepository)(center.station),
      Layer.succeed(CanvasesService)(center.canvases),
      Layer.succeed(WorkRepository)(center.repository),
    ).pipe(Layer.provide(Layer.succeed(StateEngine)(center.state))),
  )
  /** After so many steps one fails, and with it all that come later when the process ends then. */
  const life = { steps: Infinity, endsThen: true }
  // With steps at 2, two effects run and the third is rejected, leaving the count at -1. If the
  // process ends then, all later ones are rejected too; if not, the fourth brings the count to -2
  // and runs again, so exactly one has failed. Infinity never runs down.
  const run: Run<any> = (effect) =>
    life.steps-- > 0 || (!life.endsThen && life.steps < -1)
      ? services.runPromise(effect)
      : Promise.reject(new Error('It has ended.'))
  /** What is on the disk of the other machine. */
  let disk = { installationId: 'none' } as StatusResponse
  const resting = new Set<string>()
  const calls = hostCalls({
    run,
    gate: new HostOperationGate(),
    networkPeers: async () => undefined,
    test: async () => ({ ok: true, detail: '' }),
    configure: async (host, admit) => {
      // The disk is written only after admit has agreed. An attempt that fails later leaves the
      // configuration there, and the next one has to cope with a machine that already has it.
      const { id: hostId } = await admit(disk)
      const configuration = { role: 'remote', hostId, commandCenterInstallationId: center.id }
      disk = { ...disk, configuration } as StatusResponse
      return { ok: true, detail: '', stationInstallationId: disk.installationId }
    },
    // Dismissing and keeping are only noted, so a test can see whether a failed removal took its
    // dismissal back.
    dismiss: async ({ hostId }) => void resting.add(hostId),
    keep: async ({ hostId }) => void resting.delete(hostId),
    settleLostCards: async () => {},
    isConnected: () => true,
    isRented: async () => false,
    deploy: () => Promise.reject(new Error('not here')),
  })
  await run(
    HostsService.use(({ upsert }) =>
      upsert({
        id: 'studio',
        label: 'Studio',
        kind: 'remote',
        sshEndpoint: 'box',
        capabilities: ['terminal'],
      }),
    ),
  )
  const hostIds = async () => {
    // Goes around the counting run, so that finding the id uses up no step of the call under test.
    const hosts = await services.runPromise(HostsService.use(({ list }) => list))
    return hosts.filter(({ kind }) => kind === 'remote').map(({ id }) => id)
  }
  return {
    life,
    connect,
    hostIds,
    order: (text: string) => done(center.work.workTaskCreate('factory', 'far', text)),
    putInDisk: (installationId: string) => void (disk = { installationId } as StatusResponse),
    resting,
    remove: async () => calls.hostsRemove(page, (await hostIds())[0]!),
    configure: async () => calls.hostsConfigureRemote(page, (await hostIds())[0]!, true),
    known: async () => {
      const { nodes } = (await center.run(center.canvases.read('factory'))).doc
      const { tasks } = await center.run(center.repository.readSnapshot('factory', 'far'))
      // Hosts, targets and cards are read from separate places, so a change that was carried out
      // only in part shows as a difference between them.
      return {
        hosts: await hostIds(),
        targets: (await center.run(center.targets.list)).map(({ hostId }) => hostId),
        cards: [...new Set(nodes.flatMap(({ devev }) => devev?.host ?? []))],
        open: tasks.items.filter(({ state }) => state !== 'canceled').length,
        unanswered: (await center.run(center.repository.pendingCommands)).filter((one) => !one.resolution)
          .length,
      }
    },
  }
}

it('a machine with a new disk is taken up whole, wherever the first attempt has ended', async () => {
  const { life, connect, order, putInDisk, configure, known } = await mortalCenter()
  await order('monday')
  await connect()
  let isWhole = false
  for (let steps = 1; !isWhole; steps++) {
    // Ordered before the disk is changed, so this work belongs to the installation that is about
    // to vanish and has to be canceled with it.
    await order(`for disk ${steps}`)
    putInDisk(`disk-${steps}`)
    life.steps = steps
    isWhole = (await configure()).ok
    life.steps = Infinity
    // The second attempt has no limit and must succeed from whatever the first has left behind.
    // The loop ends when a first attempt gets through by itself.
    if (!isWhole) expect(await configure(), `after ${steps} steps`).toMatchObject({ ok: true })
    const hostId = expect.stringMatching(/^studio-\d+$/)
    const { hosts, ...all } = await known()
    // The number in the id may differ from round to round; what matters is that there is one host,
    // and that targets and cards name that same one.
    expect({ hosts, ...all }, `after ${steps} steps`).toEqual({
      hosts: [hostId],
      targets: hosts,
      cards: hosts,
      open: 0,
      unanswered: 0,
    })
  }
})

it('a machine that could not be removed goes on working, whichever step has failed', async () => {
  const { life, connect, putInDisk, configure, remove, resting, known } = await mortalCenter()
  await connect()
  putInDisk('disk')
  await configure()
  const before = await known()
  let steps = 0
  for (let isGone = false; !isGone; steps++) {
    // Only a single step fails here, so the calls that undo the removal can still run.
    Object.assign(life, { steps, endsThen: false })
    isGone = (await remove()).ok
    life.steps = Infinity
    // Only a machine that is really gone may stay at rest.
    expect(resting.size, `after ${steps} steps`).toBe(isGone ? 1 : 0)
    if (!isGone) expect(await known(), `after ${steps} steps`).toEqual(before)
  }
  // The count equals the number of rounds, the successful last one included. More than 5 means
  // that at least five removals failed before it, so the loop has not passed without testing
  // anything.
  expect(steps).toBeGreaterThan(5)
})
