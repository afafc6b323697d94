// What other subsystems may use of this one.
export { LongList } from './long-list.tsx'
export { PartView } from './part-view.tsx'
export { runWorkCanvasMutation } from './work-calls.ts'
