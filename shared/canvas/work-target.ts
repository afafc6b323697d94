/*
 * Decides whether one node may perform an operation on another, and words each refusal so that an
 * agent can act on it. Admission finds the target, lets operations without a port through, and
 * otherwise puts the operation's port to the capability view; a denial is then turned into an
 * error body. The listings of held grants put every port to the same check, so they agree with
 * what admission answers. Visibility and region lookups work from edges and group membership.
 * Everything is computed afresh from the document passed in.
 */
import type { WorkErrorBody } from '../work/types.ts'
import { admitPure, invisibleMessage } from './admission.ts'
import type { ScopeDenial, ScopeDenialReason } from './admission.ts'
import { canvasDocToCapabilityView } from './capability-view.ts'
import type { CapabilityView } from './capability-view.ts'
import { nodeKind, roleOfNode } from './kinds.ts'
import { summaryTitle } from './node-title.ts'
import { ALL_PORTS } from './ports.ts'
import { groupMembers, isGroup } from './regions.ts'
import type { CanvasDoc, CanvasNode, FactoryRole, Port } from './types.ts'
import { isTargetWorkOp, opsForKind, portForWorkOp } from './work-operations.ts'
import type { WorkOpName } from './work-operations.ts'

/** May this actor perform this operation on that node? Gives the node, or the error for the agent. */
export function admitWorkTarget(
  doc: CanvasDoc,
  callerId: string,
  targetId: string,
  op: WorkOpName,
): { readonly node: CanvasNode } | WorkErrorBody {
  const node = findNode(doc, targetId)
  if (node === undefined) {
    // A dangling edge still counts as a connection, so a caller joined to a missing id learns that
    // it was not found. Without such a link the caller gets the invisible error, which does not
    // say that the node is missing.
    return visibilityOf(doc, callerId, targetId) === 'none'
      ? scopeError(callerId, targetId, 'invisible')
      : {
          type: 'UnknownTarget',
          message: `target "${targetId}" not found`,
          details: { target: targetId, retryable: false },
        }
  }
  // Without a port there is nothing to check, so no edge is needed, though the target must exist.
  // The test also narrows the type for the port lookup below.
  if (!isTargetWorkOp(op)) return { node }
  // The port can differ from the operation's name: request.escalate is admitted on request.create.
  const admission = admitPure(canvasDocToCapabilityView(doc), callerId, targetId, portForWorkOp(op))
  return admission._tag === 'Granted'
    ? { node }
    : scopeDenialToWorkError(admission, { kind: nodeKind(node), op })
}

/**
 * Every denial reason needs an entry here or the type check fails. The form wrong_kind is
 * provisional, since a denial on a node whose kind does take the operation is reworded as
 * withheld.
 */
const SCOPE_ERROR_FORMS: { readonly [reason in ScopeDenialReason]: ScopeErrorForm } = {
  invisible: 'invisible',
  unknown_node: 'invisible',
  not_connected: 'missing_edge',
  no_port: 'wrong_kind',
  role_law: 'wrong_kind',
  route: 'wrong_kind',
  placement_unknown: 'wrong_kind',
}

type ScopeErrorForm = 'invisible' | 'missing_edge' | 'wrong_kind'

/**
 * Both are optional: the message then says "none" or "this op", and the matching detail is left
 * out.
 */
interface ScopeErrorExtra {
  readonly kind?: string
  readonly op?: WorkOpName
}

export function scopeDenialToWorkError(denial: ScopeDenial, extra: ScopeErrorExtra): WorkErrorBody {
  const { caller, target, reason } = denial
  const form = SCOPE_ERROR_FORMS[reason]
  // For tasks.claim refused on a task node this is true, and the caller is told that the edge
  // withholds it. On a timer it is false, and the error asks for a node of another kind. Without
  // an operation it is false too.
  const isRightKind = opsForKind(extra.kind).some((op) => op === extra.op)
  return form === 'wrong_kind' && isRightKind
    ? withheldError(denial)
    : scopeError(caller, target, form, extra)
}

/** The target takes such operations, but not from this caller. */
const withheldError = (denial: ScopeDenial): WorkErrorBody => ({
  type: 'ScopeError',
  message: whyWithheld(denial),
  details: {
    target: denial.target,
    caller: denial.caller,
    next_step: 'do only what `orlend onboard` grants you',
    retryable: false,
  },
})

function whyWithheld({ caller, target, reason, port }: ScopeDenial): string {
  // This comes first because the other wordings speak of two nodes.
  if (caller === target) return `"${caller}" cannot use ${port} on itself`
  return reason === 'route'
    ? `"${caller}" and "${target}" are on two machines that reach only the Ruvoded Center, not each other`
    : `the edge between "${caller}" and "${target}" does not grant ${port} — only the operator can change that`
}

export function scopeError(
  callerId: string,
  targetId: string,
  form: ScopeErrorForm,
  { kind, op }: ScopeErrorExtra = {},
): WorkErrorBody {
  const common = { target: targetId, caller: callerId, retryable: false }
  const drawEdge = 'draw an edge in Orlend Ruvoded between the nodes'
  switch (form) {
    case 'wrong_kind':
      // The conditional spreads leave a key out instead of setting it to undefined. A known
      // operation gives an expected list even when that list is empty.
      return {
        type: 'ScopeError',
        message: `node "${targetId}" kind ${kind ?? 'none'} does not support ${op ?? 'this op'}`,
        details: {
          ...common,
          ...(op !== undefined && { expected: opsForKind(kind) }),
          ...(kind !== undefined && { received: kind }),
          hint: 'connect the caller to a node of the required kind',
          next_step: drawEdge,
          missing: 'compatible target kind',
        },
      }
    // The advice includes a shared region, because that alone makes a node visible. A missing edge
    // cannot be made good that way.
    case 'invisible':
      return {
        type: 'ScopeError',
        message: invisibleMessage(callerId, targetId),
        details: {
          ...common,
          hint: 'connect the nodes',
          next_step: `${drawEdge}, or place them in the same region`,
          missing: 'edge',
        },
      }
    case 'missing_edge':
      return {
        type: 'ScopeError',
        message: `missing edge between "${callerId}" and "${targetId}" — connect the nodes`,
        details: { ...common, hint: 'connect the nodes', next_step: drawEdge, missing: 'edge' },
      }
  }
}

