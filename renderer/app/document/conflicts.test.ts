/*
 * Sets a page against a store that changes behind its back, and checks what becomes of the
 * operator's edits. The tests follow the ways out of a conflict: a merge, repeated attempts, a
 * recovery copy, and at last an edit that goes on waiting. The later ones cover reloads, where
 * work from outside comes in while edits wait or stand in the history. Time is faked, so a save
 * runs only when a test lets it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { canvas, note, startPage, taskQueue, withNode } from './page.fixture.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Moves the fake clock far enough for a waiting save, and lets the promises in between run.
 * Without it an edit stays unsaved.
 */
const settle = () => vi.advanceTimersByTimeAsync(600)
const edge = { id: 'e', fromNode: 'a', toNode: 'b' }

it("keeps the operator's edits and those of another writer, and undoes only the operator's", async () => {
  const page = await startPage({ factory: canvas(note('a'), note('b'), note('gone'), note('dropped')) })
  page.state$.setState({ selectedNodeId: 'a', editNodeId: 'a' })
  // The store moves on while the page still holds the older revision, so the next save of the page
  // ends in a conflict.
  page.store.edit('factory', (doc) => ({
    nodes: [
      ...withNode('a', (node) => ({ ...node, x: 300 }))(doc).nodes.filter(({ id }) => id !== 'gone'),
      note('new'),
    ],
    edges: [edge],
  }))
  page.editText('a', 'mine')
  page.commitDoc({ ...page.state().doc, nodes: page.state().doc.nodes.filter(({ id }) => id !== 'dropped') })
  await settle()

  // Both sides changed note a: the text comes from the operator, x from the other writer. Of the
  // two missing notes, each side removed one.
  const merged = { nodes: [note('a', { text: 'mine', x: 300 }), note('b'), note('new')], edges: [edge] }
  expect(page.store.doc('factory')).toEqual(merged)
  expect(page.state()).toMatchObject({
    doc: merged,
    canvasName: 'factory',
    selectedNodeId: 'a',
    editNodeId: 'a',
    saveState: 'saved',
    error: '',
  })

  // One undo for each of the two edits. The text of a and the dropped note come back, but x stays
  // 300 and the new note and the edge remain, because the other writer's changes were also put
  // into the history.
  page.undo()
  page.undo()
  await settle()
  expect(page.store.doc('factory').nodes).toEqual([
    note('a', { x: 300 }),
    note('b'),
    note('dropped'),
    note('new'),
  ])
  expect(page.store.doc('factory').edges).toEqual([edge])
})

it('merges once what the steps of the history share', async () => {
  const page = await startPage({ factory: canvas(note('a'), taskQueue('queue', 'one')) })
  page.store.edit('factory', () => canvas(note('a'), taskQueue('queue', 'one', 'two')))
  // The move gives the page a queue of its own that differs from the stored one, so the queue has
  // to be merged and cannot simply be taken from either side.
  page.syncPositions(new Map([['queue', { x: 50, y: 0 }]]))
  page.editText('a', 'mine')
  await settle()
  const queue = page.node('queue')
  expect(queue.devev?.tasks?.items).toHaveLength(2)
  page.undo()
  expect(page.node('a')).toMatchObject({ text: 'a' })
  // This asks for the identical object, not an equal one. The document and its history step share
  // the queue, so the rebase has to yield one merged object for both.
  expect(page.node('queue')).toBe(queue)
})

it('loses no edit that is made while a conflict is being resolved', async () => {
  const page = await startPage({ factory: canvas(note('a'), note('b')) })
  page.store.edit('factory', (doc) => ({ ...doc, nodes: [...doc.nodes, note('theirs')] }))
  // The hook runs inside the rebase, after the local edits were taken and before the merged
  // document is written. The edit of b is therefore missing from that first write.
  page.store.beforeRead = () => page.editText('b', 'during the read')
  page.editText('a', 'mine')
  await settle()
  const nodes = [note('a', { text: 'mine' }), note('b', { text: 'during the read' }), note('theirs')]
  expect(page.state().doc.nodes).toEqual(nodes)
  // The second round writes the late edit, which until now was only in the page.
  await settle()
  expect(page.store.doc('factory').nodes).toEqual(nodes)
})

it('tries again as long as another writer is faster', async () => {
  const page = await startPage({ factory: canvas(note('a')) })
  // Five writes in a row find that somebody was faster, adding t4 down to t0. That stays below the
  // limit of eight rebases, so the sixth write succeeds.
  let left = 5
  page.store.beforeWrite = () => {
    if (left-- > 0) page.store.edit('factory', (doc) => ({ ...doc, nodes: [...doc.nodes, note(`t${left}`)] }))
  }
  page.editText('a', 'mine')
  await settle()
  expect(page.state()).toMatchObject({ canvasName: 'factory', saveState: 'saved', error: '' })
  expect(page.store.doc('factory').nodes).toEqual([
    note('a', { text: 'mine' }),
    ...[4, 3, 2, 1, 0].map((index) => note(`t${index}`)),
  ])
})

