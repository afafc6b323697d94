/*
 * Finds the peers whose acknowledgements differ from the last work event recorded for them here,
 * by one query over sequences and cursors.
 */
import type { StateReader } from '../state/index.ts'
import type { InstallationId } from '../../shared/work/types.ts'

/** The Remotes for which there is work that they have not acknowledged. */
export const selectPeersWithUnsentWork = (
  db: StateReader,
  own: InstallationId,
): ReadonlySet<InstallationId> =>
  new Set(
    db.all<{ readonly peer: InstallationId }>(SELECT_PEERS_WITH_UNSENT_WORK, [own]).map(({ peer }) => peer),
  )

/**
 * A peer without a cursor row gives NULL. `IS NOT` counts that as different from `last_seq`, while
 * `<>` would drop the peer.
 */
const SELECT_PEERS_WITH_UNSENT_WORK = `SELECT sent.entity_home AS peer
  FROM work_event_sequences AS sent
  LEFT JOIN station_peer_ack_cursors AS held ON held.peer_installation_id = sent.entity_home
    AND held.event_home = sent.event_home AND held.entity_home = sent.entity_home
  WHERE sent.event_home = ? AND sent.entity_home <> sent.event_home AND sent.last_seq <> '0'
    AND held.through_sequence IS NOT sent.last_seq`
