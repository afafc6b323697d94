/*
 * Gives tests a whole page on top of a store in memory. `startPage` loads fresh page modules, puts
 * the store's `bridge` in place of the real one and shows a canvas. From then on the page reads
 * and writes through the bridge, while a test changes the same canvases directly with `edit` and
 * `work` to play another writer or the main process. The small builders at the end make the
 * documents for both.
 */
import { vi } from 'vitest'
import { REFUSALS } from '../../../shared/canvas/refusals.ts'
import type { CanvasDoc, CanvasNode, TextNode } from '../../../shared/canvas/types.ts'
import { changesBetween } from '../../../shared/ipc/changes.ts'
import type { CanvasRead } from '../../../shared/ipc/records/canvas.ts'
import { projectWorkSnapshots } from '../../../shared/work/canvas-projection.ts'
import { inShort, showItems, withoutThread } from '../../../shared/work/without-thread.ts'
import type { OrlendRendererApi } from '../../../shared/ipc/page-api.ts'
import type { PageBridge } from '../bridge.ts'

/** Keeps canvases as the main process does: a write needs the current revision, work moves on its own. */
export class FakeStore {
  /**
   * `put` raises `revision` and `work` raises the other number, so a change of work alone never
   * makes a page's write conflict.
   */
  readonly canvases = new Map<string, { doc: CanvasDoc; revision: number; work: number }>()
  readonly damaged = new Set<string>()
  /**
   * Noted before the hook and the checks run, so refused writes are in here too.
   */
  readonly writes: { readonly name: string; readonly doc: CanvasDoc; readonly expected?: string }[] = []
  /** Runs before each write; hold it up or throw. */
  beforeWrite: (name: string) => unknown = () => undefined
  /**
   * Runs when the answer is already made up: a read held up here returns the canvas as it was when
   * the read began.
   */
  beforeRead: (name: string) => unknown = () => undefined
  beforeDelete: () => unknown = () => undefined
  /**
   * The last state given out, with its number. There is one for the whole store, not one for each
   * canvas.
   */
  #given: CanvasRead | undefined

  /**
   * A new canvas starts at revision 1 with work 0; a later put keeps the work number.
   */
  put(name: string, doc: CanvasDoc): void {
    const { revision, work } = this.canvases.get(name) ?? { revision: 0, work: 0 }
    this.canvases.set(name, { doc, revision: revision + 1, work })
  }

  /** Another writer's edit. */
  edit(name: string, change: (doc: CanvasDoc) => CanvasDoc): void {
    this.put(name, change(this.doc(name)))
  }

  work(name: string, change: (doc: CanvasDoc) => CanvasDoc): void {
    const canvas = this.canvases.get(name)!
    this.canvases.set(name, { ...canvas, doc: change(canvas.doc), work: canvas.work + 1 })
  }

  /**
   * The stored object itself, not a copy, unlike what `read` gives.
   */
  doc(name: string): CanvasDoc {
    return this.canvases.get(name)!.doc
  }

  read(name: string): CanvasRead {
    const canvas = this.canvases.get(name)
    if (!canvas) throw new Error(`canvas "${name}" not found`)
    const { doc, revision, work } = canvas
    const copy = structuredClone(doc)
    return { name, doc: copy, revision: `r${revision}`, workRevision: `${work}`, actorRefs: [] }
  }

