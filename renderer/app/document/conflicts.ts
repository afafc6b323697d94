import { REMOTE_REFUSAL } from '../../../shared/canvas/remote-refusal.ts'
import { STATE_GONE } from '../../../shared/canvas/state-gone.ts'
import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import type { CanvasRead } from '../../../shared/ipc/records/canvas.ts'
import { stripRuntimeWorkProjection } from '../../../shared/work/canvas-projection.ts'
import { getOrlendApi } from '../bridge.ts'
import type { PageBridge } from '../bridge.ts'
import { state$ } from '../state.ts'
import { rewriteHistory } from './history.ts'
import { rebaseOnto } from './merge.ts'
import { abandonedNames, pendingSaves, showSaveFailure, showSaveProgress, storedCanvases } from './saves.ts'
import type { SaveRequest } from './saves.ts'
import { messageOf, roundDoc } from './values.ts'

export const REVISION_CONFLICT_MARKER = 'revision conflict; reload before saving'
export const MAX_RECOVERY_NAME_ATTEMPTS = 32
/** An agent that draws writes many times in a row: it may well be faster again. */
const MAX_REBASE_ATTEMPTS = 8

/** Resolves when the edit found another way to the disk; else the request waits again and the failure goes on. */
export async function handleSaveFailure(name: string, request: SaveRequest, cause: unknown): Promise<void> {
  if (abandonedNames.has(name)) return showSaveProgress()
  let failure = cause
  if (isRevisionConflict(cause)) {
    try {
      return await rebaseUntilFirst(request)
    } catch (rebase) {
      if (abandonedNames.has(name)) return showSaveProgress()
      try {
        return await recoverRevisionConflict(request)
      } catch (recovery) {
        const causes = `rebase failed: ${messageOf(rebase)}; recovery copy failed: ${messageOf(recovery)}`
        failure = new Error(`${messageOf(cause)}; ${causes}`, { cause })
      }
    }
  }
  const message = messageOf(failure)
  if (message.includes(REMOTE_REFUSAL)) {
    // Other stations decide here now. Nothing will ever save these edits.
    pendingSaves.delete(name)
    showSaveProgress()
    return state$.setState({ error: message })
  }
  const isRefused = message.includes(`cannot write canvas "${name}"`)
  const failed = isRefused ? 'refused' : message.includes(STATE_GONE) ? 'no database' : 'for now'
  if (!pendingSaves.has(name)) pendingSaves.set(name, { doc: request.doc, failed })
  showSaveFailure(name, message)
  throw failure
}

const isRevisionConflict = (cause: unknown) => messageOf(cause).includes(REVISION_CONFLICT_MARKER)

async function rebaseUntilFirst(request: SaveRequest): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await rebaseLocalOverDisk(request)
    } catch (cause) {
      const mayTryAgain = attempt < MAX_REBASE_ATTEMPTS && !abandonedNames.has(request.name)
      if (!mayTryAgain || !isRevisionConflict(cause)) throw cause
    }
  }
}

/** Another writer was faster: the local edits are repeated on what is stored now. */
export async function rebaseLocalOverDisk({ name, doc }: SaveRequest): Promise<void> {
  const api = bridge('readCanvas', 'writeCanvas')
  const local = pendingSaves.get(name)?.doc ?? doc
  const base = storedCanvases.get(name)?.doc
  const disk = await api.readCanvas(name)
  const repeat = rebaseOnto(disk.doc, base)
  const rebase = (edited: CanvasDoc) => roundDoc(repeat(roundDoc(edited)))

  const merged = rebase(local)
  const { revision } = await api.writeCanvas(name, stripRuntimeWorkProjection(merged), disk.revision)
  storedCanvases.set(name, { revision, doc: merged })

  // Edits that came in meanwhile are repeated on the same ground.
  const later = pendingSaves.get(name)?.doc
  const newest = later && later !== local ? rebase(later) : merged
  if (newest === merged) pendingSaves.delete(name)
  else pendingSaves.set(name, { doc: newest })
  if (state$.getState().canvasName === name) {
    rewriteHistory(rebase)
    state$.setState(({ docVersion, docEpoch }) => ({
      doc: newest,
      actorRefs: disk.actorRefs,
      docVersion: docVersion + 1,
      docEpoch: docEpoch + 1,
    }))
  }
  showSaveProgress()
}

/** The local edits become a canvas of their own; what is stored stays as it is. */
export async function recoverRevisionConflict({ name, doc }: SaveRequest): Promise<void> {
  const api = bridge('createCanvas', 'writeCanvas')
  const local = pendingSaves.get(name)?.doc ?? doc
  const copy = await createRecoveryCanvas(name, api.createCanvas)
  const rounded = roundDoc(local)
  const { revision } = await api.writeCanvas(copy.name, stripRuntimeWorkProjection(rounded), copy.revision)
  storedCanvases.set(copy.name, { revision, doc: rounded })
  abandonedNames.delete(copy.name)

  const later = pendingSaves.get(name)?.doc
  pendingSaves.delete(name)
  if (later && later !== local) pendingSaves.set(copy.name, { doc: later })
  if (state$.getState().canvasName === name) {
    state$.setState({ canvasName: copy.name, actorRefs: copy.actorRefs })
  }
  const canvases = await getOrlendApi()
    ?.listCanvases?.()
    .catch(() => undefined)
  if (canvases) state$.setState({ canvases })
  showSaveProgress()
  state$.setState({
    error:
      `canvas "${name}" changed concurrently; that revision was preserved ` +
      `and your local edit was saved as canvas "${copy.name}"`,
  })
}

let recoveries = 0

async function createRecoveryCanvas(
  name: string,
  createCanvas: (name: string) => Promise<CanvasRead>,
): Promise<CanvasRead> {
  for (let attempt = 0; attempt < MAX_RECOVERY_NAME_ATTEMPTS; attempt++) {
    recoveries++
    try {
      return await createCanvas(`recovery-${Date.now().toString(36)}-${recoveries.toString(36)}`)
    } catch (cause) {
      if (!messageOf(cause).includes('already exists')) throw cause
    }
  }
  throw new Error(`could not allocate a recovery canvas for "${name}"`)
}

function bridge<Name extends keyof PageBridge>(...names: readonly Name[]): Required<Pick<PageBridge, Name>> {
  const api = getOrlendApi()
  if (!api || names.some((name) => !api[name])) throw new Error('the application bridge is not available')
  return api as Required<Pick<PageBridge, Name>>
}
