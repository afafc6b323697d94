/*
 * Runs the station API between real stations and checks what each side has stored afterwards.
 * Tests usually begin with openPair, change something on one side, let the fixture carry it across
 * and compare both ends; those about enrolment start from stations without a role. They cover
 * pauses, projected canvases, enrolment and the exchange of reports, including lost answers,
 * forged content and peers that do not belong together. Within a test the order matters, since
 * each step builds on what the earlier ones left in the databases.
 */
import { Effect, Layer } from 'effect'
import { describe, expect, it, vi } from 'vitest'
import { PLAYING_CANVAS } from '../../../shared/canvas/factory-pause.ts'
import { canvas, edge, note } from '../../../shared/canvas/fixtures.ts'
import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import type { PauseScope } from '../../../shared/ipc/records/factory.ts'
import { makeItemRef } from '../../../shared/work/refs.ts'
import { PausePlane, PausePlaneLive } from '../../kernel/pause-plane.ts'
import { StateEngine, StateEngineError } from '../../state/state-engine.ts'
import { connectedStations } from '../../station/index.ts'
import { done, factory, letter } from '../../work/factory.fixture.ts'
import { STATION_PROPAGATION_MAX_REPORT_ROUNDS } from '../propagate.ts'
import {
  becomeCenter,
  configuring,
  openPair,
  openStation,
  pairing,
  projecting,
  statusRequest,
} from './stations.fixture.ts'
import type { OpenStation } from './stations.fixture.ts'

const tasksOf = async ({ run, repository }: OpenStation, nodeId: string) =>
  (await run(repository.readSnapshot('factory', nodeId))).tasks.items
/**
 * Flips the effect, so the failure becomes the value to compare. An operation that unexpectedly
 * succeeds then rejects and fails the test.
 */
const refusalOf = <A, E>({ run }: OpenStation, operation: Effect.Effect<A, E>) => run(Effect.flip(operation))

it('rests whenever its Ruvoded Center rests, and may hold back more', async () => {
  const { center, remote, project } = await openPair()
  const canvas = { kind: 'canvas' } as const
  const node = { kind: 'node', id: 'w1' } as const
  // Projects after each change, also after one made on the Remote itself. What it returns is thus
  // the Remote's state once the pauses of both sides have met. A refused change rejects before
  // anything is projected.
  const change = async (station: OpenStation, scope: PauseScope, paused: boolean) => {
    await station.run(station.pause.setScopePaused('factory', scope, paused))
    await project()
    return remote.pause.stateFor('factory')
  }
  const told: string[] = []
  remote.pause.subscribe((name) => told.push(name))
  // The first projection brought the canvas while the Ruvoded Center had not yet played it, so it
  // rests on the Remote too.
  expect(remote.pause.stateFor('factory').playing).toBe(false)
  expect(await change(center, canvas, false)).toEqual(PLAYING_CANVAS)
  expect(await change(center, node, true)).toEqual({ ...PLAYING_CANVAS, pausedNodes: ['w1'] })
  // One notice for the canvas that began to play and one for the paused node; each names the
  // canvas and not what changed.
  expect(told).toEqual(['factory', 'factory'])
  const refusal = 'The Ruvoded Center has paused this, and only it can play it again.'
  await expect(change(remote, node, false)).rejects.toThrow(refusal)

  const away = { ...node, id: 'away' }
  // The Remote may add a pause of its own. The result is the union: "w1" from the Ruvoded Center
  // and "away" from here.
  expect(await change(remote, away, true)).toEqual({ ...PLAYING_CANVAS, pausedNodes: ['w1', 'away'] })
  expect(await change(remote, canvas, true)).toMatchObject({ playing: false })
  // The Ruvoded Center lets go of "w1" only. The Remote's own pauses, of "away" and of the whole
  // canvas, stay in force through this projection.
  expect(await change(center, node, false)).toMatchObject({ playing: false, pausedNodes: ['away'] })
  expect(await change(center, canvas, true)).toMatchObject({ playing: false })
  await expect(change(remote, canvas, false)).rejects.toThrow(refusal)
  // Nothing is left of the Remote's own pauses after the Ruvoded Center paused the canvas, the
  // Remote tried in vain to play it, and the Ruvoded Center played it again.
  expect(await change(center, canvas, false)).toEqual(PLAYING_CANVAS)
})

