export { STATE_UPDATE_PREFLIGHT_SWITCH } from './receipt.ts'
export { provePreflight } from './state-preflight.ts'
