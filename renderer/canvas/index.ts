// What other subsystems may use of the field.
export { animated, frame } from './field/camera.ts'
export { createRegionFromIds } from './field/context-menus.tsx'
export { CanvasInteractionMap } from './field/interaction-map.tsx'
export type { FieldInstance } from './field/interactions.ts'
export { fieldDragging$, showWhatWaits, viewportBusy$ } from './field/viewport-busy.ts'
