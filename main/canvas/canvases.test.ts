/*
 * Tests the canvas service through its public effects over a real database, with a new one for
 * each test. Where the service itself could not bring about a state, such as damage, a Remote or
 * work rows, the test writes it by SQL. Many tests then check two things: what the caller gets,
 * and whether the store gained a generation. Those about lasting state restart the service in
 * between, so that nothing can be answered from memory.
 */
import { DatabaseSync } from 'node:sqlite'
import { Effect } from 'effect'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { CanvasDoc, CanvasNode } from '../../shared/canvas/types.ts'
import { openCanvases } from './canvases.fixture.ts'
import { revisionOf } from './generations.ts'
import { resolveNodeRef } from './resolve-node-ref.ts'
import { compileStationPortfolioBody } from './station-portfolio.ts'

/**
 * The revision of a canvas without nodes and edges. Tests pass it as the expected revision right
 * after `create`, and use it to show that a refused write has changed nothing.
 */
const EMPTY_REVISION = '1ddf1d31190da6e68449f240aefa5e9b87896f675196008d26c8ea7431ec8b4c'

let canvases: Awaited<ReturnType<typeof openCanvases>>
beforeEach(async () => {
  canvases = await openCanvases()
  // Sidecar files go below the directory of the test, so `discard` removes them too.
  vi.stubEnv('ORLEND_CANVASES_DIR', `${canvases.home}/sidecars`)
})
afterEach(async () => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  // Takes the variable as it is now: after a restart that is the second instance, and the first
  // has been closed already.
  await canvases.discard()
})

/**
 * The text defaults to the id, and `devev` is left out altogether when it is not given.
 */
const note = (id: string, devev?: CanvasNode['devev'], text = id): CanvasNode => ({
  id,
  type: 'text',
  x: 0,
  y: 0,
  width: 10,
  height: 10,
  ...(devev && { devev }),
  text,
})
const doc = (...nodes: CanvasNode[]): CanvasDoc => ({ nodes, edges: [] })

/**
 * Read from the table and not through the service, so a superfluous commit shows up as an
 * additional row.
 */
const generations = () =>
  canvases.tamper('SELECT generation, cause, document_count AS count FROM canvas_generations')

/**
 * Closes without deleting, then opens the same directory. A `run` or `service` taken before
 * belongs to the closed runtime, so tests have to take both from `canvases` again.
 */
async function restart(): Promise<void> {
  await canvases.close()
  canvases = await openCanvases(canvases.home)
}

test('a new installation gets its first canvas once', async () => {
  const { run, service } = canvases
  await run(service.ensureSeed)
  // The second call finds a canvas and changes nothing. The witness and the doctor below still
  // speak of generation 1.
  await run(service.ensureSeed)
  expect(await run(service.list)).toMatchObject([{ name: 'factory' }])
  // Blanks around the name and the capital letter are gone in the answer.
  expect(await run(service.read(' Factory '))).toMatchObject({
    name: 'factory',
    doc: { nodes: [], edges: [] },
    revision: EMPTY_REVISION,
    workRevision: '0',
  })
  expect(await run(service.activeIntentWitness)).toEqual({
    generation: '1',
    contentSha256: '3cf833a9e44526c72fd381c38a8072ef624820f29e3dbee316b93c05a4027259',
  })
  expect(await run(service.doctor)).toMatchObject({
    status: 'ok',
    detail: expect.stringMatching(/orlend\.db · gen 1$/),
  })
})

test('the doctor says at once that another program has locked the database', async () => {
  const { run, service, home } = canvases
  await run(service.ensureSeed)
  const other = new DatabaseSync(`${home}/state/orlend.db`)
  // Holds the write lock on a connection of its own until `close`, which also ends the open
  // transaction.
  other.exec('BEGIN IMMEDIATE')
  const start = performance.now()
  expect(await run(service.doctor)).toMatchObject({
    status: 'error',
    detail: 'another program has locked the database; nothing is saved until it lets go',
  })
  // The bound is what `at once` means here: the doctor may not sit out a long wait for the lock.
  expect(performance.now() - start).toBeLessThan(4000)
  other.close()
  expect(await run(service.doctor)).toMatchObject({ status: 'ok' })
})

