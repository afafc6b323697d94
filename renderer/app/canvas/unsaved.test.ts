/*
 * Plays two lives of a page in a row. The first makes edits and ends, either before or after its
 * save; the second starts on the same fake browser store, repeats what was left with
 * saveLeftEdits, and the tests look at what reaches its canvas store.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { canvas, note, startPage } from './test-page.ts'

// One map per test outlives both calls of startPage, which is what hands the edits over. A missing
// key gives null, as in a browser.
beforeEach(() => {
  const items = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
    removeItem: (key: string) => void items.delete(key),
  })
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const stored = canvas(note('a'), note('b'), note('c'))

it('gives the next page the edits that the last one had not written', async () => {
  const lost = await startPage({ factory: stored })
  lost.editText('a', 'precious')
  // Time never advances for this page, so its edits reach only the browser store.
  lost.commitDoc({ ...lost.state().doc, nodes: lost.state().doc.nodes.filter(({ id }) => id !== 'b') })

  // Somebody else wrote before the page was back.
  const theirs = canvas(note('a'), note('b'), note('c', { text: 'theirs' }), note('d'))
  const next = await startPage({ factory: theirs }, '')
  await next.saveLeftEdits()
  expect(next.store.doc('factory').nodes.map((node) => [node.id, 'text' in node && node.text])).toEqual([
    ['a', 'precious'],
    ['c', 'theirs'],
    ['d', 'd'],
  ])
})

it('leaves nothing once everything is written', async () => {
  const page = await startPage({ factory: stored })
  page.editText('a', 'written')
  // Time enough for the save to run. Nothing is pending afterwards, so the next page has nothing
  // to repeat.
  await vi.advanceTimersByTimeAsync(600)
  const next = await startPage({ factory: stored }, '')
  await next.saveLeftEdits()
  expect(next.store.writes).toEqual([])
})

it('shows edits that are refused again, so that they can be mended or undone', async () => {
  const lost = await startPage({ factory: stored, other: canvas() })
  lost.editText('a', 'unfit')

  const next = await startPage({ factory: stored, other: canvas() }, '')
  next.store.beforeWrite = (name) => {
    // Only a write that carries the refused text fails, so the one after the undo goes through.
    if (next.store.writes.at(-1)?.doc.nodes.some((node) => 'text' in node && node.text === 'unfit')) {
      throw new Error(`canvas "${name}" is invalid`)
    }
  }
  await next.saveLeftEdits()
  expect(next.node('a')).toMatchObject({ text: 'unfit' })
  expect(next.state()).toMatchObject({ canvasName: 'factory', saveState: 'error' })
  next.undo()
  await next.flushCanvasEdits()
  expect(next.state()).toMatchObject({ saveState: 'saved', error: '' })
  expect(next.node('a')).toMatchObject({ text: 'a' })
})
