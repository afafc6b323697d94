import type { DiscoveredPeer, RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import type { PageState } from '../../app/state.ts'
import type { FleetDitherLevel } from '../catalog.ts'

interface FleetMapProps {
  hosts: readonly RemoteHost[]
  peers: readonly DiscoveredPeer[]
  probes: PageState['fleetProbe']
  ccHostId: string
  /** Empty when nothing is selected. */
  selectedId: string
  onSelect: (id: string) => void
  ditherLevel: FleetDitherLevel
  onDitherLevelChange: (level: FleetDitherLevel) => void
  /** Something lies over the map: it rests. */
  isCovered: boolean
}

export function FleetMap({ hosts, onSelect }: FleetMapProps) {
  return hosts.map(({ id, label }) => (
    <button key={id} type="button" onClick={() => onSelect(`station:${id}`)}>
      {label}
    </button>
  ))
}
