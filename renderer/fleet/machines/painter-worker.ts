import { messageOf } from '../../../shared/message-of.ts'
import type { FleetMachineModel } from '../catalog.ts'
import { FLEET_MACHINE_ASSETS } from './files.ts'
import { loadFleetGltf } from './gltf.ts'
import { MachinePainter } from './painter.ts'
import type { PaintedMachine } from './painter.ts'

// Drawing without a graphics card takes its time, and the page must not wait for it.

export interface PaintRequest {
  readonly number: number
  readonly machines: readonly (Omit<PaintedMachine, 'machine'> & { readonly model: FleetMachineModel })[]
}

/** In place of a picture stands why a model cannot be read. Without pictures nothing can be drawn any more. */
export interface PaintAnswer {
  readonly number?: number
  readonly pictures?: readonly (ImageData | Error)[]
}

let painter: MachinePainter | undefined

addEventListener('message', async ({ data: { number, machines } }: MessageEvent<PaintRequest>) => {
  const models = await Promise.all(
    machines.map(({ model }) =>
      loadFleetGltf(FLEET_MACHINE_ASSETS[model]).catch((cause) => new Error(messageOf(cause))),
    ),
  )
  try {
    painter ??= new MachinePainter(() => {
      painter = undefined
      answer({})
    })
    const painted = painter.paint(
      machines.flatMap((one, i) => {
        const machine = models[i]!
        return machine instanceof Error ? [] : [{ ...one, machine }]
      }),
    )
    const pictures = models.map((model) => (model instanceof Error ? model : painted.shift()!))
    answer({ number, pictures })
  } catch {
    answer({})
  }
})

const answer = (message: PaintAnswer) =>
  postMessage(message, {
    transfer: message.pictures?.flatMap((one) => (one instanceof Error ? [] : [one.data.buffer])) ?? [],
  })