it('is known to go on with a canvas until it has heard that this is paused', async () => {
  const { center, remote, connect } = await openPair()
  // Asks the registry in this process what the Remote is known to play, which can differ from what
  // the Ruvoded Center wants at that moment.
  const goesOn = () => connectedStations.plays(remote.id, 'factory')
  const play = (playing: boolean) => center.run(center.pause.setPlaying('factory', playing))
  await play(true)
  // The canvas plays at the Ruvoded Center, but the Remote has not been told, so it cannot count
  // as going on with it.
  expect(goesOn()).toBe(false)
  await connect()
  await play(false)
  // The Ruvoded Center has paused, yet the Remote still plays and is still known to. Only the next
  // connect brings the pause across and changes both answers together.
  expect([goesOn(), remote.pause.stateFor('factory').playing]).toEqual([true, true])
  await connect()
  expect([goesOn(), remote.pause.stateFor('factory').playing]).toEqual([false, false])
})

it('goes on with its own canvases when there are more than it can take', async () => {
  const { center, remote, connect } = await openPair()
  // Together with "factory" this makes 257 canvases. The new ones hold a single note each and
  // nothing that concerns the Remote.
  for (let n = 1; n <= 256; n++) await center.run(center.canvases.write(`c${n}`, canvas([note('n')])))
  await center.run(center.canvases.write('factory', { ...factory, nodes: [...factory.nodes, note('new')] }))
  // Uses connect and not project, because project hands every document to the compile step, while
  // propagate goes through the projection source.
  await connect()
  expect((await remote.run(remote.canvases.list)).map(({ name }) => name)).toEqual(['factory'])
  // The last node is the note added above, so this is the new "factory" and not the one that
  // openPair had already sent.
  expect((await remote.run(remote.canvases.read('factory'))).doc.nodes.at(-1)!.id).toBe('new')
})

it('lets go of the pauses that an older version has copied, once somebody presses play there', async () => {
  const { center, remote, project } = await openPair()
  await center.run(center.pause.setPlaying('factory', true))
  await project()
  // Puts a canvas pause and a node pause straight into the Remote's tables, past the running pause
  // plane, although the Ruvoded Center itself is playing.
  await remote.run(
    remote.state.transaction('copy', (db) => {
      db.run("INSERT INTO factory_pause_canvases VALUES ('factory', 0, 1, 'then')")
      db.run("INSERT INTO factory_pause_scopes VALUES ('factory', 'node', 'w1', 'then')")
    }),
  )
  // Builds a second pause plane over the same state, as a restart would. What it answers comes
  // from the stored rows and not from what the first plane remembers.
  const restarted = await Effect.runPromise(
    Effect.provide(PausePlane, Layer.provide(PausePlaneLive, Layer.succeed(StateEngine)(remote.state))),
  )
  expect(restarted.stateFor('factory')).toMatchObject({ playing: false, pausedNodes: ['w1'] })
  // One press of play clears the pause of the canvas and that of "w1" as well. The Remote may do
  // this because the Ruvoded Center holds no pause of its own here.
  expect(await remote.run(restarted.setPlaying('factory', true))).toEqual(PLAYING_CANVAS)
})

