/*
 * Takes nodes off the open canvas after ending what they own. Inside one authoring operation the
 * losses are collected and confirmed, pages stopped and tasks ended; then panes are removed while
 * the agents' sessions are closed under a lease. The document taken after the answer is the
 * yardstick: it is compared with the current one once the pages have stopped and again once the
 * lease is held. Refusals go into `error` of the page state. removeNodes does the final removal
 * and can also be used alone.
 */
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import { nodeRefOf } from '../../../shared/canvas/node-ref.ts'
import { resolveBrowserOnDelete } from '../../../shared/canvas/on-delete.ts'
import type { CanvasDoc, CanvasNode } from '../../../shared/canvas/types.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { chatSurfaceId, closeWorkbenchSurface } from '../dock.ts'
import { state$ } from '../state.ts'
import { canvasEditsRefused, canvasMutationsQuiesced, runCanvasAuthoringOperation } from './admission.ts'
import { commitDoc } from './document.ts'
import { closedPanes, lossesWith } from './losses.ts'
import { sameAuthoredDoc } from './merge.ts'
import { nodeOwner } from '../subsystem-parts.ts'
import type { NodeOwners } from './node-owners.ts'
import { leavePrograms } from './programs.ts'
import { confirmDeletion } from './questions.ts'
import { endTasks, queuesIn } from './tasks-in-work.ts'

export function deleteNode(id: string): void {
  startDeleteNodes([id])
}

export function deleteNodes(ids: readonly string[]): void {
  startDeleteNodes(ids)
}

function startDeleteNodes(ids: readonly string[]): void {
  runCanvasAuthoringOperation(() => deleteNodesInternal(ids)).catch((error: unknown) =>
    refuse(messageOf(error)),
  )
}

/**
 * Asks once, lets go of what the nodes own (pages, panes, agent sessions) and only then removes them. Any
 * refusal on the way leaves the document as it is. After the page has quiesced every step ends silently.
 */
export async function deleteNodesInternal(ids: readonly string[]): Promise<void> {
  if (canvasEditsRefused()) return
  const wanted = new Set(ids)
  const { canvasName } = state$.getState()
  // Looked up anew at each call, because nodes may vanish during the awaits. Ids without a node
  // drop out here, and the result has the order of the document.
  const present = () => state$.getState().doc.nodes.filter((node) => wanted.has(node.id))
  const queues = queuesIn(canvasName, present())
  const { lost, staying } = await lossesWith(canvasName, present())
  if (canvasMutationsQuiesced() || state$.getState().canvasName !== canvasName) return
  const inQuestion = present()
  const losses = { lost: [...lost, ...closedPanes(inQuestion)], staying }
  if (inQuestion.length === 0) return
  if (!(await confirmDeletion(state$.getState().doc, inQuestion, losses))) return
  // Others go on before the answer comes. A yes to a loss is one only of somebody who was told of it.
  const isHarmless = losses.lost.length === 0
  // A loss already confirmed needs no second look. If the question named none and an agent has
  // begun to work since, this is true and the whole deletion starts over with a new question.
  const lostMeanwhile = isHarmless && (await lossesWith(canvasName, present())).lost.length > 0
  if (canvasMutationsQuiesced() || state$.getState().canvasName !== canvasName) return
  if (lostMeanwhile) return deleteNodesInternal(ids)
  const { doc } = state$.getState()
  const nodes = present()

  const pages = nodes.flatMap((node) => pageAction(canvasName, node))
  if (!(await stopPages(pages.filter(({ stop }) => stop).map(({ ref }) => ref)))) return
  if (canvasMutationsQuiesced()) return
  if (canvasChanged(canvasName, doc, new Set())) {
    return refuse('Canvas changed before Stop Page completed; no nodes were deleted.')
  }
  const refusal = await endTasks(queues)
  if (refusal) return refuse(refusal)
  if (canvasMutationsQuiesced()) return

  const herdr = nodes.some(isHerdr) ? nodeOwner('herdr') : undefined
  const panes = new Set(herdr ? nodes.filter(isHerdr).map(({ id }) => id) : [])
  // Not awaited yet, so panes and agent sessions end side by side. A pane that fails reports it by
  // itself and does not hold up the others.
  const panesGone = herdr && deletePanes(herdr, panes)
  await deleteOthers(canvasName, doc, nodes, panes, pages)
  await panesGone
}

async function deleteOthers(
  canvasName: string,
  doc: CanvasDoc,
  nodes: readonly CanvasNode[],
  panes: ReadonlySet<string>,
  pages: readonly PageAction[],
): Promise<void> {
  const agents = nodes.filter((node) => nodeKind(node) === 'agent')
  const lease = await closeAgents(agents)
  if (!lease) return
  let committed = false
  try {
    if (canvasMutationsQuiesced()) return
    // The panes' own removals are part of this deletion.
    if (canvasChanged(canvasName, doc, panes)) {
      return refuse('Canvas changed before deletion completed; no nodes were deleted.')
    }
    // Surfaces close after the last check for changes, so a refusal up to there leaves them open.
    for (const { ref, stop } of pages) if (!stop) closeWorkbenchSurface(ref)
    for (const { id } of agents) closeWorkbenchSurface(chatSurfaceId(id))
    if (panes.has(state$.getState().selectedNodeId)) state$.setState({ selectedNodeId: '' })
    // Panes are taken out, since deletePanes sees to them. If nothing but panes was chosen, the
    // set is empty, nothing is committed here and the lease ends as aborted.
    const removed = new Set(nodes.map(({ id }) => id).filter((id) => !panes.has(id)))
    if (removed.size > 0) {
      removeNodes(removed)
      committed = true
    }
  } finally {
    // Runs on every way out once a lease is held, early returns and errors included, as the
    // sessions stay closed until then.
    lease.finish(committed ? 'committed' : 'aborted')
  }
}

