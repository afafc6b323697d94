/*
 * Checks the decisions behind the field's menus and tools: palette search, the placing and naming
 * of new nodes, regions from a selection, edge looks, menu places and double clicks. The actions
 * write to the shared store, so those tests seed its document, act, and read the result back.
 * Everything else is called as a plain function with fixed numbers.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { canvas, note, region } from '../../../shared/canvas/fixtures.ts'
import type { CanvasEdge, TextNode } from '../../../shared/canvas/types.ts'
import { state$ } from '../../app/state.ts'
import { HUE } from '../../ui/palette.ts'
import { makeAddActions } from './add-actions.ts'
import { createRegionFromIds } from './context-menus.tsx'
import { edgeLook } from './devev-edge.tsx'
import { nextPosition } from './field-tools.tsx'
import { CANVAS_HELP_KEYS, CANVAS_HELP_POINTER } from './interaction-map.tsx'
import { placeAbove, placeAtPointer } from './menu-place.ts'
import { isDoubleClick } from './minimap-stack.tsx'
import { filterEntries } from './palette-entries.tsx'

// Each test starts from an empty document and no error. The returned function is the teardown:
// pending timers run while they are still fake, so none carries over into the next test.
beforeEach(() => {
  vi.useFakeTimers()
  state$.setState({ canvasName: 'factory', doc: canvas([]), error: '' })
  return () => {
    vi.runAllTimers()
    vi.useRealTimers()
  }
})

/**
 * Reads the store on each call, so it gives the node added last at that moment and not at setup.
 */
const added = () => state$.getState().doc.nodes.at(-1)!

describe('the add palette', () => {
  // The search ignores case and outer spaces and matches inside a label, as "cod" does in Claude
  // Code. It also looks beyond labels and groups, since "blocks" appears in neither for tasks and
  // requests.
  test.each([
    { query: 'blocks', found: ['tasks', 'requests'], groups: ['Sinks', 'Sinks'] },
    { query: ' GEO', found: ['terminal'], groups: ['Geography'] },
    { query: 'cod', found: ['Codex', 'Claude Code'], groups: ['Actors', 'Actors'] },
    { query: 'nothing like it', found: [], groups: [] },
  ])('finds $found for "$query"', ({ query, found, groups }) => {
    const entries = filterEntries(query)
    expect(entries.map(({ label }) => label)).toEqual(found)
    expect(entries.map(({ group }) => group)).toEqual(groups)
  })

  test('names each run of rows of one group', () => {
    const groups = filterEntries('').map(({ group }) => group)
    // Keeps a group only where it differs from the row before. Geography is listed twice because
    // its rows are not all adjacent.
    expect(groups.filter((group, index) => group !== groups[index - 1])).toEqual([
      'Actors',
      'Geography',
      'Sinks',
      'Schedulers',
      'Geography',
    ])
  })

  test('puts the first six nodes on fixed places and the next where there is room', () => {
    const size = { width: 240, height: 100 }
    // The callback supplies the point to use once the fixed places are taken. Each result is
    // stored as a node before the next is asked for, so the document fills up as it would in use.
    const place = () => nextPosition(size, () => ({ x: 1000, y: 1000 }))
    const places = Array.from({ length: 7 }, (_, index) => {
      const at = place()
      const node = note(`n${index}`, undefined, { ...at, ...size })
      state$.setState(({ doc }) => ({ doc: canvas([...doc.nodes, node]) }))
      return [at.x, at.y]
    })
    // Three places to a row, 340 apart, with the next row 190 lower.
    expect(places.slice(0, 4)).toEqual([
      [-120, -60],
      [220, -60],
      [560, -60],
      [-120, 130],
    ])
    // Centred on the supplied point: 1000 − 240 / 2 = 880 and 1000 − 100 / 2 = 950.
    expect(places[6]).toEqual([880, 950])
  })

  test('a page takes the address and profile of the region it is made in', () => {
    const defaults = { page: { url: 'https://orders.test', profile: 'shop' } }
    // The region keeps the fixture's own bounds, and the point 100, 100 has to fall within them
    // for the defaults to apply.
    state$.setState({ doc: canvas([region('r', { devev: { region: { defaults } } })]) })
    const dismiss = vi.fn()
    makeAddActions(() => ({ x: 100, y: 100 }), dismiss).addPage()
    expect(added()).toMatchObject({ url: 'https://orders.test', devev: { browser: { profile: 'shop' } } })
    expect(dismiss).toHaveBeenCalledOnce()
  })

  test('no two agents of a canvas begin with the same name', () => {
    // A plain note with an agent's name does not use it up: the sonnet agent below still gets the
    // name without a number.
    state$.setState({ doc: canvas([note('n', undefined, { text: 'Claude Code · sonnet' })]) })
    const { addAgent } = makeAddActions(() => ({ x: 0, y: 0 }), vi.fn())
    // Numbers run separately for each model, so the third opus is 3 although a sonnet came
    // between.
    for (const model of ['opus', 'opus', 'sonnet', 'opus']) {
      addAgent({ harness: 'claude', host: 'box', agentHost: 'box', model })
    }
    const agents = state$.getState().doc.nodes.slice(1) as readonly TextNode[]
    expect(agents.map(({ text }) => text)).toEqual([
      'Claude Code · opus',
      'Claude Code 2 · opus',
      'Claude Code · sonnet',
      'Claude Code 3 · opus',
    ])
    // The terminal's label has to be the same as the node's text, number included.
    expect(agents.map(({ devev }) => devev?.terminal?.label)).toEqual(agents.map(({ text }) => text))
  })

  test('an agent for an impossible host is refused with a reason, and the palette stays', () => {
    const dismiss = vi.fn()
    const choice = { harness: 'claude', host: 'no host', agentHost: 'local' } as const
    makeAddActions(() => ({ x: 0, y: 0 }), dismiss).addAgent(choice)
    // A refusal leaves the document as it was, puts the reason in the store and does not dismiss,
    // so the choice can be corrected.
    expect(state$.getState().doc.nodes).toHaveLength(0)
    expect(state$.getState().error).toContain('invalid station host id')
    expect(dismiss).not.toHaveBeenCalled()
  })
})

