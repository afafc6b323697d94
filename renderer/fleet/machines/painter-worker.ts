import { MachinePainter } from './painter.ts'
import type { PaintedMachine, PaintedRow } from './painter.ts'

// Drawing without a graphics card takes its time, and the page must not wait for it.

export interface PaintRequest {
  readonly number: number
  readonly machines: readonly PaintedMachine[]
  readonly cellSize: number
}

/** Without a painted row nothing can be drawn any more. */
export interface PaintAnswer {
  readonly number?: number
  readonly painted?: PaintedRow
}

let painter: MachinePainter | undefined

addEventListener('message', ({ data: { number, machines, cellSize } }: MessageEvent<PaintRequest>) => {
  try {
    painter ??= new MachinePainter(() => {
      painter = undefined
      answer({})
    })
    const painted = painter.paint(machines, cellSize)
    answer({ number, painted }, [painted.pixels.data.buffer])
  } catch {
    answer({})
  }
})

const answer = (message: PaintAnswer, transfer: Transferable[] = []) => postMessage(message, { transfer })
