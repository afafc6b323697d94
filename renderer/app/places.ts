import type { ComponentType } from 'react'
import { CanvasView } from '../canvas/canvas-view.tsx'
import { WorkFocusShell } from '../work/work-focus-shell.tsx'
import { WorkSurfaceDock } from '../work/work-surface-dock.tsx'

/**
 * Where the page's subsystems stand. A new one adds its row here; the root stays as it is. What is not
 * needed at the start comes in with `lazy`.
 */
export const places: {
  /** The node-graph field of the open canvas. */
  readonly field: ComponentType
  /** Over the field, the lowest first: each decides itself when it shows. */
  readonly stage: readonly Place[]
  /** Right of the stage. */
  readonly dock: readonly Place[]
} = {
  field: CanvasView,
  stage: [{ name: 'open work surfaces', Part: WorkFocusShell }],
  dock: [{ name: 'pinned work surfaces', Part: WorkSurfaceDock }],
}

export interface Place {
  /** As the operator knows it. */
  readonly name: string
  readonly Part: ComponentType
}
