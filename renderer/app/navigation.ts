import type { CanvasDoc } from '../../shared/canvas/types.ts'
import type { CanvasRead } from '../../shared/ipc/records/canvas.ts'
import type { OrlendRendererApi } from '../../shared/ipc/page-api.ts'
import type { IdentityHint } from '../../shared/ipc/records/factory.ts'
import { messageOf } from '../../shared/message-of.ts'
import { getOrlendApi } from './bridge.ts'
import { canvasMutationsQuiesced, runCanvasAuthoringOperation } from './document/admission.ts'
import { deleteCanvas as removeCanvas } from './document/delete-canvas.ts'
import { readCanvasToShow, showCanvas, takeInLeftEdits } from './document/document.ts'
import { flushCanvasEdits } from './document/flush-edits.ts'
import { canvasExternalReload } from './document/external-reload.ts'
import { retrySave } from './document/saving.ts'
import { plainReason } from './document/values.ts'
import { impactModeActive$, NO_SELECTION, state$ } from './state.ts'
import type { PageState } from './state.ts'

export interface NavigationClock {
  readonly begin: () => number
  /** False as soon as a later navigation began: only the newest one shows its result. */
  readonly isCurrent: (request: number) => boolean
}

export function makeNavigationClock(): NavigationClock {
  let now = 0
  return { begin: () => ++now, isCurrent: (request) => request === now }
}

/** Opening, creating and following a node reference all count on this one. */
export const navigationClock = makeNavigationClock()

export async function openCanvas(name: string): Promise<void> {
  await navigate((api) => readCanvasToShow(name, api.readCanvas))
}

export async function createCanvas(name: string): Promise<void> {
  await navigate(async (api) => {
    const created = await api.createCanvas(name)
    // The new canvas exists and opens, even if the list of canvases cannot be read.
    await refreshList().catch(() => undefined)
    return created
  }, `The canvas "${name}" was not created.`)
}

/** What could not be saved while it was damaged is saved then. */
export async function restoreCanvas(name: string): Promise<void> {
  await runCanvasAuthoringOperation(async () => {
    try {
      await getOrlendApi()?.restoreCanvas?.(name)
      await refreshList()
      takeInLeftEdits()
      await retrySave()
    } catch (error) {
      setError(`The canvas "${name}" was not restored. ${plainReason(messageOf(error))}`)
    }
  })
}

export async function deleteCanvas(name: string): Promise<void> {
  await removeCanvas(name, { openCanvas, createCanvas })
}

/** `onFailure` says what did not happen, where that is not plain: perhaps the canvas that one leaves could not be saved. */
async function navigate(
  read: (api: OrlendRendererApi) => Promise<CanvasRead>,
  onFailure?: string,
): Promise<void> {
  await runCanvasAuthoringOperation(async () => {
    const api = getOrlendApi() as OrlendRendererApi | undefined
    if (!api) return
    // What saving the canvas that one leaves has to tell stays on show.
    state$.setState({ canvasLoading: true, error: '' })
    let request: number | undefined
    const isCurrent = () => request === undefined || navigationClock.isCurrent(request)
    try {
      await flushCanvasEdits()
      if (canvasMutationsQuiesced()) return
      request = navigationClock.begin()
      const result = await read(api)
      if (canvasMutationsQuiesced() || !isCurrent()) return
      showWholeCanvas(result)
    } catch (error) {
      if (isCurrent()) setError(onFailure ? `${onFailure} ${plainReason(messageOf(error))}` : error)
    } finally {
      if (isCurrent()) state$.setState({ canvasLoading: false })
    }
  })
}

/** Everything that belongs to the canvas shown before goes in the same change. */
export function showWholeCanvas(result: CanvasRead, also: Partial<PageState> = {}): void {
  impactModeActive$.setState(false, true)
  showCanvas(result, { ...FRESH_VIEW, ...also })
  canvasExternalReload.accept(result)
  void refreshSnapshotsSoft(result.doc)
}

const FRESH_VIEW = {
  searchQuery: '',
  edgeFilter: '',
  flagFilter: '',
  ...NO_SELECTION,
  focusNodeId: '',
  regionSlotOrder: [],
  regionSeverityByNodeId: {},
} as const

export async function refreshList(): Promise<void> {
  const canvases = await getOrlendApi()?.listCanvases?.()
  if (canvases) state$.setState({ canvases })
}

const SNAPSHOT_PATIENCE_MS = 1500

/** An answer that takes longer is dropped: the next push brings it anyway. */
export async function refreshSnapshotsSoft(doc: CanvasDoc): Promise<void> {
  const refresh = getOrlendApi()?.refreshSnapshots
  if (!refresh) return
  try {
    const late = new Promise<undefined>((resolve) => setTimeout(resolve, SNAPSHOT_PATIENCE_MS, undefined))
    const snapshots = await Promise.race([refresh(identityHints(doc)), late])
    if (snapshots) state$.setState({ snapshots })
  } catch (error) {
    setError(error)
  }
}

/** The entities outside the canvases that this document's nodes stand for. */
export function identityHints(doc: CanvasDoc): IdentityHint[] {
  const keys = new Set(
    doc.nodes.flatMap(({ devev }) => (devev?.entity?.kind === 'agent' && devev.entity.name) || []),
  )
  return [...keys].map((key) => ({ source: 'hermes', key }))
}

export function setError(error: unknown): void {
  state$.setState({ error: messageOf(error) })
}

export function assertCanvasNavigationAdmitted(): void {
  if (canvasMutationsQuiesced()) {
    throw new Error('Canvas navigation is unavailable while Orlend Ruvoded is quitting.')
  }
}
