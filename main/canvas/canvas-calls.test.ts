/*
 * Runs the page's canvas calls against a store from a fixture and the process-wide authoring gate,
 * with the station role and the snapshots made up. Each test gets a fresh store and fresh calls,
 * so the answer numbers that reads hand out start over, while the gate is shared and has to be
 * reopened after a closure. `call` sends every request as the same page and takes arguments of any
 * type, which lets the tests send malformed ones. Differences are checked as the page would use
 * them, laid over the answer before.
 */
import { Effect, Layer, ManagedRuntime } from 'effect'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { queue } from '../../shared/canvas/fixtures.ts'
import { withChanges } from '../../shared/ipc/changes.ts'
import type { CanvasNews, CanvasRead } from '../../shared/ipc/records/canvas.ts'
import { defaultSettings } from '../../shared/settings/defaults.ts'
import type { StationSettings } from '../../shared/settings/types.ts'
import { taskBrief } from '../../shared/work/item-text.ts'
import { updatesOf } from '../../shared/work/without-thread.ts'
import { mainAuthoringGate } from './authoring-gate.ts'
import { openCanvases } from './canvases.fixture.ts'
import { CanvasesService } from './canvases-service.ts'
import { SettingsService } from '../state/settings-service.ts'
import { canvasCalls } from './canvas-calls.ts'
import { insertTasks } from './many-tasks.fixture.ts'

/**
 * The permits below are minted for this same id; with another sender the tagged writes would be
 * refused.
 */
const PAGE = 7
const DOC = { nodes: [{ id: 'n', type: 'text', text: 'hi', x: 0, y: 0, width: 10, height: 10 }], edges: [] }

let store: Awaited<ReturnType<typeof openCanvases>>
let role: StationSettings['role']
/** Also with what no page of ours would send. */
let call: (key: keyof ReturnType<typeof canvasCalls>, ...args: unknown[]) => Promise<unknown>

beforeEach(async () => {
  store = await openCanvases()
  role = 'command-center'
  // Evaluated on every read, so a test that sets `role` after this setup still changes what the
  // calls see.
  const settings = Effect.sync(() => ({
    ...defaultSettings(),
    station: { ...defaultSettings().station, role },
  }))
  const runtime = ManagedRuntime.make(
    Layer.merge(
      Layer.succeed(CanvasesService)(store.service),
      Layer.succeed(SettingsService)({ get: settings } as Partial<
        SettingsService['Service']
      > as SettingsService['Service']),
    ),
  )
  const nothingKnown = async () => ({ bundles: [] })
  const calls = canvasCalls({
    run: (operation) => runtime.runPromise(operation),
    snapshots: { current: nothingKnown, refresh: nothingKnown },
    regionRollups: async () => [],
  })
  // Being async, it turns an error thrown at once into a rejection, so `rejects` covers both
  // kinds.
  call = async (key, ...args) => (calls[key] as (...args: unknown[]) => unknown)({ id: PAGE }, ...args)
})
afterEach(() => store.discard())

test('a canvas is made, written under its revision, read and removed', async () => {
  const { revision } = (await call('createCanvas', 'a')) as CanvasRead
  const written = await call('writeCanvas', 'a', DOC, revision)
  expect(await call('readCanvas', 'a')).toMatchObject({
    doc: DOC,
    revision: (written as CanvasRead).revision,
  })
  // The first write has replaced this revision, so sending it again plays a page that edits an
  // outdated copy.
  await expect(call('writeCanvas', 'a', DOC, revision)).rejects.toThrow(
    'revision conflict; reload before saving',
  )
  await call('deleteCanvas', 'a')
  expect(await call('listCanvases')).toEqual([])
})

test('a page that knows a canvas gets it again only when it has changed', async () => {
  const { revision, workRevision } = (await call('createCanvas', 'a')) as CanvasRead
  expect(await call('readCanvas', 'a', { revision, workRevision })).toBeUndefined()
  // Both revisions have to match; a differing work revision alone brings the canvas again.
  expect(await call('readCanvas', 'a', { revision, workRevision: '1' })).toMatchObject({ revision })
  await call('writeCanvas', 'a', DOC, revision)
  expect(await call('readCanvas', 'a', { revision, workRevision })).toMatchObject({ doc: DOC })
})

test('a page gets only what changed since the last answer, if it has that one', async () => {
  await call('createCanvas', 'a')
  await call('createCanvas', 'b')
  const read = async (name: string, known?: CanvasRead) =>
    (await call('readCanvas', name, known)) as CanvasRead & CanvasNews
  const write = (text: string) =>
    call('writeCanvas', 'a', {
      ...DOC,
      nodes: [
        { ...DOC.nodes[0], text },
        { ...DOC.nodes[0], id: 'm' },
      ],
    })
  const first = await read('a')
  await write('one')
  const { changes } = await read('a', first)
  const second = withChanges(first, changes) as CanvasRead
  expect(second).toMatchObject({ name: 'a', doc: { nodes: [{ text: 'one' }, { id: 'm' }] } })

  await write('two')
  // Only the text of `n` differs between the two answers, so the unchanged node `m` must not be
  // sent.
  expect(JSON.stringify(await read('a', second))).not.toContain('"m"')
  // Here that answer is lost.
  await write('three')
  // The page still holds the second answer while the calls last gave the third, so the numbers
  // differ and the whole document comes.
  expect(await read('a', second)).toMatchObject({ doc: { nodes: [{ text: 'three' }, { id: 'm' }] } })
  const third = await read('a')
  // Only one answer is remembered, whatever canvas it was of: reading `b` replaces that of `a`,
  // and the next read of `a` comes whole.
  await read('b')
  await write('four')
  expect(await read('a', third)).toHaveProperty('doc')
})

