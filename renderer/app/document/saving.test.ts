/*
 * Drives a whole page against a store in memory and checks what reaches that store, and when.
 * Edits go in through the page's own functions, the clock is moved by hand, and then the store's
 * writes and the page's state are compared. The hooks `beforeWrite`, `beforeRead` and
 * `beforeDelete` let a case fail, delay or disturb one step of the bridge. Besides plain saving,
 * the cases cover retries, quitting, deletion, undo and focus. Each case starts a page of its own,
 * so no queue or history carries over.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { canvas, note, startPage } from './page.fixture.ts'

// Must run before a page starts, so that the save and retry delays are set on the fake clock.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * 600 ms is past the save delay of 500 but far short of the retry delay of 5000: a queued save
 * runs, a failed one is not tried again.
 */
const settle = () => vi.advanceTimersByTimeAsync(600)

// Each edit restarts the delay, so eleven changes end in one write. Halves round upwards: 10.5 is
// stored as 11 and -2.5 as -2. Rounding makes a new document for the disk, so the one on screen
// keeps 10.5.
it('writes many quick edits once, rounded, and keeps the fractions on screen', async () => {
  const page = await startPage({ factory: canvas(note('a')) })
  for (let text = 0; text < 10; text++) page.editText('a', `${text}`)
  page.commitDoc({ nodes: [{ ...page.node('a'), x: 10.5, y: -2.5 }], edges: [] }, false, true)
  expect(page.state().saveState).toBe('saving')
  await settle()
  expect(page.store.writes).toHaveLength(1)
  expect(page.store.doc('factory').nodes[0]).toMatchObject({ text: '9', x: 11, y: -2 })
  expect(page.node('a').x).toBe(10.5)
  expect(page.state().saveState).toBe('saved')
})

// The first write hangs on a promise while two more edits arrive. Their flush waits for it, as one
// write runs at a time. The first write then finds a newer document than the one it stored and
// leaves that queued, so 'three' follows on 'r2' and 'two' is never written.
it('follows a write under way with one more, on the revision that the first one gave', async () => {
  const page = await startPage({ factory: canvas(note('a')) })
  const first = Promise.withResolvers<void>()
  page.store.beforeWrite = () => first.promise
  page.editText('a', 'one')
  await settle()
  page.editText('a', 'two')
  page.editText('a', 'three')
  await settle()
  expect(page.store.writes).toHaveLength(1)
  first.resolve()
  await settle()
  expect(page.store.writes.map(({ expected }) => expected)).toEqual(['r1', 'r2'])
  expect(page.store.doc('factory').nodes[0]).toMatchObject({ text: 'three' })
})

it('keeps an edit that could not be saved, says so, and saves it on retry', async () => {
  const page = await startPage({ factory: canvas(note('a')) })
  page.store.beforeWrite = () => {
    throw new Error('orlend:write-canvas: database is busy')
  }
  page.editText('a', 'precious')
  await settle()
  expect(page.state()).toMatchObject({ saveState: 'error', error: 'orlend:write-canvas: database is busy' })
  // Of the help texts only the one for a failure that may pass says "not saved yet".
  expect(page.state().saveHelp).toMatch(/"factory" are not saved yet.*Retry/)
  expect(page.hasPendingCanvasChanges('factory')).toBe(true)

  page.store.beforeWrite = () => undefined
  // The retry needs no clock: it flushes at once instead of waiting for the timer.
  await page.retrySave()
  expect(page.store.doc('factory').nodes[0]).toMatchObject({ text: 'precious' })
  expect(page.state()).toMatchObject({ saveState: 'saved', saveHelp: '', error: '' })
})

// A retry that fails again must set the timer anew, or the edit would wait for the next keystroke.
// In 20 seconds several tries fail. The 6 seconds after that are longer than one retry delay, so
// at least one try meets the open database.
it('goes on trying while the database is locked', async () => {
  const page = await startPage({ factory: canvas(note('a')) })
  page.store.beforeWrite = () => {
    throw new Error('orlend:write-canvas: database is locked')
  }
  page.editText('a', 'precious')
  await settle()
  await page.retrySave()
  await vi.advanceTimersByTimeAsync(20_000)
  expect(page.state().saveState).toBe('error')
  page.store.beforeWrite = () => undefined
  await vi.advanceTimersByTimeAsync(6000)
  expect(page.store.doc('factory').nodes[0]).toMatchObject({ text: 'precious' })
  expect(page.state()).toMatchObject({ saveState: 'saved', saveHelp: '', error: '' })
})

