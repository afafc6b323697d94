export { isolateDemo } from './isolation.ts'
