import { FocusSurface } from '../../ui/focus-surface.tsx'

interface FleetHostFormProps {
  initialLabel?: string
  initialEndpoint?: string
  onClose: () => void
}

export function FleetHostForm({ onClose }: FleetHostFormProps) {
  return (
    <FocusSurface label="Add remote host" measure="form" height="fit" layer="detail" onClose={onClose} />
  )
}
