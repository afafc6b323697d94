import type { ActorRefResolver } from '../../shared/canvas/actor-refs.ts'
import { deriveExecutionGraph, type ExecutionGraph } from '../../shared/canvas/execution-graph.ts'
import { seatPaused } from '../../shared/canvas/factory-pause.ts'
import type { CanvasDoc, CanvasNode, StationRole } from '../../shared/canvas/types.ts'
import type { PauseState, SnapshotState } from '../../shared/ipc/records/factory.ts'
import type { InstallationId } from '../../shared/work/types.ts'
import type { SeatRuntimeAuthority } from '../harness/index.ts'
import { ActiveActorRegistry } from './active-actor-registry.ts'

/** This station, as the running cycle sees it. */
export interface StationScope {
  /** Missing until the station is configured. */
  readonly installationId?: InstallationId
  readonly hostId: string
  readonly role: StationRole | ''
  /** Which installation runs the agents of each host. A Remote knows only its own. */
  readonly homes: ReadonlyMap<string, InstallationId>
}

export const UNCONFIGURED: StationScope = { hostId: 'local', role: '', homes: new Map() }

/** What the kernel knows at this moment. It alone writes it; its parts read it. */
export class Factory {
  /** Every canvas of this station with its work. */
  readonly docs = new Map<string, CanvasDoc>()
  /** By canvas and region. A region that was disarmed stays, as false. */
  readonly armed = new Map<string, boolean>()
  snapshots: SnapshotState = { bundles: [] }
  station = UNCONFIGURED
  actors = new ActiveActorRegistry([])
  /** Items that wait for their machine to hear what the operator has decided: he has done his part. */
  decided: ReadonlySet<string> = new Set()
  readonly pauseOf: (canvasName: string) => PauseState
  readonly #graphs = new WeakMap<
    CanvasDoc,
    { readonly actors: ActiveActorRegistry; readonly graph: ExecutionGraph }
  >()

  constructor(pauseOf: (canvasName: string) => PauseState) {
    this.pauseOf = pauseOf
  }

  plays(canvasName: string): boolean {
    return this.pauseOf(canvasName).playing
  }

  isPaused(canvasName: string, nodeId: string): boolean {
    const doc = this.docs.get(canvasName)
    return doc === undefined || seatPaused(this.pauseOf(canvasName), doc, nodeId)
  }

  /** Derived once for each document. */
  graphOf(canvasName: string, doc: CanvasDoc): ExecutionGraph {
    const known = this.#graphs.get(doc)
    if (known?.actors === this.actors) return known.graph
    const resolveActorRef: ActorRefResolver = (node) => this.actors.resolve(node)
    const graph = deriveExecutionGraph(doc, { canvasName, resolveActorRef })
    this.#graphs.set(doc, { actors: this.actors, graph })
    return graph
  }

  /** Under which name this station may run the seat of a node; nothing when it may not. */
  authorityFor(canvasName: string, node: CanvasNode): SeatRuntimeAuthority | undefined {
    const { installationId, hostId, role } = this.station
    const actor = role === '' ? undefined : this.actors.resolve({ canvasName, nodeId: node.id })
    return actor && installationId ? { actor, installationId, hostId } : undefined
  }
}

/** Names something of a canvas in the kernel's own tables. */
export const namespacedKey = (canvasName: string, id: string): string => `${canvasName}::${id}`

/** An id may hold the separator, a canvas name never does. */
export function splitNamespacedKey(key: string): readonly [canvasName: string, id: string] | undefined {
  const at = key.indexOf('::')
  return at < 0 ? undefined : [key.slice(0, at), key.slice(at + 2)]
}
