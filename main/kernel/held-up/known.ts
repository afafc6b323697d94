import type { LivePeerRegistry } from '../../station/index.ts'
import type { Factory } from '../factory.ts'
import type { KernelSeats } from '../seats.ts'
import type { Outages } from '../outages.ts'

/** What a reason may look at. */
export interface Known {
  readonly factory: Factory
  readonly seats: Pick<KernelSeats['Service'], 'stateOf' | 'reasonOf' | 'troubleOf'>
  readonly outages: Pick<Outages, 'of'>
  readonly remotes: Pick<LivePeerRegistry, 'isLive' | 'isUnusable' | 'plays' | 'undecided'>
  /** Canvases that could not be read. */
  readonly unread: ReadonlySet<string>
}
