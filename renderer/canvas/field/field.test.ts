/*
 * Drives the feed and the gesture handlers without a browser or a rendered editor, on the real
 * page stores and with fake timers. The tests play the editor: they report moves and selections to
 * the feed, which changes the shown records, and call the gesture handlers in the order the editor
 * would. What comes of it is read from two places, the document in the page state and the records
 * of the feed, because the two differ on purpose while a drag or a camera move is under way. The
 * stores are shared between tests, so opening a field resets them and the cleanup stops its feed.
 */
import { NodeChangeset } from '@xyflow/react'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { canvas, edge, note, queue, region } from '../../../shared/canvas/fixtures.ts'
import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import { commitDoc, loadDoc, applyWorkCanvasWrite } from '../../app/document/document.ts'
import { connectAllToTarget } from '../../app/document/edges.ts'
import { editText, setFlagForNodes } from '../../app/document/setters.ts'
import { kernel$ } from '../../app/kernel.ts'
import { NO_SELECTION, state$ } from '../../app/state.ts'
import { fitReadableField } from './camera.ts'
import { FieldFeed } from './field-feed.ts'
import { CanvasInteractions } from './interactions.ts'
import { markViewportBusy, releaseViewportBusy, viewportBusy$ } from './viewport-busy.ts'

/**
 * Reads the store at each call: edits replace the document, so one kept from before an edit would
 * be stale.
 */
const doc = (): CanvasDoc => state$.getState().doc
const nodeOf = (id: string) => doc().nodes.find((node) => node.id === id)!

/**
 * Selection, search and flag are reset before the feed starts, so that nothing from an earlier
 * test filters or selects its cards.
 */
function openField(content: CanvasDoc) {
  state$.setState({ ...NO_SELECTION, canvasName: 'factory', doc: content, searchQuery: '', flagFilter: '' })
  const feed = new FieldFeed()
  stops.push(feed.follow())
  // Screen and canvas coordinates are the same here, which lets the pane test work out positions
  // by hand.
  const rf = { screenToFlowPosition: (point: { x: number; y: number }) => point }
  const shown = () => feed.records$.getState()
  const card = (id: string) => shown().nodes.find((node) => node.id === id)!
  // Changes the shown record alone. The document learns the position when the drag is finished.
  const move = (id: string, x: number, y: number) =>
    feed.onNodesChange(new NodeChangeset([{ type: 'position', id, position: { x, y }, dragging: true }]))
  // Reports a change for every shown card, so those not named are deselected. The page state hears
  // nothing of it; tests that need it there call onSelectionChange as well.
  const select = (...ids: readonly string[]) =>
    feed.onNodesChange(
      new NodeChangeset(shown().nodes.map(({ id }) => ({ type: 'select', id, selected: ids.includes(id) }))),
    )
  const shownIds = () => shown().nodes.map(({ id }) => id)
  return { feed, gestures: new CanvasInteractions(rf, feed), shown, shownIds, card, move, select }
}

const READ = { name: 'factory', revision: 'r1', workRevision: 'w1', actorRefs: [] }

/**
 * Just enough of an event for onKeyDownCapture: the target counts as lying on a card, and as no
 * text field, since that selector begins with "input".
 */
const ARROW_ON_CARD = {
  key: 'ArrowRight',
  target: { closest: (names: string) => names.startsWith('.react-flow__node') },
}

const stops: (() => void)[] = []
const confirm = vi.fn(() => true)

// Resetting the mock also drops its answer, so consent is set again for each test; those that
// decline override it.
beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('askUser', confirm)
  confirm.mockReset().mockReturnValue(true)
})

