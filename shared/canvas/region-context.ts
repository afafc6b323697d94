/*
 * Turns one region of a canvas and its execution graph into plain text: the members, the edges
 * that touch them, who is blocked and why, and what the tasks and requests hold. Titles, edges and
 * work items come from the document, while phases, details and block reasons come from the graph
 * that the caller passes in. Nothing is changed or remembered between calls.
 */
import { taskBrief } from '../work/item-text.ts'
import { isTerminalTaskState } from '../work/task-states.ts'
import { workItemsOn } from './edge-criteria.ts'
import type { ExecutionGraph } from './execution-graph.ts'
import { nodeKind } from './kinds.ts'
import { titleOf } from './node-title.ts'
import type { CanvasDoc, CanvasNode } from './types.ts'

/** The state of a region in words, for the agents in it. */
export function composeRegionExecutionContext(
  doc: CanvasDoc,
  _regionId: string,
  graph: ExecutionGraph,
  memberIds: readonly string[],
): string {
  const nodes = new Map(doc.nodes.map((node) => [node.id, node]))
  const title = (id: string) => titleOf(nodes.get(id), id)
  const members = new Set(memberIds)

  // One end inside is enough, so a line may name a node that isn't among the members.
  const edges = doc.edges
    .filter(({ fromNode, toNode }) => members.has(fromNode) || members.has(toNode))
    .map(({ id, fromNode, toNode }) => {
      const phase = graph.phaseByEdgeId.get(id) ?? 'relates'
      const detail = graph.detailByEdgeId.get(id) ?? ''
      // An edge that the graph doesn't know reads as a plain "relates", and a detail is shown only
      // for other phases.
      const token = phase === 'relates' || detail === '' ? phase : `${phase}(${detail})`
      return `${title(fromNode)} --${token}--> ${title(toNode)}`
    })
  const blocked = memberIds
    .filter((id) => graph.blocked.has(id))
    .map((id) => {
      // The first three are cut before empty details drop out, so fewer than three may be named.
      const reasons = (graph.reasonsByNodeId.get(id) ?? []).slice(0, 3).map(({ detail }) => detail)
      const named = reasons.filter((detail) => detail !== '').join('; ')
      return named === '' ? title(id) : `${title(id)} :: ${named}`
    })
  const work = memberIds
    .map((id) => nodes.get(id))
    .filter((node) => node !== undefined && (nodeKind(node) === 'task' || nodeKind(node) === 'requests'))
    .map((node) => `${title(node!.id)} :: ${workSummary(node!)}`)

  // The heading goes with its lines: an empty section leaves no trace.
  const section = (heading: string, lines: readonly string[]) => (lines.length > 0 ? [heading, ...lines] : [])
  return [
    'execution',
    `members :: ${memberIds.length === 0 ? '(none)' : memberIds.map(title).join(', ')}`,
    ...section('edges', edges),
    ...section('blocked', blocked),
    ...section('tasks', work),
  ].join('\n')
}

/** Agents hear what is open. What is settled grows for ever, and only counts. */
function workSummary(sink: CanvasNode): string {
  const items = workItemsOn(sink)
  if (items.length === 0) return '(empty)'
  if (nodeKind(sink) === 'requests') {
    const pending = items.filter(({ state }) => state === 'input-required')
    const listed = pending.map((item) => `${item.state}: ${taskBrief(item)}`)
    return withItems(`${pending.length}/${items.length} pending`, listed)
  }
  const open = items.filter(({ state }) => !isTerminalTaskState(state))
  const listed = open.map((item) => `[ ] ${taskBrief(item)}`)
  // With five tasks of which two are open this gives "3/5 settled · [ ] one; [ ] two".
  return withItems(`${items.length - open.length}/${items.length} settled`, listed)
}

const withItems = (count: string, items: readonly string[]): string =>
  items.length === 0 ? count : `${count} · ${items.join('; ')}`
