/** The node-graph field of the open canvas. */
export { Canvas as CanvasView } from './field/canvas.tsx'