  readonly bridge: PageBridge = {
    listCanvases: async () =>
      [...this.canvases.keys()].toSorted().map((name) => ({
        name,
        modifiedAt: '',
        ...(this.damaged.has(name) && { damaged: 'whole before' }),
      })),
    restoreCanvas: async (name) => void this.damaged.delete(name),
    readCanvas: (async (name, known) => {
      const whole = this.read(name)
      // Only the list the page has open gets its items by `withoutThread`; those of other nodes
      // are given in short.
      const show: typeof inShort = (item, node) =>
        node.id === known?.openList ? withoutThread(item) : inShort(item, node)
      const read = { ...whole, doc: showItems(whole.doc, show) }
      // Both numbers must match. The page then gets undefined, and `#given` stays as it was.
      const isKnown = read.revision === known?.revision && read.workRevision === known.workRevision
      const before = this.#given
      if (!isKnown) this.#given = { ...read, answer: (before?.answer ?? 0) + 1 }
      // Changes are of use only to a page that holds the very answer they start from. If the last
      // answer was 4, a page that knows 4 gets the changes up to 5, and one that knows 3 gets the
      // whole canvas.
      const answer =
        before && before.answer === known?.answer
          ? { changes: changesBetween(before, this.#given) }
          : this.#given
      await this.beforeRead(name)
      return isKnown ? undefined : structuredClone(answer)
    }) as OrlendRendererApi['readCanvas'],
    writeCanvas: async (name, doc, expected) => {
      this.writes.push({ name, doc, expected })
      await this.beforeWrite(name)
      if (this.damaged.has(name)) throw new Error(`canvas "${name}" ${REFUSALS.damaged}`)
      // Looked up after the hook, so an edit made while the write was held up counts and leads to
      // the conflict below. Without `expected` the write goes through whatever the revision is.
      const stored = this.canvases.get(name)
      if (expected !== undefined && expected !== `r${stored?.revision}`) {
        throw new Error(`orlend:write-canvas: canvas "${name}" revision conflict; reload before saving`)
      }
      // The clone keeps later changes to the page's objects out of the store.
      this.put(name, withWorkOf(structuredClone(doc), stored?.doc))
      return { revision: `r${this.canvases.get(name)!.revision}` }
    },
    createCanvas: async (name) => {
      if (this.canvases.has(name)) throw new Error(`canvas "${name}" already exists`)
      this.put(name, { nodes: [], edges: [] })
      return this.read(name)
    },
    deleteCanvas: async (name) => {
      await this.beforeDelete()
      this.canvases.delete(name)
      return { name }
    },
  }
}

/** Work is no part of what is written: it stays as it was. */
function withWorkOf(doc: CanvasDoc, stored: CanvasDoc = { nodes: [], edges: [] }): CanvasDoc {
  // One shared object stands for every absent list, and the check below compares by identity. A
  // list that is present but has no items is therefore still carried over.
  const none = { items: [] }
  const snapshots = stored.nodes.flatMap(({ id, devev }) => {
    const { tasks = none, requests = none, messages = none, artifacts = none } = devev ?? {}
    const isEmpty = [tasks, requests, messages, artifacts].every((list) => list === none)
    return isEmpty ? [] : [{ canvasName: '', nodeId: id, tasks, requests, messages, artifacts }]
  })
  return projectWorkSnapshots(doc, snapshots)
}

/** A page that has just started: its modules keep their state for the page's whole life. */
export async function startPage(canvases: { readonly [name: string]: CanvasDoc } = {}, open = 'factory') {
  // Must come before the imports, or they would return modules that still hold the state of an
  // earlier test. The bridge is replaced before the other modules load, so that they find the
  // store from the start.
  vi.resetModules()
  const store = new FakeStore()
  for (const [name, doc] of Object.entries(canvases)) store.put(name, doc)
  const { replaceOrlendApi } = await import('../bridge.ts')
  replaceOrlendApi(store.bridge)
  const page = {
    ...(await import('../state.ts')),
    ...(await import('./admission.ts')),
    ...(await import('./delete-canvas.ts')),
    ...(await import('./delete-nodes.ts')),
    ...(await import('./document.ts')),
    ...(await import('./flush-edits.ts')),
    ...(await import('./edges.ts')),
    ...(await import('./external-reload.ts')),
    ...(await import('./geometry.ts')),
    ...(await import('./left-edits.ts')),
    ...(await import('../dock.ts')),
    ...(await import('../subsystem-parts.ts')),
    ...(await import('./saves.ts')),
    ...(await import('./saving.ts')),
    ...(await import('./setters.ts')),
  }
  // A name that is not among the canvases leaves the page without a shown one.
  if (store.canvases.has(open)) page.showCanvas(store.read(open))
  // Looks into the current state at each call, so a node fetched earlier does not follow later
  // edits.
  const node = (id: string) => page.state$.getState().doc.nodes.find((one) => one.id === id)!
  return { ...page, store, node, state: () => page.state$.getState() }
}

export function note(id: string, fields: Partial<TextNode> = {}): TextNode {
  return { id, type: 'text', x: 0, y: 0, width: 240, height: 100, text: id, ...fields }
}

export function canvas(...nodes: readonly CanvasNode[]): CanvasDoc {
  return { nodes, edges: [] }
}

/**
 * The queue's text repeats its task ids, one on each line, and each task starts as submitted.
 * Without tasks the text is "tasks" and the list is there but empty.
 */
export function taskQueue(id: string, ...tasks: readonly string[]): TextNode {
  const items = tasks.map((task) => ({ id: task, state: 'submitted' as const, history: [] }))
  return note(id, {
    text: tasks.join('\n') || 'tasks',
    devev: { entity: { kind: 'task' }, tasks: { items } },
  })
}

/**
 * Returns a function that fits `edit` and `work` of the store. Other nodes stay the same objects,
 * and an unknown id changes none.
 */
export function withNode(id: string, change: (node: CanvasNode) => CanvasNode) {
  return (doc: CanvasDoc): CanvasDoc => ({
    ...doc,
    nodes: doc.nodes.map((node) => (node.id === id ? change(node) : node)),
  })
}
