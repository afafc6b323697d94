import { User } from 'lucide-react'
import type { ActorSeatId } from '../../../shared/work/types.ts'
import { usePageState } from '../../app/state.ts'
import css from './claimant.module.css'
import { seatName } from './seats.ts'

/** Who holds a task: the agent as the canvas calls it, and its seat. */
export function Claimant({ seatId }: { seatId: ActorSeatId | undefined }) {
  const name = usePageState((state) => seatName(state, seatId))
  if (seatId === undefined) return <span className={css.nobody}>Unclaimed</span>
  return (
    <span className={css.claimant} data-tooltip={seatId}>
      {name && <span className={css.name}>{name}</span>}
      <span className={css.seat}>{seatId}</span>
    </span>
  )
}

/** The same in the head of an item's panel. */
export function PanelClaimant({ seatId }: { seatId: ActorSeatId | undefined }) {
  return (
    <span className={css.panel}>
      <User aria-hidden="true" />
      <Claimant seatId={seatId} />
    </span>
  )
}

/** Who asks, as the canvas calls the agent. Nothing once its card is gone. */
export function Asker({ seatId }: { seatId: ActorSeatId | undefined }) {
  const name = usePageState((state) => seatName(state, seatId))
  return name && <b className={css.name}>{name}: </b>
}
