/*
 * Tests what a Center and a Remote do when one of them goes back to an older state while the other
 * has gone on. Most tests open a pair, take a backup, change things, close the original and join
 * the restored station with its partner. They then compare what both show, and what the operator
 * is asked about cards that are newer than the backup. Those questions are kept in
 * connectedStations, which all stations of this process share, so they are looked up by the host
 * id studio.
 */
import { dirname } from 'node:path'
import { Effect } from 'effect'
import { expect, it } from 'vitest'
import { agent, canvas, edge, note, queue, region } from '../../shared/canvas/fixtures.ts'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import type { PauseState } from '../../shared/ipc/records/factory.ts'
import { makeItemRef } from '../../shared/work/refs.ts'
import type { SinkRef, WorkItemKind } from '../../shared/work/types.ts'
import { revisionOf } from '../canvas/generations.ts'
import type { WorkResult } from '../records/record-bodies.ts'
import { recordWithHash, WORK_PROTOCOL } from '../records/records.ts'
import type { WorkFact } from '../records/records.ts'
import { newTask, sinkOf } from '../records/work.fixture.ts'
import { connectedStations } from '../station/live-registry.ts'
import { done, factory } from '../work/factory.fixture.ts'
import { backupOf, joined, openPair, openStation } from './api/stations.fixture.ts'
import type { OpenStation } from './api/stations.fixture.ts'
import { lostCards, withCards } from './lost-cards.ts'

/**
 * One after the other, so that the tasks have a fixed order.
 */
const create = async ({ work }: OpenStation, ...texts: string[]) => {
  for (const text of texts) await done(work.workTaskCreate('factory', 'far', text))
}
/**
 * Reads the text each task began with, from the first entry of its history, so later transitions
 * do not change the result.
 */
const textsOf = async ({ run, repository }: OpenStation) =>
  (await run(repository.readSnapshot('factory', 'far'))).tasks.items.map(({ history }) =>
    history[0]!.parts.map((part) => part.kind === 'text' && part.text).join(),
  )

it('a Ruvoded Center that was restored from a backup gets everything again, and works on', async () => {
  const { center, remote, connect } = await openPair()
  await create(center, 'monday')
  await connect()
  // Holds monday and nothing that follows. The canvas lost, tuesday, wednesday and the Remote's
  // own task have to come back from the Remote.
  const restore = await backupOf(center)
  await center.run(center.canvases.create('lost'))
  await create(center, 'tuesday')
  await create(remote, 'over there')
  await connect()
  await create(center, 'wednesday')
  await connect()
  await center.close()

  const { center: again, connect: connectAgain } = joined(await restore(), remote)
  // Made before the restored Center has heard from the Remote again, so new work meets a log that
  // is further on at the other end.
  await create(again, 'thursday')
  await connectAgain()
  await connectAgain()
  const all = ['monday', 'tuesday', 'over there', 'wednesday', 'thursday']
  // Compared as sets, because the order in which the work comes back is not what matters here.
  expect(new Set(await textsOf(again))).toEqual(new Set(all))
  expect(new Set(await textsOf(remote))).toEqual(new Set(all))
  // The canvas lost is empty and newer than the backup. With no card of the machine on it there is
  // nothing to keep, so the Remote drops it.
  expect((await remote.run(remote.canvases.list)).map(({ name }) => name)).toEqual(['factory'])
})

