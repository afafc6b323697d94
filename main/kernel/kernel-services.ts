/*
 * Gathers the types of the services that the kernel is built from, so that they are passed to it
 * as one object. Where Pick is used, the kernel sees no more than the named methods of a larger
 * service.
 */
import type { CanvasesService } from '../canvas/index.ts'
import type { StateEngine } from '../state/index.ts'
import type { LivePeerRegistry } from '../station/index.ts'
import type { WorkRepository } from '../records/index.ts'
import type { WorkService } from '../work/index.ts'
import type { KernelStateRepository } from './kernel-state.ts'
import type { PausePlane } from './pause-plane.ts'
import type { KernelSeats } from './seats.ts'
import type { SnapshotsService } from './snapshots-service.ts'
import type { SchedulerRepository } from './timer-storage.ts'

/** What the kernel and its parts are made of. */
export interface KernelServices {
  readonly canvases: CanvasesService['Service']
  readonly snapshots: SnapshotsService['Service']
  readonly kernelState: KernelStateRepository['Service']
  readonly pause: PausePlane['Service']
  readonly scheduler: SchedulerRepository['Service']
  readonly state: StateEngine['Service']
  /**
   * A method that the kernel is to call anew has to be added here first.
   */
  readonly work: Pick<WorkService['Service'], 'workTaskClaim' | 'workTaskTransition'>
  readonly repository: Pick<
    WorkRepository['Service'],
    | 'decidedItems'
    | 'pendingClaims'
    | 'tasksInWork'
    | 'cancelLeftBehind'
    | 'deliveriesTo'
    | 'acceptDelivery'
    | 'itemHome'
  >
  readonly seats: KernelSeats['Service']
  /**
   * Five methods are enough, so the benchmark and the tests pass a plain object.
   */
  readonly remotes: Pick<LivePeerRegistry, 'isLive' | 'isUnusable' | 'plays' | 'undecided' | 'onActivated'>
}
