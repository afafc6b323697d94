/*
 * Derives the registry of agent seats from canvases, and holds a received registry against the
 * canvases it came with. Compilation walks the canvases in code unit order, describes what each
 * agent runs and where, and merges agents with the same installation and binding into one seat.
 * Validation rebuilds the topology from the registry's own claims, compiles again and demands the
 * same result. Both directions therefore depend on one fixed order of seats and references and on
 * the same way to derive ids.
 */
import { createHash } from 'node:crypto'
import { Data } from 'effect'
import { isCanonicalCanvasName } from '../../shared/canvas/canvas-name.ts'
import { terminalLaunch } from '../../shared/canvas/decode-canvas.ts'
import { actorDeliverySurfaceOf } from '../../shared/canvas/delivery-surface.ts'
import { nodeKind } from '../../shared/canvas/kinds.ts'
import { STATION_HOST_ID_PATTERN, isValidStationHostId } from '../../shared/canvas/station-hosts.ts'
import { byCodeUnits } from '../../shared/canvas/text-order.ts'
import type {
  ActorRef,
  CanvasDoc,
  CanvasNode,
  DevevTerminalLaunch,
  HarnessId,
} from '../../shared/canvas/types.ts'
import { INSTALLATION_ID_PATTERN, actorSeatId, installationId, sinkRef } from '../../shared/work/decoders.ts'
import {
  boundedText,
  decode,
  list,
  matching,
  oneOf,
  optional,
  record,
} from '../../shared/work/strict-decoder.ts'
import type { ActorSeatId, InstallationId, SinkRef } from '../../shared/work/types.ts'
import { sameJson } from '../records/index.ts'

/**
 * Part of the hashed identity: another value here would change the id of every seat.
 */
export const ACTOR_SEAT_ID_PROTOCOL = 'orlend/actor-seat/v1'

/** One agent seat, however many canvases show it. */
export interface ProjectedActorSeat extends SeatDescriptor {
  readonly seatId: ActorSeatId
  /**
   * The same as `refs[0]`.
   */
  readonly primaryRef: SinkRef
  /** Sorted, at most one for each canvas. */
  readonly refs: readonly SinkRef[]
}

/** What runs where. */
interface SeatDescriptor {
  /**
   * Together with `bindingId` this makes the seat id; the other members must merely agree wherever
   * the seat is shown.
   */
  readonly authorityInstallationId: InstallationId
  readonly hostId: string
  readonly bindingId: string
  readonly agentKey: string
  readonly harness: HarnessId
  readonly launch?: DevevTerminalLaunch
  readonly sessionId?: string
}

export type ProjectedActorSeatRegistry = readonly ProjectedActorSeat[]

/** Which installation stands behind a host. */
export type Topology = ReadonlyMap<string, InstallationId>

export type CanvasDocuments = ReadonlyMap<string, CanvasDoc>

/**
 * A class of its own, so that compilation can tell a fault in an agent from any other error, which
 * it passes on.
 */
export class ActorSeatCompilationError extends Data.TaggedError('ActorSeatCompilationError')<{
  readonly reason:
    | 'invalid-actor'
    | 'invalid-binding'
    | 'invalid-reference'
    | 'invalid-topology'
    | 'unresolved-placement'
    | 'duplicate-reference'
    | 'conflicting-descriptor'
    | 'identity-conflict'
    | 'invalid-registry'
    | 'unsorted-registry'
  readonly message: string
}> {}

type Reason = ActorSeatCompilationError['reason']

/**
 * Returns `never`, so after a check that refuses, the compiler takes the value as present.
 */
function refuse(reason: Reason, message: string): never {
  throw new ActorSeatCompilationError({ reason, message })
}

export function deriveActorSeatId(authority: InstallationId, bindingId: string): ActorSeatId {
  // Trimmed first, so ` a ` and `a` name the same seat.
  const binding = bindingId.trim()
  if (binding === '') refuse('invalid-binding', 'actor bindingId must be non-empty')
  // A JSON array keeps the parts apart: `x` with `yz` and `xy` with `z` would be alike if merely
  // joined. The result is `seat_` and 64 hex digits.
  const identity = JSON.stringify([ACTOR_SEAT_ID_PROTOCOL, authority, binding])
  return `seat_${createHash('sha256').update(identity).digest('hex')}`
}

/**
 * Every seat of these canvases. The first agent that cannot be seated fails the whole, unless the caller
 * takes the faults: then the agents concerned are left out.
 */
