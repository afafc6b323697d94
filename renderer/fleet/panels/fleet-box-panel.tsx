import { FocusSurface } from '../../ui/focus-surface.tsx'

interface FleetBoxPanelProps {
  onClose: () => void
  /** The list of hosts may have changed. */
  onFleetChanged: () => Promise<void>
}

export function FleetBoxPanel({ onClose }: FleetBoxPanelProps) {
  return <FocusSurface label="Box CLI" measure="form" height="fit" layer="detail" onClose={onClose} />
}
