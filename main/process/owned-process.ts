/*
 * Gives out a handle for each admitted process and sends signals only through such handles.
 * Admission keeps the sink in a private map, with the row the table showed at that moment. A later
 * signal reads the row again and goes out only if it still fits; a sink without a pid property is
 * asked directly. What stands in the way comes back as a reason and is not thrown. A handle works
 * only with the ProcessAuthority that admitted it, until it is released.
 */
import type { ProcessRow, ProcessTable } from './process-row.ts'

/**
 * Exists for the type checker alone: without a cast no other object passes for a handle.
 */
declare const ownedBrand: unique symbol

/** The only way to signal a process. Whoever holds no handle cannot reach it. */
export interface OwnedProcess {
  readonly [ownedBrand]: true
  readonly source: string
}

export interface SignalSink {
  readonly pid?: number
  readonly kill: (signal: NodeJS.Signals) => boolean
}

export type SignalRefusal =
  | 'handle-not-registered'
  | 'signal-not-allowed'
  | 'leader-signal-not-allowed'
  | 'group-leader-authority-required'
  | 'child-pid-unavailable'
  | 'child-pid-not-killable'
  | 'child-epoch-unavailable'
  | 'child-pid-mismatch'
  | 'child-epoch-mismatch'
  | 'group-epoch-mismatch'
  | 'child-signal-refused'
  | 'child-signal-failed'
  | 'group-signal-failed'
  | 'lease-not-registered'
  | 'signal-request-in-progress'
  | 'process-already-exited'
  | 'signal-dispatch-failed'

export interface SignalResult {
  /**
   * True only when the signal was accepted. A kill that returned false or threw gives false as
   * well.
   */
  readonly attempted: boolean
  readonly decision:
    | { readonly ok: true; readonly mode: 'child' | 'group' }
    | { readonly ok: false; readonly reason: SignalRefusal }
  readonly via: 'child.kill' | 'process.kill-group' | 'none'
}

/**
 * Decided once, at admission. A handle that was refused then stays refused, even if the process
 * shows up in the table later.
 */
type Authority =
  | { readonly kind: 'refused'; readonly reason: SignalRefusal }
  /** A sink that shows no process id is trusted to know its own process. */
  | { readonly kind: 'opaque'; readonly sink: SignalSink }
  | { readonly kind: 'child' | 'group'; readonly sink: SignalSink; readonly epoch: ProcessRow }

export interface Admission {
  readonly owned: OwnedProcess
  readonly mode: 'child' | 'group'
  /** The process as it was when it was started. */
  readonly epoch?: ProcessRow
}

/**
 * Others, such as SIGSTOP, are refused before the process is looked up.
 */
const TERMINATING_SIGNALS = ['SIGTERM', 'SIGKILL', 'SIGINT', 'SIGHUP', 'SIGUSR1', 'SIGUSR2']

/**
 * Signals a process only while the table still shows the one that was started. A process id alone proves
 * nothing: the system gives it to another process some time after the first has ended.
 */
export class ProcessAuthority {
  readonly #table: ProcessTable
  /**
   * Weak, so that a handle nobody keeps takes its entry along even when it was never released. The
   * key is the object itself: a copy of a handle finds nothing.
   */
  readonly #authorities = new WeakMap<OwnedProcess, Authority>()

  constructor(table: ProcessTable) {
    this.#table = table
  }

  admitChildProcess(source: string, sink: SignalSink): Admission {
    return this.#admit(source, sink, false)
  }

  /** Mode "group" when the child leads a process group of its own: signals then reach the whole group. */
  admitProcessGroup(source: string, sink: SignalSink): Admission {
    return this.#admit(source, sink, true)
  }