test('a page gets of finished tasks what it shows: until their list is open, how many there are', async () => {
  const { revision } = (await call('createCanvas', 'a')) as CanvasRead
  await call('writeCanvas', 'a', { nodes: [queue('todo')], edges: [] }, revision)
  insertTasks('a', 'todo', 3, 4).forEach(store.tamper)
  // Leaves task-2 unfinished, so one read shows both treatments: its four history entries arrive,
  // those of the finished tasks don't.
  store.tamper("UPDATE work_tasks SET state = 'completed' WHERE task_id <> 'task-2'")
  const first = (await call('readCanvas', 'a')) as CanvasRead
  const tasksOf = ({ doc }: CanvasRead) => doc.nodes[0]!.devev!.tasks!.items
  expect(tasksOf(first)).toMatchObject([
    { id: 'task-1', state: 'completed', history: [] },
    { id: 'task-2', history: { length: 4 } },
    { id: 'task-3', state: 'completed', history: [] },
  ])

  // No revisions are sent, because the canvas itself hasn't changed and matching ones would end
  // the read with nothing.
  const { changes } = (await call('readCanvas', 'a', {
    answer: first.answer,
    openList: 'todo',
  })) as CanvasNews
  const opened = withChanges(first, changes) as CanvasRead
  expect(await call('readCanvas', 'a', { ...opened, openList: 'todo' })).toBeUndefined()
  const tasks = tasksOf(opened)
  // An opened finished task comes with one history entry of its four, yet still reports three
  // updates like the unfinished one.
  expect(tasks.map(({ history }) => history.length)).toEqual([1, 4, 1])
  expect(tasks.map(updatesOf)).toEqual([3, 3, 3])
  const whole = await store.run(store.service.read('a'))
  expect(whole.doc.nodes[0]!.devev!.tasks!.items.map(taskBrief)).toEqual(tasks.map(taskBrief))
  // The shortening is done for the page's answer; a direct read of the store still has all
  // entries.
  expect(whole.doc.nodes[0]!.devev!.tasks!.items[0]!.history).toHaveLength(4)
})

test.each([
  ['a name that is no text', 'readCanvas', [{}]],
  ['a name that is none', 'createCanvas', ['../a']],
  ['a revision that is no text', 'writeCanvas', ['a', DOC, 1]],
  ['a document that is none', 'writeCanvas', ['a', { nodes: [{ id: 'n' }], edges: [] }]],
] as const)('%s is refused', async (_, key, args) => {
  await expect(call(key, ...args)).rejects.toThrow()
  // A refused call must not have left a canvas behind either.
  expect(await call('listCanvases')).toEqual([])
})

test('a Remote edits nothing', async () => {
  role = 'remote'
  const calls = [call('createCanvas', 'a'), call('writeCanvas', 'a', DOC), call('deleteCanvas', 'a')]
  for (const refused of calls) await expect(refused).rejects.toThrow("A Remote can't edit the canvas")
})

describe('while a quit waits for the last writes', () => {
  const tagged = (operation: string, requestId = 'r') => ({ __orlendFinalWrite: { requestId, operation } })
  let epoch: number
  beforeEach(() => {
    ;({ epoch } = mainAuthoringGate.beginPrecommit())
    mainAuthoringGate.mintFinalWritePermit(epoch, { senderId: PAGE, requestId: 'r' })
  })
  // In this order, since the gate reopens only with no permit left and after a clean drain. If it
  // stayed closed, the next `beginPrecommit` would throw.
  afterEach(async () => {
    mainAuthoringGate.revokeFinalWritePermit(epoch, { senderId: PAGE, requestId: 'r' })
    await mainAuthoringGate.drain(epoch)
    mainAuthoringGate.recover(epoch)
  })

  test('only the page that was asked may write', async () => {
    await call('createCanvas', 'a', tagged('canvas.create'))
    // The undefined revision keeps the tag in its own argument place.
    await call('writeCanvas', 'a', DOC, undefined, tagged('canvas.write'))
    expect(await call('readCanvas', 'a')).toMatchObject({ doc: DOC })
  })

  // A valid permit exists in every case; the tag alone is what falls short.
  test.each([
    ['no tag', undefined, 'main authoring is precommit-closed'],
    ['the tag of another request', tagged('canvas.write', 'other'), 'does not match an active'],
    [
      'the tag of another operation',
      tagged('canvas.create'),
      'for canvas.create cannot authorize canvas.write',
    ],
    ['a tag with more in it', { ...tagged('canvas.write'), more: 1 }, 'must be the exact envelope'],
    ['a tag with less in it', { __orlendFinalWrite: { requestId: 'r' } }, 'must be the exact envelope'],
  ])('%s admits no write', async (_, tag, message) => {
    await expect(call('writeCanvas', 'a', DOC, undefined, tag)).rejects.toThrow(message)
  })
})

test('a tag admits nothing while no quit is under way', async () => {
  const tag = { __orlendFinalWrite: { requestId: 'r', operation: 'canvas.write' } }
  await expect(call('writeCanvas', 'a', DOC, undefined, tag)).rejects.toThrow('current phase is open')
})