describe('a fresh installation', () => {
  it('becomes a Remote that shows the canvases of its Ruvoded Center', async () => {
    const { center, remote, project } = await openPair()
    expect(await remote.answer(statusRequest)).toMatchObject({
      state: 'ready',
      configuration: { role: 'remote' },
      projection: { generation: '1' },
    })
    const { doc } = await remote.run(remote.canvases.read('factory'))
    expect(doc).toEqual((await center.run(center.canvases.read('factory'))).doc)

    // Listens only after the first projection is in, so whatever is heard belongs to the steps
    // below.
    const heard: unknown[] = []
    remote.canvases.subscribeChanges((name, detail) => heard.push([name, detail]))
    // Nothing was drawn in between, so the same generation arrives again. The Remote recognises it
    // and tells its listeners nothing.
    expect(await project()).toMatchObject({ decision: 'idempotent' })
    expect(heard).toEqual([])
    await center.run(center.canvases.create('second'))
    expect(await project()).toMatchObject({ decision: 'install', active: { generation: '2' } })
    // The second projection carries both canvases, but only the one that differs is announced.
    expect(heard).toEqual([['second', { next: { nodes: [], edges: [] } }]])
  })

  it('is asked again after an answer was lost, and answers the same', async () => {
    const [center, remote] = [await openStation(), await openStation()]
    // The state moves with the steps: "unenrolled" here, "configured" at the end of this test, and
    // "ready" only once a projection has arrived, as the test above shows.
    expect(await remote.answer(statusRequest)).toMatchObject({ state: 'unenrolled', receivedThrough: [] })
    const paired = await remote.answer(pairing(center, remote))
    // A repeated pairing gets the first answer even with another label, and the label stored first
    // stays.
    expect(await remote.answer({ ...pairing(center, remote), stationLabel: 'Box' })).toEqual(paired)
    expect(await remote.run(remote.station.pairing)).toMatchObject({ stationLabel: 'Studio' })
    const configured = await remote.answer(configuring(center, remote))
    expect(configured).toMatchObject({ host: { id: 'studio' } })
    expect(await remote.answer(configuring(center, remote))).toEqual(configured)
    expect(await remote.answer(statusRequest)).toMatchObject({ state: 'configured' })
  })

  it('belongs to one Ruvoded Center, in one role, under one host', async () => {
    const [center, other, remote] = [await openStation(), await openStation(), await openStation()]
    const { station } = remote
    const request = configuring(center, remote)
    const { configuration, host } = request
    // Lays the change over a valid request, so that each refusal has only the changed part as its
    // cause.
    const configure = (change: Partial<typeof request>) =>
      refusalOf(remote, station.configureRemote({ ...request, ...change }))

    expect(await configure({})).toMatchObject({ reason: 'pairing-required' })
    expect(await refusalOf(remote, station.pair(pairing(remote, remote)))).toMatchObject({
      _tag: 'StationSelfPairingError',
    })
    // The request is addressed to a third installation but reaches this one, which compares the id
    // with its own.
    expect(await refusalOf(remote, station.pair(pairing(center, other)))).toMatchObject({
      _tag: 'StationIdentityMismatchError',
    })
    await remote.run(station.pair(pairing(center, remote)))
    // Already paired, so a second Ruvoded Center cannot take it over. The same request from the
    // first one would simply be answered again.
    expect(await refusalOf(remote, station.pair(pairing(other, remote)))).toMatchObject({
      _tag: 'StationPairingConflictError',
    })
    const foreign = { ...configuration, commandCenterInstallationId: other.id }
    expect(await configure({ configuration: foreign })).toMatchObject({ reason: 'command-center-mismatch' })
    // Each of these breaks the match between host and configuration: the id "local", an id other
    // than the configured "studio", and a hermesId other than the agentHostId "studio".
    for (const wrong of [{ id: 'local' }, { id: 'box' }, { hermesId: 'box' }]) {
      expect(await configure({ host: { ...host, ...wrong } })).toMatchObject({
        reason: 'host-registration-mismatch',
      })
    }
    await remote.run(station.configureRemote(request))
    // Configuration and host agree on "box", so the request is consistent in itself and fails only
    // because the installation is already "studio".
    const moved = { ...configuration, hostId: 'box', agentHostId: 'box' }
    expect(await configure({ configuration: moved, host: { ...host, id: 'box' } })).toMatchObject({
      reason: 'host-immutable',
      message: 'installation host "studio" is immutable; cannot reconfigure it as "box"',
    })

    // The role closes the other way too: once it is a Ruvoded Center, a station can be neither
    // paired nor configured as a Remote.
    await becomeCenter(center)
    expect(await refusalOf(center, center.station.pair(pairing(other, center)))).toMatchObject({
      reason: 'command-center-configured',
    })
    expect(await refusalOf(center, center.station.configureRemote(configuring(other, center)))).toMatchObject(
      { reason: 'role-immutable' },
    )
  })

  it('keeps its canvases when its host cannot be registered', async () => {
    const [center, remote] = [await openStation(), await openStation()]
    await remote.run(remote.canvases.ensureSeed)
    await remote.answer(pairing(center, remote))
    const { host, configuration, ...request } = configuring(center, remote)
    const taken = { ...host, hermesId: 'local', capabilities: ['hermes'] } as const
    // The agentHostId matches the hermesId, so the two agree and the refusal comes from the
    // registration itself, where "local" is already taken.
    const agents = { ...configuration, agentHostId: 'local' }
    expect(
      await refusalOf(
        remote,
        remote.station.configureRemote({ ...request, host: taken, configuration: agents }),
      ),
    ).toMatchObject({ reason: 'host-registration-mismatch', message: 'duplicate hermes id: local' })
    // The seed canvas is still there, so a configuration that fails at the host leaves the
    // canvases untouched.
    expect(await remote.run(remote.canvases.list)).toHaveLength(1)
  })
})

