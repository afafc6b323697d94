/*
 * Stores the hosts as rows of host_registry and reads them back as records. The functions work on
 * the reader or writer they are given and open no transaction, so steps that belong together need
 * one around them. Changes to a host's settings go through upsertHostState, which checks the whole
 * future list before writeHost touches a row, and selectHosts checks the stored list again
 * whenever it is read. A rented machine at rest keeps its row under its box id, and SELECT_HOSTS
 * leaves such rows out.
 */
import { DEFAULT_STATION_HOST_ID } from '../../shared/canvas/station-hosts.ts'
import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import type { StateReader, StateWriter } from '../state/index.ts'
import {
  hermesKeyFor,
  CAPABILITIES_IN_STORAGE_ORDER,
  hostHasCapability,
  makeLocalHost,
  RemoteHostsError,
  validateHosts,
} from './host-record.ts'

export const isRegistryBegun = (db: StateReader): boolean =>
  db.get('SELECT 1 FROM host_registry_state') !== undefined

/** The registry begins with this machine alone. */
export function ensureHostRegistryState(db: StateWriter, initializedAt: string): void {
  if (isRegistryBegun(db)) return
  // writeHost would otherwise overwrite a stored row for this machine with defaults, its name and
  // look included.
  if (db.get('SELECT 1 FROM host_registry')) {
    throw new Error('host registry rows exist without initialization metadata')
  }
  // The first row must come from here with a fixed place: on an empty table SELECT_PLACE has no
  // maximum to add to and yields null.
  writeHost(db, makeLocalHost(), 0)
  db.run('INSERT INTO host_registry_state (singleton, version, initialized_at) VALUES (1, 1, ?)', [
    initializedAt,
  ])
}

export function selectHosts(db: StateReader): readonly RemoteHost[] {
  const hosts = db.all<HostRow>(SELECT_HOSTS).map(hostFromRow)
  validateHosts(hosts)
  return hosts
}

/** Answers all hosts as they are stored afterwards. */
export function upsertHostState(db: StateWriter, given: RemoteHost): readonly RemoteHost[] {
  // This machine is rebuilt by makeLocalHost, so the capabilities sent for it do not decide what
  // is stored.
  const host = given.id === DEFAULT_STATION_HOST_ID ? makeLocalHost(given) : given
  const hosts = selectHosts(db)
  // A known host is swapped in at its index, not appended, so that it does not count as a
  // duplicate of its own earlier record.
  const index = hosts.findIndex(({ id }) => id === host.id)
  validateHosts(index === -1 ? [...hosts, host] : hosts.with(index, host))
  // The place is read from the whole table, resting rows included: with places 0, 1 and 2 taken, a
  // new host gets 3.
  const { place } = db.get<{ readonly place: number }>(SELECT_PLACE, [host.id])!
  writeHost(db, host, place)
  return selectHosts(db)
}

export function removeHostState(db: StateWriter, id: string): readonly RemoteHost[] {
  // A rented machine stays owned, and can be prepared again.
  db.run(
    'UPDATE box_resources SET host_id = NULL, ssh_prepared_at = NULL, ssh_verified_at = NULL WHERE host_id = ?',
    [id],
  )
  if (db.run('DELETE FROM host_registry WHERE id = ?', [id]).changes === 0) {
    throw new RemoteHostsError({ code: 'not_found', message: `unknown host: ${id}` })
  }
  return selectHosts(db)
}

/**
 * A rented machine is a host only while it can be reached. Its name, its look and its place are kept under the id that its
 * provider gave it.
 */
export function restHostState(db: StateWriter, id: string, boxId: string): void {
  // A row may already rest under this box id, and moving the host onto the same id would then
  // break its uniqueness.
  db.run('DELETE FROM host_registry WHERE id = ?', [boxId])
  db.run(REST_HOST, [boxId, id])
}

/** Makes a host of a rented machine, which may have been one before. What the operator chose for it stays. */
export function wakeHostState(db: StateWriter, host: RemoteHost, boxId: string): void {
  // The resting row takes the host's id and replaces a row that already has it. This must come
  // before the read below, because under the box id the row is hidden from selectHosts.
  db.run('UPDATE OR REPLACE host_registry SET id = ? WHERE id = ?', [host.id, boxId])
  const before = selectHosts(db).find(({ id }) => id === host.id)
  const { label, appearance } = before ?? host
  upsertHostState(db, { ...host, label, ...(appearance && { appearance }) })
}