export const findNode = (doc: CanvasDoc, nodeId: string): CanvasNode | undefined =>
  doc.nodes.find(({ id }) => id === nodeId)

/**
 * A node is connected to itself even without an edge, and neither id has to exist in the document.
 */
export const areConnected = (doc: CanvasDoc, a: string, b: string): boolean =>
  a === b || neighbourIds(doc, a).has(b)

/** The other ends of a node's edges, in the order of the edges. */
function neighbourIds({ edges }: CanvasDoc, nodeId: string): ReadonlySet<string> {
  const touching = edges.filter(({ fromNode, toNode }) => fromNode === nodeId || toNode === nodeId)
  // The direction of an edge is ignored and parallel edges collapse into one id. The ids may
  // belong to no node, so callers that need nodes pass them through nodesOf.
  return new Set(touching.map(({ fromNode, toNode }) => (fromNode === nodeId ? toNode : fromNode)))
}

/** Everyone else in every region that holds the node. */
export function regionCoMemberIds(doc: CanvasDoc, nodeId: string): readonly string[] {
  const regions = [...groupMembers(doc).values()].filter((members) => members.includes(nodeId))
  // Overlapping regions are merged: for a in {a, b} and {a, b, c} the result is b, c. A node in no
  // region gets an empty list.
  return [...new Set(regions.flat())].filter((id) => id !== nodeId)
}

type Visibility = 'connected' | 'region' | 'none'

export function visibilityOf(doc: CanvasDoc, callerId: string, targetId: string): Visibility {
  // An edge outranks a shared region, so a pair that has both is reported as connected.
  if (areConnected(doc, callerId, targetId)) return 'connected'
  return regionCoMemberIds(doc, callerId).includes(targetId) ? 'region' : 'none'
}

export interface ContainingRegion {
  readonly id: string
  readonly label: string
  readonly instruction?: string
}

/** The first region of the document that holds the node, not the smallest. */
export function containingRegion(doc: CanvasDoc, nodeId: string): ContainingRegion | undefined {
  const members = groupMembers(doc)
  // The assertion relies on the member map having an entry for every group, empty ones included; a
  // group without one would throw here.
  const region = doc.nodes.filter(isGroup).find(({ id }) => members.get(id)!.includes(nodeId))
  if (region === undefined) return undefined
  const instruction = region.devev?.region?.instruction?.trim()
  // A blank label gives way to the id, and an instruction of spaces only is trimmed to nothing and
  // its key left out.
  return { id: region.id, label: region.label?.trim() || region.id, ...(instruction && { instruction }) }
}

export interface NodeSummary {
  readonly id: string
  readonly kind?: string
  readonly title: string
}

export interface ConnectedCapability extends NodeSummary {
  readonly summary: string
  readonly role: FactoryRole
  readonly grants: readonly Port[]
}

export function summarizeNode(node: CanvasNode): NodeSummary {
  const kind = nodeKind(node)
  return { id: node.id, ...(kind !== undefined && { kind }), title: summaryTitle(node) }
}

/** No caller yet: for a page that shows what one agent may do with one card. */
export const heldGrantsOnEdge = (doc: CanvasDoc, callerId: string, targetId: string): readonly Port[] =>
  heldGrants(canvasDocToCapabilityView(doc), callerId, targetId)

/**
 * Asking port by port keeps the grants in the order of ALL_PORTS. The view is passed in so that it
 * is built once and not for each port.
 */
const heldGrants = (view: CapabilityView, callerId: string, targetId: string): readonly Port[] =>
  ALL_PORTS.filter((port) => admitPure(view, callerId, targetId, port)._tag === 'Granted')

/** What the caller is joined to, with the ports that it holds there. */
export function connectedCapabilities(doc: CanvasDoc, callerId: string): readonly ConnectedCapability[] {
  const view = canvasDocToCapabilityView(doc)
  return nodesOf(doc, neighbourIds(doc, callerId))
    .map((node) => {
      const grants = heldGrants(view, callerId, node.id)
      // Being joined does not imply a grant; with none held the joined text is empty and the
      // fallback replaces it.
      const summary = grants.join(', ') || 'connected (no held grants)'
      return { ...summarizeNode(node), summary, role: roleOfNode(node), grants }
    })
    .sort(byId)
}

/** What the caller can see in its regions but not use. */
export function regionVisibility(doc: CanvasDoc, callerId: string): readonly NodeSummary[] {
  const connected = neighbourIds(doc, callerId)
  // Dropping connected ids keeps this listing apart from the connected capabilities, so no node
  // appears in both.
  const visible = regionCoMemberIds(doc, callerId).filter((id) => !connected.has(id))
  return nodesOf(doc, visible).map(summarizeNode).sort(byId)
}

/**
 * Ids without a node, such as the far end of a dangling edge, are silently dropped.
 */
const nodesOf = (doc: CanvasDoc, ids: Iterable<string>): CanvasNode[] =>
  Array.from(ids, (id) => findNode(doc, id)).filter((node) => node !== undefined)

const byId = (a: NodeSummary, b: NodeSummary): number => a.id.localeCompare(b.id)
