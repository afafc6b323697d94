/*
 * Fills a terminal's place in the dock with its surface, or with a short line when its node is not
 * among the open terminals.
 */
import { useState } from 'react'
import { parseTerminalSurfaceId } from '../../app/dock.ts'
import type { SurfaceBodyProps } from '../../app/subsystem.ts'
import css from '../workbench.module.css'
import { TerminalPlace } from './view/terminal-place.tsx'
import { TerminalSurface } from './terminal-surface.tsx'
import { terminal$ } from './terminals.ts'

export function TerminalSlot(props: SurfaceBodyProps) {
  const nodeId = parseTerminalSurfaceId(props.surface.id) ?? ''
  // Read once on mounting: later changes of the store do not replace the node.
  const [node] = useState(() => terminal$.getState().openByNodeId[nodeId])
  return (
    <TerminalPlace {...props}>
      {node ? <TerminalSurface node={node} /> : <p className={css.unbound}>terminal · unbound</p>}
    </TerminalPlace>
  )
}
