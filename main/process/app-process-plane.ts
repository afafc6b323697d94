/*
 * Starts children, groups, terminals and daemons for the main process, and ends them, daemons
 * excepted, when the app quits. A start registers a record and hands out a frozen lease, from
 * which a WeakMap leads back to the record. The record stays registered until its process has
 * closed and nobody of its family remains, which lookAfterEnded learns from snapshots of the
 * process table. Requests by lease and the drain share signalRecord, so neither repeats a signal
 * the other has sent. A drain goes from SIGTERM to SIGKILL and names who is left.
 */
import { spawn } from 'node:child_process'
import type { SpawnOptions } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import type {
  AppProcessLease,
  AppProcessPlane,
  AppTerminalLease,
  ChildSpec,
  DaemonHandle,
  DaemonSpec,
  DrainReceipt,
  GroupSpec,
  SignalReceipt,
  Straggler,
  StragglerState,
  TerminalSpec,
} from './leases.ts'
import { ProcessAuthority, refused } from './owned-process.ts'
import type { Admission, SignalResult, SignalSink } from './owned-process.ts'
import { ProcessFamily, signalMember } from './process-family.ts'
import { makeProcessIo } from './process-io.ts'
import type { PipedChild } from './process-io.ts'
import { processTable } from './process-table.ts'
import type { ProcessRow, ProcessTable } from './process-row.ts'
import { spawnPty } from './pty-spawner.ts'
import { keepFromChildren, withoutTerminals } from './terminal-descriptors.ts'
import { makeTerminalIo, signalTerminal } from './terminal-io.ts'

export const APP_PROCESS_TERM_GRACE_MS = 1000
export const APP_PROCESS_KILL_GRACE_MS = 1500
export const APP_PROCESS_PLANE_QUIESCING_ERROR = 'app process plane is shutting down'

const MAX_DRAIN_PHASE_MS = 30_000
/** Children that ended together are looked after together. */
const LOOK_DELAY_MS = 20
const DRAIN_LOOK_INTERVAL_MS = 50

export interface AppProcessPlaneOptions {
  readonly termGraceMs?: number
  readonly killGraceMs?: number
  readonly table?: ProcessTable
}

type EndSignal = 'SIGTERM' | 'SIGKILL'

interface ProcessRecord extends Admission {
  readonly generation: number
  readonly source: string
  readonly purpose: string
  readonly kind: 'child' | 'group' | 'terminal'
  /**
   * Matters only for SIGTERM to a group; signalRecord ignores it otherwise.
   */
  readonly politeScope: 'group' | 'leader'
  readonly pid: number | undefined
  readonly family: ProcessFamily | undefined
  readonly freePipes: () => void
  /**
   * A receipt with attempted set is final. A refused one is replaced by the next request.
   */
  readonly receipts: Partial<Record<EndSignal, SignalReceipt>>
  readonly inProgress: Partial<Record<EndSignal, string>>
  /**
   * Closed means that the pipes are shut too. A child that could not be started goes from no to
   * closed without an exit.
   */
  ended: 'no' | 'exited' | 'closed'
  remains: 'unknown' | 'gone' | 'ours' | 'unverified'
}

