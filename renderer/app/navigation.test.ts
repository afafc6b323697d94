/*
 * Tests how the page moves between canvases: opening, creating, deleting and following node
 * references. The calls run against a fake station that holds canvases in memory, and results are
 * read from `state$` or from the station itself. Many cases overlap two operations or let one
 * bridge call fail, to pin down which canvas stays on show and which error the operator sees.
 * Where a call must be slow or fail, the test wraps the fake bridge and passes the other calls on.
 */
import { beforeEach, describe, expect, test } from 'vitest'
import { makeFakeBridge, makeFakeStation } from '../dev/fake-bridge.ts'
import type { FakeStation } from '../dev/fake-bridge.ts'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import { replaceOrlendApi } from './bridge.ts'
import { commitDoc } from './document/document.ts'
import {
  createCanvas,
  deleteCanvas,
  makeNavigationClock,
  openCanvas,
  refreshSnapshotsSoft,
} from './navigation.ts'
import {
  decodeEvent,
  followNodeRef,
  makeNodeRefNavigationCoordinator,
  NodeRefNavigationError,
} from './node-ref-navigation.ts'
import { state$ } from './state.ts'

/**
 * The text of each node is its id. As the canvases below are filled with `doc(name)`, the first
 * node tells which canvas a document belongs to.
 */
const doc = (...ids: string[]): CanvasDoc => ({
  nodes: ids.map((id) => ({ id, type: 'text', text: id, x: 0, y: 0, width: 10, height: 10 })),
  edges: [],
})

const ref = (canvasName: string, nodeId: string) => ({
  ref: `orlend://canvas/${canvasName}?node=${nodeId}`,
  canvasName,
  nodeId,
})

let station: FakeStation
const open = () => state$.getState()

// The page state is shared by the whole module, so the name, error and loading flag of the test
// before have to be cleared.
beforeEach(() => {
  station = makeFakeStation()
  for (const name of ['alpha', 'beta']) station.canvases.set(name, { doc: doc(name), revision: 1 })
  replaceOrlendApi(makeFakeBridge(station))
  state$.setState({ canvasName: '', error: '', canvasLoading: false })
})

describe('opening', () => {
  test('shows another canvas in one change, with a fresh view', async () => {
    await openCanvas('alpha')
    state$.setState({ searchQuery: 'x', selectedNodeId: 'alpha', regionSlotOrder: ['r'] })
    // Collects each state in which the name and the document belong to different canvases. It
    // stays empty only if both change in the same `setState`.
    const mixed: string[] = []
    const stop = state$.subscribe(({ canvasName, doc }) => {
      if (doc.nodes[0]?.id !== canvasName) mixed.push(canvasName)
    })
    await openCanvas('beta')
    stop()
    expect(mixed).toEqual([])
    expect(open()).toMatchObject({
      canvasName: 'beta',
      searchQuery: '',
      selectedNodeId: '',
      regionSlotOrder: [],
      canvasLoading: false,
    })
  })

  test('the newest of two wins, however late the other answers', async () => {
    const bridge = makeFakeBridge(station)
    // Holds back the read of `alpha` until `beta` is completely open, which makes the order of the
    // answers certain without timers.
    const slow = Promise.withResolvers<void>()
    replaceOrlendApi({
      ...bridge,
      readCanvas: async (name) => {
        if (name === 'alpha') await slow.promise
        return bridge.readCanvas!(name)
      },
    })
    const late = openCanvas('alpha')
    await openCanvas('beta')
    slow.resolve()
    // Without this wait the test would end before the late answer had its chance to replace
    // `beta`.
    await late
    expect(open()).toMatchObject({ canvasName: 'beta', canvasLoading: false, error: '' })
  })

  test('a failure keeps the canvas on show', async () => {
    await openCanvas('alpha')
    await openCanvas('missing')
    expect(open()).toMatchObject({
      canvasName: 'alpha',
      canvasLoading: false,
      error: 'canvas "missing" not found',
    })
  })

  // Creating succeeds here and only the list call after it rejects, so no error may be shown.
  test('a new canvas shows, and does not count as failed, when only the list cannot be read', async () => {
    const listCanvases = () => Promise.reject(new Error('database is busy'))
    replaceOrlendApi({ ...makeFakeBridge(station), listCanvases })
    await createCanvas('gamma')
    expect(open()).toMatchObject({ canvasName: 'gamma', error: '' })
  })

  test('what was edited a moment before is saved', async () => {
    await openCanvas('alpha')
    // Not awaited and not yet saved: `openCanvas` has to write the edit before it leaves. The
    // station then holds both nodes, `alpha` and `new`.
    commitDoc(doc('alpha', 'new'))
    await openCanvas('beta')
    expect(station.canvases.get('alpha')?.doc.nodes).toHaveLength(2)
  })
})

