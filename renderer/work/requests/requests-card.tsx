/*
 * Draws the small card of a requests node: how many questions are open, and a row for each
 * request. It only reads the node; answers are given elsewhere.
 */
import { taskBrief } from '../../../shared/work/item-text.ts'
import type { EntityBodyProps } from '../../cards/card-contract.ts'
import { Asker } from '../items/claimant.tsx'
import { stateHue } from '../items/lanes.ts'
import { useUnanswered } from '../../app/sent-work.ts'
import { SinkCard } from '../items/sink-card.tsx'
import { isPending, WHAT_COMES } from './request-states.ts'

export function RequestsCard({ node }: EntityBodyProps) {
  const requests = node.devev?.requests?.items ?? []
  const pending = requests.filter(isPending)
  // Feeds the count and the call for attention only. The rows still list every pending request.
  const unanswered = useUnanswered(pending).length
  // The exact complement of `pending`, so no request is lost or doubled. Completed A, pending B,
  // rejected C become the rows B, A, C.
  const settled = requests.filter((request) => !isPending(request))
  return (
    <SinkCard
      node={node}
      caption="requests"
      captionTip={WHAT_COMES}
      glance={`${unanswered} pending`}
      needsYou={unanswered > 0}
      // Open questions come first: there is room for a few rows only.
      rows={[...pending, ...settled].map((request) => ({
        id: request.id,
        from: isPending(request) && <Asker seatId={request.claimedBy} />,
        text: taskBrief(request),
        hue: stateHue(request.state),
      }))}
      hint={requests.length === 0 ? 'connected agents ask you here' : undefined}
    />
  )
}
