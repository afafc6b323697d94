import type { PaintRequest } from './painter-worker.ts'

let painter: Worker | undefined

/** The one painter of the page. It stays, since WebGL without a graphics card takes a while to begin. */
export function machinePainter(): Worker {
  if (painter) return painter
  painter = new Worker(new URL('./painter-worker.ts', import.meta.url), { type: 'module' })
  const first: PaintRequest = {
    number: 0,
    machines: [{ model: 'command-core', pose: [0, 0, 0], ink: [1, 1, 1, 1], columns: 12, rows: 10 }],
  }
  painter.postMessage(first)
  return painter
}

/** After a failure the next one who asks gets a new one. */
export function dismissPainter(): void {
  painter?.terminate()
  painter = undefined
}