export function createAppProcessPlane(options: AppProcessPlaneOptions = {}): AppProcessPlane {
  const termGraceMs = boundedGrace('TERM', options.termGraceMs ?? APP_PROCESS_TERM_GRACE_MS)
  const killGraceMs = boundedGrace('KILL', options.killGraceMs ?? APP_PROCESS_KILL_GRACE_MS)
  const table = options.table ?? processTable
  const authority = new ProcessAuthority(table)
  /** Everything that runs, and what ended but left somebody behind. */
  const registry = new Set<ProcessRecord>()
  const records = new WeakMap<AppProcessLease | AppTerminalLease, ProcessRecord>()
  let generations = 0
  let quiescing = false
  let draining: Promise<DrainReceipt> | undefined
  let lookTimer: NodeJS.Timeout | undefined

  return Object.freeze({
    spawnChild,
    spawnGroup,
    spawnTerminal,
    spawnOutlivingDaemon,
    terminate: (lease, reason) => signalLease(lease, 'SIGTERM', reason),
    forceTerminate: (lease, reason) => signalLease(lease, 'SIGKILL', reason),
    // Only stops new starts. What runs is left alone until drainOnQuit.
    beginShutdown: () => {
      quiescing = true
    },
    isQuiescing: () => quiescing,
    drainOnQuit: () => {
      quiescing = true
      // The drain begins a microtask later, when draining is already set, so a listener that calls
      // again from within it gets the same promise. Once settled it is forgotten, and a later call
      // drains anew; starts stay refused.
      return (draining ??= Promise.resolve()
        .then(drain)
        .finally(() => {
          draining = undefined
        }))
    },
  } satisfies AppProcessPlane)

  function spawnChild(spec: ChildSpec): AppProcessLease {
    assertOpen()
    const child = spawnPiped(spec)
    // The scope has no effect on a lone child.
    return leaseOf(spec, child, authority.admitChildProcess(spec.source, sinkOf(child)), 'group')
  }

  function spawnGroup(spec: GroupSpec): AppProcessLease {
    assertOpen()
    const scope = spec.gracefulSignalScope ?? 'group'
    // Checked before the spawn, so that a bad value throws with nothing started.
    if (scope !== 'group' && scope !== 'leader') {
      throw new RangeError('group graceful signal scope must be group or leader')
    }
    const child = spawnPiped(spec)
    return leaseOf(spec, child, authority.admitProcessGroup(spec.source, sinkOf(child)), scope)
  }

  function spawnTerminal(spec: TerminalSpec): AppTerminalLease {
    assertOpen()
    const terminal = spawnPty(spec)
    const sink: SignalSink = {
      pid: terminal.pid,
      kill: (signal) => {
        const isSent = signalTerminal(terminal, signal)
        // Interactive shells commonly ignore SIGTERM but end on a hang-up, so a shell gets both,
        // and the result of the second counts.
        return spec.isShell && signal === 'SIGTERM' ? signalTerminal(terminal, 'SIGHUP') : isSent
      },
    }
    const admission = authority.admitChildProcess(spec.source, sink)
    // The family goes by session here, because a shell with job control puts each job into a group
    // of its own.
    const record = register(spec, {
      ...admission,
      kind: 'terminal',
      politeScope: 'group',
      pid: terminal.pid,
      family: new ProcessFamily(admission.epoch ?? endedLeader(terminal.pid), 'session'),
      // Nothing to free: a terminal notes its exit and its close in one go, so endAll does not
      // meet it between the two.
      freePipes: () => {},
    })
    terminal._socket.once('close', keepFromChildren(terminal.fd))
    const io = makeTerminalIo(terminal, () => {
      noteEnd(record, 'exited')
      noteEnd(record, 'closed')
    })
    const { generation, source, purpose } = record
    const lease = Object.freeze({ generation, source, purpose, backend: 'pty', io }) as AppTerminalLease
    records.set(lease, record)
    return lease
  }

  // Makes no record, so neither a signal nor a drain of this plane reaches a daemon.
  function spawnOutlivingDaemon(spec: DaemonSpec): DaemonHandle {
    assertOpen()
    const child = spawn(spec.command, spec.args ?? [], {
      ...spawnOptions(spec),
      detached: true,
      stdio: withoutTerminals(['ignore', 'ignore', 'ignore']),
    })
    const readiness = new Promise<{ readonly ready: true }>((resolve, reject) => {
      child.once('spawn', () => resolve(Object.freeze({ ready: true })))
      // Stays attached after the start, since an error event without a listener would be thrown.
      // Rejecting a promise that has resolved changes nothing.
      child.on('error', reject)
    })
    // Keeps a caller that ignores readiness from causing an unhandled rejection; whoever awaits it
    // still gets the error.
    readiness.catch(() => {})
    // Lets the main process end while the daemon runs.
    child.unref()
    return Object.freeze({ readiness })
  }

  function leaseOf(
    spec: ChildSpec,
    child: PipedChild,
    admission: Admission,
    politeScope: 'group' | 'leader',
  ): AppProcessLease {
    const { epoch, mode } = admission
    // Only a child that leads its own group, with pid and group id equal, gets a family. Without
    // one, noteEnd takes it that nobody is left behind.
    const record = register(spec, {
      ...admission,
      kind: mode,
      politeScope,
      pid: child.pid,
      family: epoch && epoch.processGroupId === epoch.pid ? new ProcessFamily(epoch, 'group') : undefined,
      freePipes: () => {
        child.stdout.destroy()
        child.stderr.destroy()
      },
    })
    // Comes after the record, which both callbacks write to.
    const io = makeProcessIo(child, {
      onExit: () => noteEnd(record, 'exited'),
      onClose: () => noteEnd(record, 'closed'),
    })
    const { generation, source, purpose } = record
    const lease = Object.freeze({ generation, source, purpose, mode, io }) as AppProcessLease
    records.set(lease, record)
    return lease
  }

  function register(
    { source, purpose }: Pick<ChildSpec, 'source' | 'purpose'>,
    facts: Pick<ProcessRecord, keyof Admission | 'kind' | 'politeScope' | 'pid' | 'family' | 'freePipes'>,
  ): ProcessRecord {
    const record: ProcessRecord = {
      ...facts,
      generation: ++generations,
      source,
      purpose,
      receipts: {},
      inProgress: {},
      ended: 'no',
      remains: 'unknown',
    }
    registry.add(record)
    return record
  }

  /** From its end on nobody can signal the child: its id may soon be another's. */
  function noteEnd(record: ProcessRecord, ended: 'exited' | 'closed'): void {
    record.ended = ended
    authority.releaseOwned(record.owned)
    if (!record.family || record.family.isPlainlyGone()) record.remains = 'gone'
    // One timer serves all ends within 20 ms: three children that end together cost one snapshot.
    // It is unreferenced and does not keep the process alive.
    if (!retireWhenDone(record)) lookTimer ??= setTimeout(lookAfterEnded, LOOK_DELAY_MS).unref()
  }

  function retireWhenDone(record: ProcessRecord): boolean {
    // A closed child with living jobs stays registered, and so does one that is gone but whose
    // pipes are open.
    return record.ended === 'closed' && record.remains === 'gone' && registry.delete(record)
  }

  /** Finds out whom the ended ones left behind, and may signal those. */
  async function lookAfterEnded(signal?: EndSignal, told = new Set<string>()): Promise<void> {
    // This look replaces the one that was waiting. As the timer is cleared before the snapshot is
    // awaited, an end noted meanwhile can set a new one.
    clearTimeout(lookTimer)
    lookTimer = undefined
    // A busy main process hears late of an end. Whoever is killed is therefore looked after at once.
    const isDue = ({ ended, family, remains }: ProcessRecord) =>
      family !== undefined && remains !== 'gone' && (ended !== 'no' || signal === 'SIGKILL')
    const due = [...registry].filter(isDue)
    const rows = due.length > 0 ? await table.snapshot() : undefined
    // Without rows nothing is judged: remains keeps its value and the record stays for a later
    // look.
    if (!rows) return
    for (const record of due) {
      const { state, members } = record.family!.look(rows)
      record.remains = state
      retireWhenDone(record)
      // A SIGTERM to the whole group has reached these members already. One that went to the
      // leader alone has not, so they get theirs here. SIGKILL is not held back.
      if (!signal || (signal === 'SIGTERM' && record.receipts.SIGTERM?.via === 'process.kill-group')) continue
      for (const member of members) {
        // Pid and start key together mean one life, so a reused pid counts as new. Only a signal
        // that went out is noted, and a failed one is tried again in the next round.
        const life = `${member.pid} ${member.startKey}`
        if (!told.has(life) && signalMember(member, signal, table)) told.add(life)
      }
    }
  }

  function signalLease(
    lease: AppProcessLease | AppTerminalLease,
    signal: EndSignal,
    reason: string,
  ): SignalReceipt {
    const record = records.get(lease)
    if (!record) return receipt(signal, reason, refused('lease-not-registered'))
    if (record.ended === 'closed') {
      return record.receipts[signal] ?? receipt(signal, reason, refused('lease-not-registered'))
    }
    return signalRecord(record, signal, reason)
  }

  /** Each signal goes out once. One that was refused may be asked for again. */
  function signalRecord(record: ProcessRecord, signal: EndSignal, reason: string): SignalReceipt {
    const earlier = record.receipts[signal]
    if (earlier?.attempted) return earlier
    // A child that cannot be signalled reports an error at once, and a listener of it may ask again.
    const running = record.inProgress[signal]
    // The receipt carries the reason of the request under way, not that of the new one.
    if (running !== undefined) return receipt(signal, running, refused('signal-request-in-progress'))
    if (record.ended !== 'no') return receipt(signal, reason, refused('process-already-exited'))
    record.inProgress[signal] = reason
    const leaderOnly = signal === 'SIGTERM' && record.kind === 'group' && record.politeScope === 'leader'
    let result: SignalResult
    try {
      result = leaderOnly
        ? authority.signalOwnedGroupLeader(record.owned, signal)
        : authority.signalOwned(record.owned, signal)
    } catch {
      result = refused('signal-dispatch-failed')
    }
    delete record.inProgress[signal]
    return (record.receipts[signal] = receipt(signal, reason, result))
  }

  async function drain(): Promise<DrainReceipt> {
    // The SIGKILL phase runs only if SIGTERM left somebody. With the default graces the two come
    // to about 2.5 seconds, plus the looks.
    const clean = (await endAll('SIGTERM', termGraceMs)) || (await endAll('SIGKILL', killGraceMs))
    return Object.freeze({ clean, stragglers: Object.freeze(clean ? [] : [...registry].map(stragglerOf)) })
  }

  /** Orphans tell nobody when they end, so they are looked for until all are gone or the time is up. */
  async function endAll(signal: EndSignal, graceMs: number): Promise<boolean> {
    const deadline = performance.now() + graceMs
    const told = new Set<string>()
    for (;;) {
      for (const record of registry) {
        // Repeated each round: a signal that went out is not sent again, while a refused one gets
        // another try.
        if (record.ended === 'no') signalRecord(record, signal, 'app-quit-drain')
        // Only a stranger can still hold the pipes of a child whose family is gone.
        if (signal === 'SIGKILL' && record.ended === 'exited' && record.remains === 'gone') record.freePipes()
      }
      await lookAfterEnded(signal, told)
      // Asked before the time, so a last look that finds all gone still counts as clean.
      if (registry.size === 0) return true
      const left = deadline - performance.now()
      if (left <= 0) return false
      // With 30 ms left it sleeps 30, not 50, and one more round follows before it gives up.
      await sleep(Math.min(left, DRAIN_LOOK_INTERVAL_MS))
    }
  }

  function assertOpen(): void {
    if (quiescing) throw new Error(APP_PROCESS_PLANE_QUIESCING_ERROR)
  }
}

