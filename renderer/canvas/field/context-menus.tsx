/*
 * Draws the menus that open at a point of the window: the add palette, a one-row menu that
 * connects sources to a target, and a menu of actions on the selected nodes. The palette is
 * rendered first, then measured and moved into place, while the two small menus share a frame that
 * fits them to the page by a height their caller states. A pressed row changes the document and
 * then calls onClose. Turning nodes into a region is exported on its own and needs no open menu.
 */
import { useReactFlow } from '@xyflow/react'
import { Ban, Link, SquareDashed, Trash2 } from 'lucide-react'
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { KeyboardEvent, ReactNode } from 'react'
import { deleteNodes } from '../../app/document/delete-nodes.ts'
import { addNode } from '../../app/document/document.ts'
import { connectAllToTarget } from '../../app/document/edges.ts'
import { makeGroupNode } from '../../app/document/factories.ts'
import type { FlowEdge, FlowNode } from '../../app/document/flow.ts'
import { findRoomIn, placeAround } from '../../app/document/placement.ts'
import type { Point, Rectangle } from '../../app/document/placement.ts'
import { setFlagForNodes } from '../../app/document/setters.ts'
import { state$ } from '../../app/state.ts'
import { useFocusReturn } from '../../ui/focus-return.ts'
import { PALETTE_SURFACE } from '../../cards/card-contract.ts'
import { nodeTitle } from '../../app/document/node-text.ts'
import { keepInPlace } from '../../ui/keep-in-place.ts'
import { makeAddActions } from './add-actions.ts'
import { AddMenu } from './add-menu.tsx'
import { pageSize, placeAtPointer, stationBarBottom, useMenuDismiss } from './menu-place.ts'
import type { MenuPlace } from './menu-place.ts'
import css from './menus.module.css'

/**
 * Room left on each side between the enclosed nodes and the border of their new region, in the
 * document's units.
 */
const REGION_MARGIN = 48

interface MenuProps {
  /** A point of the window. */
  readonly at: Point
  readonly onClose: () => void
}

interface ContextAddMenuProps extends MenuProps {
  /** Opened by keyboard on this region, whose middle says nothing about where the operator wants the card. */
  readonly region?: Rectangle
}

/** The add palette at the pointer. What it adds goes there. */
export function ContextAddMenu({ at, region, onClose }: ContextAddMenuProps) {
  const rf = useReactFlow<FlowNode, FlowEdge>()
  const menu = useRef<HTMLDivElement>(null)
  // A first guess until the menu is measured. The height limit leaves 88 pixels of the window free
  // but does not go below 140: a window 800 high gives 712.
  const [place, setPlace] = useState<MenuPlace>(() => ({
    left: at.x,
    top: at.y,
    maxHeight: Math.max(140, window.innerHeight - 88),
  }))
  useMenuDismiss(true, onClose)
  useFocusReturn()
  // The size is known only once the menu stands in the page. A layout effect runs before the
  // browser paints, so the menu is not seen to jump from the guessed place.
  useLayoutEffect(
    () =>
      keepInPlace(() => {
        const { offsetWidth: width, offsetHeight: height } = menu.current!
        setPlace(placeAtPointer(at, { width, height }, pageSize(), stationBarBottom()))
      }),
    [at],
  )
  const actions = useMemo(() => {
    // The window point becomes a field point here and not when a card is added, so moving the view
    // in between does not shift the goal.
    const point = rf.screenToFlowPosition(at)
    return makeAddActions((size) => {
      // Read when something is added, so that cards which arrived while the palette was open count
      // as occupied.
      const { doc } = state$.getState()
      // Without a region, or when no room is found in it, the card goes near the point instead.
      return (region && findRoomIn(region, doc.nodes, size)) ?? placeAround(doc, point, size)
    }, onClose)
  }, [rf, at, region, onClose])

  return (
    <div ref={menu} className={css.floating} style={place}>
      <AddMenu actions={actions} />
    </div>
  )
}

interface TargetConnectMenuProps extends MenuProps {
  readonly targetId: string
  readonly sourceIds: readonly string[]
}

export function TargetConnectMenu({ at, targetId, sourceIds, onClose }: TargetConnectMenuProps) {
  useMenuDismiss(true, onClose)
  const target = state$.getState().doc.nodes.find(({ id }) => id === targetId)
  // A target that is no longer in the document is shown by its bare id.
  const title = target ? nodeTitle(target) : targetId
  const one = sourceIds.length === 1
  const label = one ? 'Connect → target' : 'Connect all → target'
  return (
    <SmallMenu at={at} height={120}>
      <MenuRow
        icon={<Link />}
        label={label}
        detail={`${sourceIds.length} → ${title}`}
        name={`${label}: ${sourceIds.length} ${one ? 'source' : 'sources'} to ${title}`}
        onClick={() => {
          connectAllToTarget(sourceIds, targetId)
          onClose()
        }}
      />
    </SmallMenu>
  )
}