it('what nobody can judge any more counts as soon as the machine has a card on the canvas, and not before', async () => {
  const { center, remote, connect } = await openPair()
  const restore = await backupOf(center)
  await center.run(center.canvases.create('lost'))
  await connect()
  await create(center, 'asked for')
  await create(remote, 'over there')
  await connect()
  await center.close()

  const { center: again, connect: connectAgain } = joined(await restore(), remote)
  // Leaves out the cards that stand on another host, so the machine has none on the restored
  // canvas when its reports arrive.
  const bare = { nodes: factory.nodes.filter(({ devev }) => !devev?.host), edges: [] }
  await again.run(again.canvases.write('factory', bare))
  await connectAgain()
  await connectAgain()
  expect(await textsOf(again)).toEqual([])
  // The Remote has nothing left to send. What appears after the canvas is drawn again must
  // therefore come from what the Center noted down, not from a second delivery.
  expect((await remote.run(remote.api.prepareReport(again.id))).batch.records).toEqual([])
  await again.run(again.canvases.write('factory', factory))
  await connectAgain()
  await create(remote, 'later')
  await connectAgain()
  // Here the order counts: the two noted tasks come before the one that was made after the card
  // returned.
  expect(await textsOf(again)).toEqual(['over there', 'asked for', 'later'])
})

/**
 * The same card under another id and without edges: the machine has a card again, but not the one
 * that the work names as its agent.
 */
const drawnAnew = {
  nodes: factory.nodes.map((node) => (node.id === 'away' ? { ...node, id: 'another' } : node)),
  edges: [],
}

it.each([
  ['its card', factory],
  ['another card of its machine', drawnAnew],
])('the work and the questions of an agent are there again with %s, and get an answer', async (_, drawn) => {
  const { center, remote, connect } = await openPair()
  const nodes = factory.nodes.filter(({ devev }) => !devev?.host)
  await center.run(center.canvases.write('factory', { nodes, edges: [] }))
  // Made before the backup, so the restored Center knows this task as submitted, but nothing of
  // its claim or completion.
  const { id: task } = await done(center.work.workTaskCreate('factory', 'todo', 'Paint the door'))
  const restore = await backupOf(center)
  // The agent away gets its card only after the backup was taken, and its actor reference below
  // can be looked up only from here on.
  await center.run(center.canvases.write('factory', factory))
  await connect()
  const actors = await center.run(center.canvases.activeActorRefs)
  const away = actors.find(({ nodeId }) => nodeId === 'away')!
  await done(center.work.workTaskClaim('factory', 'todo', task, away))
  await connect()
  // Three kinds of work are done on the Remote: a finished task, an artifact and an open question.
  // All of them reach the first Center before it closes.
  await done(remote.work.workTaskTransition('factory', 'todo', task, 'completed', 'Painted'))
  const picture = { artifactId: 'door.png', parts: [{ kind: 'text', text: 'Red' }] } as const
  await done(remote.work.workArtifactPublish('factory', 'results', picture, away))
  const question = await done(remote.work.workRequestCreate('factory', 'ask', 'Red?', undefined, away))
  await connect()
  await center.close()

  const { center: again, connect: connectAgain } = joined(await restore(), remote)
  // Flattens the cards into short strings, in which 'completed 2' is a completed task with two
  // history entries.
  const shown = async ({ run, canvases }: OpenStation) =>
    (await run(canvases.read('factory'))).doc.nodes.flatMap(({ devev }) => [
      ...(devev?.tasks?.items ?? []).map(({ state, history }) => `${state} ${history.length}`),
      ...(devev?.requests?.items ?? []).map(({ state }) => state),
      ...(devev?.artifacts?.items ?? []).map(({ artifactId }) => artifactId),
    ])
  await connectAgain()
  // The reports have arrived but are only noted, as the machine has no card on the restored canvas
  // yet.
  expect(await shown(again)).toEqual(['submitted 1'])
  // Its card may come back while the machine is away, and this one may have ended before anything else was done.
  await again.run(again.canvases.write('factory', drawn))
  // Taken after the card is drawn and before the noted work is taken in. The same state is thus
  // tried twice: here by a direct call, and below by a restart and a connect.
  const restart = await backupOf(again)
  await again.run(again.api.takeInNoted(remote.id))
  expect(await shown(again)).toEqual(['completed 2', 'input-required', 'door.png'])
  await again.close()

  const { center: later, connect: connectLater } = joined(await restart(), remote)
  await connectLater()
  expect(await shown(later)).toEqual(['completed 2', 'input-required', 'door.png'])
  // Taking in the question is not enough: it must still accept an answer, and that answer must
  // reach the Remote.
  await done(later.work.workRequestResolve('factory', 'ask', question.id, 'Green', 'completed'))
  await connectLater()
  for (const station of [later, remote])
    expect(await shown(station)).toEqual(['completed 2', 'completed', 'door.png'])
})

