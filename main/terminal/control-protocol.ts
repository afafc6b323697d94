import { homedir } from 'node:os'
import { join } from 'node:path'
import { DEFAULT_STATION_HOST_ID } from '../../shared/canvas/station-hosts.ts'
import { exactRecord } from '../../shared/ipc/exact-record.ts'
import type {
  JournalEntry,
  SessionStatus,
  SessionSummary,
  TermHostEvent,
} from '../../shared/ipc/records/terminal.ts'
import { jsonLine } from '../socket/index.ts'
import type { MaintenanceEvidence, MaintenanceRefusal } from './maintenance.ts'
import { decodeLinuxReleaseFence } from './release-fence.ts'
import type { LinuxReleaseFence } from './release-fence.ts'

export const TERM_CONTROL_PROTOCOL = 1
export const TERM_REMOTE_SOCK_REL = '.orlend/term/control.sock'
export const TERM_MAINTENANCE_MAX_ACTIVE_SESSIONS = 1_000_000

export const termControlSocketPath = (home = homedir()): string => join(home, TERM_REMOTE_SOCK_REL)
export const termControlTokenPath = (home = homedir()): string => join(home, '.orlend', 'term', 'token')

export interface TermRequest {
  readonly v: typeof TERM_CONTROL_PROTOCOL
  readonly id: string
  readonly op: string
  readonly [field: string]: unknown
}

export interface TermReply {
  readonly id: string
  readonly ok: boolean
  readonly data?: unknown
  readonly error?: string
}

export function isTermRequest(value: unknown): value is TermRequest {
  const { v, id, op } = membersOf(value)
  return v === TERM_CONTROL_PROTOCOL && typeof id === 'string' && typeof op === 'string'
}

/** Sequence numbers travel as decimal text. */
export const eventLine = (event: TermHostEvent): string =>
  jsonLine({ v: TERM_CONTROL_PROTOCOL, type: 'event', payload: 'seq' in event ? withTextSeq(event) : event })

export const wireJournal = (journal: readonly JournalEntry[]) => journal.map(withTextSeq)

const withTextSeq = <Entry extends { readonly seq: number }>(entry: Entry) => ({
  ...entry,
  seq: String(entry.seq),
})

export function reviveSeq(value: unknown): number | undefined {
  if (typeof value === 'number') return Number.isFinite(value) ? Math.trunc(value) : undefined
  return typeof value === 'string' && /^-?\d+$/.test(value) ? Number(value) : undefined
}

export function reviveJournal(value: unknown): readonly JournalEntry[] {
  if (!Array.isArray(value)) return []
  return value.flatMap((entry: unknown) => {
    const seq = reviveSeq(membersOf(entry).seq)
    return (seq !== undefined && reviveEntry(entry, seq)) || []
  })
}

const isStatus = (value: unknown): value is SessionStatus =>
  value === 'starting' || value === 'running' || value === 'exited'

const SESSION_TEXTS = ['title', 'canvasName', 'nodeId', 'label', 'backend'] as const

/** What the page shows of a session must be what it says, whoever answers. */
export function reviveSession(value: unknown): SessionSummary | undefined {
  const session = membersOf(value)
  const { bindingId, epoch, status, cwd, pid, detached, createdAt } = session
  if (typeof bindingId !== 'string' || typeof epoch !== 'string' || !isStatus(status)) return undefined
  const texts = SESSION_TEXTS.filter((name) => typeof session[name] === 'string')
  return {
    bindingId,
    epoch,
    hostId: DEFAULT_STATION_HOST_ID,
    status,
    cwd: typeof cwd === 'string' ? cwd : '',
    detached: detached === true,
    createdAt: typeof createdAt === 'number' ? createdAt : 0,
    ...(typeof pid === 'number' && { pid }),
    ...Object.fromEntries(texts.map((name) => [name, session[name]])),
  }
}

