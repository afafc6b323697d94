/*
 * Exercises the page's edge operations and the functions that find a place for a card. The edge
 * tests start a page on a small canvas, call an operation and read the result from the page state,
 * where refusals show up as `error` and accepted edits as a new document. The placement tests
 * mostly call the functions directly, with plain rectangles, and compare exact coordinates.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { CanvasEdge } from '../../../shared/canvas/types.ts'
import { dragHoldMemberIds, findOpenPosition, findRoomIn, placeAround } from './placement.ts'
import { canvas, note, startPage, taskQueue } from './page.fixture.ts'

afterEach(() => vi.unstubAllGlobals())

const region = { id: 'region', type: 'group', x: 0, y: 0, width: 400, height: 400 } as const
const start = (...edges: CanvasEdge[]) =>
  startPage({ factory: { nodes: [note('a'), note('b'), taskQueue('queue'), region], edges } })

// The canvas already has an edge from `b` to `a`. It does not block the one from `a` to `b`, since
// a relation counts as existing only in its own direction.
it('adds an edge with its sides and criteria, selects it, and refuses a second one', async () => {
  const page = await start({ id: 'back', fromNode: 'b', toNode: 'a' })
  page.addEdge({ source: 'a', target: 'b', sourceHandle: 's-top', targetHandle: 't-left' })
  // `s-middle` names none of the four sides, so the edge must come out without a `fromSide` key,
  // which `toStrictEqual` would notice even if it were undefined.
  page.addEdge({ source: 'queue', target: 'a', sourceHandle: 's-middle' })
  const [, plain, tasks] = page.state().doc.edges
  expect(plain).toStrictEqual({ id: plain!.id, fromNode: 'a', toNode: 'b', fromSide: 'top', toSide: 'left' })
  // A ULID has 26 characters from Crockford's base 32, which leaves out I, L, O and U.
  expect(plain!.id).toMatch(/^edge-[0-9A-HJKMNP-TV-Z]{26}$/)
  expect(tasks).toStrictEqual({
    id: tasks!.id,
    fromNode: 'queue',
    toNode: 'a',
    devev: { criteria: { mode: 'tasks' } },
  })
  expect(page.state().selectedEdgeId).toBe(tasks!.id)
  page.addEdge({ source: 'a', target: 'b' })
  expect(page.state()).toMatchObject({
    error: 'That relation already exists.',
    doc: { edges: { length: 3 } },
  })
})

// Each row holds the sources, the target, the error shown and the reasons for skipping. In the
// first row `a` is added once, its repetition is the duplicate, and `queue` is added too; as
// something was added, there is no error.
it.each([
  [['a', 'a', 'queue'], 'b', '', ['duplicate']],
  [['a', 'b'], 'region', 'Cannot connect to that target.', ['invalid-target', 'invalid-target']],
  [['b'], 'b', 'A node cannot connect to itself.', ['self']],
  [['b', 'region'], 'b', 'No new relations to create.', ['self', 'group-source']],
  [['gone'], 'b', 'No new relations to create.', ['missing-source']],
  [[], 'b', '', []],
])('connects %j to %s', async (sources, target, error, reasons) => {
  const page = await start()
  page.state$.setState({ selectedNodeIds: ['a'] })
  const plan = page.connectAllToTarget(sources, target, { keepSelection: true })
  expect(plan.skipped.map(({ reason }) => reason)).toEqual(reasons)
  // Only a plan that adds something may leave an undo step.
  expect(page.state()).toMatchObject({ error, selectedNodeIds: ['a'], canUndo: plan.toAdd.length > 0 })
  expect(page.state().doc.edges.map(({ fromNode }) => fromNode)).toEqual(
    plan.toAdd.map(({ fromNode }) => fromNode),
  )
})

it('edits one edge and leaves no empty fields behind', async () => {
  const edge: CanvasEdge = { id: 'e', fromNode: 'a', toNode: 'b' }
  const page = await start({ ...edge, devev: { kind: 'blocks', ports: ['msg.send'] } }, { ...edge, id: 'f' })
  const now = () => page.state().doc.edges[0]
  const other = page.state().doc.edges[1]
  page.setEdgeCriteria('e', { mode: 'approval', step: 'ship' })
  // The stored `kind` is gone along with the old criteria, while the ports stay.
  expect(now()?.devev).toStrictEqual({ ports: ['msg.send'], criteria: { mode: 'approval', step: 'ship' } })
  page.setEdgePorts('e', [])
  page.setEdgeCriteria('e')
  page.toggleEdgeArrow('e', 'to')
  // With empty ports and absent criteria nothing is left in `devev`, so the record itself must be
  // gone.
  expect(now()).toStrictEqual({ ...edge, toEnd: 'arrow' })
  page.toggleEdgeArrow('e', 'to')
  page.editEdgeLabel('e', ' ')
  expect(now()).toStrictEqual(edge)
  // The edge that was not edited has to stay the same object, not merely an equal one.
  expect(page.state().doc.edges[1]).toBe(other)
})

it('asks before it deletes edges', async () => {
  const page = await start({ id: 'e', fromNode: 'a', toNode: 'b' }, { id: 'f', fromNode: 'b', toNode: 'a' })
  const confirm = vi.fn(() => false)
  vi.stubGlobal('askUser', confirm)
  page.state$.setState({ selectedEdgeId: 'e' })
  await page.deleteEdges(['e', 'f', 'gone'])
  await page.deleteEdges(['gone'])
  // The unknown id is not counted, so the first call asks about two relations and the second asks
  // nothing.
  expect(confirm.mock.calls).toEqual([['Delete 2 relations?']])
  expect(page.state().doc.edges).toHaveLength(2)
  confirm.mockReturnValue(true)
  await page.deleteEdges(['e'])
  expect(page.state()).toMatchObject({ selectedEdgeId: '', doc: { edges: [{ id: 'f' }] } })
})

it('fills a region row by row, until no card has room', () => {
  const size = { width: 260, height: 110 }
  const ground = { x: -120, y: -60, width: 560, height: 320 }
  const nodes = [note('outside', { x: 900 })]
  const places = Array.from({ length: 5 }, (_, index) => {
    const at = findRoomIn(ground, nodes, size)
    if (at) nodes.push(note(`n${index}`, { ...at, ...size }))
    return at && [at.x, at.y]
  })
  // The first place lies 12 from the left and 36 from the top, and cards are 16 apart: -108 + 260
  // + 16 = 168. A third column would start at 444, beyond the right edge at 440.
  expect(places).toEqual([[-108, -24], [168, -24], [-108, 102], [168, 102], undefined])
})

it('keeps its distance from cards of other rows, and leaves an inner region alone', () => {
  const yard = { ...region, width: 900 }
  const inner = { ...region, id: 'inner', x: 10, y: 30, width: 300, height: 150 }
  const cards = [note('a', { x: 320, y: 36 }), note('low', { x: 12, y: 290, width: 538 })]
  expect(findRoomIn(yard, [yard, inner, ...cards], { width: 240, height: 100 })).toEqual({ x: 576, y: 36 })
})

it.each([
  ['in the middle of a region', { x: 200, y: 200 }, [80, 150]],
  ['at its right edge', { x: 390, y: 200 }, [148, 150]],
  ['in its upper left corner', { x: 5, y: 5 }, [12, 36]],
  ['beside it', { x: 410, y: 200 }, [290, 150]],
])('puts a card around a point %s', (_, point, place) => {
  // The card is centred on the point where it can be: 200 - 120 = 80 and 200 - 50 = 150. Near the
  // right edge it is held back to 400 - 240 - 12 = 148.
  const { x, y } = placeAround(canvas(region), point, { width: 240, height: 100 })
  expect([x, y]).toEqual(place)
})

it('finds room ring by ring, and the members of a region', () => {
  const size = { width: 240, height: 100 }
  const taken = note('taken', { x: -120, y: -50 })
  expect(findOpenPosition([], { x: 0, y: 0 }, size)).toEqual({ x: -120, y: -50 })
  // The next ring lies 268 further out in both directions: -120 - 268 = -388 and -50 - 268 = -318.
  expect(findOpenPosition([taken], { x: 0, y: 0 }, size)).toEqual({ x: -388, y: -318 })
  const column = note('column', { x: -388, y: -9000, height: 18_000 })
  expect(findOpenPosition([taken, column], { x: 0, y: 0 }, size)).toEqual({ x: -120, y: -318 })
  const everywhere = note('all', { x: -9000, y: -9000, width: 18_000, height: 18_000 })
  // When no place is free the card goes where it would have gone on an empty canvas.
  expect(findOpenPosition([everywhere], { x: 0, y: 0 }, size)).toEqual({ x: -120, y: -50 })

  const onBorder = note('border', { x: 280, y: 350 })
  expect(dragHoldMemberIds(canvas(region, onBorder, note('out', { x: 281 })), region)).toEqual(['border'])
})