/**
 * The binding follows from the id, so onStudio('mover', 'old') and onStudio('mover', 'new') share
 * b-mover and differ only in their session.
 */
const onStudio = (id: string, sessionId?: string) =>
  agent(id, { terminal: { bindingId: `b-${id}`, harness: 'claude', sessionId }, host: 'studio' })

it.each(['bring back', 'end'])(
  'agents that are newer than the backup go on until the operator decides: %s',
  async (answer) => {
    const { center, remote, connect } = await openPair()
    const lost = ['away', 'far', 'todo']
    // One has gone to another canvas since, and begun another session.
    const others = factory.nodes.filter(({ id }) => !lost.includes(id))
    const old = { nodes: [...others, onStudio('mover', 'old')], edges: [] }
    await center.run(center.canvases.write('factory', old))
    const restore = await backupOf(center)
    await center.run(center.canvases.write('factory', factory))
    const yard = canvas(
      [region('r'), onStudio('scout'), onStudio('mover', 'new'), queue('q'), note('n')],
      [edge('scout', 'q')],
    )
    await center.run(center.canvases.write('yard', yard))
    // Playing and both pauses are set after the backup, so the restored Center can know them only
    // from the Remote.
    for (const name of ['factory', 'yard']) await center.run(center.pause.setPlaying(name, true))
    await center.run(center.pause.setScopePaused('yard', { kind: 'node', id: 'scout' }, true))
    await center.run(center.pause.setScopePaused('yard', { kind: 'region', id: 'r' }, true))
    await connect()
    await center.close()

    const target = { hostId: 'studio', stationInstallationId: remote.id }
    const asked = () => connectedStations.undecided().get('studio')
    // Gives each canvas as its name followed by its sorted ids, so the order of the cards plays no
    // part.
    const shown = async ({ run, canvases }: OpenStation) =>
      (await run(canvases.liveDocuments)).map(({ canvasName, doc }) => [
        canvasName,
        ...doc.nodes.map(({ id }) => id).toSorted(),
      ])
    const draw = async (
      { run, canvases }: OpenStation,
      change: (nodes: CanvasDoc['nodes']) => CanvasDoc['nodes'],
    ) => run(canvases.mutate('factory', (doc) => ({ ...doc, nodes: change(doc.nodes) })))
    const first = joined(await restore(), remote)
    await first.connect()
    expect(asked()).toEqual({ agents: 3 })
    const known = ['ask', 'mover', 'results', 'w1', 'w2']
    // The note n is gone from the yard, while the queue that scout is linked to and the region
    // stay with the agents.
    expect(await shown(remote)).toEqual([
      ['factory', ...[...known, ...lost].toSorted()],
      ['yard', 'mover', 'q', 'r', 'scout'],
    ])
    expect(remote.pause.stateFor('factory').playing).toBe(true)

    // Everything else reaches the machine meanwhile: a new card, one that is deleted, and a pause.
    await draw(first.center, (nodes) => [...nodes.filter(({ id }) => id !== 'w2'), note('new')])
    // Playing is set and sent first, so that the pause after it is a real change that has to
    // arrive.
    for (const playing of [true, false]) {
      await first.center.run(first.center.pause.setPlaying('factory', playing))
      await first.connect()
    }
    expect(remote.pause.stateFor('factory').playing).toBe(false)
    const now = ['ask', 'mover', 'new', 'results', 'w1']
    // The new note is there and w2 is gone, while the three undecided cards are untouched by
    // either change.
    expect((await shown(remote))[0]).toEqual(['factory', ...[...now, ...lost].toSorted()])
    // Taken while the question is still open, so the next start shows that it is asked again.
    const restart = await backupOf(first.center)
    await first.center.close()

    const { center: again, connect: connectAgain, source } = joined(await restart(), remote)
    await connectAgain()
    expect(asked()).toEqual({ agents: 3 })
    expect(remote.pause.stateFor('factory').playing).toBe(false)
    // Until the operator decides, the undecided cards are on the Remote only and are not drawn on
    // the Center's own canvas.
    expect(await shown(again)).toEqual([['factory', ...now]])
    if (answer === 'end') source.undecided.letGo(target)
    else {
      await source.undecided.bringBack(target)
      // A canvas that exists here keeps its own pause when cards are added to it, whereas the
      // yard, which was missing entirely, returns with the play state and the pauses it had.
      expect(again.pause.stateFor('factory').playing).toBe(false)
      const paused = { playing: true, pausedNodes: ['scout'], pausedRegions: ['r'] }
      expect(again.pause.stateFor('yard')).toMatchObject(paused)
      // Once brought back, a card is like any other: deleting it removes it from the Remote too,
      // without another question.
      await draw(again, (nodes) => nodes.filter(({ id }) => id !== 'away'))
    }
    await connectAgain()
    expect(asked()).toBeUndefined()
    // The card away is missing from this list because it was deleted just above, after it had been
    // brought back.
    const left = answer === 'end' ? [] : ['far', 'todo']
    const yards = answer === 'end' ? [] : [['yard', 'mover', 'q', 'r', 'scout']]
    for (const station of [again, remote]) {
      expect(await shown(station)).toEqual([['factory', ...[...now, ...left].toSorted()], ...yards])
    }
  },
)

