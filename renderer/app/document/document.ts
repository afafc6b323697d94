import type { ActorRef, CanvasDoc, CanvasNode } from '../../../shared/canvas/types.ts'
import type { CanvasRead } from '../../../shared/ipc/records/canvas.ts'
import { NO_SELECTION, state$ } from '../state.ts'
import type { PageState } from '../state.ts'
import { canvasEditsRefused, canvasMutationsQuiesced, damagedCanvas } from './admission.ts'
import { commitCanvasEditorDrafts } from './flush-edits.ts'
import { clearHistory, historyFlags, historyStep, recordHistory as remember } from './history.ts'
import { lossesWith, mayLose } from './losses.ts'
import { keepCurrentWork, mergeLocalCanvasWithWorkWrite } from './merge.ts'
import { leavePrograms } from './programs.ts'
import { confirmDeletion } from './questions.ts'
import { endTasks, queuesIn } from './tasks-in-work.ts'
import { hasPendingCanvasChanges, keepTyped, saveOf, setSave } from './saves.ts'
import { flushPendingCanvasSave, scheduleSave } from './saving.ts'
import { repeatEdits } from './unsaved.ts'
import { roundDoc, sameValue } from './values.ts'

/**
 * Every edit of the open canvas goes through here. `structural` edits change the graph; moves and resizes
 * do not. `also` holds fields of the page that belong to the same change, a new selection for example.
 */
export function commitDoc(
  next: CanvasDoc,
  structural = true,
  recordHistory = structural,
  also: Partial<PageState> = {},
): void {
  if (tried) return void (tried = next)
  if (canvasEditsRefused()) return
  const { doc, docVersion } = state$.getState()
  if (recordHistory) remember(doc)
  replaceDoc(next, { docVersion: structural ? docVersion + 1 : docVersion, ...also })
  scheduleSave()
}

let tried: CanvasDoc | undefined

/** `save` is how what stands in the open editor gets into the document. Nothing: it holds nothing new. */
export function keepTypedEdit(save: (() => void) | undefined): void {
  keepTyped(save && (() => roundDoc(documentAfter(save))))
}

/** The open document as this edit would leave it. */
function documentAfter(edit: () => void): CanvasDoc {
  tried = state$.getState().doc
  try {
    edit()
    return tried
  } finally {
    tried = undefined
  }
}

function replaceDoc(doc: CanvasDoc, also: Partial<PageState> = {}): void {
  state$.setState(({ docVersion, docEpoch }) => ({
    doc,
    docVersion: docVersion + 1,
    docEpoch: docEpoch + 1,
    ...historyFlags(),
    ...also,
  }))
}

export function undo(): void {
  void step('back')
}

export function redo(): void {
  void step('forward')
}

/** Cards that a step takes away are deleted like any others: not without a question when something is lost with them. */
async function step(direction: 'back' | 'forward'): Promise<void> {
  const next = historyStep[direction]
  const { canvasName } = state$.getState()
  const leaving = leavingWith(next.doc())
  if (leaving.length > 0) {
    // Others may edit the canvas meanwhile, and the steps with it.
    const ids = leaving.map(({ id }) => id)
    const isSame = () =>
      state$.getState().canvasName === canvasName &&
      sameValue(
        leavingWith(next.doc()).map(({ id }) => id),
        ids,
      )
    const queues = queuesIn(canvasName, leaving)
    const losses = await lossesWith(canvasName, leaving)
    const hasFate = losses.lost.length + losses.staying.length > 0
    if (!isSame()) return
    if (hasFate && !(await confirmDeletion(state$.getState().doc, leaving, losses))) return
    if (!isSame()) return
    const refusal = await endTasks(queues)
    if (refusal) return state$.setState({ error: refusal })
    if (!isSame()) return
    leavePrograms(leaving)
  }
  const restored = next.doc()
  if (canvasMutationsQuiesced() || !restored) return
  const { doc: current } = state$.getState()
  next.take(current)
  replaceDoc(keepCurrentWork(restored, current), { editNodeId: '' })
  scheduleSave()
}

