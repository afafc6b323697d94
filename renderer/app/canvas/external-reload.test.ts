/*
 * Checks what a change notice does to the open canvas, with the page's own modules working on a
 * test store. The tests change the store behind the page's back, call `changed` by hand and
 * compare the page state, the history and the writes. Time is faked, so a save waits until a test
 * moves the clock.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { containsWorkProjection } from '../../../shared/work/canvas-projection.ts'
import { canvas, note, startPage, taskQueue, withNode } from './test-page.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Long enough for the delayed save to start; the async form also lets the promises in between
 * finish.
 */
const settle = () => vi.advanceTimersByTimeAsync(600)

it('takes in work without touching drafts, selection, history or other nodes', async () => {
  const page = await startPage({ factory: canvas(note('a'), taskQueue('queue')) })
  page.editText('a', 'edited')
  await settle()
  page.state$.setState({ selectedNodeId: 'a', editNodeId: 'a' })
  const draft = vi.fn()
  page.registerCanvasDraftCommit(draft)
  // Kept to compare by identity below: taking in work must leave this very object in place, not an
  // equal copy.
  const before = page.node('a')

  page.store.work(
    'factory',
    withNode('queue', () => taskQueue('queue', 'fix login')),
  )
  await page.canvasExternalReload.changed('factory')
  expect(page.node('queue')).toEqual(taskQueue('queue', 'fix login'))
  expect(page.node('a')).toBe(before)
  expect(page.state()).toMatchObject({ selectedNodeId: 'a', editNodeId: 'a', canUndo: true })
  expect(draft).not.toHaveBeenCalled()
})

it("shows another writer's document, but not the page's own save", async () => {
  const page = await startPage({ factory: canvas(note('a')) })
  page.editText('a', 'mine')
  await settle()
  await page.canvasExternalReload.changed('factory')
  expect(page.state().canUndo).toBe(true)

  // A new revision with an equal document: only the revision is accepted, so the undo history
  // survives.
  page.store.edit('factory', (doc) => doc)
  await page.canvasExternalReload.changed('factory')
  expect(page.state().canUndo).toBe(true)

  page.store.edit('factory', () => canvas(note('theirs')))
  await page.canvasExternalReload.changed('factory')
  expect(page.state()).toMatchObject({ doc: canvas(note('theirs')), canUndo: false })
  page.editText('theirs', 'and mine')
  await settle()
  // The page's save, the equal document and the other writer's document move the revision from r1
  // to r4. A save that named an older one would show that a reload had not recorded its revision.
  expect(page.store.writes.at(-1)?.expected).toBe('r4')
  expect(page.state().saveState).toBe('saved')
})

it('sends no work along with a save, and gets none back for it', async () => {
  const page = await startPage({ factory: canvas(note('a'), taskQueue('queue', 'fix login')) })
  // Without a known work revision the coordinator asks for the full canvas. Once both revisions
  // are known, the read further down can answer `undefined`.
  page.canvasExternalReload.accept(page.store.read('factory'))
  const queue = page.node('queue')
  const read = vi.spyOn(page.store.bridge, 'readCanvas')
  page.editText('a', 'mine')
  await settle()
  expect(page.store.writes).toMatchObject([{ doc: { nodes: [{ text: 'mine' }, { text: 'tasks' }] } }])
  expect(containsWorkProjection(page.store.writes[0]!.doc)).toBe(false)
  await page.canvasExternalReload.changed('factory')
  await expect(read.mock.results[0]!.value).resolves.toBeUndefined()
  expect(page.node('queue')).toBe(queue)
})

it('saves an edit made during the reading instead of reloading over it', async () => {
  const page = await startPage({ factory: canvas(note('a')) })
  page.store.edit('factory', (doc) => ({ ...doc, nodes: [...doc.nodes, note('theirs')] }))
  let edits = 0
  // Runs inside the read, after the first flush, so the edit is pending when the answer arrives.
  // The coordinator then saves instead of applying, and both nodes survive. The counter keeps
  // later reads from editing again.
  page.store.beforeRead = () => {
    if (edits++ === 0) page.editText('a', 'mine')
  }
  await page.canvasExternalReload.changed('factory')
  const nodes = [note('a', { text: 'mine' }), note('theirs')]
  expect(page.store.doc('factory').nodes).toEqual(nodes)
  expect(page.state().doc.nodes).toEqual(nodes)
})

it('lets only the newest notice of the open canvas apply or complain', async () => {
  const page = await startPage({ factory: canvas(note('a')), other: canvas(note('b')) })
  const reads = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  let read = 0
  page.store.beforeRead = () => reads[read++]!.promise
  page.store.edit('factory', () => canvas(note('first')))
  const first = page.canvasExternalReload.changed('factory')
  // Lets the first notice get as far as its read. Otherwise the second would outdate it during the
  // flush, and it would never take `reads[0]`.
  await vi.advanceTimersByTimeAsync(0)
  page.store.edit('factory', () => canvas(note('second')))
  const second = page.canvasExternalReload.changed('factory')
  await vi.advanceTimersByTimeAsync(0)
  reads[1]!.resolve()
  await second
  // The older read fails after the newer one was applied; its request is no longer the latest, so
  // the error is dropped.
  reads[0]!.reject(new Error('nobody asks any more'))
  await first
  expect(page.state()).toMatchObject({ doc: canvas(note('second')), error: '' })

  // Here the notice is still the newest, but the page moves to `other` during the read, so the
  // answer for `factory` must not be shown.
  page.store.beforeRead = () => page.showCanvas(page.store.read('other'))
  page.store.edit('factory', () => canvas(note('third')))
  await page.canvasExternalReload.changed('factory')
  expect(page.state()).toMatchObject({ canvasName: 'other', doc: canvas(note('b')) })
})
