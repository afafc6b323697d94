/*
 * Tests what a change in the main process does to the page, using a fake store that stands in for
 * the main process. The tests alter the store as another writer or as new work, send the notice
 * through `changed`, and look at the document, selection and undo state that result. `beforeRead`
 * lets them delay a read, make it fail, or slip an edit into it. Time is faked, so saves and the
 * rests between reads happen only when a test moves the clock.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { containsWorkProjection } from '../../../shared/work/canvas-projection.ts'
import { isInShort } from '../../../shared/work/without-thread.ts'
import { canvas, note, startPage, taskQueue, withNode } from './page.fixture.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Long enough for a waiting edit to be saved.
 */
const settle = () => vi.advanceTimersByTimeAsync(600)

it('takes in work without touching drafts, selection, history or other nodes', async () => {
  const page = await startPage({ factory: canvas(note('a'), taskQueue('queue')) })
  page.editText('a', 'edited')
  // The edit is saved first, so nothing waits when the notice comes, yet there is a step to undo
  // that must survive.
  await settle()
  page.state$.setState({ selectedNodeId: 'a', editNodeId: 'a' })
  const draft = vi.fn()
  page.registerCanvasDraftCommit(draft)
  const before = page.node('a')

  page.store.work(
    'factory',
    withNode('queue', () => taskQueue('queue', 'fix login')),
  )
  await page.canvasExternalReload.changed('factory')
  expect(page.node('queue')).toEqual(taskQueue('queue', 'fix login'))
  // Identity matters, not just equality: whatever draws the canvas tells by it what has changed.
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

  // The store gets a new revision with the same content. The page has to take over the revision
  // without loading the document, which would cost the operator the undo history.
  page.store.edit('factory', (doc) => doc)
  await page.canvasExternalReload.changed('factory')
  expect(page.state().canUndo).toBe(true)

  page.store.edit('factory', () => canvas(note('theirs')))
  await page.canvasExternalReload.changed('factory')
  expect(page.state()).toMatchObject({ doc: canvas(note('theirs')), canUndo: false })
  page.editText('theirs', 'and mine')
  await settle()
  // The first document, the page's own save, the edit without a change and the other writer's
  // document make four revisions; the save must build on the last.
  expect(page.store.writes.at(-1)?.expected).toBe('r4')
  expect(page.state().saveState).toBe('saved')
})

it('leaves selected what another writer has not deleted: the operator may be typing in its form', async () => {
  const page = await startPage({ factory: canvas(note('a'), note('b')) })
  page.state$.setState({ selectedNodeId: 'a', selectedNodeIds: ['a'] })
  // The other writer removes `b` and adds a note, but `a` is still there and stays selected. Only
  // the next edit takes it away.
  page.store.edit('factory', () => canvas(note('a'), note('theirs')))
  await page.canvasExternalReload.changed('factory')
  expect(page.state()).toMatchObject({ selectedNodeId: 'a', selectedNodeIds: ['a'] })
  page.store.edit('factory', () => canvas(note('theirs')))
  await page.canvasExternalReload.changed('factory')
  expect(page.state()).toMatchObject({ selectedNodeId: '', selectedNodeIds: [] })
})

it('sends no work along with a save, and gets none back for it', async () => {
  const page = await startPage({ factory: canvas(note('a'), taskQueue('queue', 'fix login')) })
  // Tells the coordinator which work the page already has. It needs this to ask for news only.
  page.canvasExternalReload.accept(page.store.read('factory'))
  const queue = page.node('queue')
  const read = vi.spyOn(page.store.bridge, 'readCanvas')
  page.editText('a', 'mine')
  await settle()
  expect(page.store.writes).toMatchObject([{ doc: { nodes: [{ text: 'mine' }, { text: 'tasks' }] } }])
  // The tasks belong to the work store, so the saved document holds the queue as a bare node.
  expect(containsWorkProjection(page.store.writes[0]!.doc)).toBe(false)
  await page.canvasExternalReload.changed('factory')
  // The read answers nothing, since neither the document nor the work differs from what the page
  // knows.
  await expect(read.mock.results[0]!.value).resolves.toBeUndefined()
  expect(page.node('queue')).toBe(queue)
})