test('a write stands on the revision that it was made from', async () => {
  const { run, service } = canvases
  const changes: unknown[] = []
  service.subscribeChanges((name, detail) => changes.push([name, detail]))
  await run(service.create('plan'))
  // Succeeds because `create` has just stored the empty document. From here on EMPTY_REVISION is
  // out of date for `plan`.
  const { revision } = await run(service.write('plan', doc(note('a')), EMPTY_REVISION))

  const stale = 'revision conflict; reload before saving'
  await expect(run(service.write('plan', doc(note('b')), EMPTY_REVISION))).rejects.toThrow(stale)
  // This canvas was never made, and still the expected revision makes it a conflict and not a
  // creation.
  await expect(run(service.write('other', doc(), EMPTY_REVISION))).rejects.toThrow(stale)
  expect((await run(service.read('plan'))).doc).toEqual(doc(note('a')))

  const [before] = await run(service.list)
  // The same content with the right revision: the revision stays, and so does the time in the
  // list.
  expect(await run(service.write('plan', doc(note('a')), revision))).toEqual({ revision })
  expect(await run(service.list)).toEqual([before])
  // One for `create` and one for the first write. The two refused writes and the repeated one add
  // none.
  expect(generations()).toHaveLength(2)
  expect(changes).toEqual([
    ['plan', { next: doc() }],
    ['plan', { previous: doc(), next: doc(note('a')) }],
  ])
})

test('canvases outlive the process, in their own order', async () => {
  // Written out of order on purpose. The answer puts `a_b` before `a-b` and both before `a1`,
  // which differs from plain character order, where the hyphen comes first and the underscore
  // last.
  for (const name of ['b', 'a-b', 'a1', 'a_b', 'a']) {
    await canvases.run(canvases.service.write(name, doc(note(name))))
  }
  // Adds to the nodes it is given, so both notes after the restart show that the change worked on
  // the stored document.
  await canvases.run(canvases.service.mutate('b', ({ nodes }) => doc(...nodes, note('more'))))
  await restart()
  const { run, service } = canvases
  expect((await run(service.liveDocuments)).map(({ canvasName }) => canvasName)).toEqual([
    'a',
    'a_b',
    'a-b',
    'a1',
    'b',
  ])
  expect((await run(service.read('b'))).doc).toEqual(doc(note('b'), note('more')))
})

test('removing the last canvas leaves none, and its files go with it', async () => {
  const { run, service } = canvases
  await run(service.create('plan'))
  const digest = await run(service.writeSidecar('Plan', 'digest.txt', 'all quiet'))
  // The file is named after the canonical name, although the call said `Plan`.
  expect(digest).toBe(`${canvases.home}/sidecars/plan.digest.txt`)
  await run(service.remove('plan'))
  expect(await run(service.list)).toEqual([])
  // The removal is a generation too, one with 0 documents. An empty store is thus told apart from
  // a lost one.
  expect(generations().at(-1)).toMatchObject({ cause: 'remove', count: 0 })
  await expect(run(service.read('plan'))).rejects.toThrow('canvas "plan" is not in the active portfolio')
  await expect(run(service.remove('plan'))).rejects.toThrow('canvas "plan" does not exist')
  // Seeding asks only whether there are any canvases now, not whether there once were.
  await run(service.ensureSeed)
  expect(await run(service.list)).toMatchObject([{ name: 'factory' }])
})

test('work lists are never stored, and work changes are passed on', async () => {
  const { run, service } = canvases
  const message = { messageId: 'm', role: 'user', parts: [{ kind: 'text', text: 'do it' }] } as const
  const tasks = { items: [{ id: 't', state: 'submitted', history: [message] } as const] }
  // The document comes with a task list and a text made from it, as an editor holding a read
  // canvas could send it back.
  await run(service.write('plan', doc(note('sink', { entity: { kind: 'task' }, tasks }, 'do it'))))
  // The list is gone and the text is the plain `tasks`, since work belongs to the work records.
  const stored = doc(note('sink', { entity: { kind: 'task' } }, 'tasks'))
  expect((await run(service.read('plan'))).doc).toEqual(stored)

  const told = vi.fn()
  service.subscribeChanges(told)
  canvases.changeWork('PLAN', 'sink')
  // The blank makes this an invalid name, so it is dropped without an error. Only the call for
  // `PLAN` is heard.
  canvases.changeWork('no canvas', 'sink')
  expect(told.mock.calls).toEqual([['plan', undefined]])
})