/**
 * One agent more than the factory has, for tests in which exactly one agent is newer than the
 * backup.
 */
const withLate = { ...factory, nodes: [...factory.nodes, onStudio('late')] }

it('what works on over there is still asked about when the application has started again', async () => {
  const { center, remote, connect } = await openPair()
  const restore = await backupOf(center)
  await center.run(center.canvases.write('factory', withLate))
  await connect()
  await center.close()
  const { center: again, connect: connectAgain } = joined(await restore(), remote)
  await connectAgain()
  // Work from the Remote in between must not make the Center take the unknown card as settled.
  await create(remote, 'over there')
  await connectAgain()
  const restart = await backupOf(again)
  await again.close()
  // The registry belongs to the process, not to a station. Unless it is cleared by hand, the check
  // below could pass on the answer left over from before the restart.
  connectedStations.setUndecided('studio', undefined)
  await joined(await restart(), remote).connect()
  expect(connectedStations.undecided().get('studio')).toEqual({ agents: 1 })
  // The number of cards is that of the canvas with late on it, so the Remote has lost none of
  // them.
  expect((await remote.run(remote.canvases.read('factory'))).doc.nodes).toHaveLength(withLate.nodes.length)
})

it('nobody asks about a card that was deleted since, and what is asked about rests before its machine is removed', async () => {
  const { center, remote, connect } = await openPair()
  const restore = await backupOf(center)
  await center.run(center.canvases.write('factory', withLate))
  await center.run(center.pause.setPlaying('factory', true))
  await connect()
  await center.close()
  const { center: again, connect: connectAgain, source } = joined(await restore(), remote)
  // The operator sees the canvas first.
  await again.run(again.canvases.liveDocuments)
  // The card away was on the canvas that the operator saw, so leaving it out is his decision. Only
  // late remains to be asked about, which is why the count below is 1.
  const nodes = factory.nodes.filter(({ id }) => id !== 'away')
  await again.run(again.canvases.write('factory', { nodes, edges: [] }))
  await connectAgain()
  expect(connectedStations.undecided().get('studio')).toEqual({ agents: 1 })
  const sent = await again.run(again.station.projectionHead)
  await connectAgain()
  // A second connect with nothing changed must not archive another projection; otherwise each
  // report would produce a new one.
  expect(await again.run(again.station.projectionHead)).toEqual(sent)
  const { doc } = await remote.run(remote.canvases.read('factory'))
  // The Center's own cards come first in their order, and the kept one is put after them.
  expect(doc.nodes.map(({ id }) => id)).toEqual([...nodes.map(({ id }) => id), 'late'])

  // Its agents rest before it is removed.
  expect(remote.pause.stateFor('factory').playing).toBe(true)
  // Allowed although a card is undecided, because the Center could read what the machine shows. It
  // throws only for a machine whose canvases are unread.
  source.rest(remote.id, true)
  await connectAgain()
  expect(remote.pause.stateFor('factory').playing).toBe(false)
})