export function reviveHostEvent(value: unknown): TermHostEvent | undefined {
  const { bindingId, epoch, type, status, pid, seq } = membersOf(value)
  if (typeof bindingId !== 'string' || typeof epoch !== 'string' || !bindingId || !epoch) return undefined
  if (type === 'session') {
    if (!isStatus(status)) return undefined
    return { type, bindingId, epoch, status, ...(typeof pid === 'number' && { pid }) }
  }
  const entry = reviveEntry(value, reviveSeq(seq) ?? 0)
  return entry && { ...entry, bindingId, epoch }
}

function reviveEntry(value: unknown, seq: number): JournalEntry | undefined {
  const { type, data, cols, rows, code, signal } = membersOf(value)
  if (type === 'output' && typeof data === 'string') return { seq, type, data }
  if (type === 'resize' && typeof cols === 'number' && typeof rows === 'number')
    return { seq, type, cols, rows }
  if (type !== 'exit') return undefined
  return {
    seq,
    type,
    ...(typeof code === 'number' && { code }),
    ...(typeof signal === 'number' && { signal }),
  }
}

export const membersOf = (value: unknown): Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}

export type TermMaintenanceAcquirePayload =
  | { readonly acquired: true; readonly evidence: MaintenanceEvidence }
  | MaintenanceRefusal

export interface TermMaintenanceFencePayload {
  readonly acknowledged: true
  readonly evidence: MaintenanceEvidence
  readonly fence: LinuxReleaseFence
}

/** A maintenance request must have exactly the known fields. */
export function isTermMaintenanceRequest(value: unknown): boolean {
  const request = exactRecord(value, 'v', 'id', 'op')
  return typeof request?.id === 'string' && request.id.length >= 1 && request.id.length <= 128
}

export function decodeTermMaintenanceEvidence(value: unknown): MaintenanceEvidence | undefined {
  const evidence = exactRecord(value, 'activeTerminalSessions', 'observationId')
  const count = evidence?.activeTerminalSessions
  const observationId = evidence?.observationId
  if (!Number.isSafeInteger(count) || typeof observationId !== 'string') return undefined
  const activeTerminalSessions = count as number
  if (activeTerminalSessions < 0 || activeTerminalSessions > TERM_MAINTENANCE_MAX_ACTIVE_SESSIONS)
    return undefined
  return /^tm_[0-9a-f]{16}$/.test(observationId)
    ? Object.freeze({ activeTerminalSessions, observationId })
    : undefined
}

const atRest = (value: unknown): MaintenanceEvidence | undefined => {
  const evidence = decodeTermMaintenanceEvidence(value)
  return evidence?.activeTerminalSessions === 0 ? evidence : undefined
}

export function decodeTermMaintenanceAcquirePayload(
  value: unknown,
): TermMaintenanceAcquirePayload | undefined {
  const grant = exactRecord(value, 'acquired', 'evidence')
  if (grant?.acquired === true) {
    const evidence = atRest(grant.evidence)
    return evidence && { acquired: true, evidence }
  }
  const refusal = exactRecord(value, 'acquired', 'evidence', 'reason')
  const evidence = decodeTermMaintenanceEvidence(refusal?.evidence)
  const reason = refusal?.reason
  if (refusal?.acquired !== false || !evidence) return undefined
  if (reason !== 'active_sessions' && reason !== 'maintenance_held' && reason !== 'shutting_down')
    return undefined
  if (reason === 'active_sessions' && evidence.activeTerminalSessions === 0) return undefined
  return { acquired: false, evidence, reason }
}

export function decodeTermMaintenanceFencePayload(value: unknown): TermMaintenanceFencePayload | undefined {
  const payload = exactRecord(value, 'acknowledged', 'evidence', 'fence')
  const evidence = atRest(payload?.evidence)
  const fence = decodeLinuxReleaseFence(payload?.fence)
  if (payload?.acknowledged !== true || !evidence || !fence) return undefined
  return Object.freeze({ acknowledged: true, evidence, fence })
}

export function decodeTermMaintenanceReleasePayload(
  value: unknown,
): { readonly released: boolean } | undefined {
  const released = exactRecord(value, 'released')?.released
  return typeof released === 'boolean' ? Object.freeze({ released }) : undefined
}