/** A row as the work records would write it, with only the columns that matter here. */
function insertWork(table: string, row: Record<string, string | number>): void {
  const ids = { canvas_name: 'plan', node_id: 'sink', entity_home: 'inst-1' }
  const fact = { fact_event_home: 'inst-1', fact_entity_home: 'inst-1', fact_seq: '1' }
  const times = { origin_at: 'now', received_at: 'now' }
  // `row` is spread last, so a test can replace any default, as the second task does with its
  // `fact_seq`.
  const all = Object.entries({ ...ids, ...fact, ...times, ...row })
  // Strings are quoted but not escaped, so a value must not contain a single quote.
  const values = all.map(([, value]) => (typeof value === 'string' ? `'${value}'` : value))
  canvases.tamper(`INSERT INTO ${table} (${all.map(([column]) => column)}) VALUES (${values})`)
}
const SEAT = `seat_${'a'.repeat(64)}`

test('the current work is laid onto the canvas when it is read', async () => {
  const { run, service, tamper } = canvases
  const sink = note('sink', { entity: { kind: 'task' } }, 'tasks')
  // Only the bare node is written. Tasks and messages seen further down can therefore come from
  // nowhere but the tables.
  const { revision } = await run(service.write('plan', doc(sink)))
  tamper("INSERT INTO station_installation VALUES (1, 'inst-1', 'now')")
  tamper("INSERT INTO station_configuration VALUES (1, 'command-center', 'local', NULL, NULL, 0, 'now')")

  const by = { actor_seat_id: SEAT }
  const item = { ...by, brief_message_id: 'm1', updated_at: 'now', artifact_ids_json: '["a"]' }
  const said = { role: 'user', parts_json: '[{"kind":"text","text":"Paint it"}]' }
  // `t2` goes in first but was created later. The read answers `t1` before `t2`, so the order
  // follows `created_at` and not the insertion.
  insertWork('work_tasks', { ...item, task_id: 't2', state: 'completed', created_at: '2' })
  insertWork('work_tasks', { ...item, task_id: 't1', state: 'working', created_at: '1', fact_seq: '2' })
  insertWork('work_requests', { ...item, request_id: 'r', state: 'input-required', created_at: '1' })
  insertWork('work_messages', { ...by, ...said, message_id: 'm2', position: 0 })
  insertWork('work_artifacts', { ...by, artifact_id: 'a', parts_json: '[]' })
  // Ties the message to task `t1`, where it is both the history and the brief named by
  // `brief_message_id`.
  const thread = { parent_lane: 'task', item_id: 't1', message_id: 'm1', message_kind: 'brief', position: 0 }
  insertWork('work_task_messages', { ...said, ...thread })

  const read = await run(service.read('plan'))
  // Work does not count towards the revision, so someone editing the canvas gets no conflict
  // because a task has moved on.
  expect(read.revision).toBe(revision)
  // The text has a line for each task: `t1` shows the words of its brief, while `t2` has no
  // message row and falls back to its id.
  expect(read.doc.nodes[0]).toMatchObject({
    text: 'Paint it\nt2',
    devev: {
      tasks: { items: [{ id: 't1', claimedBy: SEAT, history: [{ taskId: 't1' }] }, { id: 't2' }] },
      messages: { items: [{ messageId: 'm2' }] },
    },
  })
})

