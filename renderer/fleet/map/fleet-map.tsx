/*
 * Shows the fleet as a map that can be panned and zoomed, with captions and controls over it.
 * Hosts, peers and probes go through fleetNodes, whose result feeds three layers that must agree
 * on places: the cards as React Flow nodes, the routes in its viewport, and the drawn machines in
 * MachineLayer. That layer reports back which machines it could not draw, and the cards are worked
 * out again from this. Selection is held by the parent: pointer and keys only call onSelect, and
 * the new selectedId comes back down.
 */
import { ReactFlow, ReactFlowProvider, ViewportPortal } from '@xyflow/react'
import type { FitViewOptions } from '@xyflow/react'
import '@xyflow/react/base.css'
import { useMemo, useRef, useState } from 'react'
import type { MouseEvent, PointerEvent } from 'react'
import type { DiscoveredPeer, RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import type { PageState } from '../../app/state.ts'
import { Eyebrow } from '../../ui/captions.tsx'
import { activateOnPointerUp } from '../activate.ts'
import { FLEET_DITHER_LEVELS, ditherPixelSize } from '../catalog.ts'
import type { FleetDitherLevel } from '../catalog.ts'
import { fleetNodes } from './fleet-nodes.ts'
import css from './fleet-map.module.css'
import { FleetLinks } from './fleet-links.tsx'
import { firstOfEachName } from './layout.ts'
import { MachineCard } from './machine-card.tsx'
import { MachineLayer } from './machine-layer.tsx'
import { ProbePip } from './probe-pip.tsx'
import { useDistance, useInSight, useOwnPlace } from './view.ts'

interface FleetMapProps {
  hosts: readonly RemoteHost[]
  peers: readonly DiscoveredPeer[]
  probes: PageState['fleetProbe']
  ccHostId: string
  isRemote?: boolean
  /** Empty when nothing is selected. */
  selectedId: string
  onSelect: (id: string) => void
  ditherLevel: FleetDitherLevel
  onDitherLevelChange: (level: FleetDitherLevel) => void
  /** Something lies over the map: it rests. */
  isCovered: boolean
}

/** This machine in the middle, enrolled ones around it, and at the side those that were only seen. */
export function FleetMap(props: FleetMapProps) {
  const { hosts } = props
  // Kept between renders, because a fresh array each time would make Field work out all nodes
  // again.
  const remotes = useMemo(() => hosts.filter(({ kind }) => kind === 'remote'), [hosts])
  // Node ids of peers are made from their names, so two peers of one name would clash.
  const peers = useMemo(() => firstOfEachName(props.peers), [props.peers])
  return (
    <div className={css.map}>
      <ReactFlowProvider>
        <Field {...props} remotes={remotes} peers={peers} />
      </ReactFlowProvider>
      {props.isRemote && (
        <Remark>Machines are looked after on the Ruvoded Center, in its Ruvoded Fleet.</Remark>
      )}
      {/* This machine itself stands in every list that was read. */}
      {hosts.length > 0 && remotes.length + peers.length === 0 && (
        <Remark>No other machine works with this one yet. Add a host, or rent one with Box.</Remark>
      )}
      {!props.isRemote && (
        <div className={css.context}>
          <Eyebrow>Ruvoded Center routes</Eyebrow>
          <span>
            {remotes.length} enrolled · {peers.length} discovered
          </span>
        </div>
      )}
      <DitherSwitch level={props.ditherLevel} onChange={props.onDitherLevelChange} />
      <Legend />
      {!props.isRemote && (
        <p className={css.hint}>drag to pan · scroll to zoom · select a machine to inspect</p>
      )}
    </div>
  )
}

const Remark = ({ children }: { children: string }) => (
  <p className={css.alone}>
    <span>{children}</span>
  </p>
)

/**
 * A component of its own because React Flow's hooks find their store only below ReactFlowProvider,
 * which FleetMap itself renders. MachineLayer stands beside ReactFlow, but under the same
 * provider.
 */
function Field({
  remotes,
  peers,
  probes,
  ccHostId,
  isRemote = false,
  selectedId,
  onSelect,
  ditherLevel,
  isCovered,
}: FleetMapProps & { remotes: readonly RemoteHost[] }) {
  // Undefined until the layer has reported for the first time, and until then every card shows its
  // picture. An empty set means something else: all are drawn and none needs one.
  const [missing, setMissing] = useState<ReadonlySet<string>>()
  const field = useRef<HTMLDivElement>(null)
  // Selection and missing models are inputs too, so each change of them gives new nodes and
  // machines. The dither level is not, as it only changes the cell size of the layer.
  const { nodes, machines, center, links, inSight } = useMemo(
    () => fleetNodes({ remotes, peers, probes, ccHostId, isRemote, selectedId, missing }),
    [remotes, peers, probes, ccHostId, isRemote, selectedId, missing],
  )
  // What a fit shows. Without inSight the key is left out, and React Flow then fits all nodes.
  // With one other machine or none the zoom stops at 1, so that a few cards do not become huge.
  const everything: FitViewOptions = {
    padding: '10%',
    maxZoom: remotes.length < 2 ? 1 : 1.2,
    ...(inSight && { nodes: inSight }),
  }
  const distance = useDistance()
  const bringIntoSight = useInSight(field)
  const onMoveStart = useOwnPlace(field, machines, everything, bringIntoSight)
  return (
    <div
      ref={field}
      data-distance={distance}
      className={css.field}
      {...useSelecting(onSelect)}
      onFocus={({ target }) => {
        // Only focus that came by key moves the view. A mouse press focuses the button as well,
        // and the map would slip away under the pointer.
        if (target.matches('[data-machine]:focus-visible')) bringIntoSight(machineAt(target))
      }}
    >
      <ReactFlow
        nodes={nodes}
        nodeTypes={NODE_TYPES}
        {...SETTINGS}
        fitViewOptions={everything}
        onMoveStart={onMoveStart}
      >
        <ViewportPortal>
          <FleetLinks center={center} links={links} />
        </ViewportPortal>
      </ReactFlow>
      <MachineLayer
        machines={machines}
        cellSize={ditherPixelSize(ditherLevel)}
        isCovered={isCovered}
        onDrawn={setMissing}
      />
    </div>
  )
}

/**
 * Stays outside the component: React Flow takes a new object for new node types, and would mount
 * all cards again on each render.
 */
const NODE_TYPES = { machine: MachineCard, discoveryBand: DiscoveryBand }

const SETTINGS = {
  fitView: true,
  minZoom: 0.3,
  maxZoom: 1.6,
  nodesDraggable: false,
  nodesConnectable: false,
  elementsSelectable: false,
  // The button in each card takes the focus.
  nodesFocusable: false,
  edgesFocusable: false,
  zoomOnDoubleClick: false,
  // The panel around the map keeps the canvas behind it from moving, by the usual names.
  noPanClassName: 'stays',
  noWheelClassName: 'stays',
  deleteKeyCode: null,
  proOptions: { hideAttribution: true },
} as const

/**
 * Hidden from screen readers, since each discovered card already says in its own name that it is
 * not enrolled.
 */
function DiscoveryBand({ data }: { data: { readonly count: number } }) {
  return (
    <div className={css.band} aria-hidden="true">
      <Eyebrow>discovered</Eyebrow>
      <span>{data.count} visible · not enrolled</span>
    </div>
  )
}

/**
 * The target may be anything inside a card, so the search goes upwards. On the ground it finds
 * nothing and gives the empty id, which is also what the parent takes for no selection.
 */
const machineAt = (target: EventTarget): string =>
  (target as Element).closest<HTMLElement>('[data-machine]')?.dataset.machine ?? ''

/** Further than a few pixels a press moves the map. */
const STILL = 4

/** A machine is selected when the pointer is released on it or a key presses it; the ground selects nothing. */
function useSelecting(onSelect: (id: string) => void) {
  // A ref, since a press alone changes nothing to be seen and needs no render.
  const pressed = useRef({ x: 0, y: 0 })
  return {
    // Taken in the capture phase, so that the start is noted even if something inside stops the
    // event from bubbling.
    onPointerDownCapture: ({ clientX: x, clientY: y }: PointerEvent) => {
      pressed.current = { x, y }
    },
    onPointerUp: ({ button, clientX, clientY, target }: PointerEvent) => {
      const { x, y } = pressed.current
      // Main button only. Pressed at 100, 100 and released at 103, 102, the way is about 3.6 and
      // selects; released at 103, 103 it is about 4.2 and counts as a drag.
      if (button === 0 && Math.hypot(clientX - x, clientY - y) <= STILL) onSelect(machineAt(target))
    },
    onClick: ({ detail, target }: MouseEvent) => {
      // A click made by a key has detail 0. Mouse clicks count from 1 and were already dealt with
      // on release, so without this check they would select twice.
      if (detail === 0 && machineAt(target)) onSelect(machineAt(target))
    },
  }
}

/**
 * Holds no state: the pressed button follows the level, so a choice shows only once the parent
 * hands the new level down.
 */
function DitherSwitch({
  level,
  onChange,
}: {
  level: FleetDitherLevel
  onChange: (level: FleetDitherLevel) => void
}) {
  return (
    <div role="group" aria-label="Dither detail" className={css.dither}>
      <Eyebrow>dither</Eyebrow>
      {FLEET_DITHER_LEVELS.map(({ id, label }) => (
        <button
          key={id}
          type="button"
          aria-pressed={id === level}
          {...activateOnPointerUp(() => onChange(id))}
        >
          {label}
        </button>
      ))}
    </div>
  )
}

/**
 * Route states with the words shown for them, in the order of the legend. The states must be ones
 * that ProbePip knows; the words are free.
 */
const LEGEND = [
  ['reachable', 'reachable'],
  ['probing', 'checking'],
  ['unreachable', 'unreachable'],
  ['unknown', 'untested'],
] as const

function Legend() {
  return (
    <div role="group" aria-label="Fleet route states" className={css.legend}>
      {LEGEND.map(([route, label]) => (
        <span key={route}>
          <ProbePip route={route} />
          {label}
        </span>
      ))}
    </div>
  )
}
