export { openFleet, prefetchFleetChunk } from './open-fleet.tsx'
