/*
 * Finds a way out when a save has failed. A revision conflict is first answered by repeating the
 * local edits on the stored document, then by saving them as a new canvas; if both fail, or the
 * cause is another one, the failure is recorded and thrown on. The saves hold the unsaved and the
 * stored document of each canvas, and the page can go on editing during every await, so both ways
 * read them again after writing.
 */
import { refusalIn } from '../../../shared/canvas/refusals.ts'
import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import type { CanvasRead } from '../../../shared/ipc/records/canvas.ts'
import { stripRuntimeWorkProjection } from '../../../shared/work/canvas-projection.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { getOrlendApi } from '../bridge.ts'
import type { PageBridge } from '../bridge.ts'
import { state$ } from '../state.ts'
import { rewriteHistory } from './history.ts'
import { rebaseOnto } from './merge.ts'
import { saveOf, setSave, showSaveFailure } from './saves.ts'
import { roundDoc } from './values.ts'

/**
 * Only a name that is taken uses up an attempt; other failures end the search at once.
 */
export const MAX_RECOVERY_NAME_ATTEMPTS = 32
/** An agent that draws writes many times in a row: it may well be faster again. */
const MAX_REBASE_ATTEMPTS = 8

/** Resolves when the edit found another way to the disk; else it goes on waiting, and the failure goes on. */
export async function handleSaveFailure(name: string, cause: unknown): Promise<void> {
  let failure = cause
  if (isRevisionConflict(cause)) {
    try {
      // The await matters: a promise returned without it would reject outside this try, and no
      // recovery would follow.
      return await rebaseUntilFirst(name)
    } catch (rebase) {
      try {
        return await recoverRevisionConflict(name)
      } catch (recovery) {
        const causes = `rebase failed: ${messageOf(rebase)}; recovery copy failed: ${messageOf(recovery)}`
        failure = new Error(`${messageOf(cause)}; ${causes}`, { cause })
      }
    }
  }
  if (saveOf(name).abandoned) return
  const message = messageOf(failure)
  const refusal = refusalIn(message)
  if (refusal === 'remote') {
    // Other stations decide here now. Nothing will ever save these edits.
    setSave(name, { unsaved: undefined })
    return state$.setState({ error: message })
  }
  if (refusal === 'damaged') {
    // The list tells it, and from there the operator can restore it.
    const canvases = await getOrlendApi()
      ?.listCanvases?.()
      .catch(() => undefined)
    if (canvases) state$.setState({ canvases })
  }
  // A refusal without a case of its own, a damaged canvas included, counts as a failure for now.
  setSave(name, {
    failed: refusal === 'invalid' ? 'refused' : refusal === 'no database' ? refusal : 'for now',
  })
  showSaveFailure(name, message)
  throw failure
}

const isRevisionConflict = (cause: unknown) => refusalIn(messageOf(cause)) === 'conflict'

async function rebaseUntilFirst(name: string): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await rebaseLocalOverDisk(name)
    } catch (cause) {
      // Only a further conflict is worth another round, which reads the disk anew. Any other cause
      // goes straight to the recovery.
      if (attempt >= MAX_REBASE_ATTEMPTS || !isRevisionConflict(cause)) throw cause
    }
  }
}

/** Another writer was faster: the local edits are repeated on what is stored now. */
export async function rebaseLocalOverDisk(name: string): Promise<void> {
  const api = bridge('readCanvas', 'writeCanvas')
  // Both are taken before the read, so that the edits are compared with the document they were
  // made on.
  const { unsaved: local, stored: base } = saveOf(name)
  if (!local) return
  const disk = await api.readCanvas(name)
  const repeat = rebaseOnto(disk.doc, base)
  const rebase = (edited: CanvasDoc) => roundDoc(repeat(roundDoc(edited)))

  const merged = rebase(local)
  // The write holds only for the revision just read. If somebody writes in between, it fails as a
  // conflict and the next attempt starts over.
  const { revision } = await api.writeCanvas(name, stripRuntimeWorkProjection(merged), disk.revision)
  const { unsaved: later } = saveOf(name)
  if (!later) return

  // Edits that came in meanwhile are repeated on the same ground.
  const newest = later === local ? merged : rebase(later)
  // With no edit during the awaits, newest is merged and nothing waits any more. Otherwise the
  // later document stays unsaved, with merged as its new base.
  setSave(name, { revision, stored: merged, unsaved: newest === merged ? undefined : newest })
  if (state$.getState().canvasName !== name) return
  // The same function serves document and history, so undo steps keep the other writer's changes
  // too.
  rewriteHistory(rebase)
  state$.setState(({ docVersion, docEpoch }) => ({
    doc: newest,
    actorRefs: disk.actorRefs,
    docVersion: docVersion + 1,
    docEpoch: docEpoch + 1,
  }))
}

/** The local edits become a canvas of their own; what is stored stays as it is. */
export async function recoverRevisionConflict(name: string): Promise<void> {
  const api = bridge('createCanvas', 'writeCanvas')
  const { unsaved: local } = saveOf(name)
  if (!local) return
  const copy = await createRecoveryCanvas(name, api.createCanvas)
  const stored = roundDoc(local)
  // If this fails, the edits are still unsaved under the old name, because they are moved only
  // afterwards.
  const { revision } = await api.writeCanvas(copy.name, stripRuntimeWorkProjection(stored), copy.revision)

  const { unsaved: later } = saveOf(name)
  // The same object means that no edit came in meanwhile. A later one moves along and waits under
  // the new name.
  setSave(copy.name, { revision, stored, unsaved: later === local ? undefined : later })
  setSave(name, { unsaved: undefined })
  if (state$.getState().canvasName === name) {
    state$.setState({ canvasName: copy.name, actorRefs: copy.actorRefs })
  }
  // The copy is already stored, so a list that cannot be read just leaves the old one standing.
  const canvases = await getOrlendApi()
    ?.listCanvases?.()
    .catch(() => undefined)
  if (canvases) state$.setState({ canvases })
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
    // Counts on across calls, so that two recoveries within one millisecond still get different
    // names.
    recoveries++
    try {
      return await createCanvas(`recovery-${Date.now().toString(36)}-${recoveries.toString(36)}`)
    } catch (cause) {
      if (refusalIn(messageOf(cause)) !== 'name taken') throw cause
    }
  }
  throw new Error(`could not allocate a recovery canvas for "${name}"`)
}

function bridge<Name extends keyof PageBridge>(...names: readonly Name[]): Required<Pick<PageBridge, Name>> {
  const api = getOrlendApi()
  if (!api || names.some((name) => !api[name])) throw new Error('the application bridge is not available')
  return api as Required<Pick<PageBridge, Name>>
}
