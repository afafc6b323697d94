/*
 * Runs the store of unsaved edits against a fake IndexedDB whose connections can close at any
 * time, while the data on its disk stays. It checks that edits are written again after a loss,
 * that saved ones do not come back, and that an earlier page's entry is left alone.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { UnsavedEdits } from './unsaved.ts'

afterEach(() => void vi.unstubAllGlobals())

/** A disk that outlives the connections to it, of which the browser may close each at any time. */
function startBrowser() {
  const disk = new Map<string, unknown>()
  const connections: { isClosing: boolean; onclose?: () => void }[] = []
  const open = () => {
    const result = {
      isClosing: false,
      transaction: () => {
        if (result.isClosing) throw new DOMException('The connection is closing.', 'InvalidStateError')
        const canvases = {
          put: (value: unknown, key: string) => void disk.set(key, value),
          delete: (key: string) => void disk.delete(key),
        }
        const transaction = {
          oncomplete: () => undefined,
          objectStore: () => canvases,
          commit: () => queueMicrotask(() => transaction.oncomplete()),
        }
        return transaction
      },
    }
    connections.push(result)
    const opening = { result, onsuccess: () => undefined }
    // Deferred so that the caller can attach its own `onsuccess` to the returned request first.
    queueMicrotask(() => opening.onsuccess())
    return opening
  }
  vi.stubGlobal('indexedDB', { open })
  return { disk, newest: () => connections.at(-1)! }
}

test('a browser that closes the store neither loses what is unsaved nor keeps what was saved', async () => {
  const { disk, newest } = startBrowser()
  // Imported only after the stub is in place, so the module meets the fake from its first access.
  const { editsAreLeft, leaveEdits } = await import('./left-store.ts')
  const edits: readonly UnsavedEdits[] = [
    { name: 'factory', before: { nodes: [], edges: [] }, after: { nodes: [], edges: [] } },
  ]
  disk.set('newest', 'of an earlier page')
  await editsAreLeft()
  newest().onclose!()
  await editsAreLeft()
  expect([...disk.values()]).toEqual(['of an earlier page'])

  leaveEdits(edits)
  await editsAreLeft()
  // The write is lost together with its connection, so the edits have to reach the disk again
  // through a new one.
  disk.clear()
  newest().onclose!()
  await editsAreLeft()
  expect([...disk.values()]).toEqual([edits])

  const last = newest()
  // From here `transaction` throws although `onclose` has not fired yet, so the removal must still
  // take effect on a later connection.
  last.isClosing = true
  leaveEdits([])
  await editsAreLeft()
  last.onclose!()
  await editsAreLeft()
  expect([...disk.values()]).toEqual([])
})
