/*
 * Shows what is known of a discovered peer and offers one button that hands the enrolment to the
 * owner through onClaim.
 */
import type { DiscoveredPeer } from '../../../shared/ipc/records/hosts.ts'
import { Button } from '../../ui/button.tsx'
import { activateOnPointerUp } from '../activate.ts'
import { DetailNote, DetailSection, Facts } from './detail-parts.tsx'
import type { Fact } from './detail-parts.tsx'

/** A machine on the network that is not enrolled. */
export function GhostDetail({ peer, onClaim }: { peer: DiscoveredPeer; onClaim: () => void }) {
  const { os, online, addresses } = peer
  // Only the first address row carries the caption; the rows below have an empty one and so read
  // as one list. Two addresses give "addresses" and then an empty caption, and a peer without
  // addresses gets no such row.
  const caption = addresses.length > 1 ? 'addresses' : 'address'
  return (
    <>
      <DetailSection title="Identity">
        <Facts
          facts={[
            ['os', os || 'unknown'],
            ['status', online ? 'online' : 'offline'],
            ...addresses.map((address, row): Fact => [row === 0 ? caption : '', address]),
          ]}
        />
        <DetailNote>
          Visible on your network but not yet enrolled. Enrolling only adds it to the fleet — configure and
          deploy it afterward.
        </DetailNote>
      </DetailSection>
      <DetailSection title="Enrollment">
        <Button variant="primary" {...activateOnPointerUp(onClaim)}>
          Enroll this machine
        </Button>
      </DetailSection>
    </>
  )
}
