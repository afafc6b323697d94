/*
 * Turns a canvas, its snapshots and live facts into a plain text report. `digestCanvas` derives
 * the execution graph and the connection index once and hands them to one small function for each
 * section, which returns its lines or an empty list. Section functions read their input and share
 * no changing state, so the array in `digestCanvas` alone decides the order of the report. Text
 * from nodes and edges goes into lines unescaped, and one pass at the very end strips control
 * characters from all of them.
 */
import type { Entity, RegionRollup, SnapshotState } from '../ipc/records/factory.ts'
import { isTerminalTaskState } from '../work/task-states.ts'
import type { ExecutionGraphContext } from './edge-criteria.ts'
import { workItemsOn } from './edge-criteria.ts'
import { deriveExecutionGraph, hasBlockerFlag } from './execution-graph.ts'
import type { ExecutionGraph } from './execution-graph.ts'
import { nodeKind, roleOfNode } from './kinds.ts'
import { displayTitle } from './node-title.ts'
import { clearingStampsForDoc } from './proof-stamps.ts'
import { deriveRegionRollups, regionLabel } from './region-rollups.ts'
import { groupMembers, isGroup } from './regions.ts'
import { buildConnectionIndex, resolveConnections } from './snapshots.ts'
import type { ConnectionIndex } from './snapshots.ts'
import { formatRankedStoppageLine, rankStoppageSeeds } from './stoppage-rank.ts'
import type { CanvasDoc, CanvasEdge, CanvasNode, FactoryRole } from './types.ts'

/**
 * The canvas name is left out because `digestCanvas` fills it in from its own `name`, which keeps
 * the heading and the graph on the same canvas.
 */
export interface DigestLive extends Omit<ExecutionGraphContext, 'canvasName'> {
  /**
   * Maps a node id to a word for its seat. A missing map or entry reads as "empty".
   */
  readonly occupancy?: ReadonlyMap<string, string>
}

type Lines = readonly string[]
type TitleOfId = (nodeId: string) => string

/** One canvas in plain text. Sections without anything to say are left out. */
export function digestCanvas(
  name: string,
  doc: CanvasDoc,
  snapshots: SnapshotState,
  { occupancy, ...live }: DigestLive,
): string {
  const context = { canvasName: name, ...live }
  const graph = deriveExecutionGraph(doc, context)
  const index = buildConnectionIndex(snapshots)
  const nodes = new Map(doc.nodes.map((node) => [node.id, node]))
  // An edge may point to an id that no node has. The id then serves as its own title.
  const title: TitleOfId = (id) => (nodes.has(id) ? displayTitle(nodes.get(id)!) : id)

  // Reordering these entries reorders the report, whose exact text the tests compare.
  const sections: readonly (readonly [heading: string, lines: Lines])[] = [
    ['regions', regionLines(doc, title)],
    ['region rollups', deriveRegionRollups({ doc, ...context }).flatMap(rollupLines)],
    ['factory physics', physicsLines(doc)],
    ['design', designLines(doc, occupancy)],
    ['completion', completionLines(doc, live)],
    ['entities', doc.nodes.flatMap((node) => entityLines(node, index))],
    ['edges', doc.edges.map((edge) => edgeLine(edge, graph, title))],
    ['blockers', blockerLines(doc, graph)],
    ['impact', impactLines(doc, graph, title)],
    ['seeds', doc.nodes.filter((node) => isSeed(node, index)).map(displayTitle)],
    ['sources', sourceLines(snapshots)],
  ]
  const header = [`canvas :: ${name}`, `nodes :: ${doc.nodes.length}`, `edges :: ${doc.edges.length}`]
  // The blank line belongs to the section that follows it, so a section left out leaves no gap
  // behind.
  const body = sections.flatMap(([heading, lines]) => (lines.length > 0 ? ['', heading, ...lines] : []))
  // Cleaning must come before the join: run on the finished text, it would also swallow the breaks
  // between lines, since a line break is a control character too.
  return `${[...header, ...body].map(onOneLine).join('\n')}\n`
}

/** A name that an agent gave may hold line breaks and codes for a terminal. */
const onOneLine = (text: string): string => text.replace(/\p{Cc}+/gu, ' ')

function regionLines(doc: CanvasDoc, title: TitleOfId): Lines {
  // The lookup below asserts an entry for each group, so `groupMembers` has to return one even for
  // a region that holds nothing.
  const members = groupMembers(doc)
  return doc.nodes
    .filter(isGroup)
    .map((group) => `${regionLabel(group)} :: ${members.get(group.id)!.map(title).join(', ')}`)
}

