import { NodeToolbar, useInternalNode, useNodeId, useViewport, useViewportStore } from '@xyflow/react'
import { useEffect, useState } from 'react'
import type { ReactNode } from 'react'
import { focusCardOnceLost } from '../../app/selection.ts'
import { ToolbarPill } from '../../ui/toolbar-pill.tsx'
import { boxOf } from '../field/handles.ts'

const GAP = 8
const HEIGHT = 32
/** Above and below the bar at the lower end of the field. */
const BAR_MARGINS = 24
/** More than any toolbar has. */
const WIDTH = 240
/** No notice at the top of the field reaches further down. */
const NOTICES = 100

const DOUBLE_CLICK_MS = 500

/** What can be done with the selected card. It stands above the card, or where there is room. */
export function CardToolbar({ children }: { children: ReactNode }) {
  const node = useInternalNode(useNodeId()!)!
  const box = boxOf(node)
  const { x, y, zoom } = useViewport()
  const fieldWidth = useViewportStore(({ width }) => width)
  const fieldHeight = useViewportStore(({ height }) => height)
  const wasSeen = useLater(DOUBLE_CLICK_MS)

  const left = box.x * zoom + x
  const right = left + box.width * zoom
  const top = box.y * zoom + y
  const bottom = top + box.height * zoom
  const above = top - GAP - HEIGHT
  const isAbove = above >= 0 && !isUnderNotice((left + right - fieldWidth) / 2, above)
  const lowest = `${fieldHeight - BAR_MARGINS - HEIGHT}px - var(--command-bar)`
  const down = isAbove ? `${above}px` : `min(${bottom + GAP}px, ${lowest})`
  // It leaves the field together with its card.
  const [first, last] = [Math.min(GAP, right), Math.max(fieldWidth - GAP, left)]
  const across = `clamp(${first}px, ${(left + right) / 2}px - 50%, ${last}px - 100%)`
  return (
    <NodeToolbar
      style={{
        transform: `translate(${across}, ${down})`,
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

/** What is said at the top of the field would hide it. To measure the page takes time, so it is done only up there. */
function isUnderNotice(fromMiddle: number, down: number): boolean {
  if (down > NOTICES) return false
  const notices = Array.from(document.querySelectorAll<HTMLElement>('[data-field-notice]'))
  return notices.some(
    ({ offsetTop, offsetWidth, offsetHeight }) =>
      down < offsetTop + offsetHeight && Math.abs(fromMiddle) < (offsetWidth + WIDTH) / 2,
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
