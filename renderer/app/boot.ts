import { SEED_CANVAS_NAME } from '../../shared/canvas/canvas-name.ts'
import { getOrlendApi } from './bridge.ts'
import { canvasMutationsQuiesced, reopenCanvasMutations } from './document/admission.ts'
import {
  commitCanvasEditorDrafts,
  flushCanvasEdits,
  quiesceAndFlushCanvasEdits,
} from './document/flush-edits.ts'
import { loadDoc } from './document/document.ts'
import { canvasExternalReload } from './document/external-reload.ts'
import { saveLeftEdits } from './document/left-edits.ts'
import { handOverEdits } from './document/left-store.ts'
import { flushPendingCanvasSave } from './document/saving.ts'
import { saveForTheEnd } from './end-once-saved.ts'
import { startKernelBridge } from './kernel.ts'
import { listedSubsystems } from './subsystem-parts.ts'
import { followLastCanvas, lastCanvas } from './last-canvas.ts'
import { createCanvas, openCanvas, refreshList, setError } from './navigation.ts'
import { followNodeRef, nodeRefNavigation } from './node-ref-navigation.ts'
import { startSettingsBridge } from './settings.ts'
import { EMPTY_DOC, state$ } from './state.ts'
import { startUpdateBridge } from './update.ts'

let booted = false

/** Connects the page to the main process; answers how to disconnect. */
export function startPage(): () => void {
  const api = getOrlendApi()
  if (!api) {
    state$.setState({
      booting: false,
      error: 'This page has no connection to the application. Open it in the Orlend Ruvoded window.',
    })
    return () => undefined
  }

  const stops = [
    api.onNodeRefOpened?.(followNodeRef),
    api.onUsageChanged?.((usage) => state$.setState({ usage })),
  ]
  api.getUsage?.().then(
    (usage) => state$.setState({ usage }),
    () => undefined,
  )
  if (!booted) {
    booted = true
    void boot()
  }
  stops.push(
    startKernelBridge(),
    startSettingsBridge(),
    startUpdateBridge(),
    followLastCanvas(),
    ...listedSubsystems().map(({ start }) => start?.()),
    api.onSnapshotsChanged?.((snapshots) => state$.setState({ snapshots })),
    api.onCanvasChanged?.((name) => void followCanvas(name).catch(setError)),
  )
  // These stay: a page whose view has broken down must still be able to save.
  api.onCanvasFlushRequested?.(flush)
  window.addEventListener('pagehide', keepDrafts)
  api.onCanvasQuiesceAndFlushRequested?.(quiesceAndFlush)
  return () => {
    for (const stop of stops) stop?.()
  }
}

/** The next page finds what this one could not save, and so also what stood in an open editor. */
function keepDrafts(): void {
  if (!canvasMutationsQuiesced()) commitCanvasEditorDrafts()
  handOverEdits()
}

async function boot(): Promise<void> {
  try {
    // What an earlier page left may be unreadable: no canvas waits for it.
    await saveLeftEdits().catch((cause) =>
      console.error('[canvas] the edits of an earlier page were not taken in:', cause),
    )
    // Without them the canvas still shows; the next push brings them.
    const snapshots = await getOrlendApi()
      ?.getSnapshots?.()
      .catch(() => undefined)
    if (snapshots) state$.setState({ snapshots })
    await openFirstCanvas()
  } catch (error) {
    setError(error)
  } finally {
    state$.setState({ booting: false })
  }
}

async function followCanvas(name: string): Promise<void> {
  const { canvasName, canvases, booting, settings } = state$.getState()
  // The first that a Remote gets from its Ruvoded Center.
  if (canvasName === '' && !booting) return openFirstCanvas()
  const isListed = canvases.some((canvas) => canvas.name === name && !canvas.damaged)
  // Without this, one that somebody else made could not be picked. On a Remote they also go by themselves.
  const looks = !isListed || settings.station.role === 'remote'
  const isGone =
    looks &&
    (await refreshList().then(
      () => state$.getState().canvases.every((canvas) => canvas.name !== name),
      () => false,
    ))
  if (name !== state$.getState().canvasName) return
  if (!isGone) return canvasExternalReload.changed(name)
  loadDoc(EMPTY_DOC, undefined, name, { canvasName: '' })
  await openFirstCanvas()
}

/** For a page that shows no canvas yet: the last one, else the first by name, or a new one. A Remote waits for those of its Ruvoded Center. */
export async function openFirstCanvas(): Promise<void> {
  await refreshList()
  const { booting, canvases } = state$.getState()
  // A node reference that the page begins with opens its own.
  if (booting && nodeRefNavigation.hasReceived()) return
  const last = lastCanvas()
  const first = canvases.find(({ name }) => name === last) ?? canvases[0]
  if (first) return openCanvas(first.name)
  const answer = await getOrlendApi()?.settingsGet?.()
  const isRemote = answer?.ok && answer.settings.station.role === 'remote'
  if (!isRemote) await createCanvas(SEED_CANVAS_NAME)
}

/** Asked for before the window closes, and also after a quit was given up: the page is in use again. */
async function flush(): Promise<void> {
  reopenCanvasMutations()
  // What others changed while the page was quitting was not taken in.
  void canvasExternalReload.changed(state$.getState().canvasName)
  await flushCanvasEdits(saveForTheEnd)
}

async function quiesceAndFlush(acknowledgeQuiesced: () => void) {
  const flushed = quiesceAndFlushCanvasEdits()
  if (canvasMutationsQuiesced()) acknowledgeQuiesced()
  try {
    await flushed
    return { ok: true, quiesced: true }
  } catch {
    const quiesced = canvasMutationsQuiesced()
    // The quit was given up before this page came round: the save is allowed again once this has been answered.
    if (!quiesced) setTimeout(() => flushPendingCanvasSave().catch(() => undefined), 0)
    return { ok: false, quiesced }
  }
}