it('saves an edit made during the reading instead of reloading over it', async () => {
  const page = await startPage({ factory: canvas(note('a')) })
  page.store.edit('factory', (doc) => ({ ...doc, nodes: [...doc.nodes, note('theirs')] }))
  let edits = 0
  // Only the first read is disturbed. It then finds a new revision and a waiting edit, so the edit
  // is saved before anything may be shown.
  page.store.beforeRead = () => {
    if (edits++ === 0) page.editText('a', 'mine')
  }
  await page.canvasExternalReload.changed('factory')
  const nodes = [note('a', { text: 'mine' }), note('theirs')]
  expect(page.store.doc('factory').nodes).toEqual(nodes)
  expect(page.state().doc.nodes).toEqual(nodes)
})

it('reads once at a time, and once more for all notices that came meanwhile', async () => {
  const page = await startPage({ factory: canvas(note('a')), other: canvas(note('b')) })
  // Each read hangs until the test settles its promise, which makes the number of reads and their
  // order visible.
  const reads: PromiseWithResolvers<void>[] = []
  page.store.beforeRead = () => {
    reads.push(Promise.withResolvers())
    return reads.at(-1)!.promise
  }
  const notices = (...texts: readonly string[]) => {
    for (const text of texts) {
      page.store.edit('factory', () => canvas(note(text)))
      // Not awaited, because the promise settles only after a read that the test itself holds
      // open.
      void page.canvasExternalReload.changed('factory')
    }
    return vi.advanceTimersByTimeAsync(0)
  }
  await notices('first')
  // Both notices come while the first read is running and share the one read that waits behind it.
  await notices('second', 'third')
  expect(reads).toHaveLength(1)
  // The read takes 300 ms, so the rest after it is 300 ms too: after 299 there is still one read,
  // after one more there are two.
  await vi.advanceTimersByTimeAsync(300)
  reads[0]!.resolve()
  await vi.advanceTimersByTimeAsync(299)
  // It is shown although there is something newer: in a busy factory there always is.
  expect(page.state().doc).toEqual(canvas(note('first')))
  expect(reads).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(1)
  expect(reads).toHaveLength(2)

  await notices('fourth')
  // A notice is already waiting, so this failure stays silent. The third read has none behind it,
  // and its failure is shown.
  reads[1]!.reject(new Error('the next read tells better'))
  await vi.advanceTimersByTimeAsync(0)
  expect(page.state().error).toBe('')
  reads[2]!.reject(new Error('no answer'))
  await vi.advanceTimersByTimeAsync(0)
  expect(page.state().error).toBe('no answer')

  // The page moves to another canvas during the read; the answer for the old one has to be
  // dropped.
  page.store.beforeRead = () => page.showCanvas(page.store.read('other'))
  await notices('fifth')
  expect(page.state()).toMatchObject({ canvasName: 'other', doc: canvas(note('b')) })
})

it('misses no work that came while the operator edited', async () => {
  const page = await startPage({ factory: canvas(note('a'), taskQueue('queue')) })
  page.canvasExternalReload.accept(page.store.read('factory'))
  page.store.work(
    'factory',
    withNode('queue', () => taskQueue('queue', 'fix login')),
  )
  let reads = 0
  page.store.beforeRead = () => {
    if (reads++ > 0) return
    // The text goes there and back during the read, so the document ends as it began although
    // edits were made. The work from that read must still arrive.
    page.editText('a', 'mine')
    page.editText('a', 'a')
  }
  await page.canvasExternalReload.changed('factory')
  await settle()
  expect(page.node('queue')).toEqual(taskQueue('queue', 'fix login'))
})