/** A program may start a job and end before anybody has looked at it. The job still carries its id. */
const endedLeader = (pid: number): ProcessRow => ({
  pid,
  processGroupId: pid,
  sessionId: pid,
  startKey: '',
  defunct: true,
})

/** The one plane of the main process. */
export const appProcessPlane = createAppProcessPlane()

/** In a group of its own, also when signals are for the child alone: whatever it forks can then be found. */
function spawnPiped(spec: ChildSpec): PipedChild {
  const stdio = withoutTerminals(['pipe', 'pipe', 'pipe'])
  const child = spawn(spec.command, spec.args ?? [], { ...spawnOptions(spec), detached: true, stdio })
  // A missing program does not end here: it still gets its pipes, and its error reaches the
  // listeners of the lease.
  if (!child.stdout) {
    // The runtime reports it later, to a child that was never whole.
    child.on('error', () => {})
    throw new Error(`too many open files to start ${spec.command}`)
  }
  return child as unknown as PipedChild
}

function spawnOptions({ cwd, env, shell, uid, gid }: DaemonSpec): SpawnOptions {
  // Without an env of its own the child gets that of this process, as Node.js does by default.
  return { cwd, env: env && { ...env }, shell, uid, gid }
}

function sinkOf(child: PipedChild): SignalSink {
  return { pid: child.pid, kill: (signal) => child.kill(signal) }
}

