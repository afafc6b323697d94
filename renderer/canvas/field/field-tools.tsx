import { useReactFlow } from '@xyflow/react'
import type { Viewport } from '@xyflow/react'
import { Plus } from 'lucide-react'
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { findInnermostGroup } from '../../../shared/canvas/region-defaults.ts'
import { isGroup } from '../../../shared/canvas/regions.ts'
import type { CanvasDoc, CanvasNode } from '../../../shared/canvas/types.ts'
import { nodeById } from '../../app/document/edit.ts'
import { REGION } from '../../app/document/factories.ts'
import type { FlowEdge, FlowNode } from '../../app/document/flow.ts'
import { findOpenPosition, findRoomIn, overlaps } from '../../app/document/placement.ts'
import type { Point, Size } from '../../app/document/placement.ts'
import { sameValue } from '../../app/document/values.ts'
import { state$ } from '../../app/state.ts'
import { Button } from '../../ui/button.tsx'
import { PALETTE_SURFACE } from '../../cards/card-contract.ts'
import { makeAddActions } from './add-actions.ts'
import { AddMenu } from './add-menu.tsx'
import { frame } from './camera.ts'
import type { FieldInstance } from './interactions.ts'
import { pageSize, placeAbove, stationBarBottom, useMenuDismiss } from './menu-place.ts'
import type { MenuPlace } from './menu-place.ts'
import css from './menus.module.css'

export function CanvasFieldTools() {
  const rf = useReactFlow<FlowNode, FlowEdge>()
  const [button, setButton] = useState<HTMLButtonElement | null>(null)
  const [isOpen, setOpen] = useState(false)
  // What opens next, as the terminal wizard does, gives the focus back to where it was.
  const close = useCallback(() => {
    setOpen(false)
    button?.focus()
  }, [button])
  useMenuDismiss(isOpen, close)
  const middle = useGatheringPoint(rf)
  const actions = useMemo(() => makeAddActions((size) => nextPosition(size, middle), close), [middle, close])

  return (
    <div role="group" aria-label="Canvas field tools" className={css.tools}>
      <Button
        ref={setButton}
        // Closed, it is no part of a palette: a press on it ends whatever menu is open elsewhere.
        {...(isOpen && PALETTE_SURFACE)}
        aria-label="Add canvas item"
        aria-haspopup="true"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <Plus size={12} aria-hidden="true" /> add item
      </Button>
      <Button
        aria-label="Fit all nodes"
        title="fit all nodes"
        onClick={() => frame(rf, { padding: 0.18, duration: 320, maxZoom: 1.35 })}
      >
        fit all
      </Button>
      {isOpen && button && <DockedPalette trigger={button} actions={actions} />}
    </div>
  )
}

/**
 * Where new cards gather: at the middle of the window, until the operator moves the view. It follows the cards by
 * itself, and they would run off if they followed it.
 */
function useGatheringPoint(rf: FieldInstance): () => Point {
  const last = useRef<{ readonly point: Point; readonly view: Viewport }>(undefined)
  useEffect(
    () =>
      state$.subscribe((now, before) => {
        const hasFollowed = before.addedNodeId && !now.addedNodeId
        if (hasFollowed && last.current) last.current = { ...last.current, view: rf.getViewport() }
      }),
    [rf],
  )
  return useCallback(() => {
    const view = rf.getViewport()
    if (last.current && sameValue(last.current.view, view)) return last.current.point
    const { width, height } = pageSize()
    const point = rf.screenToFlowPosition({ x: width / 2, y: height / 2 })
    last.current = { point, view }
    return point
  }, [rf])
}

function DockedPalette({ trigger, ...menu }: { trigger: HTMLElement } & Parameters<typeof AddMenu>[0]) {
  const measure = () => placeAbove(trigger.getBoundingClientRect(), pageSize(), stationBarBottom())
  const [place, setPlace] = useState<MenuPlace>(measure)
  useEffect(() => {
    const onResize = () => setPlace(measure())
    window.addEventListener('resize', onResize)
    return () => window.removeEventListener('resize', onResize)
  })
  return createPortal(
    <div className={css.floating} style={place}>
      <AddMenu {...menu} />
    </div>,
    document.body,
  )
}

/**
 * A card goes into the selected region, or that of the selected card, if there is room. Else it lies beside all regions:
 * the first nodes in fixed places, unless something is there, others in the free place nearest to the middle of the
 * window.
 */
export function nextPosition(size: Size, middle: () => Point): Point {
  const { doc, selectedNodeId } = state$.getState()
  const { nodes } = doc
  const region = size === REGION ? undefined : regionAround(doc, nodeById(doc, selectedNodeId))
  const room = region && findRoomIn(region, nodes, size)
  if (room) return room
  const slot = nodes.length
  const place = { x: (slot % 3) * 340 - 120, y: Math.floor(slot / 3) * 190 - 60 }
  const isFree = slot <= 5 && !nodes.some((node) => overlaps({ ...place, ...size }, node))
  return isFree ? place : findOpenPosition(nodes, middle(), size)
}

function regionAround(doc: CanvasDoc, node: CanvasNode | undefined): CanvasNode | undefined {
  if (!node || isGroup(node)) return node
  return findInnermostGroup(doc, node.x + node.width / 2, node.y + node.height / 2, () => true)
}
