/*
 * Records which Ruvoded Center this installation is paired with, and then its configuration as a
 * Remote of that center. Pairing has to come first, because configureStation accepts only a
 * configuration that names the stored center. Both steps may be repeated with the same request and
 * then answer with the time first stored. They write in several statements and open no transaction
 * themselves, so it is the caller's transaction that keeps a failure from leaving half of the work
 * behind.
 */
import type { RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import type { InstallationId } from '../../../shared/work/types.ts'
import {
  RemoteHostsError,
  ensureHostRegistryState,
  hermesKeyFor,
  upsertHostState,
} from '../../hosts/index.ts'
import { selectStationConfiguration, writeStationConfiguration } from '../../state/index.ts'
import type {
  RemoteConfiguration,
  StateReader,
  StateWriter,
  StationConfiguration,
} from '../../state/index.ts'
import type { ConfigureRequest, PairRequest, RemoteHostRegistration } from '../protocol/api-records.ts'
import {
  StationConfigurationError,
  StationPairingConflictError,
  StationPairingTopologyError,
} from './failures.ts'

export interface StationPairing {
  readonly commandCenterInstallationId: InstallationId
  readonly stationLabel: string
  readonly appVersion: string
  readonly pairedAt: string
}

export const selectPairing = (db: StateReader): StationPairing | undefined =>
  db.get<StationPairing>(SELECT_PAIRING)

/** A station belongs to one Ruvoded Center for good. Answers since when. */
export function pairStation(db: StateWriter, request: PairRequest, now: string): string {
  const { commandCenterInstallationId: center, stationLabel, appVersion } = request
  // Tested before the pairing is looked up, so a command center is refused whatever else is
  // stored.
  if (selectStationConfiguration(db)?.configuration.role === 'command-center') {
    throw new StationPairingTopologyError({
      reason: 'command-center-configured',
      message: 'a locally selected Ruvoded Center cannot be paired as a Remote',
    })
  }
  const pairing = selectPairing(db)
  if (pairing === undefined) {
    // The center becomes a known installation before the pairing row names it. If it is known
    // already, its first entry stays.
    registerKnownInstallation(db, center, now)
    db.run(INSERT_PAIRING, [center, stationLabel, appVersion, now])
    return now
  }
  if (pairing.commandCenterInstallationId !== center) {
    throw new StationPairingConflictError({
      admittedCommandCenterInstallationId: pairing.commandCenterInstallationId,
      rejectedCommandCenterInstallationId: center,
    })
  }
  // The same center asked again. Nothing is written, so the label, version and time of the first
  // pairing stay: paired at 10:00 and asked again at 12:00, the answer is 10:00.
  return pairing.pairedAt
}

interface Configured {
  readonly configuredAt: string
  /** All hosts that this station knows now. */
  readonly hosts: readonly RemoteHost[]
}

/** Gives a paired station its role. From then on it shows the canvases of its Ruvoded Center, and has none of its own. */
export function configureStation(
  db: StateWriter,
  { configuration, host }: ConfigureRequest,
  now: string,
): Configured {
  // Read before anything is written, since both the checks and the comparison further down need
  // the old configuration.
  const stored = selectStationConfiguration(db)
  assertConfigurable(stored?.configuration, configuration)
  assertPairedWith(selectPairing(db), configuration)
  // Runs only after both checks have passed, but on every accepted call, also when the
  // configuration is unchanged. Table names cannot be bound as parameters, so they are put into
  // the statement from this fixed list.
  for (const table of ['canvas_head', 'canvas_generation_documents', 'canvas_generations']) {
    db.run(`DELETE FROM ${table}`)
  }
  const hosts = registerHost(db, host, now)
  // The host was registered above in either case, so a new label or new capabilities arrive even
  // when the configuration keeps its old time.
  if (stored !== undefined && sameConfiguration(stored.configuration, configuration)) {
    return { configuredAt: stored.configuredAt, hosts }
  }
  // Reached by a first configuration, or by one that changes something other than the role and the
  // host id, which assertConfigurable holds fixed.
  writeStationConfiguration(db, configuration, now)
  return { configuredAt: now, hosts }
}

/**
 * A refusal by the host registry becomes a configuration error with the same message; any other
 * error passes through unchanged. The registry state has to exist before the host is put into it.
 */
function registerHost(db: StateWriter, host: RemoteHostRegistration, now: string): readonly RemoteHost[] {
  try {
    ensureHostRegistryState(db, now)
    return upsertHostState(db, host)
  } catch (error) {
    if (!(error instanceof RemoteHostsError)) throw error
    const { message } = error
    throw new StationConfigurationError({ reason: 'host-registration-mismatch', message })
  }
}

/** The station's own host as it is registered, without what only this station needs to know. */
export function registrationOf(hosts: readonly RemoteHost[], hostId: string): RemoteHostRegistration {
  // The id must be among the hosts; for an unknown one find gives undefined, and taking it apart
  // throws a TypeError.
  const { id, label, capabilities, hermesId } = hosts.find((host) => host.id === hostId)!
  // Spreading false adds nothing, so a host without a hermesId gets no such key, instead of one
  // that holds undefined.
  return { id, label, kind: 'remote', capabilities, ...(hermesId !== undefined && { hermesId }) }
}

/** What a request says about the host has to fit together, whatever is stored. */
export function assertOneHost({ configuration, host }: ConfigureRequest): void {
  // The id "local" is refused even when the configuration names it too.
  const isOne =
    host.id !== 'local' &&
    host.id === configuration.hostId &&
    hermesKeyFor(host) === configuration.agentHostId
  if (isOne) return
  const message = 'Remote configuration identity must match its Ruvoded Center host registration'
  throw new StationConfigurationError({ reason: 'host-registration-mismatch', message })
}

function assertConfigurable(stored: StationConfiguration | undefined, requested: RemoteConfiguration): void {
  if (stored === undefined) return
  // Each entry holds the error reason, the word for the message and the field to compare. The role
  // comes first, so it is the one reported when both differ. A stored host "a" and a requested "b"
  // give host-immutable.
  for (const [reason, what, field] of [
    ['role-immutable', 'role', 'role'],
    ['host-immutable', 'host', 'hostId'],
  ] as const) {
    if (stored[field] === requested[field]) continue
    const message = `installation ${what} "${stored[field]}" is immutable; cannot reconfigure it as "${requested[field]}"`
    throw new StationConfigurationError({ reason, message })
  }
}

function assertPairedWith(
  pairing: StationPairing | undefined,
  { commandCenterInstallationId: requested }: RemoteConfiguration,
): void {
  if (pairing === undefined) {
    const message = 'a Remote configuration requires an admitted Ruvoded Center pairing'
    throw new StationConfigurationError({ reason: 'pairing-required', message })
  }
  const { commandCenterInstallationId: paired } = pairing
  if (paired === requested) return
  const message = `Remote configuration names ${requested}, but pairing admits ${paired}`
  throw new StationConfigurationError({ reason: 'command-center-mismatch', message })
}

/**
 * The role test narrows the stored configuration to the kind that has these fields. A field added
 * to RemoteConfiguration belongs in this list as well, or a change to it alone would not be
 * written.
 */
const sameConfiguration = (stored: StationConfiguration, requested: RemoteConfiguration): boolean =>
  stored.role === 'remote' &&
  (['hostId', 'agentHostId', 'commandCenterInstallationId', 'supervisedPreferred'] as const).every(
    (field) => stored[field] === requested[field],
  )

/** Records and cursors may only name installations that are known. */
export const registerKnownInstallation = (db: StateWriter, id: InstallationId, now: string) =>
  db.run('INSERT INTO station_known_installations VALUES (?, ?) ON CONFLICT DO NOTHING', [id, now])

/**
 * The aliases have to match the fields of StationPairing, because the row is used as it comes,
 * without decoding.
 */
const SELECT_PAIRING = `SELECT command_center_installation_id AS commandCenterInstallationId,
  station_label AS stationLabel, app_version AS appVersion, paired_at AS pairedAt FROM station_pairing`
/**
 * The values go in by position, so their order has to follow the columns. SELECT_PAIRING has no
 * WHERE and counts on a single row, which pairStation keeps by inserting only when it found none.
 */
const INSERT_PAIRING = 'INSERT INTO station_pairing VALUES (1, ?, ?, ?, ?)'