function refuse(message: string): void {
  if (!canvasMutationsQuiesced()) state$.setState({ error: message })
}

function isHerdr(node: CanvasNode): boolean {
  return nodeKind(node) === 'herdr'
}

interface PageAction {
  readonly ref: string
  readonly stop: boolean
}

function pageAction(canvasName: string, node: CanvasNode): PageAction[] {
  if (nodeKind(node) !== 'page') return []
  const ref = nodeRefOf(canvasName, node.id)
  // Without a reference the node never had a page in the dock.
  return ref ? [{ ref, stop: resolveBrowserOnDelete(node.devev?.browser) === 'kill-session' }] : []
}

async function stopPages(refs: readonly string[]): Promise<boolean> {
  if (refs.length === 0) return true
  try {
    const pages = nodeOwner('pages')
    // Without an owner nothing can be stopped and the deletion goes on; an owner that throws or
    // rejects ends in the catch and holds it back.
    if (!pages) return true
    const stopped = await Promise.all(refs.map((ref) => pages.stopDockBrowser(ref)))
    if (stopped.every(Boolean)) return true
    refuse('Stop Page failed; the page node was not deleted.')
  } catch {
    refuse('Stop Page is unavailable; the page node was not deleted.')
  }
  return false
}

/** Work that goes on meanwhile is no change of the canvas. */
function canvasChanged(canvasName: string, before: CanvasDoc, ownRemovals: ReadonlySet<string>): boolean {
  const now = state$.getState()
  // Nodes that this deletion removes by itself are taken out of both sides. With `pane` among them
  // its removal goes unnoticed, while an edited text in `note` still counts as a change.
  const isSame = sameAuthoredDoc(withoutNodes(before, ownRemovals), withoutNodes(now.doc, ownRemovals))
  return now.canvasName !== canvasName || !isSame
}

async function deletePanes(herdr: NodeOwners['herdr'], ids: ReadonlySet<string>): Promise<void> {
  if (canvasMutationsQuiesced()) return
  await Promise.all(
    Array.from(ids, async (id) => {
      try {
        // A node without a pane binding is an ordinary one.
        if (!(await herdr.handleHerdrNodeDelete(id))) removeNodes(new Set([id]))
      } catch (error) {
        refuse(messageOf(error))
      }
    }),
  )
}

interface AgentLease {
  readonly finish: (outcome: 'committed' | 'aborted') => void
}

/** Closes the agents' sessions and keeps them closed until the lease is finished. Nothing: refused. */
async function closeAgents(agents: readonly CanvasNode[]): Promise<AgentLease | undefined> {
  const keys = agents.map((node) => node.devev?.entity?.name ?? '').filter(Boolean)
  const chat = keys.length > 0 ? nodeOwner('chat') : undefined
  // A lease that does nothing lets the caller go on in the same way when no node has a key or
  // there is no chat owner.
  if (!chat) return { finish: () => undefined }
  const answer = await chat.beginAgentNodeDelete(keys)
  if (!answer.ok) {
    refuse('Agent delete fence failed; the agent node was not deleted.')
    return undefined
  }
  const finish: AgentLease['finish'] = (outcome) => void chat.finishAgentNodeDelete(answer.leaseId, outcome)
  if (answer.closeResults.every(({ ok }) => ok)) return { finish }
  // The lease was granted although a session failed to close, so it is given back here; the caller
  // gets none to finish.
  finish('aborted')
  refuse('Agent session teardown failed or was unclean; the agent node was not deleted.')
  return undefined
}

/** Asks nobody, and leaves alone what the nodes own. */
export function removeNodes(ids: ReadonlySet<string>): void {
  const { doc, selectedNodeId, selectedEdgeId } = state$.getState()
  // Without this, ids that are already gone would still add an undo step and a save.
  if (!doc.nodes.some(({ id }) => ids.has(id))) return
  const next = withoutNodes(doc, ids)
  leavePrograms(doc.nodes.filter(({ id }) => ids.has(id)))
  commitDoc(next, true, true, {
    selectedNodeId: ids.has(selectedNodeId) ? '' : selectedNodeId,
    selectedEdgeId: next.edges.some(({ id }) => id === selectedEdgeId) ? selectedEdgeId : '',
  })
}

/**
 * An edge goes with either of its ends: without `agent`, an edge from `note` to `agent` is dropped
 * too.
 */
function withoutNodes(doc: CanvasDoc, ids: ReadonlySet<string>): CanvasDoc {
  if (ids.size === 0) return doc
  return {
    nodes: doc.nodes.filter(({ id }) => !ids.has(id)),
    edges: doc.edges.filter(({ fromNode, toNode }) => !ids.has(fromNode) && !ids.has(toNode)),
  }
}
