import { Effect } from 'effect'
import type { DeliveryReceipt } from '../../shared/work/types.ts'
import type { CanvasesService } from '../canvas/index.ts'
import { WorkAuthorityError } from '../records/index.ts'
import type { IntentFactBasis, WorkRepositoryShape } from '../records/index.ts'

const MAX_TRIES = 8

interface Services {
  readonly canvases: Pick<CanvasesService['Service'], 'activeIntentWitness'>
  readonly work: Pick<WorkRepositoryShape, 'acceptDelivery'>
}

/**
 * Notes what was typed into a seat, so that it is never typed again. A receipt names the canvases that it stands on, and
 * they may be saved in between.
 */
export function noteDelivery(
  { canvases, work }: Services,
  kind: IntentFactBasis['kind'],
  delivery: Omit<DeliveryReceipt, 'acceptedAt'>,
): Promise<unknown> {
  const receipt = { ...delivery, acceptedAt: new Date().toISOString() }
  const { sink } = delivery.deliveredItem
  const accept = Effect.flatMap(canvases.activeIntentWitness, (witness) =>
    work.acceptDelivery({ sink, basis: { kind, ...witness }, receipt }),
  )
  return Effect.runPromise(Effect.retry(accept, { times: MAX_TRIES - 1, while: isOutdated }))
}

const isOutdated = (error: unknown): boolean =>
  error instanceof WorkAuthorityError && error.reason === 'causal-conflict'