// A write first waits until the unsaved edits are left in the browser's store. An error there must
// not hold up the write to the database.
it('saves also when the browser has closed the store for unsaved edits', async () => {
  const closed = {
    transaction: () => {
      throw new DOMException('The database connection is closing.', 'InvalidStateError')
    },
  }
  const opening = { result: closed, onsuccess: () => undefined }
  // The success handler is called in a microtask, after the caller has had time to put its own in
  // place.
  vi.stubGlobal('indexedDB', { open: () => (queueMicrotask(() => opening.onsuccess()), opening) })
  const page = await startPage({ factory: canvas(note('a')) })
  page.editText('a', 'precious')
  await settle()
  vi.unstubAllGlobals()
  expect(page.store.doc('factory').nodes[0]).toMatchObject({ text: 'precious' })
  expect(page.state().saveState).toBe('saved')
})

// The three fates of a failed save. A busy database may be free later, so the quit is refused and
// the edit kept. Text that is refused will be refused again, so the quit goes on while the edit
// stays unsaved. In the last case the edit is dropped, and nothing is pending.
it.each([
  ['database is busy', false, 'unsaved'],
  ['cannot write canvas "factory": nodes[0].text: expected text', true, 'unsaved'],
  ["A Remote can't edit the canvas — author on the Ruvoded Center.", true, 'given up'],
])('quits over a save that failed with %j: %s', async (message, mayQuit, fate) => {
  const page = await startPage({ factory: canvas(note('a')) })
  page.store.beforeWrite = () => {
    throw new Error(`orlend:write-canvas: ${message}`)
  }
  page.editText('a', 'precious')
  // Turns the outcome into a boolean and handles a rejection at once, before the clock moves.
  const ended = page.quiesceAndFlushCanvasEdits().then(
    () => true,
    () => false,
  )
  expect(await ended).toBe(mayQuit)
  expect(page.state().error).toContain(message)
  expect(page.hasPendingCanvasChanges('factory')).toBe(fate === 'unsaved')
})

// No save has failed here, so there is no failure message to take away, and the edge's error stays
// although the state changes to saved.
it('leaves messages of others alone when a save succeeds', async () => {
  const page = await startPage({ factory: canvas(note('a')) })
  page.editText('a', 'one')
  page.addEdge({ source: 'a', target: 'a' })
  await settle()
  expect(page.state()).toMatchObject({ saveState: 'saved', error: 'A node cannot connect to itself.' })
})

// Saves are queued by canvas name, so showing the other canvas does not lose the first one's edit.
// The failure of 'factory' does not stop the write of 'other', but one failed canvas is enough for
// the state 'error'.
it('saves both canvases when the operator edits one and then the other', async () => {
  const page = await startPage({ factory: canvas(note('a')), other: canvas(note('b')) })
  page.editText('a', 'first')
  page.showCanvas(page.store.read('other'))
  page.editText('b', 'second')
  page.store.beforeWrite = (name) => {
    if (name === 'factory') throw new Error('busy')
  }
  await settle()
  expect(page.store.doc('other').nodes[0]).toMatchObject({ text: 'second' })
  expect(page.state().saveState).toBe('error')
  page.store.beforeWrite = () => undefined
  await page.flushPendingCanvasSave()
  expect(page.store.doc('factory').nodes[0]).toMatchObject({ text: 'first' })
  expect(page.state().saveState).toBe('saved')
})

it('reads a canvas again when it was edited during the reading', async () => {
  const page = await startPage({ factory: canvas(note('a')) })
  let edited = false
  page.store.beforeRead = () => {
    // Only the first reading is disturbed. An edit during each one would make every result out of
    // date.
    if (!edited) page.editText('a', 'typed meanwhile')
    edited = true
  }
  page.showCanvas(await page.readCanvasToShow('factory', page.store.bridge.readCanvas!))
  expect(page.node('a')).toMatchObject({ text: 'typed meanwhile' })
  // The clock has not moved, so the edit was stored in the course of the reading and not by the
  // delayed save.
  expect(page.store.doc('factory').nodes[0]).toMatchObject({ text: 'typed meanwhile' })
})

it('undoes and redoes, moves too, and starts anew with each loaded document', async () => {
  const page = await startPage({ factory: canvas(note('a')) })
  const { docVersion, docEpoch } = page.state()
  page.syncPositions(new Map([['a', { x: 50.2, y: 0 }]]))
  // 50.2 and 49.8 both round to 50, so the second move changes nothing: the epoch rises by one,
  // and one undo leads back to 0.
  page.syncPositions(new Map([['a', { x: 49.8, y: 0 }]]))
  expect(page.state()).toMatchObject({ docVersion, docEpoch: docEpoch + 1, canUndo: true })
  page.undo()
  expect(page.node('a').x).toBe(0)
  expect(page.state()).toMatchObject({ canUndo: false, canRedo: true })
  page.redo()
  expect(page.node('a').x).toBe(50)
  // Loading clears the history. The move was not saved yet, so the store still gives the node at
  // its first place, and undo has nothing to go back to.
  page.showCanvas(page.store.read('factory'))
  page.undo()
  expect(page.state()).toMatchObject({ canUndo: false, doc: canvas(note('a')) })
})

