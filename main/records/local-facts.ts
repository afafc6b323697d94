import type { InstallationId, WorkItemRef } from '../../shared/work/types.ts'
import type { StateReader, StateWriter } from '../state/index.ts'
import { authorityError } from './failures.ts'
import { materializeFact } from './materialize-fact.ts'
import type { WorkResult } from './record-bodies.ts'
import type { WorkRecordId } from './record-ids.ts'
import { insertRecord } from './record-log.ts'
import { makeFact } from './records.ts'
import type { IntentFactBasis, WorkFact } from './records.ts'

/** Who decides about work here. */
export interface LocalWorkAuthority {
  readonly installationId: InstallationId
  readonly role: 'command-center' | 'remote'
}

export interface LocalFact {
  readonly item: WorkItemRef
  /** The current fact of the item; null for a new item. */
  readonly predecessor: WorkRecordId | null
  readonly body: WorkResult
  /** The canvases on which the change was decided. */
  readonly basis: IntentFactBasis
  /** These canvases are older ones: the newest no longer have the node of the item. */
  readonly isLeftBehind?: boolean
  readonly originAt: string
  readonly receivedAt: string
}

/**
 * Every change that this installation decides by itself becomes a fact here. The rules of the item are the caller's;
 * this one makes sure that the canvases are still those on which the change was decided.
 */
export function commitLocalFact(db: StateWriter, authority: LocalWorkAuthority, input: LocalFact): WorkFact {
  const { item, predecessor, body, basis, isLeftBehind, originAt, receivedAt } = input
  if (!isLeftBehind) assertCurrentIntentBasis(db, authority, item.sink.canvasName, basis)
  const { installationId } = authority
  const fact = makeFact(db, installationId, item, body.operation, predecessor, basis, body, originAt)
  insertRecord(db, fact, receivedAt)
  materializeFact(db, fact, receivedAt)
  return fact
}

export function canonicalLocalWorkAuthority(db: StateReader): LocalWorkAuthority {
  const authority = db.get<LocalWorkAuthority>(SELECT_AUTHORITY)
  if (authority !== undefined) return authority
  throw authorityError(
    'authority-mismatch',
    'local Station installation must be explicitly configured before Work mutation',
  )
}

function assertCurrentIntentBasis(
  db: StateReader,
  { role }: LocalWorkAuthority,
  canvasName: string,
  { kind, generation, contentSha256 }: IntentFactBasis,
): void {
  if (role === 'command-center') {
    if (kind !== 'authorial-intent') {
      const message = 'Ruvoded Center local work requires an authorial intent basis'
      throw authorityError('authority-mismatch', message)
    }
    if (db.get(SELECT_AUTHORIAL_HEAD, [generation, contentSha256, canvasName]) === undefined) {
      const message = 'authorial intent changed before the local Work mutation committed'
      throw authorityError('causal-conflict', message)
    }
  } else {
    if (kind !== 'projected-intent') {
      const message = 'Remote local work requires a projected intent basis'
      throw authorityError('authority-mismatch', message)
    }
    if (db.get(SELECT_PROJECTED_HEAD, [generation, contentSha256]) === undefined) {
      const message = 'projected intent changed before the local Work mutation committed'
      throw authorityError('causal-conflict', message)
    }
  }
}

const SELECT_AUTHORITY = `SELECT installation_id AS installationId, role
  FROM station_installation JOIN station_configuration USING (singleton) WHERE singleton = 1`
const SELECT_AUTHORIAL_HEAD = `SELECT 1 FROM canvas_head
  JOIN canvas_generations AS generation USING (generation)
  JOIN canvas_generation_documents AS document USING (generation)
  WHERE singleton = 1 AND generation = ? AND intent_sha256 = ? AND name = ?`
const SELECT_PROJECTED_HEAD = `SELECT 1 FROM station_projection_head
  JOIN station_projection_versions USING (generation, content_sha256)
  WHERE singleton = 1 AND generation = ? AND content_sha256 = ?`
