/*
 * Draws a plain card and a plain region from the node data that the editor passes in. The card has
 * connection handles and shows whether it is blocked; the region has only its title and takes no
 * edges.
 */
import { Handle } from '@xyflow/react'
import { nodeTitle, nodeTypeLabel } from '../../app/canvas/node-text.ts'
import { Eyebrow } from '../../ui/captions.tsx'
import { HANDLE_SIDES } from '../card-contract.ts'
import type { CardProps } from '../card-contract.ts'
import { POSITIONS } from './handles.ts'
import css from './plain-card.module.css'

/** Kind, name and state, for what has no card of its own. */
export function PlainCard({ data: { node, blocked }, selected }: CardProps) {
  // Every side gets a source and a target handle. The id joins the first letter of the type to the
  // side, as in "s-" and "t-", so that the two on one side stay distinct.
  return (
    <div className={css.card} data-selected={selected} data-blocked={blocked}>
      {(['source', 'target'] as const).flatMap((type) =>
        HANDLE_SIDES.map((side) => (
          <Handle
            key={type + side}
            id={`${type[0]}-${side}`}
            type={type}
            position={POSITIONS[side]}
            className={css[type]}
            aria-label={`Connect ${type === 'source' ? 'from' : 'to'} ${side}`}
          />
        )),
      )}
      <Eyebrow>{nodeTypeLabel(node)}</Eyebrow>
      <strong>{nodeTitle(node)}</strong>
      {blocked && <small>blocked</small>}
    </div>
  )
}

export function PlainRegion({ data: { node }, selected }: CardProps) {
  return (
    <div className={css.region} data-selected={selected}>
      <Eyebrow tone="cyan">{nodeTitle(node)}</Eyebrow>
    </div>
  )
}
