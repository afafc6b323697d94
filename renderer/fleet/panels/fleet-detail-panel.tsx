import type { DiscoveredPeer } from '../../../shared/ipc/records/hosts.ts'
import type { HostProbe } from '../../app/state.ts'
import { IconButton } from '../../ui/button.tsx'
import { activateOnPointerUp } from '../activate.ts'
import type { FleetSelection } from '../selection.ts'

interface FleetDetailPanelProps {
  selection: FleetSelection
  /** Of an enrolled machine that was tested. */
  probe: HostProbe | undefined
  /** Empty while the settings are not read. */
  ccHostId: string
  onClose: () => void
  onClaimPeer: (peer: DiscoveredPeer) => void
}

export function FleetDetailPanel({ selection, onClose }: FleetDetailPanelProps) {
  return (
    <aside aria-label="Fleet node detail">
      {selection.kind}
      <IconButton aria-label="Close fleet detail" title="close detail" {...activateOnPointerUp(onClose)}>
        ×
      </IconButton>
    </aside>
  )
}