it('saves the edit as a canvas of its own when the conflict cannot be resolved', async () => {
  const page = await startPage({ factory: canvas(note('a')) })
  page.store.edit(
    'factory',
    withNode('a', (node) => ({ ...node, x: 7 })),
  )
  // A failed read is no revision conflict, so the rebase is not tried again. The recovery copy
  // needs no read and still works.
  page.store.beforeRead = () => {
    throw new Error('unreadable')
  }
  page.editText('a', 'mine')
  await settle()

  const { canvasName, error, canvases } = page.state()
  // The ending 1 is the first value of the counter that numbers the recoveries of a page.
  expect(canvasName).toMatch(/^recovery-[0-9a-z]+-1$/)
  expect(error).toBe(
    `canvas "factory" changed concurrently; that revision was preserved and your local edit was saved as canvas "${canvasName}"`,
  )
  expect(canvases.map(({ name }) => name)).toEqual(['factory', canvasName])
  expect(page.store.doc(canvasName).nodes).toEqual([note('a', { text: 'mine' })])
  // The other writer's x survives, and the local text does not leak into the original canvas.
  expect(page.store.doc('factory').nodes).toEqual([note('a', { x: 7 })])

  // The message must outlive the next save.
  page.editText('a', 'more')
  await settle()
  expect(page.store.doc(canvasName).nodes).toEqual([note('a', { text: 'more' })])
  expect(page.state()).toMatchObject({ saveState: 'saved', error })
})

it('keeps the edit waiting when not even a copy can be made', async () => {
  const page = await startPage({ factory: canvas(note('a')) })
  // The content stays the same, yet the write is refused: the revision decides, not the document.
  page.store.edit('factory', (doc) => doc)
  page.store.beforeRead = () => {
    throw new Error('unreadable')
  }
  // Each name is reported as taken, so the search for a free one runs through all 32 attempts
  // before it gives up.
  const create = vi.fn(async (name: string) => {
    throw new Error(`canvas "${name}" already exists`)
  })
  Object.assign(page.store.bridge, { createCanvas: create })
  page.editText('a', 'mine')
  await settle()
  expect(create).toHaveBeenCalledTimes(32)
  expect(page.state().saveState).toBe('error')
  expect(page.state().error).toMatch(
    /revision conflict.*; rebase failed: unreadable; recovery copy failed: could not allocate a recovery canvas for "factory"$/,
  )
  // Once reading works again, the retry finds the edit still waiting and rebases it.
  page.store.beforeRead = () => undefined
  await page.retrySave()
  expect(page.store.doc('factory').nodes).toEqual([note('a', { text: 'mine' })])
})

it('keeps the work of today when an older document comes back', async () => {
  const page = await startPage({ factory: canvas(note('a'), taskQueue('queue')) })
  page.editText('a', 'moved on')
  await settle()
  page.store.work(
    'factory',
    withNode('queue', () => taskQueue('queue', 'fix login')),
  )
  await page.canvasExternalReload.changed('factory')
  // The step back holds the queue as it was before the task came in. Undo and redo may move only
  // the text of a; the task has to show in both.
  page.undo()
  expect(page.state().doc.nodes).toEqual([note('a'), taskQueue('queue', 'fix login')])
  page.redo()
  expect(page.state().doc.nodes).toEqual([note('a', { text: 'moved on' }), taskQueue('queue', 'fix login')])
})

it('takes new work in without losing an edit that waits', async () => {
  const page = await startPage({ factory: canvas(note('a'), taskQueue('queue')) })
  // Two edits wait when the reload arrives: a flag on the very node that the new work changes, and
  // a position on another.
  page.toggleFlag('queue', 'parked')
  page.syncPositions(new Map([['a', { x: 80, y: 0 }]]))
  page.store.work(
    'factory',
    withNode('queue', () => taskQueue('queue', 'fix login')),
  )
  await page.canvasExternalReload.changed('factory')
  expect(page.node('queue')).toMatchObject({ text: 'fix login', devev: { flags: ['parked'] } })
  // Taking the work in must not pass for a save; the two edits are still to be written.
  expect(page.state().saveState).toBe('saving')
  await settle()
  expect(page.store.doc('factory').nodes).toMatchObject([
    { x: 80 },
    { text: 'fix login', devev: { flags: ['parked'] } },
  ])
  // Both edits went out in a single write, and the reload caused none of its own.
  expect(page.store.writes).toHaveLength(1)

  // The main process has its own order of keys.
  page.store.work('factory', (doc) =>
    JSON.parse(JSON.stringify(doc), (_, value: unknown) =>
      value && typeof value === 'object' && !Array.isArray(value)
        ? Object.fromEntries(Object.entries(value).toReversed())
        : value,
    ),
  )
  // The same content with its keys reversed must not count as a change: the page stays saved, and
  // no second write follows.
  const { doc } = page.state()
  await page.canvasExternalReload.changed('factory')
  expect(page.state()).toMatchObject({ doc, saveState: 'saved' })
  await settle()
  expect(page.store.writes).toHaveLength(1)
})

it('is not set back by a read that a save has overtaken', async () => {
  const page = await startPage({ factory: canvas(note('a')) })
  page.store.work('factory', (doc) => doc)
  page.store.beforeRead = async () => {
    // The hook removes itself first, so that only this one read is overtaken and b is added once.
    // The save of b then finishes while the reload still waits for its read.
    page.store.beforeRead = () => undefined
    page.addNode(note('b'))
    await settle()
  }
  await page.canvasExternalReload.changed('factory')
  await settle()
  expect(page.state().doc.nodes).toEqual([note('a'), note('b')])
  expect(page.store.doc('factory').nodes).toEqual([note('a'), note('b')])
})