export function MultiSelectMenu({ at, onClose }: MenuProps) {
  const rf = useReactFlow<FlowNode, FlowEdge>()
  useMenuDismiss(true, onClose)
  // Asked anew at each call: an action works on what is selected when its row is pressed.
  const selectedIds = () => rf.getNodes().flatMap(({ id, selected }) => (selected ? [id] : []))
  // Counted once on opening, so the labels stay the same while the menu is up.
  const [count] = useState(() => selectedIds().length)
  const nodes = count === 1 ? '1 node' : `${count} nodes`
  // Makes a click handler. The action gets its ids before the menu closes.
  const run = (action: (ids: readonly string[]) => void) => () => {
    action(selectedIds())
    onClose()
  }
  return (
    <SmallMenu at={at} height={200}>
      <MenuRow
        icon={<SquareDashed />}
        label="create region"
        detail="from selection"
        name="Create region from selection"
        onClick={run(createRegionFromIds)}
      />
      <MenuRow
        icon={<Ban />}
        label="flag blocker"
        detail={nodes}
        name="Flag blocker"
        onClick={run((ids) => setFlagForNodes(ids, 'blocker'))}
      />
      <MenuRow
        icon={<Ban />}
        label="clear flags"
        detail={nodes}
        name="Clear flags"
        onClick={run((ids) => setFlagForNodes(ids, null))}
      />
      <MenuRow
        icon={<Trash2 />}
        label={`delete ${nodes}`}
        name={`Delete ${nodes}`}
        onClick={run(deleteNodes)}
      />
    </SmallMenu>
  )
}

/** Answers the region's id. */
export function createRegionFromIds(ids: readonly string[]): string | undefined {
  const wanted = new Set(ids)
  // Ids that the document does not hold drop out here; if none is left, no region is added and the
  // answer is undefined.
  const box = boundsOf(state$.getState().doc.nodes.filter(({ id }) => wanted.has(id)))
  if (!box) return undefined
  const width = box.width + 2 * REGION_MARGIN
  const height = box.height + 2 * REGION_MARGIN
  // Nodes that fill 200 by 100 at (100, 100) get a region of 296 by 196 at (52, 52).
  const region = makeGroupNode(box.x - REGION_MARGIN, box.y - REGION_MARGIN, { width, height })
  addNode(region, { edit: false, focus: false })
  return region.id
}

function boundsOf(boxes: readonly Rectangle[]): Rectangle | undefined {
  // Without this, Math.min and Math.max of nothing would give infinite bounds.
  if (boxes.length === 0) return undefined
  const x = Math.min(...boxes.map((box) => box.x))
  const y = Math.min(...boxes.map((box) => box.y))
  // The far edge counts, not the furthest start: boxes at x 0 and 150, 100 and 50 wide, reach to
  // 200.
  const right = Math.max(...boxes.map((box) => box.x + box.width))
  const bottom = Math.max(...boxes.map((box) => box.y + box.height))
  return { x, y, width: right - x, height: bottom - y }
}

function SmallMenu({ at, height, children }: { at: Point; height: number; children: ReactNode }) {
  const menu = useRef<HTMLDivElement>(null)
  useFocusReturn()
  useEffect(() => {
    // Opened by keyboard, the first row has the focus; opened by mouse, none has.
    const byKeyboard = document.activeElement?.matches(':focus-visible') === true
    const first = byKeyboard ? menu.current!.querySelector('button') : null
    // With no row to focus, the menu itself takes the focus, which its tabIndex of -1 allows.
    // Arrow keys then still reach onKeyDown.
    const goal = first ?? menu.current!
    goal.focus()
  }, [])
  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (!step) return
    event.preventDefault()
    const rows = [...menu.current!.querySelectorAll('button')]
    const current = rows.findIndex((row) => row === document.activeElement)
    // Wraps at both ends. Of four rows, down from the last gives 4 % 4 = 0, the first; up from the
    // first gives -1, which at() reads as the last. With no row focused, current is -1: down gives
    // 0, but up would give -2, hence the case of its own.
    rows.at(current < 0 && step < 0 ? -1 : (current + step) % rows.length)!.focus()
  }
  const page = pageSize()
  // Shifts the menu left or up near the far edges: on a page 1000 wide, a point at x 900 puts it
  // at 790.
  const place = { left: Math.min(at.x, page.width - 210), top: Math.min(at.y, page.height - height) }
  return (
    <div
      ref={menu}
      {...PALETTE_SURFACE}
      role="menu"
      tabIndex={-1}
      className={`${css.floating} ${css.small}`}
      style={place}
      onKeyDown={onKeyDown}
    >
      {children}
    </div>
  )
}

interface MenuRowProps {
  readonly icon: ReactNode
  readonly label: string
  readonly detail?: string
  /**
   * Serves as tooltip and as accessible name, which replaces the row's visible text for screen
   * readers.
   */
  readonly name: string
  readonly onClick: () => void
}

function MenuRow({ icon, label, detail, name, onClick }: MenuRowProps) {
  return (
    <button
      type="button"
      role="menuitem"
      aria-label={name}
      title={name}
      className={css.row}
      onClick={onClick}
    >
      <span className={css.icon}>{icon}</span>
      <span className={css.label}>{label}</span>
      {detail && <small>{detail}</small>}
    </button>
  )
}