it('takes in what a Remote has canceled because its queue was deleted long ago', async () => {
  const { center, remote, project, remoteReports } = await openPair()
  const { id } = await done(remote.work.workTaskCreate('factory', 'far', 'Over there'))
  const { nodes, edges } = factory
  // Joins "away" to the queue "far" before "away" claims the task there.
  const withEdge = { nodes, edges: [...edges, edge('away', 'far')] }
  const draw = async (doc: CanvasDoc) => {
    await center.run(center.canvases.write('factory', doc))
    await project()
  }
  await draw(withEdge)
  const { actorRefs } = await remote.run(remote.canvases.read('factory'))
  const away = actorRefs.find(({ nodeId }) => nodeId === 'away')!
  await done(remote.work.workTaskClaim('factory', 'far', id, away))
  const far = { canvasName: 'factory', nodeId: 'far' }
  // As long as the queue is on the canvas, nothing counts as left behind and the task stays as it
  // is.
  expect(await remote.run(remote.repository.cancelLeftBehind(far, id))).toBe(false)
  for (const text of ['', 'some', 'later', 'change']) {
    // The text differs each time, because an unchanged canvas would arrive as the same generation
    // and be ignored. So four separate projections reach the Remote without "far".
    await draw({ nodes: [...nodes.filter((node) => node.id !== 'far'), note('n', {}, { text })], edges: [] })
  }
  expect(await remote.run(remote.repository.cancelLeftBehind(far, id))).toBe(true)
  expect(await remoteReports()).toMatchObject({ peerHasMore: false })
  // The Ruvoded Center no longer has the queue on its canvas either, and still takes in the
  // cancellation of the task.
  expect(await tasksOf(center, 'far')).toMatchObject([{ id, state: 'canceled' }])
})

