export { readCommandCenterTopology, readProjectedPause, selectProjectionHead } from './active-portfolio.ts'
export type { ProjectionHead } from './active-portfolio.ts'
export { compileActorSeatRegistry, deriveActorSeatId } from './actor-seats.ts'
export type { CanvasDocuments, ProjectedActorSeatRegistry, Topology } from './actor-seats.ts'
export { MainAuthoringRefused, mainAuthoringGate, runMainAuthoring } from './authoring-gate.ts'
export type { MainAuthoringGate } from './authoring-gate.ts'
export { CanvasesLive } from './canvases-live.ts'
export { CanvasesService } from './canvases-service.ts'
export type { CanvasChangeDetail, CanvasChangeListener, LiveDocument } from './canvases-service.ts'
export { pauseStatesOf } from './portfolio-pause.ts'
export { resolveNodeRef } from './resolve-node-ref.ts'
export {
  STATION_API_MAX_PROJECTION_CHARS,
  STATION_PORTFOLIO_MAX_ACTOR_SEATS,
  STATION_PORTFOLIO_MAX_CANVASES,
  StationPortfolioError,
  compileStationPortfolioBody,
  decodeStationPortfolioBody,
  knownPortfolio,
} from './station-portfolio.ts'
export type { StationPortfolio } from './station-portfolio.ts'
