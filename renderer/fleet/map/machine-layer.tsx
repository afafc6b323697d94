import { useReactFlowStoreApi } from '@xyflow/react'
import { useEffect, useRef, useState } from 'react'
import { MachineShow } from '../machines/machine-show.ts'
import type { ShownMachine } from '../machines/machine-show.ts'
import css from './fleet-map.module.css'

interface MachineLayerProps {
  machines: readonly ShownMachine[]
  /** Of one cell, in pixels of the page. */
  cellSize: number
  isCovered: boolean
  /** Tells the ids of those that cannot be drawn. Until then all cards show pictures, and for good without WebGL. */
  onDrawn: (missing: ReadonlySet<string> | undefined) => void
}

/** All machines of the map on one sheet above its cards. */
export function MachineLayer({ machines, cellSize, isCovered, onDrawn }: MachineLayerProps) {
  const place = useRef<HTMLDivElement>(null)
  const { viewportStore } = useReactFlowStoreApi()
  const [show] = useState(() => new MachineShow())

  useEffect(() => {
    const close = show.open(place.current!, onDrawn)
    const unsubscribe = viewportStore.subscribe(() => show.redraw())
    return () => {
      unsubscribe()
      close()
    }
  }, [show, viewportStore, onDrawn])
  useEffect(() => show.change({ machines, cellSize, isCovered }), [show, machines, cellSize, isCovered])

  return <div ref={place} aria-hidden="true" className={css.machines} />
}