export function compileActorSeatRegistry(
  documents: CanvasDocuments,
  topology: Topology,
  onFault = (fault: ActorSeatCompilationError, _agent: SinkRef): void => {
    throw fault
  },
): ProjectedActorSeatRegistry {
  const seats = new Map<ActorSeatId, { readonly descriptor: SeatDescriptor; readonly refs: SinkRef[] }>()

  // Sorted canvases, with at most one reference from each, leave `refs` sorted without a further
  // step and make the first one primary.
  for (const canvasName of [...documents.keys()].toSorted(byCodeUnits)) {
    // Stands outside the `try`: a bad canvas name fails the whole even if the caller takes faults.
    if (!isCanonicalCanvasName(canvasName)) {
      const message = `actor reference uses invalid canvas name ${JSON.stringify(canvasName)}`
      refuse('invalid-reference', message)
    }
    for (const node of documents.get(canvasName)!.nodes) {
      if (!holdsSeat(node)) continue
      try {
        const descriptor = describeSeat(canvasName, node, topology)
        const seatId = deriveActorSeatId(descriptor.authorityInstallationId, descriptor.bindingId)
        const ref = { canvasName, nodeId: node.id }
        const seat = seats.get(seatId)
        if (seat) {
          // Throws before the push, so a reported conflict leaves the seat as its earlier
          // references made it.
          assertJoins(seat, descriptor, canvasName)
          seat.refs.push(ref)
        } else {
          seats.set(seatId, { descriptor, refs: [ref] })
        }
      } catch (error) {
        // Only seating faults go to the caller. With the default handler they are thrown again
        // from here and end the compilation.
        if (!(error instanceof ActorSeatCompilationError)) throw error
        onFault(error, { canvasName, nodeId: node.id })
      }
    }
  }

  // Seats were gathered in the order of canvases and nodes; validation expects them sorted by id.
  return [...seats]
    .map(([seatId, { descriptor, refs }]) => ({ seatId, ...descriptor, primaryRef: refs[0]!, refs }))
    .toSorted((a, b) => byCodeUnits(a.seatId, b.seatId))
}

/** An agent without a terminal section is a card about an agent, not a seat. */
const holdsSeat = (node: CanvasNode): boolean =>
  nodeKind(node) === 'agent' && node.devev!.terminal !== undefined

function describeSeat(canvasName: string, node: CanvasNode, topology: Topology): SeatDescriptor {
  const actor = `actor "${canvasName}/${node.id}"`
  const surface = actorDeliverySurfaceOf(node)
  if (!surface) refuse('invalid-actor', `${actor} has no complete managed execution surface`)

  const { hostId, bindingId, agentKey, harness } = surface
  const host = JSON.stringify(hostId)
  const authority = topology.get(hostId)
  if (authority === undefined) {
    refuse('unresolved-placement', `${actor} is placed on unresolved host ${host}`)
  }
  // The type alone proves nothing about text at run time, and this value goes into the seat id.
  if (!INSTALLATION_ID_PATTERN.test(authority)) {
    refuse('invalid-topology', `host ${host} maps to an invalid InstallationId`)
  }
  if (!isValidStationHostId(hostId)) {
    refuse('invalid-topology', `actor host ${host} is not a canonical HostId`)
  }
  if (!decode(sinkRef, { canvasName, nodeId: node.id }).ok) {
    refuse('invalid-reference', `${actor} cannot be represented as a canonical SinkRef`)
  }

  // A blank session id counts as none: `"  "` trims to an empty string and ends as undefined.
  const sessionId = node.devev!.terminal!.sessionId?.trim()
  // The same member decoders check received seats, so a seat compiled here also meets their
  // limits, such as 512 for `agentKey`.
  const described = decode(seatDescriptor, {
    authorityInstallationId: authority,
    hostId,
    bindingId,
    agentKey,
    harness,
    launch: surface.launch && canonicalLaunch(surface.launch),
    sessionId: sessionId || undefined,
  })
  if (!described.ok) refuse('invalid-registry', `${actor}: ${described.message}`)
  return described.value
}

function assertJoins(
  seat: { readonly descriptor: SeatDescriptor; readonly refs: readonly SinkRef[] },
  descriptor: SeatDescriptor,
  canvasName: string,
): void {
  const name = `actor seat "${descriptor.bindingId}"`
  // Canvases are walked one after another, so an earlier reference from this canvas can only be
  // the last one.
  if (seat.refs.at(-1)!.canvasName === canvasName) {
    refuse('duplicate-reference', `${name} appears more than once on canvas "${canvasName}"`)
  }
  // One seat cannot run two things: a differing harness, launch or session on a second canvas is
  // refused, not overwritten.
  if (!sameJson(seat.descriptor, descriptor)) {
    const message = `${name} has conflicting executable descriptors across canvas references`
    refuse('conflicting-descriptor', message)
  }
}

function canonicalLaunch({ env, ...launch }: DevevTerminalLaunch): DevevTerminalLaunch {
  if (env === undefined) return launch
  // Variables written as B, A on one canvas and A, B on another come out in the same order, so the
  // descriptors agree.
  const entries = Object.entries(env).toSorted(([a], [b]) => byCodeUnits(a, b))
  return { ...launch, env: Object.fromEntries(entries) }
}