it('a Ruvoded Center that comes back while its backup is at work elsewhere ends nothing that was begun there', async () => {
  const { center, remote, connect } = await openPair()
  // Becomes a second Center with the same history, which will work with the same Remote while the
  // first one is still open.
  const restore = await backupOf(center)
  // It has been at work for a while.
  await center.run(center.canvases.write('factory', { ...factory, nodes: [...factory.nodes, note('n')] }))
  await connect()
  const other = joined(await restore(), remote)
  // Grows with each pass: after the second one both agents must still be there and the question
  // must count 2.
  const begun: string[] = []
  for (const id of ['first', 'second']) {
    begun.push(id)
    const { run, canvases } = other.center
    await run(canvases.mutate('factory', (doc) => ({ ...doc, nodes: [...doc.nodes, onStudio(id)] })))
    await other.connect()
    // The first Center connects after each change by the other. It does not know the new agent,
    // and must ask about it instead of sending a canvas without it.
    await connect()
    const { doc } = await remote.run(remote.canvases.read('factory'))
    expect(doc.nodes.map((node) => node.id)).toEqual(expect.arrayContaining(begun))
    expect(connectedStations.undecided().get('studio')).toEqual({ agents: begun.length })
  }
})

// The first change alters the body under its old checksum, so the two no longer agree. The second
// puts a layers field in front and gets a matching checksum: it is whole, but in a form that is
// not known here.
it.each([
  ['damaged', (body: string) => body.replace('late', 'lost'), false],
  ['saved by a newer version', (body: string) => `{"layers":2,${body.slice(1)}`, true],
])(
  'an agent elsewhere goes on when its canvas is %s, until the operator decides',
  async (_, change, isMeant) => {
    const { center, remote, connect } = await openPair()
    await center.run(center.canvases.write('factory', withLate))
    const { setPlaying, setScopePaused } = center.pause
    await center.run(setPlaying('factory', true))
    await connect()
    // Set after the last connect, so the Remote still plays. The first start below must deliver
    // this pause even though the canvas itself cannot be read.
    await center.run(setPlaying('factory', false))
    await center.run(setScopePaused('factory', { kind: 'node', id: 'away' }, true))
    // Serves both statements: the SELECT uses it as it stands, and for the UPDATE its first space
    // is replaced by the SET clause, which lands between the table name and WHERE.
    const head = 'canvas_generation_documents WHERE generation = (SELECT generation FROM canvas_head)'
    await center.run(
      center.state.transaction('spoil', (db) => {
        const { body } = db.get<{ body: string }>(`SELECT body FROM ${head}`)!
        const changed = change(body)
        // Only the version that is meant to be valid gets the checksum of its changed body.
        const sum = revisionOf(isMeant ? changed : body)
        db.run(`UPDATE ${head.replace(' ', ' SET body = ?, sha256 = ? ')}`, [changed, sum])
      }),
    )
    const agents = async ({ run, canvases }: OpenStation) =>
      (await run(canvases.read('factory'))).doc.nodes.filter(({ id }) => id === 'late')
    // Opens the same folder again rather than a backup, so the spoiled canvas is what the next
    // start finds. Each start must ask about one agent, show none on the Center and leave it on
    // the Remote.
    const startAgain = async (before: OpenStation, play: Partial<PauseState>, isLocked = false) => {
      await before.close()
      const next = await openStation(dirname(before.state.info.path))
      // Replaces one operation by a failing one, to show that the agent is kept even when that
      // step cannot be done.
      if (isLocked) Object.assign(next.station, { disownProjections: Effect.fail('database is locked') })
      const pair = joined(next, remote)
      await pair.connect()
      expect(connectedStations.undecided().get('studio')).toEqual({ agents: 1 })
      expect(await agents(pair.center)).toEqual([])
      expect(await agents(remote)).toHaveLength(1)
      expect(remote.pause.stateFor('factory')).toMatchObject(play)
      return pair
    }
    const paused = { playing: false, pausedNodes: ['away'] }
    const { center: locked } = await startAgain(center, paused, true)
    // The same start without the failure: the earlier failed attempt must not have settled
    // anything.
    const { center: damaged } = await startAgain(locked, paused)
    // The older state in its place is no decision about newer agents.
    await damaged.run(damaged.canvases.restore('factory'))
    // He may play it while the machine is away.
    await damaged.run(damaged.pause.setPlaying('factory', true))
    // The play state was changed before the connect, so it has to reach the Remote along with the
    // cards that are kept.
    const { center: again, connect: connectAgain } = await startAgain(damaged, { playing: true })
    // What he deletes himself is not asked about.
    await again.run(again.canvases.write('factory', withLate))
    await connectAgain()
    await again.run(again.canvases.write('factory', factory))
    await connectAgain()
    expect(connectedStations.undecided().size).toBe(0)
    expect(await agents(remote)).toEqual([])
  },
)

