/*
 * Checks that edits which a page had not written before it died reach the next page and are merged
 * there. The variable `left` stands in for the disk and outlives the pages of a test. A `lost`
 * page makes edits, then `next` starts on what is stored by then, and saveLeftEdits brings the
 * edits in. The clock is fake, so the 600 ms that let a page write pass only when a test moves it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { canvas, note, startPage } from './page.fixture.ts'
import type { UnsavedEdits } from './unsaved.ts'

let left: readonly UnsavedEdits[]

beforeEach(() => {
  left = []
  // doMock is not hoisted and reaches only modules that are imported after it, so it has to run
  // before a page starts. The clone cuts the tie to the lost page's objects, as a disk would:
  // later changes there cannot show up in `left`.
  vi.doMock('./left-store.ts', () => ({
    leaveEdits: (edits: readonly UnsavedEdits[]) => void (left = structuredClone(edits)),
    editsAreLeft: async () => undefined,
    findLeftEdits: async () => left,
  }))
  vi.useFakeTimers()
})
afterEach(() => {
  vi.doUnmock('./left-store.ts')
  vi.useRealTimers()
})

const stored = canvas(note('a'), note('b'), note('c'))

it('gives the next page the edits that the last one had not written', async () => {
  const lost = await startPage({ factory: stored })
  // The clock does not move after these edits, so the store never gets them from this page.
  lost.editText('a', 'precious')
  lost.commitDoc({ ...lost.state().doc, nodes: lost.state().doc.nodes.filter(({ id }) => id !== 'b') })

  // Somebody else wrote before the page was back.
  const theirs = canvas(note('a'), note('b'), note('c', { text: 'theirs' }), note('d'))
  const next = await startPage({ factory: theirs }, '')
  await next.saveLeftEdits()
  // The deletion of b holds although the other side still had it, their text in c stays, and so
  // does their new d.
  expect(next.store.doc('factory').nodes.map((node) => [node.id, 'text' in node && node.text])).toEqual([
    ['a', 'precious'],
    ['c', 'theirs'],
    ['d', 'd'],
  ])
})

it('merges them as after a conflict, and leaves alone what was deleted', async () => {
  const lost = await startPage({ factory: stored, gone: stored })
  lost.editText('a', 'mine')
  lost.editText('b', 'mine')
  // Leaves the edits of `factory` waiting while another canvas shows, so that `left` has to hold
  // both.
  lost.showCanvas(lost.store.read('gone'))
  lost.editText('a', 'mine')

  const theirs = canvas(note('a', { x: 50 }), note('c'))
  const next = await startPage({ factory: theirs }, '')
  await next.saveLeftEdits()
  // For a, the text comes from here and `x` from the others. They had deleted b, but it was edited
  // here and so returns, at the end: the stored document has no place for it, and inOrderOf gives
  // it 2, after a at 0 and c at 1.
  expect(next.store.doc('factory').nodes).toMatchObject([
    { id: 'a', text: 'mine', x: 50 },
    { id: 'c' },
    { id: 'b', text: 'mine' },
  ])
  // A deleted canvas is not made again for the sake of its edits.
  expect([...next.store.canvases.keys()]).toEqual(['factory'])
})

it('leaves nothing once everything is written, and repeats nothing that the main process has', async () => {
  const page = await startPage({ factory: stored })
  page.editText('a', 'written')
  // leaveEdits assigns a new array each time, so this one still holds the edits after the save has
  // emptied `left`.
  const before = left
  await vi.advanceTimersByTimeAsync(600)
  expect(left).toEqual([])

  // The page died before it heard of the success.
  left = before
  const next = await startPage({ factory: page.store.doc('factory') }, '')
  await next.saveLeftEdits()
  expect(next.store.writes).toEqual([])
})

it('shows edits that are refused again, so that they can be mended or undone', async () => {
  const lost = await startPage({ factory: stored, other: canvas() })
  lost.editText('a', 'unfit')

  const next = await startPage({ factory: stored, other: canvas() }, '')
  // Looks at the last entry of `writes`, so the store must have recorded the attempt before it
  // calls this.
  next.store.beforeWrite = (name) => {
    if (next.store.writes.at(-1)?.doc.nodes.some((node) => 'text' in node && node.text === 'unfit')) {
      throw new Error(`canvas "${name}" is invalid`)
    }
  }
  await next.saveLeftEdits()
  expect(next.node('a')).toMatchObject({ text: 'unfit' })
  expect(next.state()).toMatchObject({ canvasName: 'factory', saveState: 'error' })
  // Brings back the text that the store accepts, so the flush after it succeeds and clears the
  // error.
  next.undo()
  await next.flushCanvasEdits()
  expect(next.state()).toMatchObject({ saveState: 'saved', error: '' })
  expect(next.node('a')).toMatchObject({ text: 'a' })
})

it('keeps what stands in the open editor of a note, until it is given up', async () => {
  const lost = await startPage({ factory: stored })
  lost.keepTypedEdit(() => lost.editText('a', 'an hour of work'))
  // Saving something else does not take it away.
  lost.editText('b', 'saved')
  await vi.advanceTimersByTimeAsync(600)
  // The page itself has not taken the typed text, since the function given to keepTypedEdit was
  // not run on its document. Only `left` knows of it.
  expect(lost.node('a')).toMatchObject({ text: 'a' })
  const next = await startPage({ factory: lost.store.doc('factory') }, '')
  await next.saveLeftEdits()
  expect(next.store.doc('factory').nodes).toMatchObject([{ text: 'an hour of work' }, { text: 'saved' }, {}])

  lost.keepTypedEdit(undefined)
  await vi.advanceTimersByTimeAsync(600)
  expect(left).toEqual([])
})

it('keeps what is being written while somebody goes on typing', async () => {
  const lost = await startPage({ factory: stored, other: stored })
  // Never settles, so the first write stays under way for the rest of the test.
  lost.store.beforeWrite = () => new Promise(() => undefined)
  lost.editText('a', 'first')
  await vi.advanceTimersByTimeAsync(600)
  lost.showCanvas(lost.store.read('other'))
  lost.keepTypedEdit(() => lost.editText('b', 'second'))
  await vi.advanceTimersByTimeAsync(600)

  const next = await startPage({ factory: stored, other: stored }, '')
  await next.saveLeftEdits()
  expect(next.store.doc('factory').nodes).toMatchObject([{ text: 'first' }, {}, {}])
  expect(next.store.doc('other').nodes).toMatchObject([{}, { text: 'second' }, {}])
})

it('keeps edits whose canvas cannot be read until it shows', async () => {
  const lost = await startPage({ factory: stored })
  lost.editText('a', 'precious')

  // Runs twice below: a failed read must not use up the edits, or the second page would find
  // nothing.
  const startUnreadable = async () => {
    const next = await startPage({ factory: stored }, '')
    next.store.beforeRead = () => Promise.reject(new Error('database is busy'))
    await next.saveLeftEdits()
    return next
  }
  await startUnreadable()
  const next = await startUnreadable()
  expect(next.store.writes).toEqual([])
  // Showing the canvas is what applies the edits; the 600 ms then let them be written.
  next.showCanvas(next.store.read('factory'))
  await vi.advanceTimersByTimeAsync(600)
  expect(next.store.doc('factory').nodes).toMatchObject([{ text: 'precious' }, {}, {}])
  expect(left).toEqual([])
})

it('keeps edits whose canvas was damaged until it is restored', async () => {
  const lost = await startPage({ factory: stored })
  lost.editText('a', 'precious')

  const next = await startPage({ factory: stored }, '')
  // A static import would load this module before beforeEach has set the mock.
  const { openCanvas, refreshList, restoreCanvas } = await import('../navigation.ts')
  next.store.damaged.add('factory')
  await next.saveLeftEdits()
  await refreshList()
  await openCanvas('factory')
  // Opening the damaged canvas shows the stored text; the edits wait for the restore.
  expect(next.node('a')).toMatchObject({ text: 'a' })
  await restoreCanvas('factory')
  expect(next.store.doc('factory').nodes).toMatchObject([{ text: 'precious' }, {}, {}])
  expect(left).toEqual([])
})
