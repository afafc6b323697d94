/*
 * Makes a receipt from a delivery and hands it to the work records, with the kind of basis and the
 * current canvas witness. An outdated witness leads to another try.
 */
import { Effect } from 'effect'
import type { DeliveryReceipt } from '../../shared/work/types.ts'
import type { CanvasesService } from '../canvas/index.ts'
import type { IntentFactBasis, WorkRepositoryShape } from '../records/index.ts'
import { againWhenOutdated } from './outdated.ts'

interface Services {
  readonly canvases: Pick<CanvasesService['Service'], 'activeIntentWitness'>
  readonly work: Pick<WorkRepositoryShape, 'acceptDelivery'>
}

/** Notes what was typed into a seat, so that it is never typed again. */
export function noteDelivery(
  { canvases, work }: Services,
  kind: IntentFactBasis['kind'],
  delivery: Omit<DeliveryReceipt, 'acceptedAt'>,
): Promise<unknown> {
  // The time is taken once, so a retry notes the same one.
  const receipt = { ...delivery, acceptedAt: new Date().toISOString() }
  const { sink } = delivery.deliveredItem
  // The witness belongs inside the retried effect: read outside, it would be equally outdated on
  // each try.
  const accept = Effect.flatMap(canvases.activeIntentWitness, (witness) =>
    work.acceptDelivery({ sink, basis: { kind, ...witness }, receipt }),
  )
  return Effect.runPromise(againWhenOutdated(accept))
}