it('selects an added node at once and goes to it when the view holds it', async () => {
  const page = await startPage({ factory: canvas() })
  page.state$.setState({ searchQuery: 'x', flagFilter: 'parked' })
  page.addNode(note('quiet'), { focus: false })
  await settle()
  expect(page.state()).toMatchObject({
    selectedNodeId: 'quiet',
    focusNodeId: '',
    editNodeId: '',
    searchQuery: '',
  })
  page.addNode(note('loud'))
  // The focus comes later than the selection, as the view must hold the node before it can go
  // there.
  expect(page.state().focusNodeId).toBe('')
  await settle()
  expect(page.state()).toMatchObject({ focusNodeId: 'loud', editNodeId: 'loud' })
})

it('takes drafts in, waits for running operations and saves before it quits, then refuses every edit', async () => {
  const page = await startPage({ factory: canvas(note('a'), note('b')) })
  page.registerCanvasDraftCommit(() => page.editText('a', 'draft'))
  // Calling the function that registration returns takes the draft out again, so it is not
  // committed at the quit.
  page.registerCanvasDraftCommit(() => page.editText('closed', 'never'))()
  const work = Promise.withResolvers<void>()
  void page.runCanvasAuthoringOperation(() => work.promise)

  let done = false
  const quit = page.quiesceAndFlushCanvasEdits().then(() => (done = true))
  // The page refuses edits before the first await. The draft must go in ahead of that, because a
  // save is no longer queued afterwards.
  expect(page.canvasMutationsQuiesced()).toBe(true)
  page.editText('b', 'too late')
  page.undo()
  await settle()
  // The running operation may still change the canvas, so the quit waits for it even when the save
  // delay is over.
  expect(done).toBe(false)
  work.resolve()
  await quit
  expect(page.store.doc('factory').nodes).toMatchObject([{ text: 'draft' }, { text: 'b' }])
  expect(await page.runCanvasAuthoringOperation(async () => 'ran')).toBeUndefined()
})

// A draft that throws must not cost the others theirs: the error comes out only after all were
// tried and the editor was blurred. The quit that it stops opens the page for edits again.
it('tries every draft and stays open when one fails', async () => {
  const page = await startPage({ factory: canvas(note('a')) })
  const blur = vi.fn()
  page.registerCanvasDraftCommit(() => {
    throw new Error('bad draft')
  })
  page.registerCanvasDraftCommit(() => page.editText('a', 'good draft'))
  expect(() => page.commitCanvasEditorDrafts({ blur })).toThrow('bad draft')
  expect(blur).toHaveBeenCalled()
  await expect(page.quiesceAndFlushCanvasEdits()).rejects.toThrow('bad draft')
  expect(page.canvasMutationsQuiesced()).toBe(false)
  await settle()
  expect(page.store.doc('factory').nodes[0]).toMatchObject({ text: 'good draft' })
})

// During a removal no save is queued. When the deletion fails, that has to be lifted and the text
// typed meanwhile queued.
it('goes on saving a canvas whose deletion failed', async () => {
  const page = await startPage({ factory: canvas(note('a')) })
  const navigation = { openCanvas: vi.fn(), createCanvas: vi.fn() }
  page.store.beforeDelete = () => {
    page.editText('a', 'typed during the deletion')
    throw new Error('database is busy')
  }
  await page.deleteCanvas('factory', navigation)
  expect(page.state().error).toBe(
    'The canvas "factory" could not be deleted. Another program is using the database. Try again in a moment.',
  )
  await settle()
  expect(page.store.doc('factory').nodes[0]).toMatchObject({ text: 'typed during the deletion' })
  // A removal also forgets the revision; the write expects 'r1' again, so it was put back.
  expect(page.store.writes.at(-1)?.expected).toBe('r1')
})

// Edits come before, during and after the deletion. A write from any of them would create the
// canvas again.
it('never brings a deleted canvas back, and shows another one', async () => {
  const page = await startPage({ factory: canvas(note('a')), other: canvas() })
  const navigation = { openCanvas: vi.fn(), createCanvas: vi.fn() }
  page.editText('a', 'last words')
  page.store.beforeDelete = () => page.editText('a', 'too late')
  await page.deleteCanvas('factory', navigation)
  page.editText('a', 'much too late')
  await settle()
  expect([...page.store.canvases.keys()]).toEqual(['other'])
  expect(navigation.openCanvas).toHaveBeenCalledWith('other')
  expect(page.state()).toMatchObject({ canvasName: '', canvasLoading: false, saveState: 'saved' })

  page.showCanvas(page.store.read('other'))
  await page.deleteCanvas('other', navigation)
  // With no canvas left to open, a new one is asked for.
  expect(navigation.createCanvas).toHaveBeenCalledWith('factory')
})
