import type { UnsavedEdits } from './unsaved.ts'

/**
 * Where a page leaves what it has not saved. A save waits until its edits lie here: were this store ever behind the
 * main process, then old edits would come back after the browser was killed, and undo what was saved since then.
 */

const NAME = 'unsaved edits'
const KEY = 'newest'

let opened = openStore()

function openStore(): Promise<IDBDatabase | undefined> {
  return new Promise((resolve) => {
    const opening = globalThis.indexedDB?.open(NAME)
    if (!opening) return resolve(undefined)
    opening.onupgradeneeded = () => opening.result.createObjectStore(NAME)
    opening.onsuccess = () => {
      // The browser does so when its disk fails or its data is cleared. What lies there after that is not known.
      opening.result.onclose = () => {
        opened = openStore()
        isEmpty = false
        if (newest) leaveEdits(newest)
      }
      resolve(opening.result)
    }
    // The edits are written in a moment anyway.
    opening.onerror = () => resolve(undefined)
  })
}

/** Until the first edits are left, those of an earlier page may lie here. */
let isEmpty = false
let latest: Promise<void> = Promise.resolve()
let newest: readonly UnsavedEdits[] | undefined

export function leaveEdits(edits: readonly UnsavedEdits[]): void {
  newest = edits
  if (edits.length === 0 && isEmpty) return
  isEmpty = edits.length === 0
  // The save that waits for this comes all the same. What lies here now is not known.
  latest = store(edits).catch(() => void (isEmpty = false))
}

/** Settles when everything that was left so far is on the disk. */
export const editsAreLeft = (): Promise<void> => latest

async function store(edits: readonly UnsavedEdits[]): Promise<void> {
  const transaction = (await opened)?.transaction(NAME, 'readwrite', { durability: 'strict' })
  if (!transaction) return
  const canvases = transaction.objectStore(NAME)
  if (edits.length > 0) canvases.put(edits, KEY)
  else canvases.delete(KEY)
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  transaction.oncomplete = () => resolve()
  transaction.onabort = () => reject(transaction.error)
  // Without this the end of the page could still take it back.
  transaction.commit()
  await promise
}

/**
 * For a page that is about to go: the browser may drop what it still writes to the disk. This copy is there at once,
 * for the next page in the same window and for nobody else.
 */
export function handOverEdits(): void {
  if (!newest?.length) return
  try {
    sessionStorage.setItem(NAME, JSON.stringify(newest))
  } catch {
    // Too large: there is still the disk.
  }
}

export async function findLeftEdits(): Promise<readonly UnsavedEdits[]> {
  const handedOver = globalThis.sessionStorage?.getItem(NAME)
  if (handedOver) {
    sessionStorage.removeItem(NAME)
    return JSON.parse(handedOver) as readonly UnsavedEdits[]
  }
  const reading = (await opened)?.transaction(NAME).objectStore(NAME).get(KEY)
  if (!reading) return []
  return new Promise((resolve) => {
    reading.onsuccess = () => resolve(reading.result ?? [])
    reading.onerror = () => resolve([])
  })
}
