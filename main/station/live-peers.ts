import { Context, Data, Effect } from 'effect'
import type { InstallationId } from '../../shared/work/types.ts'

export class StationLivePeerUnavailable extends Data.TaggedError('StationLivePeerUnavailable')<{
  readonly hostId: string
  readonly installationId: InstallationId
  readonly message: string
}> {}

/** Says which Remote was connected when somebody asked. */
export interface StationLivePeer {
  readonly hostId: string
  readonly installationId: InstallationId
}

export interface LivePeers {
  readonly require: (
    hostId: string,
    installationId: InstallationId,
  ) => Effect.Effect<StationLivePeer, StationLivePeerUnavailable>
  /** Runs the operation only while the Remote is connected, and keeps the connection until it has ended. */
  readonly withSession: <A, E>(
    witness: StationLivePeer,
    operation: Effect.Effect<A, E>,
  ) => Effect.Effect<A, E | StationLivePeerUnavailable>
}

const notConnected = ({ hostId, installationId }: StationLivePeer) =>
  Effect.fail(
    new StationLivePeerUnavailable({
      hostId,
      installationId,
      message: 'Remote Station does not have a live session',
    }),
  )

/** The Remotes that are connected now. Unless somebody connects stations there are none. */
export const StationLivePeerRegistry = Context.Reference<LivePeers>('@orlend/StationLivePeerRegistry', {
  defaultValue: () => ({
    require: (hostId, installationId) => notConnected({ hostId, installationId }),
    withSession: notConnected,
  }),
})
