import type { ReactNode } from 'react'
import { Chip } from '../../ui/captions.tsx'
import { useOnItsWay } from '../../app/sent-work.ts'

/** Says of an item that its machine has not heard of the last change yet; otherwise what it is in. */
export function OnItsWayChip({ itemId, children }: { itemId: string; children: ReactNode }) {
  const sent = useOnItsWay(itemId)
  if (!sent) return children
  const { machine, when, isNew } = sent
  return (
    <Chip tone="steel" title={`${machine} takes it ${when}.`}>
      {isNew ? 'Waits for' : 'On its way to'} {machine}
    </Chip>
  )
}
