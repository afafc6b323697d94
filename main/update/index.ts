export { provePreflight } from './state-preflight.ts'
