import { ReactFlowProvider, useConnection } from '@xyflow/react'
import { useEffect, useRef } from 'react'
import type { ReactNode } from 'react'
import { useStore } from 'zustand'
import { impactModeActive$ } from '../../app/state.ts'
import { classNames } from '../../ui/class-names.ts'
import { CanvasGraph } from './canvas-graph.tsx'
import css from './canvas-graph.module.css'
import { keepTabInSight } from './tab-in-sight.ts'
import { fieldDragging$, viewportBusy$ } from './viewport-busy.ts'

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
export function FieldMarkers({ children }: { children: ReactNode }) {
  const isConnecting = useConnection(({ inProgress }) => inProgress)
  const impactMode = useStore(impactModeActive$)
  const isDragging = useStore(fieldDragging$)
  const isBusy = useStore(viewportBusy$)
  const field = useRef<HTMLDivElement>(null)
  const isMoving = isBusy || isDragging
  useEffect(() => keepTabInSight(field.current!), [])
  useEffect(() => (isMoving ? restAnimations(field.current!) : undefined), [isMoving])
  return (
    <div
      ref={field}
      className={classNames(
        css.field,
        isConnecting && 'is-connecting',
        impactMode && 'impact-mode',
        isDragging && 'is-dragging',
        isBusy && 'is-viewport-busy',
      )}
    >
      {children}
    </div>
  )
}

/**
 * What moves on its own rests while the operator moves something. A style rule for it would hold up the first
 * frame of every gesture, because it concerns each element of the field.
 */
function restAnimations(field: Element): () => void {
  // What fades out, as the lens does, would be left standing half seen.
  const running = field
    .getAnimations({ subtree: true })
    .filter((animation) => animation instanceof CSSAnimation && animation.playState === 'running')
  for (const animation of running) animation.pause()
  return () => {
    // What was taken away meanwhile must not start anew.
    for (const animation of running) if (animation.playState === 'paused') animation.play()
  }
}