/**
 * Shared by the descriptor and the full seat, so that what is compiled and what is received obey
 * the same rules.
 */
const descriptorMembers = {
  authorityInstallationId: installationId,
  hostId: matching(STATION_HOST_ID_PATTERN, 'a host id'),
  bindingId: boundedText(1, 512),
  agentKey: boundedText(1, 512),
  harness: oneOf('claude', 'codex', 'grok', 'hermes'),
  launch: optional(terminalLaunch),
  sessionId: optional(boundedText(1, 512)),
}
const seatDescriptor = record<SeatDescriptor>(descriptorMembers)
const actorSeats = list(
  record<ProjectedActorSeat>({
    seatId: actorSeatId,
    ...descriptorMembers,
    primaryRef: sinkRef,
    refs: list(sinkRef),
  }),
)

/** The structure only; `validateActorSeatRegistry` holds it against the canvases. */
export function decodeActorSeatRegistry(value: unknown): ProjectedActorSeatRegistry {
  const decoded = decode(actorSeats, value)
  if (!decoded.ok) refuse('invalid-registry', decoded.message)
  return decoded.value
}

/** A received registry must say exactly what its own canvases say. Answers it as compiled here. */
export function validateActorSeatRegistry(
  documents: CanvasDocuments,
  registry: ProjectedActorSeatRegistry,
): ProjectedActorSeatRegistry {
  // Built from what the seats claim, so validation needs no knowledge of the sender's hosts.
  const topology = new Map<string, InstallationId>()
  let previousId = ''
  for (const seat of registry) {
    // Equal ids fail too, which rules out duplicates. The empty start value is below any seat id.
    if (seat.seatId <= previousId) {
      refuse('unsorted-registry', 'projection actor seats are not strictly sorted by seatId')
    }
    previousId = seat.seatId
    validateSeat(seat)

    const { hostId, authorityInstallationId } = seat
    // Two seats on host `a` must name the same installation; otherwise the topology would depend
    // on which came last.
    if ((topology.get(hostId) ?? authorityInstallationId) !== authorityInstallationId) {
      refuse('invalid-topology', `host ${JSON.stringify(hostId)} maps to conflicting InstallationIds`)
    }
    topology.set(hostId, authorityInstallationId)
  }

  // No fault handler is passed, so a single agent that cannot be seated rejects the registry.
  const compiled = compileActorSeatRegistry(documents, topology)
  // Catches what the checks on single seats cannot: a seat left out, one without an agent on the
  // canvases, or a descriptor that differs from them.
  if (!sameJson(compiled, registry)) {
    refuse('invalid-registry', 'projection actor registry does not exactly describe its canvas actors')
  }
  return compiled
}

function validateSeat({
  seatId,
  primaryRef,
  refs,
  authorityInstallationId,
  bindingId,
}: ProjectedActorSeat): void {
  const seat = `actor seat "${seatId}"`
  const [first] = refs
  if (!first) refuse('invalid-registry', `${seat} has no canvas references`)
  // With the strict order checked below, this makes the primary reference the smallest one.
  if (compareRefs(first, primaryRef) !== 0) {
    refuse('invalid-registry', `${seat} primaryRef is not its first sorted reference`)
  }
  for (const [index, ref] of refs.entries()) {
    const previous = refs[index - 1]
    if (!previous) continue
    if (compareRefs(previous, ref) >= 0) {
      refuse('unsorted-registry', `${seat} references are not strictly sorted`)
    }
    // Nodes `1` and `2` of one canvas pass the order check but still show the seat twice there.
    // Sorting puts such references side by side, so comparing neighbours is enough.
    if (previous.canvasName === ref.canvasName) {
      refuse('duplicate-reference', `${seat} appears more than once on canvas "${ref.canvasName}"`)
    }
  }
  // The id is derived anew, so a seat cannot carry the id of another installation or binding.
  if (seatId !== deriveActorSeatId(authorityInstallationId, bindingId)) {
    refuse('identity-conflict', `${seat} does not match its installation and binding identity`)
  }
}

/**
 * Keeps the order of seats, and of references within each.
 */
export const actorRefsFromSeats = (registry: ProjectedActorSeatRegistry): readonly ActorRef[] =>
  registry.flatMap(({ seatId, refs }) => refs.map((ref) => ({ seatId, ...ref })))

/**
 * Equal canvas names compare as 0, which lets the node id decide.
 */
const compareRefs = (a: SinkRef, b: SinkRef): number =>
  byCodeUnits(a.canvasName, b.canvasName) || byCodeUnits(a.nodeId, b.nodeId)
