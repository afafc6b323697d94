/*
 * Reads the stored installation id or, where there is none, creates it and records it in two
 * tables within one transaction; a flush follows in both cases.
 */
import { randomUUID } from 'node:crypto'
import { Effect } from 'effect'
import { StateEngine, selectInstallationId } from '../state/index.ts'

/** Gives this installation the identity under which other stations know it: once, and for good. */
export const ensureInstallation = Effect.flatMap(StateEngine, (state) =>
  state
    .transaction('station.ensure-installation', (db) => {
      const known = selectInstallationId(db)
      // From the second call on it ends here, so neither insert runs again.
      if (known !== undefined) return known
      const [id, now] = [randomUUID(), new Date().toISOString()]
      db.run('INSERT INTO station_known_installations (installation_id, registered_at) VALUES (?, ?)', [
        id,
        now,
      ])
      db.run('INSERT INTO station_installation (singleton, installation_id, created_at) VALUES (1, ?, ?)', [
        id,
        now,
      ])
      return id
    })
    .pipe(Effect.tap(state.flush)),
)