test('what one reader does to a canvas reaches no other', async () => {
  const { run, service } = canvases
  await run(service.write('plan', doc(note('a', { entity: { kind: 'agent' } }))))
  // Tries three depths: the list of nodes, a node, and the entity within it. Freezing only the
  // outer object would let the second and third assignment through.
  const spoil = (given: CanvasDoc) => {
    expect(() => ((given.nodes as CanvasNode[])[0] = note('forged'))).toThrow(TypeError)
    expect(() => ((given.nodes[0] as { x: number }).x = 1)).toThrow(TypeError)
    expect(() => ((given.nodes[0]!.devev!.entity as { kind: string }).kind = 'task')).toThrow(TypeError)
    return given
  }
  spoil((await run(service.read('plan'))).doc)
  spoil((await run(service.liveDocuments))[0]!.doc)
  spoil((await run(service.authoritySnapshot)).documents.get('plan')!)
  // The function handed to `mutate` gets a frozen document as well. It returns it unchanged, which
  // is allowed.
  await run(service.mutate('plan', spoil))
  await restart()
  // After the restart the document is parsed from the database and not the one that was written,
  // so this covers the other way in.
  spoil((await canvases.run(canvases.service.read('plan'))).doc)
})

test('a listener that fails keeps no other from hearing', async () => {
  const { run, service } = canvases
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const told = vi.fn()
  // Subscribed first, so its error comes before the other listener has had its turn.
  service.subscribeChanges(() => {
    throw new Error('deaf')
  })
  const leave = service.subscribeChanges(told)
  await run(service.create('a'))
  leave()
  await run(service.create('b'))
  // Once, for `a`: the failure before it did no harm, and after `leave` the creation of `b` is not
  // heard.
  expect(told).toHaveBeenCalledTimes(1)
  expect(log.mock.calls[0]![0]).toBe('[canvases] change listener failed for a:')
})

describe('a document that cannot be stored leaves the store as it was', () => {
  // Nests lists around a 1: deep(2) gives [[1]]. With 5000 levels it tries a document that is too
  // deep to be stored.
  const deep = (levels: number): unknown => (levels === 0 ? 1 : [deep(levels - 1)])
  test.each([
    ['no document', null],
    ['a promise', Promise.resolve(doc())],
    ['an unknown member', { ...doc(), more: 1 }],
    ['a number that is not finite', doc({ ...note('a'), x: Number.NaN })],
    ['a node without text', { nodes: [{ ...note('a'), text: undefined }], edges: [] }],
    ['an own __proto__', JSON.parse('{"nodes":[],"edges":[],"__proto__":{}}')],
    ['a list for a node', { nodes: [[]], edges: [] }],
    ['depth', { nodes: [deep(5000)], edges: [] }],
  ])('%s', async (_, proposed) => {
    const { run, service } = canvases
    // Gives the refused write something to spoil, so the unchanged revision below means something.
    await run(service.create('plan'))
    await expect(run(service.write('plan', proposed as CanvasDoc))).rejects.toThrow(
      'cannot write canvas "plan": ',
    )
    // A result of `mutate` goes through the same checks as a written document; only the wording of
    // the refusal differs.
    await expect(run(service.mutate('plan', () => proposed as CanvasDoc))).rejects.toThrow('cannot mutate')
    expect((await run(service.read('plan'))).revision).toBe(EMPTY_REVISION)
    // The one generation is from `create`. Neither refusal has left one behind.
    expect(generations()).toHaveLength(1)
  })

  test.each(['', 'my canvas', '../up', '-a', 'x'.repeat(65), '__proto__'])('name %j', async (name) => {
    const { run, service } = canvases
    // The refusal quotes the name as the caller gave it.
    const refusal = `invalid canvas name "${name}"`
    await expect(run(service.write(name, doc()))).rejects.toThrow(refusal)
    await expect(run(service.read(name))).rejects.toThrow(refusal)
  })
})

test('names and ids that objects know already are ordinary ones', async () => {
  const { run, service } = canvases
  // With a plain object as a lookup table, these keys would find members of its prototype instead
  // of nothing.
  await run(service.write('constructor', doc(note('__proto__'), note('toString'))))
  await restart()
  const read = await canvases.run(canvases.service.read('constructor'))
  expect(read.doc.nodes.map(({ id }) => id)).toEqual(['__proto__', 'toString'])
})