function rollupLines({ label, severity, counts, members }: RegionRollup): Lines {
  // Zero counts are dropped and idle members get no bucket. Four members with two blocked and two
  // idle give "4 members (2 blocked)", and a region with idle members alone has no brackets at
  // all.
  const buckets = (['blocked', 'attention', 'working'] as const)
    .filter((bucket) => counts[bucket] > 0)
    .map((bucket) => `${counts[bucket]} ${bucket}`)
    .join(', ')
  const total = `${counts.total} member${counts.total === 1 ? '' : 's'}`
  return [
    `${label} :: ${severity} · ${total}${buckets && ` (${buckets})`}`,
    ...members
      .filter((member) => member.severity !== 'idle')
      .map((member) => `  ${member.label} :: ${member.severity} · ${member.reasons.join(', ')}`),
  ]
}

function physicsLines({ nodes, edges }: CanvasDoc): Lines {
  const count = (role: FactoryRole) => nodes.filter((node) => roleOfNode(node) === role).length
  const roles = `actors=${count('actor')} sinks=${count('sink')} schedulers=${count('scheduler')}`
  // An edge that has a `kind` but no criteria counts as soft, so the two numbers add up to the
  // number of edges.
  const criteria = edges.filter(({ devev }) => devev?.criteria !== undefined).length
  return [
    `roles :: ${roles} geography=${count('geography')}`,
    `capabilities :: criteria=${criteria} soft=${edges.length - criteria}`,
  ]
}

function designLines({ nodes, edges }: CanvasDoc, occupancy: DigestLive['occupancy']): Lines {
  const seats = nodes
    .filter((node) => roleOfNode(node) === 'actor')
    .map((node) => ({ title: displayTitle(node), occupancy: occupancy?.get(node.id) ?? 'empty' }))
  // These seats are listed a second time under their own heading. "gone" keeps its word there, so
  // it can be told from a seat with no entry.
  const empty = seats.filter((seat) => seat.occupancy === 'empty' || seat.occupancy === 'gone')
  const listed = (heading: string, rows: typeof seats) =>
    rows.length === 0 ? [] : [heading, ...rows.map((seat) => `  ${seat.title} :: ${seat.occupancy}`)]

  // Grouping yields modes in order of first appearance, so the finished "mode=count" strings are
  // sorted to keep the line the same when edges are reordered.
  const byMode = Map.groupBy(edges, ({ devev }) => devev?.criteria?.mode ?? 'soft')
  const topology = Array.from(byMode, ([mode, { length }]) => `${mode}=${length}`).sort()
  return [
    ...listed('seats', seats),
    ...listed('empty seats', empty),
    ...(topology.length > 0 ? [`topology :: ${topology.join(' ')}`] : []),
  ]
}

/**
 * A stamp that clears an edge is told twice, once with its seat and evidence and once as a cleared
 * edge. Approvals come under "cleared" alone. Stamps that clear no edge are not mentioned.
 */
function completionLines(doc: CanvasDoc, { stamps, approvals }: Omit<DigestLive, 'occupancy'>): Lines {
  const proved = clearingStampsForDoc(doc, stamps)
  const stampLines = proved.map(({ edgeId, stamp: { step, seat, evidenceRefs } }) => {
    const refs = evidenceRefs.join(',') || '(none)'
    return `  ${step} · seat=${seat} · edge=${edgeId} · refs=${refs}`
  })
  const cleared = [
    ...proved.map(({ edgeId, stamp }) => `  proof edge ${edgeId} · step=${stamp.step}`),
    ...doc.edges.flatMap(({ id, devev }) => {
      const criteria = devev?.criteria
      const isGranted = criteria?.mode === 'approval' && approvals?.get(criteria.step)?.principal === 'human'
      return isGranted ? [`  approval edge ${id} · step=${criteria.step}`] : []
    }),
  ]
  return [
    ...(stampLines.length > 0 ? ['stamps', ...stampLines] : []),
    ...(cleared.length > 0 ? ['cleared', ...cleared] : []),
  ]
}

/**
 * A node without an entity gets no line here, even if it carries work. For the others the order is
 * title and kind, then one line for each connection, then the work count.
 */