it('an agent that has its card keeps the edges that are newer than the backup, and can tell that its task is done', async () => {
  const { center, remote, connect } = await openPair()
  // The cards are all in the backup and only the edges are missing, so this is about links alone.
  await center.run(center.canvases.write('factory', { ...factory, edges: [] }))
  const restore = await backupOf(center)
  await center.run(center.canvases.write('factory', factory))
  await connect()
  await center.close()
  const { center: again, connect: connectAgain, source } = joined(await restore(), remote)
  const edges = async ({ run, canvases }: OpenStation) =>
    (await run(canvases.read('factory'))).doc.edges.map(({ id }) => id)
  const all = ['w1>away', 'away>todo', 'away>ask', 'away>results']
  await connectAgain()
  // Zero differs from no entry: something is undecided, but no agent is among it.
  expect(connectedStations.undecided().get('studio')).toEqual({ agents: 0 })
  expect(await edges(remote)).toEqual(all)
  // One that is drawn again, even the other way round, is not missing.
  await again.run(again.canvases.write('factory', { ...factory, edges: [edge('todo', 'away')] }))
  await connectAgain()
  await source.undecided.bringBack({ hostId: 'studio', stationInstallationId: remote.id })
  await connectAgain()
  const now = ['todo>away', ...all.filter((id) => id !== 'away>todo')]
  for (const station of [again, remote]) expect(await edges(station)).toEqual(now)
})

it('what comes back for a machine takes nothing from the cards that are here', () => {
  const here = canvas([...factory.nodes, onStudio('scout')])
  // Makes a card on studio whose id and binding are chosen apart, so that either can clash with a
  // card that is here.
  const taking = (id: string, bindingId: string) =>
    agent(id, { terminal: { bindingId, harness: 'codex' }, host: 'studio' })
  const told = canvas(
    // Two agents of the Ruvoded Center, and two that have the ids of other cards.
    [taking('w1', 'b-w1'), taking('x', 'b-w2'), taking('todo', 'b-new'), taking('scout', 'b-old')],
    [edge('scout', 'todo')],
  )
  const documents = new Map([['factory', here]])
  const both = withCards(here, 'factory', lostCards(new Map([['factory', told]]), documents, 'studio'))
  // The existing cards must stay the same and in front, as what is lost is only added after them.
  expect(both.nodes.slice(0, here.nodes.length)).toEqual(here.nodes)
  expect(both.nodes.slice(here.nodes.length).map(({ id }) => id)).toEqual(['todo-lost', 'scout-lost'])
  // The edge follows its cards to their new ids; with the old ones it would join two cards that
  // were here before.
  expect(both.edges).toMatchObject([{ fromNode: 'scout-lost', toNode: 'todo-lost' }])
})

