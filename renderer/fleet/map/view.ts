import { useReactFlow, useReactFlowStoreApi, useViewportStore } from '@xyflow/react'
import type { FitViewOptions, OnMoveStart, Viewport } from '@xyflow/react'
import { useCallback, useEffect, useEffectEvent, useRef, useSyncExternalStore } from 'react'
import type { RefObject } from 'react'
import type { ShownMachine } from '../machines/machine-show.ts'

type Field = RefObject<HTMLElement | null>

/**
 * Keeps all machines in sight until the operator moves the map, also when a panel opens beside it. After that machines
 * that come or go may move others, but the one that he looks at keeps its place on the screen. The function that this
 * answers must be called with each move of the map.
 */
export function useOwnPlace(
  field: Field,
  machines: readonly ShownMachine[],
  everything: FitViewOptions,
  bringIntoSight: (id: string) => void,
): OnMoveStart {
  const { fitView, getViewport, setViewport } = useReactFlow()
  const size = useViewportStore(({ width, height }) => `${width}×${height}`)
  const hasMoved = useRef(false)
  const known = useRef(machines)
  const selectedId = machines.find(({ isSelected }) => isSelected)?.id ?? ''

  const keepPlace = useEffectEvent((before: readonly ShownMachine[]) => {
    const { x, y, zoom } = getViewport()
    const { clientWidth, clientHeight } = field.current!
    const [middleX, middleY] = [(clientWidth / 2 - x) / zoom, (clientHeight / 2 - y) / zoom]
    const distance = (one: ShownMachine) =>
      one.isSelected ? -1 : Math.hypot(one.x + one.width / 2 - middleX, one.y + one.height / 2 - middleY)
    const places = new Map(machines.map((machine) => [machine.id, machine]))
    // The Ruvoded Center at least is always there.
    const [seen] = before.filter(({ id }) => places.has(id)).toSorted((a, b) => distance(a) - distance(b))
    const now = places.get(seen!.id)!
    void setViewport({ x: x + (seen!.x - now.x) * zoom, y: y + (seen!.y - now.y) * zoom, zoom })
  })
  const showAll = useEffectEvent(() => {
    if (!hasMoved.current) void fitView(everything).then(() => bringIntoSight(selectedId))
  })
  useEffect(() => {
    const before = known.current
    known.current = machines
    if (idsOf(before) === idsOf(machines)) return
    if (hasMoved.current) keepPlace(before)
    else showAll()
  }, [machines])
  useEffect(() => showAll(), [size])
  useEffect(() => bringIntoSight(selectedId), [bringIntoSight, selectedId])

  return useCallback((event) => {
    // Without an event the page itself has moved the map.
    if (event) hasMoved.current = true
  }, [])
}

const idsOf = (machines: readonly ShownMachine[]) => machines.map(({ id }) => id).join('\n')

/**
 * Moves the map as little as a machine needs that is behind its edge, or behind the panel that just opened. With no
 * machine to show it goes back, unless somebody else has moved it since.
 */
export function useInSight(field: Field) {
  const { getNode, getViewport, setViewport } = useReactFlow()
  const moved = useRef<{ readonly from: Viewport; readonly to: Viewport }>(undefined)
  return useCallback(
    (id: string) => {
      const now = getViewport()
      const from = moved.current && isSame(now, moved.current.to) ? moved.current.from : now
      const node = getNode(id)
      if (!node) {
        moved.current = undefined
        if (from !== now) void setViewport(from)
        return
      }
      const { clientWidth, clientHeight } = field.current!
      const missing = (start: number, size: number, room: number) =>
        Math.max(0, MARGIN - start) || Math.min(0, room - MARGIN - start - size)
      const dx = missing(now.x + node.position.x * now.zoom, node.width! * now.zoom, clientWidth)
      const dy = missing(now.y + node.position.y * now.zoom, node.height! * now.zoom, clientHeight)
      if (dx === 0 && dy === 0) return
      const to = { x: now.x + dx, y: now.y + dy, zoom: now.zoom }
      moved.current = { from, to }
      void setViewport(to)
    },
    [field, getNode, getViewport, setViewport],
  )
}

const isSame = (a: Viewport, b: Viewport) => Math.hypot(a.x - b.x, a.y - b.y) < 1 && a.zoom === b.zoom

const MARGIN = 24

/** From further away the cards say less, in larger letters: from 0, where all can be read, to 3. */
export function useDistance(): number {
  const { viewportStore } = useReactFlowStoreApi()
  const distance = () => {
    const zoom = viewportStore.getState().transform[2]
    return [0.92, 0.72, 0.5].filter((least) => zoom < least).length
  }
  return useSyncExternalStore(viewportStore.subscribe, distance)
}
