/*
 * Shows in two chips where a node runs and which host it is assigned to, both read from one
 * resolved placement.
 */
import { placementLabel, resolveNodePlacement } from '../../../shared/canvas/placement.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { Chip } from '../../ui/captions.tsx'
import css from './form.module.css'

/** Where a node runs. */
export function NodePlacementSection({ node }: { node: CanvasNode }) {
  const placement = resolveNodePlacement(node)
  const label = placementLabel(placement)
  // The runtime tag decides both the colour and the words in the tooltip. Any tag other than 'Cc'
  // counts as a remote machine, so a new runtime would be described that way until it is handled
  // here.
  const isCenter = placement.runtime._tag === 'Cc'
  const machine = isCenter ? 'command center' : 'remote machine'
  return (
    <ul
      aria-label="Node placement"
      data-tooltip={`${machine} · host ${placement.assignment}`}
      className={css.chips}
    >
      <li>
        <Chip tone={isCenter ? 'amber' : 'cyan'} title={`placement: ${label}`}>
          {label}
        </Chip>
      </li>
      <li>
        <Chip tone="steel" title={`assignment: ${placement.assignment}`}>
          {placement.assignment}
        </Chip>
      </li>
    </ul>
  )
}