it('shows what is stored, whichever answers it has missed, and keeps what did not change', async () => {
  const queues = () => [taskQueue('queue', 'one', 'two'), note('a')]
  // Both canvases use the same ids in a different order, so changes laid over the wrong base would
  // give a wrong document.
  const page = await startPage({ factory: canvas(...queues()), other: canvas(...queues().toReversed()) })
  const { store, canvasExternalReload: reload } = page
  const tasks = () => page.node('queue').devev!.tasks!.items
  const open = async (name: string) => {
    const read = await store.bridge.readCanvas!(name)
    page.showCanvas(read)
    reload.accept(read)
  }
  const work = (...titles: readonly string[]) =>
    store.work(
      page.state().canvasName,
      withNode('queue', () => taskQueue('queue', ...titles)),
    )
  await open('factory')
  const [first] = tasks()

  // After each step one further notice must be enough to bring the page level with the store,
  // whatever the step did to the answers in between.
  const steps: readonly (() => unknown)[] = [
    () => work('one', 'two', 'three'),
    async () => {
      // This answer never arrives. The next one has to build on the last answer that the page
      // really received.
      store.beforeRead = () => Promise.reject(new Error('lost'))
      work('one', 'three')
      await reload.changed('factory')
      store.beforeRead = () => undefined
    },
    () => store.bridge.readCanvas!('other'),
    async () => {
      // The page's own save changes the revision between two answers.
      page.editText('a', 'mine')
      await settle()
      work('one', 'four', 'three')
    },
    () => store.edit('factory', (doc) => ({ ...doc, nodes: [note('theirs'), ...doc.nodes] })),
  ]
  for (const step of steps) {
    await step()
    await reload.changed('factory')
    expect(page.state().doc).toEqual(store.doc('factory'))
    // The first task is the same in all steps and has to remain the same object throughout.
    expect(tasks()[0]).toBe(first)
  }
  await open('other')
  work('one', 'five')
  await reload.changed('other')
  expect(page.state().doc).toEqual(store.doc('other'))
})

it('has the finished tasks of an open list with their titles, also when the first answer was lost', async () => {
  const done = { id: 't', state: 'completed' as const, history: [] }
  const queue = note('queue', { devev: { entity: { kind: 'task' }, tasks: { items: [done] } } })
  const { store, node, ...page } = await startPage({ factory: canvas(queue) })
  const read = await store.bridge.readCanvas!('factory')
  page.showCanvas(read)
  page.canvasExternalReload.accept(read)
  const isShort = () => node('queue').devev!.tasks!.items.some(isInShort)
  // At first a finished task of a list that is not open comes only in short form.
  expect(isShort()).toBe(true)

  store.beforeRead = () => Promise.reject(new Error('lost'))
  // The failed read does not reject here. The coordinator still remembers the open list and has
  // forgotten the work revision, so the next ordinary notice fetches the titles.
  await page.canvasExternalReload.openList('queue')
  store.beforeRead = () => undefined
  await page.canvasExternalReload.changed('factory')
  expect(isShort()).toBe(false)
})

it('takes work in beside edits that wait, and brings back nothing that was deleted', async () => {
  const page = await startPage({ factory: canvas(note('a'), note('b'), taskQueue('queue')) })
  page.canvasExternalReload.accept(page.store.read('factory'))
  page.editText('a', 'mine')
  // Neither this deletion nor the edit above is saved yet, because the clock has not moved.
  page.commitDoc({ ...page.state().doc, nodes: page.state().doc.nodes.filter(({ id }) => id !== 'b') })
  page.store.work(
    'factory',
    withNode('queue', () => taskQueue('queue', 'fix login')),
  )
  // The revision is the one the page knows, so only the work is taken in. The answer is still
  // based on a document with `b`, which must not return.
  await page.canvasExternalReload.changed('factory')
  const nodes = [note('a', { text: 'mine' }), taskQueue('queue', 'fix login')]
  expect(page.state().doc.nodes).toEqual(nodes)
  // Taking in work does not hurry the save; the edits go out at their own time and together.
  expect(page.store.writes).toEqual([])
  await settle()
  expect(page.store.doc('factory').nodes).toEqual(nodes)
})
