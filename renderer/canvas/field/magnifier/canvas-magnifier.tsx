/*
 * Puts the lens's markup inside the field's root element through a portal and hands the elements
 * to one Lens, which from then on moves and paints them without React. The effect makes that Lens
 * once the root exists and disposes of it when the root, the flow instance or the feed changes, or
 * on unmount. Viewport changes merely ask it for a frame, so a pan or zoom under a still pointer
 * is redrawn too.
 */
import { useOnViewportChange, useOptionsStore, useReactFlow } from '@xyflow/react'
import { memo, useEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import type { FlowEdge, FlowNode } from '../../../app/document/flow.ts'
import type { FieldFeed } from '../field-feed.ts'
import css from './canvas-magnifier.module.css'
import { Lens } from './lens.ts'
import { LENS_SIZE } from './lens-view.ts'

/** A round lens that shows the cards around the pointer in a readable size while Alt is held. */
export const CanvasMagnifier = memo(function CanvasMagnifier({ feed }: { feed: FieldFeed }) {
  const rf = useReactFlow<FlowNode, FlowEdge>()
  const root = useOptionsStore((state) => state.domNode)
  const element = useRef<HTMLDivElement>(null)
  const lens = useRef<Lens>(undefined)

  useEffect(() => {
    if (!root || !element.current) return
    // These elements are picked by position: canvas, then readout, and inside the readout the span
    // is skipped. Reordering the markup below would hand the Lens the wrong ones.
    const [canvas, readout] = element.current.children
    const [, subject, status] = readout!.children
    const made = new Lens(root, rf, feed, {
      lens: element.current,
      canvas: canvas as HTMLCanvasElement,
      subject: subject as HTMLElement,
      status: status as HTMLElement,
    })
    lens.current = made
    return () => made.dispose()
  }, [root, rf, feed])
  useOnViewportChange({
    onChange: () => lens.current?.requestRender(),
    onEnd: () => lens.current?.requestRender(),
  })

  if (!root) return null
  return createPortal(
    <div
      ref={element}
      aria-hidden="true"
      className={css.lens}
      style={{ width: LENS_SIZE, height: LENS_SIZE }}
    >
      <canvas style={{ width: LENS_SIZE, height: LENS_SIZE }} />
      <div className={css.readout}>
        <span>field scan · 0.8×</span>
        <strong>open field</strong>
        <small>no node in range</small>
      </div>
    </div>,
    root,
  )
})
