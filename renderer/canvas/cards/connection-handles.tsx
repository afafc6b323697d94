import { Handle } from '@xyflow/react'
import { HANDLE_SIDES } from '../card-contract.ts'
import { POSITIONS } from '../field/handles.ts'
import css from './connection-handles.module.css'

// Made once, so that no card draws its handles again.
const HANDLES = (['source', 'target'] as const).flatMap((type) =>
  HANDLE_SIDES.map((side) => (
    <Handle
      key={`${type} ${side}`}
      id={`${type[0]}-${side}`}
      type={type}
      position={POSITIONS[side]}
      className={css[type]}
      aria-label={`Connect ${type === 'source' ? 'from' : 'to'} ${side}`}
    />
  )),
)

export const ConnectionHandles = () => HANDLES
