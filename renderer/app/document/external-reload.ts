import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import { changesBetween, withChanges } from '../../../shared/ipc/changes.ts'
import type { CanvasNews, CanvasRead, KnownCanvas } from '../../../shared/ipc/records/canvas.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { getOrlendApi } from '../bridge.ts'
import { state$ } from '../state.ts'
import type { PageState } from '../state.ts'
import { canvasMutationsQuiesced } from './admission.ts'
import { loadDoc, applyWorkCanvasWrite } from './document.ts'
import { hasPendingCanvasChanges, saveOf, setSave } from './saves.ts'
import { flushPendingCanvasSave } from './saving.ts'
import { roundDoc, sameValue } from './values.ts'

export interface ExternalReloadDeps {
  /** Saves what waits. It must leave open editors and the focus alone: notices come all the time. */
  readonly flushLocalEdits: () => Promise<void>
  /** Answers nothing when the canvas is still as the page knows it. */
  readonly readCanvas: (name: string, known?: KnownCanvas) => Promise<CanvasRead | CanvasNews | undefined>
  /** Empty while nothing may be shown. */
  readonly currentCanvasName: () => string
  readonly currentDoc: () => CanvasDoc
  readonly currentDocEpoch: () => number
  readonly currentRevision: (name: string) => string | undefined
  readonly hasPendingChanges: (name: string) => boolean
  readonly acceptRevision: (name: string, revision: string) => void
  /** The stored document is another one: show it. */
  readonly apply: (result: CanvasRead) => void
  /** Only work moved: take it in. */
  readonly applyWork: (result: CanvasRead) => void
  readonly onFailure: (error: unknown) => void
}

export interface ExternalReloadCoordinator {
  /** Tells what the page has just loaded. */
  readonly accept: (result: CanvasRead) => void
  /** The main process says that the canvas changed. Never rejects. */
  readonly changed: (name: string) => Promise<void>
  /** The operator looks at the tasks or requests of this node. Never rejects. */
  readonly openList: (nodeId: string) => Promise<void>
}

/** So long the page and the main process rest at most between two reads. */
const LONGEST_REST_MS = 2000

/**
 * Decides what a change in the main process does to the canvas on show. Local edits always come first. Notices may come
 * faster than a canvas is read: one read runs at a time, one more waits for all that came since, and in between both
 * processes get as much time for other things as the last read took.
 */
export function makeCanvasExternalReloadCoordinator(deps: ExternalReloadDeps): ExternalReloadCoordinator {
  let rested: Promise<unknown> = Promise.resolve()
  let waiting: Promise<void> | undefined
  const workRevisions = new Map<string, string>()
  /** The last answer of the main process, whatever became of the document since. The next one may build on it. */
  let kept: CanvasRead | undefined
  let openList: string | undefined

  function accept(result: CanvasRead): void {
    kept = result
    workRevisions.set(result.name, result.workRevision)
  }

  function askForReload(): Promise<void> {
    if (waiting) return waiting
    let rest = 0
    const reloaded = rested.then(async () => {
      waiting = undefined
      const start = performance.now()
      const name = deps.currentCanvasName()
      try {
        if (name !== '') await reload(name)
      } catch (error) {
        if (!waiting && deps.currentCanvasName() === name) deps.onFailure(error)
      }
      rest = Math.min(performance.now() - start, LONGEST_REST_MS)
    })
    rested = reloaded.then(() => (rest > 0 ? new Promise((resolve) => setTimeout(resolve, rest)) : undefined))
    return (waiting = reloaded)
  }

  async function reload(name: string): Promise<void> {
    const revision = deps.currentRevision(name)
    const workRevision = workRevisions.get(name)
    const epoch = deps.currentDocEpoch()
    const before = kept

    const known = { revision, workRevision, answer: before?.answer, openList }
    const answer = await deps.readCanvas(name, known)
    if (!answer || deps.currentCanvasName() !== name) return
    const changes = 'changes' in answer ? answer.changes : changesBetween(before, answer)
    const result = withChanges(before, changes) as CanvasRead
    kept = result

    if (workRevisions.get(name) !== workRevision) return void askForReload()
    if (result.revision === deps.currentRevision(name)) {
      // Edits that wait stay as they are.
      deps.applyWork(result)
    } else if (deps.hasPendingChanges(name)) {
      await deps.flushLocalEdits()
      return void askForReload()
    } else if (deps.currentRevision(name) !== revision || deps.currentDocEpoch() !== epoch) {
      return void askForReload()
    } else if (sameValue(result.doc, roundDoc(deps.currentDoc()))) {
      deps.acceptRevision(name, result.revision)
    } else {
      deps.apply(result)
    }
    accept(result)
  }

  return {
    accept: (result) => {
      openList = undefined
      accept(result)
    },
    changed: async (name) => {
      if (deps.currentCanvasName() === name) await askForReload()
    },
    openList: (nodeId) => {
      openList = nodeId
      // Until its items have come, the page does not have the work of this canvas.
      workRevisions.delete(deps.currentCanvasName())
      return askForReload()
    },
  }
}

/** The operator may be typing in the form of what is selected. */
function selectionLeftIn({ nodes, edges }: CanvasDoc): Partial<PageState> {
  const { selectedNodeId, selectedNodeIds, selectedEdgeId } = state$.getState()
  const isLeft = (one: string) => nodes.some(({ id }) => id === one)
  return {
    selectedNodeId: isLeft(selectedNodeId) ? selectedNodeId : '',
    selectedNodeIds: selectedNodeIds.filter(isLeft),
    selectedEdgeId: edges.some(({ id }) => id === selectedEdgeId) ? selectedEdgeId : '',
  }
}

/** The page's own coordinator. */
export const canvasExternalReload = makeCanvasExternalReloadCoordinator({
  flushLocalEdits: flushPendingCanvasSave,
  readCanvas: async (name, known) => {
    const read = getOrlendApi()?.readCanvas
    if (!read) throw new Error('the application bridge is not available')
    return read(name, known)
  },
  currentCanvasName: () => (canvasMutationsQuiesced() ? '' : state$.getState().canvasName),
  currentDoc: () => state$.getState().doc,
  currentDocEpoch: () => state$.getState().docEpoch,
  currentRevision: (name) => saveOf(name).revision,
  hasPendingChanges: hasPendingCanvasChanges,
  acceptRevision: (name, revision) => setSave(name, { revision, stored: state$.getState().doc }),
  apply: ({ name, doc, revision, actorRefs }) =>
    loadDoc(doc, revision, name, { actorRefs, ...selectionLeftIn(doc) }),
  applyWork: applyWorkCanvasWrite,
  onFailure: (error) => state$.setState({ error: messageOf(error) }),
})