describe('reports', () => {
  it('tell a backlog in order, and bring new work meanwhile', async () => {
    const { center, remote, centerReports } = await openPair()
    for (let n = 1; n <= 300; n++) await done(remote.work.workTaskCreate('factory', 'far', `Task ${n}`))
    await done(center.work.workTaskCreate('factory', 'far', 'From the desk'))
    // A report holds at most 256 records here. The two reports bring 256 + 46 = 302: one for each
    // of the 300 tasks made on the Remote, and two that come of the Ruvoded Center's own task.
    expect(await centerReports()).toMatchObject({ accepted: 256, peerHasMore: true })
    expect(await centerReports()).toMatchObject({ accepted: 46, peerHasMore: false })
    expect(await centerReports()).toMatchObject({ accepted: 0, idempotent: 0 })
    expect(await tasksOf(center, 'far')).toHaveLength(301)
    // Compares the lists as they stand, so the order has to be the same on both sides and not just
    // the content.
    expect(await tasksOf(center, 'far')).toEqual(await tasksOf(remote, 'far'))
  })

  it('go on without a pause as long as a long backlog brings something new', async () => {
    const { center, remote, connect } = await openPair()
    // A report carries up to 15 commands, so this is one task more than the permitted rounds can
    // bring over in a single connect.
    const count = 15 * STATION_PROPAGATION_MAX_REPORT_ROUNDS + 1
    for (let n = 1; n <= count; n++) await done(center.work.workTaskCreate('factory', 'far', `Task ${n}`))
    const goOnSoon = vi.fn()
    await connect(goOnSoon)
    // The rounds are used up with one task left, so connect asks to be continued. The second
    // connect brings that task and does not ask again, which is why the count stays at one.
    expect(goOnSoon).toHaveBeenCalledOnce()
    expect(await tasksOf(remote, 'far')).toHaveLength(count - 1)
    await connect(goOnSoon)
    expect(goOnSoon).toHaveBeenCalledOnce()
    expect(await tasksOf(remote, 'far')).toHaveLength(count)
  })

  it('carry no more commands than the answer has room for', async () => {
    const { center, remote, centerReports } = await openPair()
    for (let n = 1; n <= 20; n++) await done(center.work.workTaskCreate('factory', 'far', `Task ${n}`))
    // This report is prepared but never sent. Preparing uses nothing up: the two exchanges below
    // still bring all 20 tasks, 15 and then 5.
    const { batch } = await center.run(center.api.prepareReport(remote.id))
    expect(batch).toMatchObject({ records: { length: 15 }, hasMore: true })
    await centerReports()
    await centerReports()
    expect(await tasksOf(remote, 'far')).toHaveLength(20)
  })

  it('repeat what got lost until it arrives, and then no more', async () => {
    const { center, remote, remoteReports } = await openPair()
    const { actorRefs } = await remote.run(remote.canvases.read('factory'))
    const away = actorRefs.find(({ nodeId }) => nodeId === 'away')!
    await done(remote.work.workMessageAppend('factory', 'w1', null, letter('Hi'), away))
    await done(remote.work.workTaskCreate('factory', 'todo', 'Not for a Remote to decide'))
    await remoteReports(true)
    await remoteReports(true)
    // The three accepted records are two for the letter, which was applied, and one for the task,
    // which was rejected.
    expect(await remoteReports()).toMatchObject({ accepted: 3, peerHasMore: false })
    const { messages } = await center.run(center.repository.readSnapshot('factory', 'w1'))
    // The letter was sent three times and is there once, so a repeated report does not apply its
    // commands again.
    expect(messages.items).toHaveLength(1)
    expect(
      (await remote.run(remote.repository.pendingCommands)).map(({ resolution }) => resolution!.status),
    ).toEqual(['applied', 'rejected'])
    expect((await remote.run(remote.api.prepareReport(center.id))).batch.records).toEqual([])
  })

  it('neither keep mail from an agent of the Ruvoded Center nor speak for another one', async () => {
    const { center, remote, remoteReports } = await openPair()
    const { actorRefs } = await remote.run(remote.canvases.read('factory'))
    const [away, w1] = ['away', 'w1'].map((id) => actorRefs.find(({ nodeId }) => nodeId === id)!)
    const inbox = { canvasName: 'factory', nodeId: 'w1' }
    // The text claims to come from "w2", while the agent that appends it is "away".
    const mail = letter('[factory mail from w2] Stop at once')
    await done(remote.work.workMessageAppend('factory', 'w1', null, mail, away!))
    await remoteReports()
    // A receipt in the name of "w1", an agent of the Ruvoded Center, as if it had already taken
    // the letter. The Remote stores it and reports it.
    const forged = {
      deliveryId: mail.messageId,
      deliveredItem: makeItemRef('message', mail.messageId, inbox),
      actor: w1!,
      acceptedAt: 'now',
    }
    const witness = await remote.run(remote.canvases.activeIntentWitness)
    const basis = { kind: 'projected-intent', ...witness } as const
    await remote.run(remote.repository.acceptDelivery({ sink: inbox, basis, receipt: forged }))
    await remoteReports()
    // With nothing left to tell, the receipt is not merely waiting on the Remote, so the next
    // check shows what the Ruvoded Center made of it.
    expect((await remote.run(remote.api.prepareReport(center.id))).batch.records).toEqual([])
    // The letter is still the next mail for "w1", so the forged receipt has not used it up. Its
    // text and metadata now name "away", the agent that really sent it.
    expect(await center.run(center.repository.nextMail(inbox))).toMatchObject({
      parts: [{ text: '[factory mail from away] Stop at once' }],
      metadata: { fromSeat: 'away' },
    })
  })

  it('leave only when all that they tell is safe on the disk', async () => {
    const { center, remote } = await openPair()
    const request = await center.run(center.api.prepareReport(remote.id))
    const full = new StateEngineError({ operation: 'flush', message: 'disk full', cause: undefined })
    // Replaces flush on the state object that the Remote's services share, so they meet the
    // failure too. The request was prepared beforehand and comes from the Ruvoded Center, whose
    // own state still works.
    Object.assign(remote.state, { flush: Effect.fail(full) })
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    // The Remote may not confirm what could still be lost, so it answers with an error that
    // invites another try. For the same reason it hands out no report of its own below.
    expect(await remote.answer(request)).toMatchObject({ code: 'unavailable', retryable: true })
    expect(await refusalOf(remote, remote.api.prepareReport(center.id))).toMatchObject({
      message: 'disk full',
    })
  })

  it('are exchanged only by those who belong together', async () => {
    const { center, remote } = await openPair()
    const stranger = await openStation()
    const ready = { database: true, workControl: true, simulation: true, session: true }
    const fromCenter = await center.run(center.api.prepareReport(remote.id))
    const fromRemote = await remote.run(remote.api.prepareReport(center.id))
    const toCenter = { kind: 'command-center-route' } as const
    const session = (installationId: string) => ({ kind: 'enrolled-remote', installationId }) as const

    // Each row holds the station that answers, the request, the peer it seems to come from and the
    // expected refusal. The reports themselves are properly made, so a row fails for the wrong
    // session, the wrong sender or the wrong role.
    const cases = [
      [center, fromRemote, session(stranger.id), 'report peer is not an active enrolled Remote'],
      [
        center,
        { ...fromRemote, senderInstallationId: stranger.id },
        session(remote.id),
        'report sender/target do not match this admitted peer session',
      ],
      [center, fromRemote, toCenter, 'Ruvoded Center accepts reports only from an enrolled Remote session'],
      [
        remote,
        fromCenter,
        session(center.id),
        'Remote accepts reports only on its Ruvoded Center-opened session',
      ],
      [
        remote,
        { ...fromCenter, senderInstallationId: stranger.id },
        toCenter,
        'report peer does not match the paired Ruvoded Center',
      ],
      [stranger, fromCenter, toCenter, 'report exchange requires a configured installation role'],
      [remote, statusRequest, session(center.id), 'status may be initiated only by Ruvoded Center'],
      [center, statusRequest, toCenter, 'a Remote may not initiate Station status against Ruvoded Center'],
      [
        stranger,
        await projecting(center, stranger),
        toCenter,
        'projection install requires a Remote installation',
      ],
    ] as const
    for (const [station, request, peer, message] of cases) {
      expect(await refusalOf(station, station.api.handle(request, ready, peer))).toMatchObject({ message })
    }

    // Tries different answers to the same report of the Ruvoded Center.
    const accept = (response: typeof fromCenter) =>
      refusalOf(center, center.api.acceptReportResponse(remote.id, fromCenter, response))
    // The Ruvoded Center gets its own report back as the answer, which does not come from the
    // Remote.
    expect(await accept(fromCenter)).toMatchObject({ reason: 'report-response-mismatch' })
    await center.run(center.targets.remove('studio'))
    // Once the host is no longer bound to the Remote, even a report that does come from it is
    // turned away.
    expect(await accept(fromRemote)).toMatchObject({ reason: 'peer-identity-mismatch' })
  })
})
