import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import type { CanvasRead, CanvasVersion } from '../../../shared/ipc/records/canvas.ts'
import { getOrlendApi } from '../bridge.ts'
import { state$ } from '../state.ts'
import { loadDoc, takeCanvasWork } from './document.ts'
import { acceptCanvasRevision, getCanvasRevision } from './saves.ts'
import { flushPendingCanvasSave, hasPendingCanvasChanges } from './saving.ts'
import { messageOf, roundDoc, sameValue } from './values.ts'

export interface ExternalReloadDeps {
  /** Saves what waits. It must leave open editors and the focus alone: notices come all the time. */
  readonly flushLocalEdits: () => Promise<void>
  /** Answers nothing when the canvas is still as the page knows it. */
  readonly readCanvas: (name: string, known?: CanvasVersion) => Promise<CanvasRead | undefined>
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
}

/** Decides what a change in the main process does to the canvas on show. Local edits always come first. */
export function makeCanvasExternalReloadCoordinator(deps: ExternalReloadDeps): ExternalReloadCoordinator {
  let latestRequest = 0
  const workRevisions = new Map<string, string>()
  const accept = ({ name, workRevision }: CanvasRead) => void workRevisions.set(name, workRevision)

  async function reload(name: string, isCurrent: () => boolean): Promise<void> {
    await deps.flushLocalEdits()
    if (!isCurrent()) return
    const revision = deps.currentRevision(name)
    const workRevision = workRevisions.get(name)
    const epoch = deps.currentDocEpoch()

    const known =
      revision === undefined || workRevision === undefined ? undefined : { revision, workRevision }
    const result = await deps.readCanvas(name, known)
    if (!isCurrent()) return
    if (deps.hasPendingChanges(name)) return deps.flushLocalEdits()
    if (!result || deps.currentRevision(name) !== revision || deps.currentDocEpoch() !== epoch) return

    if (result.revision === revision) {
      if (result.workRevision === workRevision) return
      deps.applyWork(result)
    } else if (sameValue(result.doc, roundDoc(deps.currentDoc()))) {
      deps.acceptRevision(name, result.revision)
    } else {
      deps.apply(result)
    }
    accept(result)
  }

  return {
    accept,
    async changed(name) {
      const request = ++latestRequest
      const isCurrent = () => request === latestRequest && deps.currentCanvasName() === name
      if (!isCurrent()) return
      try {
        await reload(name, isCurrent)
      } catch (error) {
        if (isCurrent()) deps.onFailure(error)
      }
    },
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
  currentCanvasName: () => state$.getState().canvasName,
  currentDoc: () => state$.getState().doc,
  currentDocEpoch: () => state$.getState().docEpoch,
  currentRevision: getCanvasRevision,
  hasPendingChanges: hasPendingCanvasChanges,
  acceptRevision: (name, revision) => acceptCanvasRevision(name, revision, state$.getState().doc),
  apply: ({ name, doc, revision, actorRefs }) => loadDoc(doc, revision, name, { actorRefs }),
  applyWork: takeCanvasWork,
  onFailure: (error) => state$.setState({ error: messageOf(error) }),
})
