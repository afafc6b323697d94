export { FleetOverlay } from './fleet-overlay.tsx'