test('a node reference finds one node, or says why not', async () => {
  const { run, service } = canvases
  // Both nodes with the id `two` are stored without complaint. It is the reference that refuses to
  // choose between them.
  await run(service.write('plan', doc(note('page', { entity: { kind: 'page' } }), note('two'), note('two'))))
  const find = (canvasName: string, nodeId: string, expectedEntityKind?: string) =>
    run(resolveNodeRef(service, { canvasName, nodeId }, { expectedEntityKind }))

  expect(await find('plan', 'page', 'page')).toMatchObject({
    key: 'orlend://canvas/plan?node=page',
    node: { id: 'page' },
  })
  // The first case differs from the service, which would read `Plan` as `plan`: a reference has to
  // be in canonical form already. The others name what is missing, doubled or of another kind.
  const failures = [
    [find('Plan', 'page'), { _tag: 'InvalidNodeRef' }],
    [find('other', 'page'), { _tag: 'CanvasNotFound' }],
    [find('plan', 'none'), { _tag: 'NodeNotFound' }],
    [find('plan', 'two'), { _tag: 'DuplicateNodeId', count: 2 }],
    [find('plan', 'page', 'agent'), { _tag: 'NodeKindMismatch', expected: 'agent', actual: 'page' }],
  ] as const
  for (const [found, failure] of failures) await expect(found).rejects.toMatchObject(failure)
})

test('an agent that no station can seat keeps nobody from the canvases', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { run, service, tamper } = canvases
  tamper("INSERT INTO station_known_installations VALUES ('inst-1', 'now')")
  tamper("INSERT INTO station_installation VALUES (1, 'inst-1', 'now')")
  tamper("INSERT INTO station_configuration VALUES (1, 'command-center', 'local', NULL, NULL, 0, 'now')")
  // Without a host the agent gets its seat on this installation. `retired-box` is a host that no
  // row here knows.
  const agent = (id: string, host?: string) =>
    note(id, {
      entity: { kind: 'agent', name: 'a' },
      terminal: { bindingId: id, harness: 'claude' },
      ...(host && { host }),
    })
  // Has a host that is just as unknown, but no terminal. It is neither listed with a seat nor
  // warned about.
  const card = note('card', { entity: { kind: 'agent', name: 'seen' }, host: 'box' })
  await run(service.write('plan', doc(agent('seated'), agent('lost', 'retired-box'), card)))

  expect((await run(service.read('plan'))).actorRefs).toMatchObject([{ nodeId: 'seated' }])
  await run(service.list)
  // Writing another canvas makes a new generation, and the lost agent is looked at again. Still
  // there is only one warning, as nothing about that agent has changed.
  await run(service.write('other', doc()))
  await run(service.list)
  expect(warn.mock.calls).toEqual([
    ['[canvases] agent left without a seat:', 'actor "plan/lost" is placed on unresolved host "retired-box"'],
  ])
})

/**
 * Switches the installation by its configuration row alone, while the service keeps running. Later
 * reads have to notice this without a restart.
 */
function becomeRemote(): void {
  canvases.tamper("INSERT INTO station_known_installations VALUES ('center', 'now')")
  canvases.tamper("INSERT INTO station_configuration VALUES (1, 'remote', 'box', 'box', 'center', 0, 'now')")
}

/** As the Ruvoded Center has it done on a Remote. */
function install(generation: string, body: string): void {
  const sha = revisionOf(body)
  // The body is JSON and may hold single quotes, which SQL wants doubled.
  canvases.tamper(
    `INSERT INTO station_projection_versions VALUES ('${generation}', '${sha}', '9', '${sha}', '${body.replaceAll("'", "''")}', 'made', 'received')`,
  )
  // The head is a single row with the key 1, so a later installation replaces the one before.
  canvases.tamper(`INSERT OR REPLACE INTO station_projection_head VALUES (1, '${generation}', '${sha}')`)
}