// Feeds stop first, then what is still waiting runs out under the fake clock, so that a view left
// busy does not hold up the next test. Back on real timers, those callbacks would no longer fire.
afterEach(() => {
  for (const stop of stops.splice(0)) stop()
  vi.runAllTimers()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

describe('the shown records', () => {
  test('only the edited card is a new object, also after the editor wrote into the records', () => {
    const { shown, select } = openField(canvas([note('a'), note('b')], [edge('a', 'b')]))
    // Without names this deselects every card, which sends a change for each through the feed
    // before the snapshot is taken.
    select()
    const before = shown()
    editText('a', 'changed')
    const after = shown()
    // Compared by identity: a rebuilt record with equal content would pass an equality check and
    // still make its card render again.
    expect(after.nodes[0]).not.toBe(before.nodes[0])
    expect(after.nodes[1]).toBe(before.nodes[1])
    expect(after.edges).toBe(before.edges)
  })

  test('a change during a drag waits for its end', () => {
    const { gestures, card, move } = openField(canvas([note('a'), note('b')]))
    gestures.onNodeDragStart({} as MouseEvent, card('a'), [])
    move('a', 40, 0)
    editText('b', 'changed')
    // The document already has the new text; the card shows the old one until the drag ends.
    expect(card('b').data.node).toMatchObject({ text: 'b' })
    gestures.onNodeDragStop()
    expect(card('b').data.node).toMatchObject({ text: 'changed' })
    expect(card('a').position).toEqual({ x: 40, y: 0 })
  })

  test('a drag leaves alone what somebody else moved meanwhile', () => {
    const { gestures, card, move } = openField(canvas([note('a'), note('b')]))
    gestures.onNodeDragStart({} as MouseEvent, card('a'), [])
    move('a', 40, 0)
    // The shown record of b stays at its old place during the drag. Writing back all shown
    // positions at the end would undo this move, so just the dragged ones may be written.
    commitDoc({ ...doc(), nodes: doc().nodes.map((node) => (node.id === 'b' ? { ...node, x: 300 } : node)) })
    gestures.onNodeDragStop()
    expect([nodeOf('a').x, nodeOf('b').x]).toEqual([40, 300])
    expect(card('b').position.x).toBe(300)
  })

  test('a change while the view moves waits until it has rested', () => {
    const { card } = openField(canvas([note('a')]))
    markViewportBusy()
    editText('a', 'changed')
    releaseViewportBusy()
    // The wait is 160 ms from the release: at 159 the old text still stands, one more millisecond
    // brings the new one.
    vi.advanceTimersByTime(159)
    expect(card('a').data.node).toMatchObject({ text: 'a' })
    vi.advanceTimersByTime(1)
    expect(card('a').data.node).toMatchObject({ text: 'changed' })
  })

  test('a view that never reports its end is busy for two seconds at most', () => {
    markViewportBusy()
    vi.advanceTimersByTime(1500)
    // A second report does not start the two seconds anew: 1500 + 500 ms after the first, the view
    // counts as rested.
    markViewportBusy()
    vi.advanceTimersByTime(500)
    expect(viewportBusy$.getState()).toBe(false)
  })

  test('a flag keeps the flagged cards, all regions and the edges between them', () => {
    const { shown, shownIds } = openField(
      canvas([region('r'), note('a'), note('b'), note('c')], [edge('a', 'b'), edge('b', 'c')]),
    )
    setFlagForNodes(['a', 'b'], 'parked')
    state$.setState({ flagFilter: 'parked' })
    // The region stays without having the flag. Card c goes, and with it the edge from b, which
    // would have lost its end.
    expect(shownIds()).toEqual(['r', 'a', 'b'])
    expect(shown().edges.map(({ id }) => id)).toEqual(['a>b'])
  })

  test('a search applies after a pause in typing, also while the view goes there, and ends at once for a node that is added', () => {
    const { shownIds } = openField(canvas([note('apple'), note('pear')]))
    // Blanks around the query and its capital letter do not matter: it still finds "pear".
    state$.setState({ searchQuery: ' Pea ' })
    markViewportBusy()
    expect(shownIds()).toEqual(['apple', 'pear'])
    vi.advanceTimersByTime(150)
    expect(shownIds()).toEqual(['pear'])
    // Clearing the query in the same commit skips the typing pause: no timer is advanced before
    // the new card has to be in sight.
    commitDoc({ ...doc(), nodes: [...doc().nodes, note('new')] }, true, true, { searchQuery: '' })
    expect(shownIds()).toEqual(['apple', 'pear', 'new'])
  })

  test('several selected cards stay selected until the page clears its selection', () => {
    const { gestures, shown, select } = openField(canvas([note('a'), note('b')]))
    state$.setState({ selectedNodeId: 'a' })
    select('a', 'b')
    gestures.onSelectionChange({ nodes: shown().nodes, edges: [] })
    // With two cards there is no single selected one, so the earlier selectedNodeId is emptied.
    // That change of state must not deselect the cards in the feed.
    expect(state$.getState()).toMatchObject({ selectedNodeId: '', selectedNodeIds: ['a', 'b'] })
    expect(shown().nodes.every(({ selected }) => selected)).toBe(true)
    state$.setState(NO_SELECTION)
    expect(shown().nodes.some(({ selected }) => selected)).toBe(false)
  })

  test('several selected cards stay selected while agents work, until the document changes', () => {
    const { gestures, shown, select } = openField(canvas([note('a'), note('b'), note('c')]))
    const selected = () => shown().nodes.flatMap((node) => (node.selected ? [node.id] : []))
    select('a', 'b')
    gestures.onSelectionChange({ nodes: shown().nodes.filter((node) => node.selected), edges: [] })
    markViewportBusy()
    kernel$.setState(({ executionRev }) => ({ executionRev: executionRev + 1 }))
    // Lets the busy view come to rest, so that updates held back are applied before the selection
    // is checked.
    vi.runAllTimers()
    state$.setState({ actorRefs: [] })
    const worked = { ...nodeOf('c'), devev: { messages: { items: [] } } }
    applyWorkCanvasWrite({ ...READ, doc: canvas([note('a'), note('b'), worked]) })
    // Proves that the write reached the document; otherwise the selection would have survived
    // nothing.
    expect(nodeOf('c')).toEqual(worked)
    expect(selected()).toEqual(['a', 'b'])
    editText('c', 'changed')
    expect(selected()).toEqual([])
    expect(state$.getState().selectedNodeIds).toEqual([])
  })

  test('several selected cards stay selected when they are connected one after the other', () => {
    const { gestures, shown, select } = openField(canvas([note('a'), note('b'), note('c')]))
    const selected = () => shown().nodes.filter((node) => node.selected)
    select('a', 'b')
    gestures.onSelectionChange({ nodes: selected(), edges: [] })
    // Connecting changes the document, which would normally clear the selection. The option spares
    // it for this action; the plain edit below clears it again.
    connectAllToTarget(['a', 'b'], 'c', { keepSelection: true })
    expect(selected().map(({ id }) => id)).toEqual(['a', 'b'])
    editText('c', 'changed')
    expect(selected()).toEqual([])
  })

  test('a canvas that is opened again shows nothing selected', () => {
    const { gestures, shown, select } = openField(canvas([note('a'), note('b')]))
    const selected = () => shown().nodes.filter((node) => node.selected)
    select('a', 'b')
    gestures.onSelectionChange({ nodes: selected(), edges: [] })
    // Loads the very document that is already open, so it is the loading that has to clear the
    // selection, not a difference in content.
    loadDoc(doc(), 'r1')
    expect(selected()).toEqual([])
  })

  test('another canvas shows at once, also while the view moves', () => {
    const { shownIds } = openField(canvas([note('a')]))
    // The view is never released and no timer runs, so the new cards cannot have come by the
    // delayed way.
    markViewportBusy()
    loadDoc(canvas([note('b')]), undefined, 'other', { canvasName: 'other' })
    expect(shownIds()).toEqual(['b'])
  })
})

describe('gestures', () => {
  // Without this flag a region moves alone: the drag start looks for it before it collects
  // members.
  const held = { region: { hold: true } }

  test('a held region carries the cards whose centre it covers, and the document gets whole numbers', () => {
    const { gestures, card, move } = openField(
      canvas([
        region('r', { x: 0, y: 0, width: 200, height: 200, devev: held }),
        note('inside', undefined, { x: 20, y: 20 }),
        // Its centre lies on the border.
        note('border', undefined, { x: 150, y: 20 }),
        note('outside', undefined, { x: 160, y: 20 }),
      ]),
    )
    gestures.onNodeDragStart({} as MouseEvent, card('r'), [])
    move('r', 10.4, 5.2)
    // The card is read again after the move, because the distance is its present position less the
    // one noted at the start: 10.4 and 5.2.
    gestures.onNodeDrag({} as MouseEvent, card('r'), [])
    expect(nodeOf('inside')).toMatchObject({ x: 20, y: 20 })
    gestures.onNodeDragStop()
    // Rounding happens on the way into the document: 20 + 10.4 gives 30, 20 + 5.2 gives 25. A
    // centre right on the border counts as covered.
    expect(nodeOf('r')).toMatchObject({ x: 10, y: 5 })
    expect(nodeOf('inside')).toMatchObject({ x: 30, y: 25 })
    expect(nodeOf('border')).toMatchObject({ x: 160, y: 25 })
    expect(nodeOf('outside')).toMatchObject({ x: 160, y: 20 })
  })

  test('a held region carries its cards along when the arrow keys move it', () => {
    const { gestures, card, move, select } = openField(
      canvas([
        region('r', { x: 0, y: 0, width: 200, height: 200, devev: held }),
        note('inside', undefined, { x: 20, y: 20 }),
      ]),
    )
    select('r')
    // Has to come before the move, since it notes where the region starts. It looks for the
    // selected card, hence the select above.
    gestures.onKeyDownCapture(ARROW_ON_CARD as never)
    move('r', 5, 0)
    // Stands for the release of the key. No drag step was reported, so finishing itself carries
    // the members along.
    gestures.finishDrag(true)
    expect(nodeOf('inside')).toMatchObject({ x: 25, y: 20 })
    expect(card('inside').position.x).toBe(25)
  })

  test('what an arrow key has moved stays there when a deletion comes before its release', async () => {
    const { gestures, card, move, select } = openField(canvas([note('a')]))
    confirm.mockReturnValue(false)
    select('a')
    gestures.onKeyDownCapture(ARROW_ON_CARD as never)
    move('a', 5, 0)
    // A move by key is finished and written before the question is asked, so declining keeps x at
    // 5.
    await gestures.onBeforeDelete({ nodes: [card('a')], edges: [] })
    expect([nodeOf('a').x, card('a').position.x]).toEqual([5, 5])
  })

  test('a declined deletion leaves cards, edges and document as they are, after one question', async () => {
    const { gestures, shown } = openField(canvas([queue('a'), note('b')], [edge('a', 'b')]))
    const before = { doc: doc(), shown: shown() }
    confirm.mockReturnValue(false)
    // The editor adds the edges of the deleted card to its report.
    const removes = await gestures.onBeforeDelete({ nodes: [shown().nodes[0]!], edges: shown().edges })
    // The answer is false in any case, so that the editor removes nothing by itself. The edge
    // hangs on the deleted card and raises no question of its own.
    expect(removes).toBe(false)
    // The deletion is started without being awaited, so its question may come after the handler
    // has returned.
    await vi.waitFor(() => expect(confirm).toHaveBeenCalledTimes(1))
    expect({ doc: doc(), shown: shown() }).toEqual(before)
  })

  test('a declined deletion in the middle of a drag leaves the card where the document has it', async () => {
    const { gestures, card, move } = openField(canvas([note('a')]))
    confirm.mockReturnValue(false)
    gestures.onNodeDragStart({} as MouseEvent, card('a'), [])
    move('a', 40, 0)
    // Breaks the drag off without writing x = 40. The pointer still moves the card to 60, and the
    // stop then rebuilds the records from the document, back to 0.
    await gestures.onBeforeDelete({ nodes: [card('a')], edges: [] })
    move('a', 60, 0)
    gestures.onNodeDragStop()
    expect([nodeOf('a').x, card('a').position.x]).toEqual([0, 0])
  })

  test.each([
    { clicks: 1, added: 0, selected: '' },
    { clicks: 2, added: 1, selected: expect.stringMatching(/^node-/) },
    { clicks: 3, added: 0, selected: 'a' },
  ])('$clicks clicks on the pane', ({ clicks, added, selected }) => {
    const { gestures } = openField(canvas([note('a')]))
    // A selection to begin with tells the cases apart: one click clears it, two replace it with
    // the new note, three leave it.
    state$.setState({ selectedNodeId: 'a' })
    gestures.onPaneClick({ detail: clicks, clientX: 500, clientY: 300 } as never)
    expect(doc().nodes).toHaveLength(1 + added)
    expect(state$.getState().selectedNodeId).toEqual(selected)
    // The note is placed around the pointer: 500 - 120 = 380 and 300 - 50 = 250.
    if (added) expect(doc().nodes[1]).toMatchObject({ text: 'new note', x: 380, y: 250 })
  })
})

describe('the readable view', () => {
  // The label serves as id too, so the expected anchors can be written as labels.
  const groups = (...labels: readonly string[]) => labels.map((label) => region(label, { label }))

  // Named regions come before those with a default name, which serve when there are no others.
  // Without regions the cards are framed, and may be shown larger. A flag puts its cards before
  // the regions, although these stay in sight.
  test.each([
    { nodes: groups('New Region ', 'Checkout', 'n'), anchors: ['Checkout'], maxZoom: 1.15 },
    {
      nodes: groups(' new region', 'unnamed region'),
      anchors: [' new region', 'unnamed region'],
      maxZoom: 1.15,
    },
    { nodes: [note('a'), note('b')], anchors: ['a', 'b'], maxZoom: 1.35 },
    {
      nodes: [...groups('Checkout'), note('a'), note('b', { flags: ['parked'] })],
      flagFilter: 'parked' as const,
      anchors: ['b'],
      maxZoom: 1.15,
    },
  ])('frames $anchors', ({ nodes, anchors, maxZoom, flagFilter }) => {
    const { shown } = openField(canvas(nodes))
    // Set after opening, which empties the filter.
    state$.setState({ flagFilter: flagFilter ?? '' })
    const fitView = vi.fn(async () => true)
    fitReadableField({ fitView, getNodes: () => shown().nodes })
    expect(fitView).toHaveBeenCalledWith(
      expect.objectContaining({ nodes: anchors.map((id) => ({ id })), maxZoom, duration: 320 }),
    )
  })
})
