/*
 * Turns hosts, peers and probe results into all that the map draws: nodes for the cards, machines
 * for the drawn layer, and links for the routes. Places come from the layout first, cards are
 * built on them, and machines and the choice of what is in sight are then derived from the cards,
 * so that all stay in line. Nothing is kept between calls, and the same input gives the same map.
 * Hosts are looked up by their plain id, whereas selection and missing models go by node id, which
 * carries a prefix for stations and ghosts.
 */
import type { Node } from '@xyflow/react'
import type { DiscoveredPeer, RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import type { FleetProbe, PageState } from '../../app/state.ts'
import { HUE } from '../../ui/palette.ts'
import {
  fleetMachineColor,
  fleetMachineLabel,
  hostColor,
  resolveFleetMachineModel,
  resolvePeerMachineModel,
} from '../catalog.ts'
import type { FleetMachineModel } from '../catalog.ts'
import { inFleetLight } from '../machines/machine-show.ts'
import type { ShownMachine } from '../machines/machine-show.ts'
import { probeLabel, probePipTitle } from '../probe-text.ts'
import {
  CARD_HEIGHT,
  CARD_WIDTH,
  CENTER_WIDTH,
  COMMAND_CENTER_ID,
  DISCOVERY_BAND_ID,
  MODEL_HEIGHT,
  MODEL_WIDTH,
  discoveryBand,
  discoveryLayout,
  discoveryStart,
  ghostNodeId,
  haveRoomFor,
  orbitPositions,
  stationNodeId,
} from './layout.ts'
import type { Box, Point } from './layout.ts'
import type { RouteStatus } from './links.ts'

/**
 * React Flow accepts only node data that can be indexed by any string, hence the Record.
 */
export interface MachineCardData extends Record<string, unknown> {
  readonly kind: 'center' | 'station' | 'ghost'
  readonly model: FleetMachineModel
  readonly color: string
  readonly isSelected: boolean
  readonly needsPicture: boolean
  /** For who cannot see the card. */
  readonly name: string
  readonly title: string
  readonly place: string
  readonly signal: string
  /** How the route to it is; the Ruvoded Center has none. */
  readonly route?: RouteStatus
  readonly routeTitle?: string
  /** Something is to be done there before work can go to it. */
  readonly isIncomplete?: boolean
  readonly capabilities?: readonly string[]
}

/**
 * Only the far end is stored, as every route starts at the same center box.
 */
export interface FleetLink {
  readonly id: string
  readonly remote: Box
  readonly status: RouteStatus
  readonly isEmphasized: boolean
}

interface Fleet {
  readonly remotes: readonly RemoteHost[]
  readonly peers: readonly DiscoveredPeer[]
  readonly probes: PageState['fleetProbe']
  readonly ccHostId: string
  /** This machine is one of the Remotes, and not the Ruvoded Center. */
  readonly isRemote: boolean
  readonly selectedId: string
  /** Those whose models cannot be drawn, once the others are. */
  readonly missing: ReadonlySet<string> | undefined
}

/**
 * The origin of the map. Positions are upper left corners, so the middle of this card lies at 122,
 * 113 and not at zero.
 */
const CENTER_BOX: Box = { x: 0, y: 0, width: CENTER_WIDTH, height: CARD_HEIGHT }

/** Everything that the map draws, from what is known of the fleet. */
export function fleetNodes({ remotes, peers, probes, ccHostId, isRemote, selectedId, missing }: Fleet) {
  // Every remote gets a place, which is why the lookups further down may rely on one.
  const places = orbitPositions(remotes.map(({ id }) => id))
  // Right of the outermost station. A single one stands at x 327, so the column starts at 717;
  // with no station it starts at 390.
  const startX = discoveryStart(places.values())
  const ghostPlaces = discoveryLayout(
    peers.map(({ name }) => name),
    startX,
  )

  // The order matters: the center, then the remotes, then the peers. Further down the operator's
  // own cards are cut off the front by count. On a Remote, place and signal come after the
  // station's data in order to replace them.
  const cards = [
    card(COMMAND_CENTER_ID, CENTER_BOX, centerData(ccHostId, isRemote)),
    ...remotes.map((host) =>
      card(stationNodeId(host.id), places.get(host.id)!, {
        ...stationData(host, probes[host.id]),
        ...(isRemote && { place: host.id, signal: 'this machine' }),
      }),
    ),
    ...peers.map((peer) => card(ghostNodeId(peer.name), ghostPlaces.get(peer.name)!, ghostData(peer))),
  ]

  // While missing is undefined every card needs a picture; afterwards only those in the set do,
  // because the fallback does not touch a false.
  function card(id: string, { x, y }: Point, data: Omit<MachineCardData, 'isSelected' | 'needsPicture'>) {
    const isSelected = id === selectedId
    const width = data.kind === 'center' ? CENTER_WIDTH : CARD_WIDTH
    return {
      id,
      type: 'machine',
      position: { x, y },
      width,
      height: CARD_HEIGHT,
      data: { ...data, isSelected, needsPicture: missing?.has(id) ?? true } as MachineCardData,
    } satisfies Node
  }

  // A host without a probe counts as unknown. Selecting the center emphasizes all routes,
  // selecting a station only its own.
  const links = remotes.map(({ id }): FleetLink => ({
    id: `fleet-${id}`,
    remote: { ...places.get(id)!, width: CARD_WIDTH, height: CARD_HEIGHT },
    status: probes[id]?.status ?? 'unknown',
    isEmphasized: selectedId === COMMAND_CENTER_ID || selectedId === stationNodeId(id),
  }))

  const boxes = cards.map(({ position, width, height }) => ({ ...position, width, height }))
  // The remotes and the center itself. When the peers would make these too small, inSight names
  // just these cards; otherwise it stays undefined and all are shown.
  const own = remotes.length + 1
  return {
    /** What the map shows by itself. */
    inSight: haveRoomFor(boxes.slice(0, own), boxes.slice(own)) ? undefined : cards.slice(0, own),
    nodes: peers.length > 0 ? [bandNode([...ghostPlaces.values()], startX), ...cards] : cards,
    machines: cards.map(({ id, position, width, data }): ShownMachine => {
      const isGhost = data.kind === 'ghost'
      // Models are larger than their view and stick out at the top. The center's is 260.4 wide on
      // a card of 244, so it starts 8.2 to the left. Its top lies 75.26 above the card and its
      // height is 220.1, which puts the lower edge at 144.84, as it is for any other size.
      const size = data.kind === 'center' ? 1.55 : 1.25
      return {
        id,
        model: data.model,
        color: isGhost ? data.color : inFleetLight(data.color),
        opacity: isGhost && !data.isSelected ? 0.68 : 1,
        isSelected: data.isSelected,
        motionSeed: motionSeed(id, ccHostId),
        x: position.x + (width - MODEL_WIDTH * size) / 2,
        // It stands on the lower edge of its card's view.
        y: position.y + MODEL_HEIGHT * (1.02 - size),
        width: MODEL_WIDTH * size,
        height: MODEL_HEIGHT * size,
      }
    }),
    center: CENTER_BOX,
    links,
  }
}

/**
 * Needs at least one ghost, because the lowest and highest of none are infinite; the caller leaves
 * the band out when there are no peers. The negative zIndex keeps it behind the cards.
 */
function bandNode(ghosts: readonly Point[], startX: number) {
  const { x, y, width, height } = discoveryBand(ghosts, startX)
  return {
    id: DISCOVERY_BAND_ID,
    type: 'discoveryBand',
    position: { x, y },
    width,
    height,
    zIndex: -1,
    data: { count: ghosts.length },
  } satisfies Node
}

/**
 * A station gives its bare host id and a ghost gets the prefix peer, so a host and a peer of the
 * same name do not share a seed.
 */
const motionSeed = (nodeId: string, ccHostId: string) =>
  nodeId === COMMAND_CENTER_ID
    ? `command:${ccHostId}`
    : nodeId.replace(/^station:/, '').replace(/^ghost:/, 'peer:')

/**
 * An empty host id leaves the host out of the name and gives "local" as the place. When the center
 * is elsewhere its signal is empty, since the words "this machine" then belong to the station.
 */
const centerData = (hostId: string, isElsewhere: boolean) => ({
  kind: 'center' as const,
  model: 'command-core' as const,
  color: HUE.amber,
  name: hostId ? `Ruvoded Center, host ${hostId}` : 'Ruvoded Center',
  title: 'Ruvoded Center',
  place: isElsewhere ? 'works with this machine' : hostId || 'local',
  signal: isElsewhere ? '' : 'this machine',
})

/**
 * Without a probe the link is called untested and the route unknown. The check for undefined has
 * to come before the search for "next", which would throw on it.
 */
function stationData(host: RemoteHost, probe: FleetProbe | undefined) {
  const model = resolveFleetMachineModel(host)
  return {
    kind: 'station' as const,
    model,
    color: hostColor(host, fleetMachineColor(model)),
    name: `${host.label}, enrolled machine, ${probe?.status ?? 'link untested'}`,
    title: host.label,
    place: host.sshEndpoint || host.kind,
    signal: probeLabel(probe),
    route: probe?.status ?? ('unknown' as const),
    routeTitle: probePipTitle(probe),
    isIncomplete: probe !== undefined && 'next' in probe,
    capabilities: host.capabilities,
  }
}

/**
 * No probe is made up for a peer: being online is shown as reachable, and being offline as unknown
 * rather than unreachable. An empty os reads as an unknown device.
 */
function ghostData(peer: DiscoveredPeer) {
  const { name, os, online } = peer
  return {
    kind: 'ghost' as const,
    model: resolvePeerMachineModel(peer),
    color: HUE.steel,
    name: `${name}, ${os || 'unknown device'}, discovered but not enrolled`,
    title: name,
    place: os || 'unknown device',
    signal: `${online ? 'visible' : 'offline'} · not enrolled`,
    route: online ? ('reachable' as const) : ('unknown' as const),
    routeTitle: online ? 'online' : 'offline',
  }
}

export const machineLabel = (model: FleetMachineModel) => `${fleetMachineLabel(model)} machine signature`