test('a Remote reads what its Ruvoded Center installed, and authors nothing', async () => {
  const { run, service } = canvases
  // Done while the installation may still author. The empty list below shows that a Remote leaves
  // its own canvas out, although it is still stored.
  await run(service.ensureSeed)
  const seat = note('x', {
    entity: { kind: 'agent', name: 'a' },
    terminal: { bindingId: 'b', harness: 'grok' },
  })
  // Builds the body with the function of the program itself, giving the host `local` the
  // installation `inst-1`.
  const body = compileStationPortfolioBody(new Map([['sent', doc(seat)]]), new Map([['local', 'inst-1']]))
  becomeRemote()
  expect(await run(service.list)).toEqual([])
  await expect(run(service.activeIntentWitness)).rejects.toThrow('installation has no active intent')

  install('4', body)
  // The time is the column that says when the projection was received, not when it was made.
  expect(await run(service.list)).toEqual([{ name: 'sent', modifiedAt: 'received' }])
  expect(await run(service.readWithIntentWitness('sent'))).toMatchObject({
    read: { doc: doc(seat), actorRefs: [{ nodeId: 'x' }] },
    intentWitness: { generation: '4', contentSha256: revisionOf(body) },
  })
  // `ensureSeed` is refused too, although it would have nothing to change here: the installation
  // is checked before the documents.
  for (const refused of [service.write('sent', doc()), service.create('new'), service.ensureSeed]) {
    await expect(run(refused as typeof service.ensureSeed)).rejects.toThrow(
      /^cannot canvas\.\w+: Remote installations consume Ruvoded Center projection and never author canvases$/,
    )
  }
})

test('canvases that a Remote cannot read any more keep no newer ones from it', async () => {
  const { run, service } = canvases
  becomeRemote()
  // Hash and head fit this body, so it is refused for what it says and not as corrupt.
  install('4', '{"protocol":"of an older version"}')
  await expect(run(service.list)).rejects.toThrow('projection body violates the portfolio contract')

  const told = vi.fn()
  service.subscribeChanges(told)
  const body = compileStationPortfolioBody(new Map([['sent', doc(note('a'))]]), new Map())
  // The read before the operation fails and counts as no canvases at all. `sent` is therefore told
  // as new, with only `next`.
  await run(service.announceChangesOf(Effect.sync(() => install('5', body))))
  expect(told.mock.calls).toEqual([['sent', { next: doc(note('a')) }]])
})

describe('a store that has lost canvases for good is refused, never repaired', () => {
  // The first case renames the row to a form that is not canonical, the second deletes it. Both
  // end with the same message, as neither leaves a document that counts.
  test.each([
    "UPDATE canvas_generation_documents SET name = 'Factory'",
    'DELETE FROM canvas_generation_documents',
  ])('%s', async (damage) => {
    await canvases.run(canvases.service.ensureSeed)
    canvases.tamper(damage)
    // Without it the service could answer from what it had in memory before the damage.
    await restart()
    const { run, service } = canvases
    const message = 'canvas generation 1 expected 1 documents but loaded 0'
    await expect(run(service.list)).rejects.toThrow(message)
    // A write is refused as well. It would otherwise commit a new generation from the incomplete
    // one and make the loss final.
    await expect(run(service.write('factory', doc()))).rejects.toThrow(message)
    expect(await run(service.doctor)).toMatchObject({ status: 'error' })
  })

  test('without its head', async () => {
    await canvases.run(canvases.service.ensureSeed)
    canvases.tamper('DELETE FROM canvas_head')
    await restart()
    const { run, service } = canvases
    const message = 'canvas database head is missing while generation rows exist; recovery required'
    // Seeding looks at an apparently empty store here, and must not start over with a first canvas
    // beside the old generations.
    await expect(run(service.ensureSeed)).rejects.toThrow(message)
    expect(await run(service.doctor)).toMatchObject({ status: 'error', detail: message })

    const log = vi.spyOn(console, 'error').mockImplementation(() => {})
    // `start` cannot fail, so that a broken store does not keep the program from starting. The
    // console is the only place where the error shows.
    await run(service.start)
    await vi.waitFor(() => expect(log).toHaveBeenCalled())
  })
})
