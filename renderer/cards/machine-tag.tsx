import { Unplug } from 'lucide-react'
import type { CanvasNode } from '../../shared/canvas/types.ts'
import { usePlace } from '../app/machines.ts'
import css from './machine-tag.module.css'

/** On which machine a node is at work, once there are several. */
export function MachineTag({ node }: { node: CanvasNode }) {
  const place = usePlace(node)
  if (!place) return null
  const { machine, isHere, trouble, why = `runs on ${machine}` } = place
  return (
    <span className={css.tag} data-here={isHere || undefined} data-away={trouble && ''} data-tooltip={why}>
      {trouble && <Unplug aria-hidden="true" />}
      <span>{machine}</span>
      {trouble && <b>{trouble}</b>}
    </span>
  )
}
