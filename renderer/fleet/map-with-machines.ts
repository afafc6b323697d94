import { machinePainter } from './machines/painter-door.ts'

export { FleetOverlay } from './fleet-overlay.tsx'

// Whoever loads this is about to open the map.
machinePainter()