/** The machine and its agents keep their names, and a rented machine stays prepared. */
export function renameHostState(db: StateWriter, id: string, newId: string): readonly RemoteHost[] {
  // The box id is read first, since the next update erases the only link to it. The last one
  // restores the link under the new id and leaves the preparation times alone. In between, SQLite
  // evaluates the right-hand sides with the old row: renaming "box" to "nas" stores "box" as the
  // Hermes id unless one was set.
  const rented = db.get<{ readonly boxId: string }>(
    'SELECT box_id AS boxId FROM box_resources WHERE host_id = ?',
    [id],
  )
  db.run('UPDATE box_resources SET host_id = NULL WHERE host_id = ?', [id])
  db.run('UPDATE host_registry SET id = ?, hermes_id = coalesce(hermes_id, id) WHERE id = ?', [newId, id])
  if (rented) db.run('UPDATE box_resources SET host_id = ? WHERE box_id = ?', [newId, rented.boxId])
  return selectHosts(db)
}

interface HostRow {
  readonly id: string
  readonly label: string
  readonly kind: 'local' | 'remote'
  readonly sshEndpoint: string | null
  readonly sshIdentityFile: string | null
  readonly sshHostKeyPolicy: 'system' | 'accept-new' | null
  readonly mask: number | null
  readonly hermesId: string | null
  readonly color: string | null
  readonly glyph: string | null
}

function hostFromRow(row: HostRow): RemoteHost {
  const { id, label, kind, sshEndpoint, sshIdentityFile, sshHostKeyPolicy, mask, hermesId, color, glyph } =
    row
  const shown = {
    label,
    ...(hermesId !== null && { hermesId }),
    ...((color ?? glyph) !== null && {
      appearance: { ...(color !== null && { color }), ...(glyph !== null && { glyph }) },
    }),
  }
  if (kind === 'local') return makeLocalHost(shown)
  // Bit n of the mask stands for entry n of the storage order, so a mask of 5 gives the first and
  // third capabilities. Null columns are left out of the record.
  return {
    id,
    kind,
    capabilities: CAPABILITIES_IN_STORAGE_ORDER.filter((_, bit) => (mask ?? 0) & (1 << bit)),
    ...(sshEndpoint !== null && { sshEndpoint }),
    ...(sshIdentityFile !== null && { sshIdentityFile }),
    ...(sshHostKeyPolicy !== null && { sshHostKeyPolicy }),
    ...shown,
  }
}

function writeHost(db: StateWriter, host: RemoteHost, place: number): void {
  const isRemote = host.kind === 'remote'
  // Stored masks depend on the positions in this list, so reordering it would change what existing
  // rows mean.
  const mask = CAPABILITIES_IN_STORAGE_ORDER.reduce(
    (bits, capability, bit) => bits | (host.capabilities.includes(capability) ? 1 << bit : 0),
    0,
  )
  // The values follow the id and then COLUMNS, in that order. An absent value is written as null,
  // which clears what an earlier version of the host had stored.
  db.run(UPSERT_HOST, [
    host.id,
    host.label,
    host.kind,
    (isRemote && host.sshEndpoint) || null,
    (isRemote && host.sshIdentityFile) || null,
    (isRemote && host.sshHostKeyPolicy) || null,
    isRemote ? mask : null,
    host.hermesId ?? null,
    hostHasCapability(host, 'hermes') ? hermesKeyFor(host) : null,
    host.appearance?.color ?? null,
    host.appearance?.glyph ?? null,
    place,
  ])
}

const SELECT_HOSTS = `SELECT id, label, kind, ssh_endpoint AS sshEndpoint, ssh_identity_file AS sshIdentityFile,
  ssh_host_key_policy AS sshHostKeyPolicy, capability_mask AS mask, hermes_id AS hermesId,
  appearance_color AS color, appearance_glyph AS glyph
  FROM host_registry WHERE id NOT IN (SELECT box_id FROM box_resources) ORDER BY sort_order`

/** Without a way there, and with no name among its agents that another host might want. */
const REST_HOST = `UPDATE host_registry SET id = ?, ssh_endpoint = NULL, ssh_identity_file = NULL,
  ssh_host_key_policy = NULL, capability_mask = 1, effective_hermes_id = NULL WHERE id = ?`

/** A host keeps its place, and a new one comes last. */
const SELECT_PLACE = `SELECT coalesce(
  (SELECT sort_order FROM host_registry WHERE id = ?),
  (SELECT max(sort_order) + 1 FROM host_registry)
) AS place`

const COLUMNS = [
  'label',
  'kind',
  'ssh_endpoint',
  'ssh_identity_file',
  'ssh_host_key_policy',
  'capability_mask',
  'hermes_id',
  'effective_hermes_id',
  'appearance_color',
  'appearance_glyph',
  'sort_order',
]
const UPSERT_HOST = `INSERT INTO host_registry (id, ${COLUMNS.join()}) VALUES (?, ${COLUMNS.map(() => '?').join()})
  ON CONFLICT (id) DO UPDATE SET ${COLUMNS.map((column) => `${column} = excluded.${column}`).join()}`