it('a machine that does not tell what it shows keeps it, and gets no work that it may not know', async () => {
  const { center, remote, connect } = await openPair()
  const restore = await backupOf(center)
  await center.run(center.canvases.create('lost'))
  await create(center, 'monday')
  await connect()
  await center.close()
  // The same Remote, except that it fails when asked for the projection it shows, so the Center
  // cannot find out what is on it.
  const older = {
    ...remote,
    station: { ...remote.station, projectionByReference: () => Effect.fail('unknown op') },
  }
  const { center: again, connect: connectAgain, source } = joined(await restore(), older as never)
  await create(remote, 'over there')
  await create(again, 'tuesday')
  await connectAgain()
  // The entry is there but has no number: the Center knows that something is undecided, not how
  // many agents it concerns.
  expect(connectedStations.undecided().get('studio')).toEqual({ agents: undefined })
  expect((await remote.run(remote.canvases.list)).map(({ name }) => name)).toEqual(['factory', 'lost'])
  // tuesday is held back because the Remote might refuse work for a card it does not know. The
  // other direction stays open, so the Center still gets the Remote's task.
  expect(await textsOf(remote)).toEqual(['monday', 'over there'])
  expect(await textsOf(again)).toContain('over there')
  const target = { hostId: 'studio', stationInstallationId: remote.id }
  // Nothing can be brought back when the Center does not know what the machine shows; letting go
  // needs no such knowledge.
  await expect(source.undecided.bringBack(target)).rejects.toThrow('Update Orlend there')
  // Nor can it be removed: it would not hear that it has to stop.
  expect(() => source.rest(remote.id, true)).toThrow('decide first')
  source.undecided.letGo(target)
  // With the question settled, both the projection and the withheld task go out in this one
  // connect.
  await connectAgain()
  expect(connectedStations.undecided().size).toBe(0)
  expect((await remote.run(remote.canvases.list)).map(({ name }) => name)).toEqual(['factory'])
  expect(await textsOf(remote)).toContain('tuesday')
})

