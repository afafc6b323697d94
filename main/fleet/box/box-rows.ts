import type { BoxResourceRow, RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import type { StateReader, StateWriter } from '../../state/index.ts'
import { ensureHostRegistryState, restHostState, wakeHostState } from '../../hosts/index.ts'
import type { BoxMachine } from './box-records.ts'

/** Only machines that are written here are ever touched: the account may have others. */
export const selectBoxes = (db: StateReader): readonly BoxResourceRow[] =>
  db.all<BoxRow>(`${SELECT_BOXES} ORDER BY enrolled_at, box_id`).map(boxFromRow)

export function selectBox(db: StateReader, boxId: string): BoxResourceRow | undefined {
  const row = db.get<BoxRow>(`${SELECT_BOXES} WHERE box_id = ?`, [boxId])
  return row && boxFromRow(row)
}

/** The tool has named it, and nothing else is known yet. */
export function enrollCreated(db: StateWriter, boxId: string, now: string): void {
  db.run(
    `INSERT INTO box_resources (box_id, name, machine_state, enrolled_at) VALUES (?, ?, 'provisioning', ?)
     ON CONFLICT (box_id) DO NOTHING`,
    [boxId, boxId, now],
  )
}

/** A machine with another address, or none, is another way: its host goes until the way has been proven again. */
export function updateMachine(db: StateWriter, machine: BoxMachine): void {
  const { id, name, ip, state, createdAt, updatedAt } = machine
  const known = selectBox(db, id)
  if (!known) throw new Error('Box ownership disappeared during update')
  db.run(
    `UPDATE box_resources SET name = ?, machine_ip = ?, machine_state = ?,
       provider_created_at = coalesce(provider_created_at, ?), provider_updated_at = ? WHERE box_id = ?`,
    [name.slice(0, 255) || id, ip, state, createdAt || null, updatedAt || null, id],
  )
  if (known.ip === ip && isReachable(machine)) return
  db.run(
    `UPDATE box_resources SET host_id = NULL, ssh_prepared_at = NULL, ssh_verified_at = NULL WHERE box_id = ?`,
    [id],
  )
  if (known.hostId !== undefined) restHostState(db, known.hostId, id)
}

/** Its provider does not know it any more. As long as it answers, it stays a host all the same. */
export const markUnknown = (db: StateWriter, boxId: string): void =>
  void db.run(`UPDATE box_resources SET machine_state = 'unknown' WHERE box_id = ?`, [boxId])

export function forgetBox(db: StateWriter, boxId: string): void {
  db.run('DELETE FROM box_resources WHERE box_id = ?', [boxId])
  db.run('DELETE FROM host_registry WHERE id = ?', [boxId])
}

export function markSshPrepared(db: StateWriter, boxId: string, now: string): void {
  db.run('UPDATE box_resources SET ssh_prepared_at = ?, ssh_verified_at = NULL WHERE box_id = ?', [
    now,
    boxId,
  ])
}

/** After the way was proven, unless it has changed meanwhile. */
export function enrollVerifiedHost(
  db: StateWriter,
  box: BoxResourceRow,
  host: RemoteHost,
  now: string,
): void {
  if (selectBox(db, box.boxId)?.ip !== box.ip) {
    throw new Error('Box route changed during OpenSSH verification')
  }
  ensureHostRegistryState(db, now)
  wakeHostState(db, host, box.boxId)
  db.run('UPDATE box_resources SET host_id = ?, ssh_verified_at = ? WHERE box_id = ?', [
    host.id,
    now,
    box.boxId,
  ])
}

export const isReachable = ({ state, ip }: Pick<BoxMachine, 'state' | 'ip'>): boolean =>
  ip !== null && ['ready', 'idle', 'running'].includes(state)

interface BoxRow extends Omit<BoxResourceRow, 'hostId' | 'fleetId' | 'sshPreparedAt' | 'sshVerifiedAt'> {
  readonly hostId: string | null
  readonly fleetId: string | null
  readonly sshPreparedAt: string | null
  readonly sshVerifiedAt: string | null
}

const boxFromRow = ({ hostId, fleetId, sshPreparedAt, sshVerifiedAt, ...box }: BoxRow): BoxResourceRow => ({
  ...box,
  ...(hostId !== null && { hostId }),
  ...(fleetId !== null && { fleetId }),
  ...(sshPreparedAt !== null && { sshPreparedAt }),
  ...(sshVerifiedAt !== null && { sshVerifiedAt }),
})

/** One that was set up anew works under another id than its first, with a number. */
const FLEET_ID = `(SELECT target.host_id FROM station_fleet_targets AS target WHERE retired_at IS NULL
    AND (target.host_id = box_resources.host_id OR target.host_id = 'box-' || substr(box_id, 4)
      OR target.host_id GLOB 'box-' || substr(box_id, 4) || '-[0-9]*') LIMIT 1)`
const SELECT_BOXES = `SELECT box_id AS boxId, host_id AS hostId, ${FLEET_ID} AS fleetId, name, machine_ip AS ip, machine_state AS state,
  provider_created_at AS createdAt, provider_updated_at AS updatedAt, enrolled_at AS enrolledAt,
  ssh_prepared_at AS sshPreparedAt, ssh_verified_at AS sshVerifiedAt FROM box_resources`
