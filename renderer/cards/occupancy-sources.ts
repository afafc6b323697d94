import { Context } from 'effect'
import type { OccupancyClue } from './occupancy.ts'

/** Who sits behind the nodes of a canvas. */
export interface ActivityFeed {
  /** Nothing for a node of which it does not know. */
  readonly clueFor: (nodeId: string) => OccupancyClue | undefined
}

export const nullActivityFeed: ActivityFeed = { clueFor: () => undefined }

/** No caller yet: for a part of the page that is given its feed, in place of asking chats and terminals itself. */
export const ActivityFeed = Context.Reference<ActivityFeed>('@orlend/ActivityFeed', {
  defaultValue: () => nullActivityFeed,
})

export interface HostLiveness {
  readonly isReachable: (host: string) => boolean
}

/** What is not known to be away counts as there. */
export const nullHostLiveness: HostLiveness = { isReachable: () => true }

/** No caller yet: for cards that look different while the machine of their agent is away. */
export const HostLiveness = Context.Reference<HostLiveness>('@orlend/HostLiveness', {
  defaultValue: () => nullHostLiveness,
})