  signalOwned(owned: OwnedProcess, signal: NodeJS.Signals): SignalResult {
    const authority = this.#authorities.get(owned)
    if (!authority) return refused('handle-not-registered')
    if (!TERMINATING_SIGNALS.includes(signal)) return refused('signal-not-allowed')
    switch (authority.kind) {
      case 'refused':
        return refused(authority.reason)
      case 'opaque':
        return signalChild(authority.sink, signal)
      case 'child':
        return this.#refusalOfChild(authority.sink, authority.epoch) ?? signalChild(authority.sink, signal)
      case 'group':
        // The group is addressed by its leader's id, so the leader must still be in the table.
        // Once its row is gone this refuses, even if other members still run.
        if (!this.#leadsItsGroup(authority.epoch)) return refused('group-epoch-mismatch')
        return signalGroup(authority.epoch.pid, signal)
    }
  }

  /** For tools that end their own children in good order, when only they are asked. */
  signalOwnedGroupLeader(owned: OwnedProcess, signal: NodeJS.Signals): SignalResult {
    const authority = this.#authorities.get(owned)
    if (!authority) return refused('handle-not-registered')
    // SIGKILL cannot be caught, so a leader that got it could not end its children.
    if (signal !== 'SIGTERM') return refused('leader-signal-not-allowed')
    if (authority.kind !== 'group') return refused('group-leader-authority-required')
    if (!this.#leadsItsGroup(authority.epoch)) return refused('group-epoch-mismatch')
    // Goes through the sink, so the result says "child" although the handle is for a group.
    return signalChild(authority.sink, signal)
  }

  /**
   * Leaves the process itself alone. From here on its signals are answered with
   * "handle-not-registered".
   */
  releaseOwned(owned: OwnedProcess): void {
    this.#authorities.delete(owned)
  }

  /**
   * Gives a handle even when authority is refused: the reason comes with the first signal, and the
   * mode reads "child". Whoever asked for a group has to look at the mode.
   */
  #admit(source: string, sink: SignalSink, asGroup: boolean): Admission {
    const authority = this.#authorityOver(sink, asGroup)
    const owned = Object.freeze({ source }) as OwnedProcess
    this.#authorities.set(owned, authority)
    return {
      owned,
      mode: authority.kind === 'group' ? 'group' : 'child',
      epoch: 'epoch' in authority ? authority.epoch : undefined,
    }
  }

  #authorityOver(sink: SignalSink, asGroup: boolean): Authority {
    // A missing property and an undefined value differ: the first is a sink that tells no id, the
    // second a process that has none.
    if (!('pid' in sink)) return { kind: 'opaque', sink }
    const { pid } = sink
    if (pid === undefined) return { kind: 'refused', reason: 'child-pid-unavailable' }
    if (!isKillablePid(pid)) return { kind: 'refused', reason: 'child-pid-not-killable' }
    const epoch = this.#table.row(pid)
    if (!epoch) return { kind: 'refused', reason: 'child-epoch-unavailable' }
    // Process 700 in group 700 leads it and gets "group". In group 650 it gets "child", since -700
    // would not name its group.
    return { kind: asGroup && epoch.processGroupId === pid ? 'group' : 'child', sink, epoch }
  }

  #refusalOfChild(sink: SignalSink, epoch: ProcessRow): SignalResult | undefined {
    if (sink.pid === undefined) return refused('child-pid-unavailable')
    if (sink.pid !== epoch.pid) return refused('child-pid-mismatch')
    // Also refuses when the row is gone, because undefined equals no start key.
    if (this.#table.row(epoch.pid)?.startKey !== epoch.startKey) return refused('child-epoch-mismatch')
    return undefined
  }

  /**
   * A different start key means the id has gone to another process. The other two comparisons
   * catch a leader that has changed its group or session.
   */
  #leadsItsGroup(epoch: ProcessRow): boolean {
    const now = this.#table.row(epoch.pid)
    return (
      now?.startKey === epoch.startKey && now.processGroupId === now.pid && now.sessionId === epoch.sessionId
    )
  }
}

/**
 * To kill, 0 means the caller's own group, and 1 turned negative means all processes it may
 * signal. This process and its parent are left out too.
 */
export function isKillablePid(pid: number): boolean {
  return Number.isInteger(pid) && pid > 1 && pid !== process.pid && pid !== process.ppid
}

export function refused(reason: SignalRefusal): SignalResult {
  return { attempted: false, decision: { ok: false, reason }, via: 'none' }
}

function signalChild(sink: SignalSink, signal: NodeJS.Signals): SignalResult {
  try {
    if (!sink.kill(signal)) return refused('child-signal-refused')
  } catch {
    return refused('child-signal-failed')
  }
  return { attempted: true, decision: { ok: true, mode: 'child' }, via: 'child.kill' }
}

function signalGroup(leaderPid: number, signal: NodeJS.Signals): SignalResult {
  try {
    // The minus sign addresses all members of the group, not just the leader.
    process.kill(-leaderPid, signal)
  } catch {
    return refused('group-signal-failed')
  }
  return { attempted: true, decision: { ok: true, mode: 'group' }, via: 'process.kill-group' }
}
