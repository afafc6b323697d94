import { NodeToolbar, useInternalNode, useNodeId, useViewport, useViewportStore } from '@xyflow/react'
import { useEffect, useState } from 'react'
import type { ReactNode } from 'react'
import { focusCardOnceLost } from '../../app/selection.ts'
import { ToolbarPill } from '../../ui/toolbar-pill.tsx'
import { freePart } from '../field/camera.ts'
import { boxOf } from '../field/handles.ts'

const GAP = 8
const HEIGHT = 32

const DOUBLE_CLICK_MS = 500

/** What can be done with the selected card. It stands above the card, or where there is room. */
export function CardToolbar({ children }: { children: ReactNode }) {
  const node = useInternalNode(useNodeId()!)!
  const box = boxOf(node)
  const { x, y, zoom } = useViewport()
  const fieldWidth = useViewportStore(({ width }) => width)
  const wasSeen = useLater(DOUBLE_CLICK_MS)

  const left = box.x * zoom + x
  const right = left + box.width * zoom
  const top = box.y * zoom + y
  const bottom = top + box.height * zoom
  const isAbove = top >= GAP + HEIGHT
  const place = isAbove ? top - GAP - HEIGHT : Math.min(bottom + GAP, freePart().height - HEIGHT)
  // It leaves the field together with its card.
  const [first, last] = [Math.min(GAP, right), Math.max(fieldWidth - GAP, left)]
  const across = `clamp(${first}px, ${(left + right) / 2}px - 50%, ${last}px - 100%)`
  return (
    <NodeToolbar
      style={{
        transform: `translate(${across}, ${place}px)`,
        // On the card it would catch the second press of a double click.
        pointerEvents: isAbove || wasSeen ? undefined : 'none',
      }}
      onPointerDown={(event) => event.stopPropagation()}
      // It goes with the selection.
      onKeyDown={({ key }) => key === 'Escape' && focusCardOnceLost(node.id)}
    >
      <ToolbarPill>{children}</ToolbarPill>
    </NodeToolbar>
  )
}

function useLater(ms: number): boolean {
  const [isLater, setLater] = useState(false)
  useEffect(() => {
    const timer = setTimeout(setLater, ms, true)
    return () => clearTimeout(timer)
  }, [ms])
  return isLater
}