function entityLines(node: CanvasNode, index: ConnectionIndex): Lines {
  const entity = node.devev?.entity
  if (entity === undefined) return []
  return [
    `${displayTitle(node)} :: ${entity.kind}`,
    ...resolveConnections(entity, index).map(
      (connection) => `  ${connection.source}: ${connection.entity ? statsOf(connection.entity) : 'stale'}`,
    ),
    ...workLines(node),
  ]
}

/**
 * Keys are sorted so that the same stats print the same way whatever order they arrive in. An
 * entity with no stats reads "ok", because an empty string would look like a lost value.
 */
const statsOf = ({ stats }: Entity): string =>
  Object.keys(stats)
    .sort()
    .map((key) => `${key}=${stats[key]}`)
    .join(' ') || 'ok'

function workLines(node: CanvasNode): Lines {
  const items = workItemsOn(node)
  switch (nodeKind(node)) {
    case 'task':
      // The two counts run in opposite directions. One settled task of two reads "1/2 settled",
      // whereas for requests the first number is those still waiting for input.
      return [
        `  tasks: ${items.filter(({ state }) => isTerminalTaskState(state)).length}/${items.length} settled`,
      ]
    case 'requests':
      return [
        `  requests: ${items.filter(({ state }) => state === 'input-required').length}/${items.length} pending`,
      ]
    case 'artifacts':
      return [`  artifacts: ${node.devev?.artifacts?.items.length ?? 0}`]
    default:
      return []
  }
}

function edgeLine(
  { id, fromNode, toNode, label, devev }: CanvasEdge,
  graph: ExecutionGraph,
  title: TitleOfId,
): string {
  // An edge that the graph has no phase for is taken as a mere relation.
  const phase = graph.phaseByEdgeId.get(id) ?? 'relates'
  const detail = graph.detailByEdgeId.get(id)
  const isPlain = devev?.kind === undefined && devev?.criteria === undefined
  // A detail is shown just for a phase other than "relates", as in "blocks(1 need input · Do t1)".
  // Otherwise the edge's own label is used if it has neither kind nor criteria, and failing that
  // the bare phase.
  const token = phase !== 'relates' && detail ? `${phase}(${detail})` : (isPlain && label) || phase
  return `${title(fromNode)} --${token}--> ${title(toNode)}`
}

/**
 * Flagged nodes come first as bare titles. The closure then lists blocked nodes in document order
 * with the first reason of each, so a flagged node can appear in both parts.
 */
function blockerLines({ nodes }: CanvasDoc, graph: ExecutionGraph): Lines {
  const flagged = nodes.filter(hasBlockerFlag).map(displayTitle)
  if (flagged.length === 0 && graph.blocked.size === 0) return []
  const blocked = nodes
    .filter(({ id }) => graph.blocked.has(id))
    .map((node) => {
      const reason = graph.reasonsByNodeId.get(node.id)?.[0]
      return displayTitle(node) + (reason ? ` · ${reason.detail}` : '')
    })
  return [...flagged, `blocked closure :: ${graph.blocked.size} nodes`, ...blocked]
}

const impactLines = (doc: CanvasDoc, graph: ExecutionGraph, title: TitleOfId): Lines =>
  rankStoppageSeeds(doc, graph).flatMap((ranked) => [
    formatRankedStoppageLine(ranked, { titleOf: title }),
    `  seed: ${title(ranked.seedNodeId)}`,
    `  ${ranked.clearAction}`,
  ])

/** Stands for something that nothing outside the canvas feeds. */
function isSeed(node: CanvasNode, index: ConnectionIndex): boolean {
  const entity = node.devev?.entity
  if (entity === undefined || resolveConnections(entity, index).length > 0) return false
  const role = roleOfNode(node)
  // In the full test canvas this leaves Queue, Inbox, Shelf and Watch. Coder drops out as an
  // actor, the page Docs as a sink and Pane by its herdr kind.
  return role !== 'actor' && !(role === 'sink' && entity.kind === 'page') && entity.kind !== 'herdr'
}

function sourceLines({ bundles }: SnapshotState): Lines {
  // Reports on this one source. With no bundle from it there is no line and hence no section,
  // which differs from a bundle that failed and reads "down".
  const bundle = bundles.find(({ source }) => source === 'hermes')
  if (bundle === undefined) return []
  return [
    bundle.ok
      ? `hermes :: ok (${bundle.entities.length} entities)`
      : `hermes :: down (${bundle.error ?? 'unknown error'})`,
  ]
}
