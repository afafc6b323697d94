import { machinePainter } from './machines/painter-door.ts'

export { FleetOverlay } from './fleet-overlay.tsx'

// This module is loaded when the map is about to open.
machinePainter()
