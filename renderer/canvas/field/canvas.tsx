import { ReactFlowProvider, useConnection } from '@xyflow/react'
import type { ReactNode } from 'react'
import { useStore } from 'zustand'
import { impactModeActive$ } from '../../app/state.ts'
import { classNames } from '../../ui/class-names.ts'
import { CanvasGraph } from './canvas-graph.tsx'
import css from './canvas-graph.module.css'
import { viewportBusy$ } from './viewport-busy.ts'

export function Canvas() {
  return (
    <ReactFlowProvider>
      <FieldMarkers>
        <CanvasGraph />
      </FieldMarkers>
    </ReactFlowProvider>
  )
}

/** Marks what the field is doing. Only the class changes: nothing inside is drawn again. */
function FieldMarkers({ children }: { children: ReactNode }) {
  const isConnecting = useConnection(({ inProgress }) => inProgress)
  const impactMode = useStore(impactModeActive$)
  const isBusy = useStore(viewportBusy$)
  return (
    <div
      className={classNames(
        css.field,
        isConnecting && 'is-connecting',
        impactMode && 'impact-mode',
        isBusy && 'is-viewport-busy',
      )}
    >
      {children}
    </div>
  )
}