function receipt(signal: EndSignal, reason: string, result: SignalResult): SignalReceipt {
  return Object.freeze({ signal, reason, ...result })
}

function stragglerOf(record: ProcessRecord): Straggler {
  const { generation, source, purpose, kind, pid, receipts } = record
  return Object.freeze({
    generation,
    source,
    purpose,
    mode: kind,
    state: stragglerState(record),
    ...(pid !== undefined && { pid }),
    ...(receipts.SIGTERM && { term: receipts.SIGTERM }),
    ...(receipts.SIGKILL && { kill: receipts.SIGKILL }),
  })
}

function stragglerState({ ended, remains, receipts }: ProcessRecord): StragglerState {
  // The order decides. Doubt about ownership outranks all else, and refused signals are considered
  // only while the process has not ended.
  if (remains === 'unverified') return 'ownership-unverified'
  if (ended === 'closed') return 'leaderless-group'
  if (ended === 'exited') return 'exited-awaiting-close'
  const wasRefused = [receipts.SIGTERM, receipts.SIGKILL].some((sent) => sent && !sent.attempted)
  return wasRefused ? 'refused' : 'running'
}

function boundedGrace(phase: 'TERM' | 'KILL', graceMs: number): number {
  // The first check also turns away NaN and Infinity; 30 000 itself passes.
  if (!Number.isSafeInteger(graceMs) || graceMs <= 0 || graceMs > MAX_DRAIN_PHASE_MS) {
    throw new RangeError(`app process ${phase} grace must be a bounded positive integer`)
  }
  return graceMs
}