/** The cards that something may be lost with, and that are not in the document which a step brings back. */
function leavingWith(restored: CanvasDoc | undefined): readonly CanvasNode[] {
  if (canvasMutationsQuiesced() || !restored) return []
  const staying = new Set(restored.nodes.map(({ id }) => id))
  return state$.getState().doc.nodes.filter((node) => mayLose(node) && !staying.has(node.id))
}

export interface AddNodeOptions {
  /** Bring the node into sight. */
  readonly focus?: boolean
  /** Open its editor. */
  readonly edit?: boolean
}

/** Appends the node and selects it. */
export function addNode(node: CanvasNode, { focus = true, edit = true }: AddNodeOptions = {}): void {
  if (canvasEditsRefused()) return
  const { doc } = state$.getState()
  commitDoc({ ...doc, nodes: [...doc.nodes, node] }, true, true, {
    searchQuery: '',
    edgeFilter: '',
    flagFilter: '',
    selectedNodeId: node.id,
    selectedEdgeId: '',
  })
  if (!focus) return
  // The view has to hold the node before it can go there.
  const request = { focusNodeId: node.id, addedNodeId: node.id, ...(edit && { editNodeId: node.id }) }
  setTimeout(() => state$.setState(request), 0)
}

/**
 * Shows a document that was read from the main process; what waited to be written for that canvas is
 * dropped. Undo starts anew.
 */
export function loadDoc(
  doc: CanvasDoc,
  revision: string | undefined,
  name = state$.getState().canvasName,
  also: Partial<PageState> = {},
): void {
  if (canvasMutationsQuiesced()) return
  setSave(name, { unsaved: undefined, revision, stored: revision === undefined ? undefined : doc })
  clearHistory()
  replaceDoc(doc, { ...NO_SELECTION, editNodeId: '', focusNodeId: '', actorRefs: [], ...also })
}

/** Makes a read canvas the open one, in one change with everything in `also`. */
export function showCanvas(read: CanvasRead, also: Partial<PageState> = {}): void {
  if (canvasMutationsQuiesced()) return
  const { name, doc, revision, actorRefs } = read
  // An editor may have been opened while it was read. What stands there belongs to the canvas that one leaves.
  if (name !== state$.getState().canvasName) commitCanvasEditorDrafts(null)
  setSave(name, { abandoned: undefined })
  loadDoc(doc, revision, name, { canvasName: name, actorRefs, ...also })
  takeInLeftEdits()
}

/** Those of an earlier page to the open canvas. While it is damaged they wait until it is restored. */
export function takeInLeftEdits(): void {
  const { canvasName, doc } = state$.getState()
  const { left } = saveOf(canvasName)
  if (!left || damagedCanvas(state$.getState())) return
  const repeated = repeatEdits(left, doc)
  if (!sameValue(repeated, doc)) commitDoc(repeated)
  setSave(canvasName, { left: undefined })
}

/**
 * Reads a canvas that is about to be shown. When the operator goes on editing the same canvas meanwhile,
 * those edits are saved and read again, so that showing the result loses none.
 */
export async function readCanvasToShow(
  name: string,
  read: (name: string) => Promise<CanvasRead>,
): Promise<CanvasRead> {
  for (;;) {
    const { docEpoch } = state$.getState()
    const result = await read(name)
    const open = state$.getState()
    if (open.canvasName !== result.name || canvasMutationsQuiesced()) return result
    if (open.docEpoch === docEpoch && !hasPendingCanvasChanges(result.name)) return result
    await flushPendingCanvasSave()
  }
}

export function replaceActiveActorRefs(actorRefs: readonly ActorRef[]): void {
  state$.setState({ actorRefs: [...actorRefs] })
}

/** Work moved on while the stored document stayed: the operator keeps edits, selection, drafts and history. */
export function applyWorkCanvasWrite({ doc: workDoc, actorRefs }: CanvasRead): void {
  if (canvasMutationsQuiesced()) return
  const { doc } = state$.getState()
  // What only the stored document has was deleted here a moment ago.
  const nodes = mergeLocalCanvasWithWorkWrite(doc, workDoc).nodes.slice(0, doc.nodes.length)
  const unchanged = nodes.every((node, index) => node === doc.nodes[index])
  if (unchanged) replaceActiveActorRefs(actorRefs)
  else replaceDoc({ ...doc, nodes }, { actorRefs })
}
