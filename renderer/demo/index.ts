export { demo$ } from './player.ts'