it('a forged report of forgotten canvases adds no more than its machine may add to its own canvases now', async () => {
  const { center, remote } = await openPair()
  // Looked up while all agents have cards, because the forged work names w1 after its card is
  // gone.
  const seats = await center.run(center.canvases.activeActorRefs)
  const actor = (nodeId: string) => seats.find((ref) => ref.nodeId === nodeId)!
  // Has a queue with the id far, but none of the cards that tie the factory canvas to the machine.
  const bare = canvas([queue('far')])
  await center.run(center.canvases.write('factory', bare))
  await center.run(center.canvases.write('private', bare))

  // This one has a card nowhere.
  await center.run(center.targets.bind({ hostId: 'attic', stationInstallationId: 'attic-1' }))
  const task = newTask('planted')
  const artifact = { artifactId: 'planted', parts: [] }
  const publish = (nodeId: string) =>
    ({ operation: 'artifact.publish', artifact, publishedBy: actor(nodeId) }) as const
  // Three claims to compare: a task on a canvas the machine has no card on, a task in a queue it
  // may use, and an artifact by an agent that is not its own.
  const told: readonly (readonly [WorkResult, WorkItemKind, SinkRef])[] = [
    [{ operation: 'task.create', task }, 'task', sinkOf('far', 'private')],
    [{ operation: 'task.create', task }, 'task', sinkOf('far')],
    // In the name of an agent of the Ruvoded Center, which has no card when the report comes.
    [publish('w1'), 'artifact', sinkOf('results')],
  ]
  // A real report serves as the pattern; only the sender and the records are exchanged, so it is
  // not turned away for its form.
  const report = await remote.run(remote.api.prepareReport(center.id))
  for (const installationId of ['attic-1', remote.id]) {
    // Each sender names itself as the home of its records, in keeping with the session it reports
    // on.
    const route = { eventHome: installationId, entityHome: installationId }
    const forged = told.map(([body, kind, sink], index) =>
      recordWithHash<WorkFact>(
        {
          protocol: WORK_PROTOCOL,
          id: { route, seq: `${index + 1}` },
          recordType: 'fact',
          item: makeItemRef(kind, 'planted', sink),
          operation: body.operation,
          predecessor: null,
          basis: { kind: 'projected-intent', generation: '1', contentSha256: 'f'.repeat(64) },
          body,
        },
        'today',
      ),
    )
    const batch = { ...report.batch, records: forged }
    const request = { ...report, senderInstallationId: installationId, batch }
    const session = { kind: 'enrolled-remote', installationId } as const
    await center.run(center.api.handle(request, undefined as never, session))
  }

  const shown = async () => {
    const canvases = ['factory', 'private'].map((name) => center.repository.snapshotsForCanvas(name))
    const sinks = (await Promise.all(canvases.map((all) => center.run(all)))).flat()
    return sinks.map(({ canvasName, nodeId }) => `${canvasName}/${nodeId}`)
  }
  // Nothing shows at first from either sender, since the canvases have no card that would let the
  // records in.
  expect(await shown()).toEqual([])
  await center.run(center.canvases.write('factory', factory))
  await center.run(center.api.takeInNoted('attic-1'))
  // attic is enrolled but has no card anywhere, so redrawing the factory canvas gives it no
  // rights.
  expect(await shown()).toEqual([])
  await center.run(center.api.takeInNoted(remote.id))
  // Of the three claims of the other machine only the task for far on the factory canvas remains.
  // Its twin on private and the artifact in the name of w1 stay out.
  expect(await shown()).toEqual(['factory/far'])
})

// The number is how many tasks the restored Remote makes before it connects. With 0 its log is
// shorter than the Center remembers, with 1 it differs at the first lost place, and with 3 it is
// as long as before, so length alone would not tell.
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
  // These three reach the Center and are then missing from the restored Remote.
  await create(remote, 'tuesday', 'wednesday', 'thursday')
  await connect()
  await remote.close()
  const again = await restore()
  for (let task = 0; task < tasks; task++) await create(again, 'another')
  const { connect: connectAgain } = joined(center, again)
  // Tried twice, because the first refusal must not leave anything behind that lets the second
  // attempt pass.
  for (let attempt = 0; attempt < 2; attempt++) {
    await expect(connectAgain()).rejects.toMatchObject({ reason: 'remote-restored' })
  }
})

it('a Remote of an older version, which sends nothing again, is said to need an update', async () => {
  const { center, remote, connect } = await openPair()
  // Taken before monday, so the restored Center has no record of a task that the Remote regards as
  // delivered.
  const restore = await backupOf(center)
  await create(remote, 'monday')
  await connect()
  await connect()
  await center.close()
  await create(remote, 'tuesday')

  const older: OpenStation = {
    ...remote,
    // Replaces the Center's cursors with those the Remote has on record, as if nothing had been
    // lost. It then goes on after monday, the Center finds a gap in the sequence, and explain
    // turns that into remote-outdated.
    answer: async (request) => {
      if (request.op !== 'report') return remote.answer(request)
      const { acknowledged } = await remote.run(remote.station.cursorsWith(center.id))
      return remote.answer({ ...request, batch: { ...request.batch, acknowledge: acknowledged } })
    },
  }
  await expect(joined(await restore(), older).connect()).rejects.toMatchObject({ reason: 'remote-outdated' })
})