// Three ways to leave a canvas whose last edit cannot be saved in its place. The message about the
// recovery canvas must outlast the navigation, which otherwise would clear or replace the error.
test.each([
  ['opening another canvas', () => openCanvas('beta')],
  ['following a node reference', () => followNodeRef(ref('beta', 'beta'))],
  ['deleting another canvas', () => deleteCanvas('beta')],
])('%s still tells where the edits of the canvas before went', async (_case, leave) => {
  await openCanvas('alpha')
  state$.setState({ error: 'seen' })
  const bridge = makeFakeBridge(station)
  // Only `alpha` fails, for reading and for writing. Other names go through, so the recovery copy
  // can be written and the next canvas opened.
  replaceOrlendApi({
    ...bridge,
    readCanvas: async (name) => {
      if (name === 'alpha') throw new Error('unreadable')
      return bridge.readCanvas!(name)
    },
    writeCanvas: async (name, ...rest) => {
      if (name === 'alpha') throw new Error('revision conflict; reload before saving')
      return bridge.writeCanvas!(name, ...rest)
    },
  })
  commitDoc(doc('alpha', 'mine'))
  await leave()
  expect(open().error).toMatch(/^canvas "alpha" changed concurrently; .* saved as canvas "recovery-/)
  // The message is not kept forever: the next successful navigation clears it.
  await createCanvas('gamma')
  expect(open().error).toBe('')
})

// The station answers with a name in lower case, and the page has to follow that answer and not
// the name it asked for.
test('a created canvas opens under the name that it got', async () => {
  await createCanvas('Gamma')
  expect(open().canvasName).toBe('gamma')
  expect(open().canvases.map(({ name }) => name)).toEqual(['alpha', 'beta', 'gamma'])
})

// Each row pairs a raw cause with the beginning of the sentence the operator gets for it.
test.each([
  ['database is locked', 'Another program is using the database. Try again in a moment.'],
  ['canvas generation 4 expected 2 documents but loaded 0', 'The canvases cannot be read. Export a backup'],
])(
  'a canvas that could not be created says so, also when it was the open one that failed: %s',
  async (cause, reason) => {
    await openCanvas('alpha')
    // Leaves an unsaved edit on `alpha`, so the failing write may be that of the open canvas and
    // not of `gamma`. The error has to name `gamma` all the same.
    commitDoc(doc('alpha', 'mine'))
    station.failures.set('writeCanvas', cause)
    await createCanvas('gamma')
    expect(open().canvasName).toBe('alpha')
    expect(open().error).toContain(`The canvas "gamma" was not created. ${reason}`)
  },
)

// With `beta` gone, `alpha` is the one left. Deleting that too leaves none, and the page ends on a
// new canvas named `factory`, not on an empty view.
test('deleting the open canvas opens the next; after the last a new one is made', async () => {
  await openCanvas('beta')
  await deleteCanvas('beta')
  expect(open().canvasName).toBe('alpha')
  await deleteCanvas('alpha')
  expect(open()).toMatchObject({ canvasName: 'factory', canvasLoading: false })
})

test('slow snapshots are not waited for', async () => {
  const before = open().snapshots
  // This promise never settles, so the test can finish only if `refreshSnapshotsSoft` stops
  // waiting by itself. The snapshots must then be the same object as before.
  replaceOrlendApi({ refreshSnapshots: () => new Promise(() => undefined) })
  await refreshSnapshotsSoft(doc())
  expect(open().snapshots).toBe(before)
})

describe('node references', () => {
  test('opens the canvas with the node selected', async () => {
    await openCanvas('alpha')
    await followNodeRef(ref('beta', 'beta'))
    expect(open()).toMatchObject({ canvasName: 'beta', selectedNodeId: 'beta', focusNodeId: 'beta' })
  })

  test('a failure reaches the bridge and leaves the canvas on show', async () => {
    await openCanvas('alpha')
    // Two nodes with one id: `gone` matches none and is missing, `twin` matches two and is
    // ambiguous. Neither may move the page away from `alpha`.
    station.canvases.set('beta', { doc: doc('twin', 'twin'), revision: 2 })
    for (const [nodeId, code] of [
      ['gone', 'missing'],
      ['twin', 'duplicate'],
    ] as const) {
      await expect(followNodeRef(ref('beta', nodeId))).rejects.toMatchObject({ code })
    }
    // The error on show is that of the second attempt, as the later failure replaces the earlier
    // one.
    expect(open()).toMatchObject({
      canvasName: 'alpha',
      canvasLoading: false,
      error: 'node reference / The referenced node identity is ambiguous.',
    })
  })

  // The wrong events have, in turn, an extra field, a node id that differs from the reference, an
  // escaped spelling of the same `n`, an array around them, and no object at all. Each gives
  // undefined and does not throw.
  test('only an exact event with a canonical reference is taken', () => {
    const event = ref('beta', 'n')
    expect(decodeEvent(event)).toEqual(event)
    for (const wrong of [
      { ...event, deliveryId: 'x' },
      { ...event, nodeId: 'other' },
      { ...event, ref: event.ref.replace('=n', '=%6E') },
      [event],
      null,
    ]) {
      expect(decodeEvent(wrong)).toBeUndefined()
    }
  })

  test('a newer navigation ends an older one quietly, failed or not', async () => {
    const clock = makeNavigationClock()
    const applied: string[] = []
    const coordinator = makeNodeRefNavigationCoordinator({
      clock,
      readCanvas: async (name) => {
        // Starts a newer navigation on the shared clock in the middle of the read, so the one that
        // is reading is outdated when its answer or its error arrives.
        clock.begin()
        if (name === 'bad') throw new Error('read failed')
        return { name, doc: doc('n'), revision: 'r', workRevision: '0', actorRefs: [] }
      },
      apply: ({ canvasName }) => applied.push(canvasName),
    })
    expect(coordinator.hasReceived()).toBe(false)
    // Both calls must resolve: an outdated navigation neither applies its canvas nor reports its
    // failure.
    await coordinator.navigate(ref('good', 'n'))
    await coordinator.navigate(ref('bad', 'n'))
    expect(applied).toEqual([])
    // A malformed event is rejected, in contrast to an outdated one, as no newer navigation
    // explains it.
    await expect(coordinator.navigate({})).rejects.toThrow(NodeRefNavigationError)
    expect(coordinator.hasReceived()).toBe(true)
  })
})
