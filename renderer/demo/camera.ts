import { useReactFlow } from '@xyflow/react'
import { useEffect } from 'react'
import type { FlowNode } from '../app/document/flow.ts'
import { animated, frame } from '../canvas/index.ts'
import type { FieldInstance } from '../canvas/index.ts'
import type { Easing, Move } from './scenario.ts'

/** A card that was just added stands in the view a few frames later. */
const MAX_FRAMES = 12

let view: FieldInstance | undefined

/** Lends the field's view to the camera. */
export function DemoCameraBridge() {
  const field = useReactFlow<FlowNode>() as FieldInstance
  useEffect(() => {
    view = field
    return () => {
      if (view === field) view = undefined
    }
  }, [field])
  return null
}

/** Without a field in sight nothing moves. */
export const demoCamera = {
  async fitNodes(
    ids: readonly string[] | undefined,
    duration: number,
    { padding = 0.18, maxZoom = 1.35 }: { readonly padding?: number; readonly maxZoom?: number } = {},
  ): Promise<void> {
    const isShown = (id: string) => view?.getNode(id)?.measured?.width !== undefined
    let frames = 0
    do await nextFrame()
    while (ids && !ids.every(isShown) && ++frames < MAX_FRAMES)
    if (view) await frame(view, { nodes: ids?.map((id) => ({ id })), padding, duration, maxZoom })
  },

  center(x: number, y: number, zoom: number, duration: number): void {
    // The command bar covers the lower end of the field.
    const bar = document.querySelector('[data-field-bar]')?.clientHeight ?? 0
    view?.setCenter(x, y + bar / 2 / zoom, { zoom, duration: animated(duration) }).catch(() => undefined)
  },

  /** Moves cards in the view alone. `done` gets the moves to write them down. */
  tweenNodes(
    moves: readonly Move[],
    duration: number,
    easing: Easing,
    done: (moves: readonly Move[]) => void,
  ): void {
    const field = view
    if (!field || moves.length === 0) return done(moves)
    const paths = moves.map((to) => ({ to, from: field.getNode(to.id)?.position ?? to }))
    const start = performance.now()
    const step = () => {
      const t = duration <= 0 ? 1 : Math.min(1, (performance.now() - start) / duration)
      const k = easing === 'linear' ? t : inOut(t)
      const places = new Map(
        paths.map(({ from, to }) => [
          to.id,
          { x: from.x + (to.x - from.x) * k, y: from.y + (to.y - from.y) * k },
        ]),
      )
      field.setNodes((nodes) =>
        nodes.map((node) => {
          const position = places.get(node.id)
          return position ? { ...node, position } : node
        }),
      )
      if (t < 1) requestAnimationFrame(step)
      else done(moves)
    }
    requestAnimationFrame(step)
  },
}

const inOut = (t: number): number => (t < 0.5 ? 4 * t ** 3 : 1 - (2 - 2 * t) ** 3 / 2)

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))
