// What other subsystems may use of this one.
export { runWorkCanvasMutation } from './work-calls.ts'
