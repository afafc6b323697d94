import { taskBrief } from '../../../shared/work/item-text.ts'
import type { EntityBodyProps } from '../../cards/card-contract.ts'
import { stateHue } from '../items/lanes.ts'
import { SinkCard } from '../items/sink-card.tsx'
import { isPending, WHAT_COMES } from './request-states.ts'

export function RequestsCard({ node }: EntityBodyProps) {
  const requests = node.devev?.requests?.items ?? []
  const pending = requests.filter(isPending).length
  return (
    <SinkCard
      caption="requests"
      captionTip={WHAT_COMES}
      glance={`${pending} pending`}
      needsYou={pending > 0}
      rows={requests.map((request) => ({
        id: request.id,
        text: taskBrief(request),
        hue: stateHue(request.state),
      }))}
    />
  )
}