test('a region made from a selection surrounds it', () => {
  const size = { width: 100, height: 50 }
  state$.setState({
    doc: canvas([note('a', undefined, size), note('b', undefined, { ...size, x: 200, y: 100 }), note('c')]),
  })
  createRegionFromIds(['a', 'b'])
  // The two notes span 300 by 150, and 48 is added on every side: 300 + 96 = 396 and 150 + 96 =
  // 246. The third note is not among the ids and has no effect.
  expect(added()).toMatchObject({ type: 'group', x: -48, y: -48, width: 396, height: 246 })
})

// Each row names only what it changes from a plain edge and only the parts of the look it is
// about. Colour 1 on a blocking edge gives the same crimson as blocking itself, while colour 5 is
// kept as a choice.
test.each<{ name: string; edge?: Partial<CanvasEdge>; live?: object; look: object }>([
  { name: 'soft', look: { color: HUE.steel, width: 1.2, opacity: 0.55 } },
  {
    name: 'with criteria',
    edge: { devev: { criteria: { mode: 'tasks' } } },
    look: { color: HUE.steel, opacity: 0.9 },
  },
  {
    name: 'blocking with its mirrored colour',
    edge: { color: '1' },
    live: { phase: 'blocks', detail: '2 open' },
    look: { color: HUE.crimson, width: 1.6, label: 'Select edge · blocks · 2 open' },
  },
  {
    name: 'blocking in a chosen colour',
    edge: { color: '5' },
    live: { phase: 'blocks' },
    look: { color: HUE.cyan },
  },
  { name: 'rippling', live: { rippling: true }, look: { width: 1.6, rippling: true } },
  { name: 'in the cone', live: { impact: 'in' }, look: { width: 2.1, opacity: 1 } },
])('an edge: $name', ({ edge, live, look }) => {
  // The live values are spread last, so a row overrides these defaults.
  const data = { phase: 'relates', detail: '', rippling: false, ...live } as const
  expect(edgeLook({ ...data, edge: { id: 'e', fromNode: 'a', toNode: 'b', ...edge } })).toMatchObject(look)
})

test('menus stay inside the window', () => {
  const page = { width: 1000, height: 700 }
  const menu = { width: 268, height: 500 }
  expect(placeAtPointer({ x: 100, y: 100 }, menu, page, 72)).toMatchObject({ left: 105, top: 105 })
  // Neither side fits after the pointer, so both flip: 990 − 268 − 5 = 717 and 690 − 500 − 5 =
  // 185.
  expect(placeAtPointer({ x: 990, y: 690 }, menu, page, 72)).toMatchObject({ left: 717, top: 185 })
  // Here neither side of the pointer has room: below would end at 905, and above would start at
  // −105, which is raised to the limit of 72.
  expect(placeAtPointer({ x: 100, y: 400 }, menu, page, 72)).toMatchObject({ top: 72 })
  const trigger = { left: 950, top: 600 } as DOMRect
  // The left edge is pulled in from 950 to 724, the bottom is 700 − 600 + 6, and the height is 600
  // − 72.
  expect(placeAbove(trigger, page, 72)).toEqual({ left: 724, bottom: 106, maxHeight: 528 })
})

// Both conditions have to hold: 50 units is too far even at 200 ms, and 320 ms is too late even on
// the same spot.
test.each([
  { ms: 200, distance: 30, double: true },
  { ms: 200, distance: 50, double: false },
  { ms: 320, distance: 0, double: false },
])('two minimap clicks $ms ms and $distance units apart', ({ ms, distance, double }) => {
  // The times travel with the clicks, so the test needs no clock.
  const first = { at: { x: 0, y: 0 }, time: 0 }
  expect(isDoubleClick(first, { at: { x: distance, y: 0 }, time: ms })).toBe(double)
})

test('the interaction map is complete', () => {
  // These counts have to be changed along with the lists whenever an entry is added or removed.
  expect([CANVAS_HELP_POINTER.length, CANVAS_HELP_KEYS.length]).toEqual([17, 7])
})
