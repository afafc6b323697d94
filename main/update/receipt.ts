import { installationId } from '../../shared/work/decoders.ts'
import {
  exactly,
  finite,
  matching,
  oneOf,
  optional,
  record,
  sha256,
} from '../../shared/work/strict-decoder.ts'

export const STATE_UPDATE_PREFLIGHT_SWITCH = '--orlend-state-preflight'
export const STATE_UPDATE_PREFLIGHT_PROTOCOL = 'orlend-state-update-preflight/v1'

/** What a version has read of a copy of the state. It goes from a new version to the one that would install it. */
export interface StateUpdatePreflightReceipt {
  readonly protocol: typeof STATE_UPDATE_PREFLIGHT_PROTOCOL
  readonly candidateId: string
  readonly source: 'fresh' | 'installed'
  readonly sourceSchemaVersion: number
  readonly targetSchemaVersion: number
  readonly targetSchemaSha256: string
  /** The copy that stays, in the folder of the backups. */
  readonly backupFile?: string
  readonly installationId: string
  readonly role: 'unenrolled' | 'command-center' | 'remote'
  readonly canvasCount: number
  readonly actorSeatCount: number
  readonly workSnapshotCount: number
  readonly pendingCommandCount: number
  readonly armedRegionCount: number
  readonly schedulerCursorCount: number
  readonly activeIntent?: { readonly generation: string; readonly contentSha256: string }
  readonly ready: true
}

export const stateUpdatePreflightReceipt = record<StateUpdatePreflightReceipt>({
  protocol: oneOf(STATE_UPDATE_PREFLIGHT_PROTOCOL),
  candidateId: matching(/^[0-9a-f-]{36}$/, 'a UUID'),
  source: oneOf('fresh', 'installed'),
  sourceSchemaVersion: finite,
  targetSchemaVersion: finite,
  targetSchemaSha256: sha256,
  backupFile: optional(matching(/^orlend-backup-[0-9a-f-]{36}\.db$/, 'the name of a backup')),
  installationId,
  role: oneOf('unenrolled', 'command-center', 'remote'),
  canvasCount: finite,
  actorSeatCount: finite,
  workSnapshotCount: finite,
  pendingCommandCount: finite,
  armedRegionCount: finite,
  schedulerCursorCount: finite,
  activeIntent: optional(
    record<NonNullable<StateUpdatePreflightReceipt['activeIntent']>>({
      generation: matching(/^(?:0|[1-9]\d*)$/, 'a whole number'),
      contentSha256: sha256,
    }),
  ),
  ready: exactly(true),
})
