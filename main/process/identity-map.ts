import { Subscribers } from '../base/subscribers.ts'
import type { Unsubscribe } from './leases.ts'
import { processTable } from './process-table.ts'
import type { ProcessTable } from './process-row.ts'
import { isSharedServer } from './shared-servers.ts'

/** For whom a process acts: a managed agent seat by its agent key, a plain terminal by its binding. */
export interface ProcessPrincipal {
  readonly agentKey?: string
  readonly bindingId?: string
  readonly canvasName?: string
  readonly nodeId?: string
}

export interface ProcessBinding {
  readonly pid: number
  readonly principal: ProcessPrincipal
  readonly startKey: string
}

const MAX_TREE_DEPTH = 8

/** Tells which agent or terminal a running process belongs to. */
export class ProcessIdentityMap {
  readonly #table: ProcessTable
  readonly #bindings = new Map<number, ProcessBinding>()
  readonly #removals = new Subscribers<ProcessPrincipal>('[process] who follows the callers failed:')

  constructor(table: ProcessTable) {
    this.#table = table
  }

  /** False when the process is gone, or when it already acts for somebody else. */
  bind(pid: number, principal: ProcessPrincipal): boolean {
    const row = isAcceptable(principal) && pid > 0 ? this.#table.row(pid) : undefined
    if (!row || row.defunct) return false
    const bound = this.#bindings.get(pid)
    if (bound?.startKey === row.startKey && !isSame(bound.principal, principal)) return false
    this.#bindings.set(pid, { pid, principal: Object.freeze({ ...principal }), startKey: row.startKey })
    return true
  }

  resolve(pid: number): ProcessPrincipal | undefined {
    const bound = this.#bindings.get(pid)
    if (!bound) return undefined
    const row = this.#table.row(pid)
    // A table that cannot be read just now says nothing about the process: the binding stays.
    const isOver = row ? row.defunct || row.startKey !== bound.startKey : hasEnded(pid)
    if (isOver) this.unbind(pid)
    return row && !isOver ? bound.principal : undefined
  }

  /** Tells a process from a later one with the same number. */
  startKeyOf(pid: number): string | undefined {
    return this.#table.row(pid)?.startKey
  }

  /**
   * The principal of the process, or of its nearest ancestor that has one. Below a server that several agents share
   * nobody can tell for which of them a process acts.
   */
  resolveInTree(pid: number, maxDepth = MAX_TREE_DEPTH): ProcessPrincipal | 'shared' | undefined {
    let current: number | undefined = pid
    for (let depth = 0; current && depth < maxDepth; depth++) {
      const principal = this.resolve(current)
      if (principal) return principal
      const origin = this.#table.originOf(current)
      if (origin && isSharedServer(origin.command)) return 'shared'
      current = origin?.parentPid
    }
    return undefined
  }

  unbind(pid: number): void {
    const bound = this.#bindings.get(pid)
    if (bound && this.#bindings.delete(pid)) this.#removals.tell(bound.principal)
  }

  // These three have no caller yet: they are for whoever takes an agent its rights while its programs still run.

  unbindPrincipal(principal: ProcessPrincipal): void {
    this.#unbindWhere((bound) => isSame(bound, principal))
  }

  unbindAgentKey(agentKey: string): void {
    this.#unbindWhere((bound) => bound.agentKey === agentKey)
  }

  unbindTerminalBinding(bindingId: string): void {
    this.#unbindWhere((bound) => bound.bindingId === bindingId)
  }

  clear(): void {
    this.#unbindWhere(() => true)
  }

  size(): number {
    return this.#bindings.size
  }

  snapshot(): readonly ProcessBinding[] {
    return [...this.#bindings.values()].toSorted((a, b) => a.pid - b.pid)
  }

  /** The listener hears the principal of every binding that ends, whatever ended it. */
  subscribe(listener: (gone: ProcessPrincipal) => void): Unsubscribe {
    return this.#removals.add(listener)
  }

  #unbindWhere(matches: (principal: ProcessPrincipal) => boolean): void {
    for (const { pid, principal } of this.snapshot()) if (matches(principal)) this.unbind(pid)
  }
}

export function makeProcessIdentityMap(table: ProcessTable = processTable): ProcessIdentityMap {
  return new ProcessIdentityMap(table)
}

const sharedMap = makeProcessIdentityMap()

/** The one map of the main process. */
export function getProcessIdentityMap(): ProcessIdentityMap {
  return sharedMap
}

function isAcceptable({ agentKey, bindingId, canvasName, nodeId }: ProcessPrincipal): boolean {
  return Boolean(agentKey || (bindingId && canvasName && nodeId))
}

function isSame(a: ProcessPrincipal, b: ProcessPrincipal): boolean {
  return (
    a.agentKey === b.agentKey &&
    a.bindingId === b.bindingId &&
    a.canvasName === b.canvasName &&
    a.nodeId === b.nodeId
  )
}

function hasEnded(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return false
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ESRCH'
  }
}
