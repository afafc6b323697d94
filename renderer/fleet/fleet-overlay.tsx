/*
 * Shows the fleet manager: a map of the machines, details of the selected one, and panels for
 * boxes and for adding a host. The page state supplies hosts, peers and probes, while the
 * selection and the open panels live in FleetOfCenter and are gone once it unmounts. A click on
 * the map stores a node id, which is resolved against the current lists on each render. Claiming a
 * discovered peer from the details opens the host form with its name and endpoint filled in.
 */
import { Cloud, Plus, RefreshCw } from 'lucide-react'
import { useState } from 'react'
import type { DiscoveredPeer, RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { refreshFleet, remotesOf } from '../app/fleet.ts'
import { patchSettings } from '../app/settings.ts'
import { usePageState } from '../app/state.ts'
import type { PageState } from '../app/state.ts'
import { Button, IconButton } from '../ui/button.tsx'
import { FocusSurface } from '../ui/focus-surface.tsx'
import { OverlayHeader } from '../ui/overlay-header.tsx'
import { activateOnPointerUp } from './activate.ts'
import css from './fleet-overlay.module.css'
import { FleetMap } from './map/fleet-map.tsx'
import { COMMAND_CENTER_ID, firstOfEachName, ghostNodeId, stationNodeId } from './map/layout.ts'
import { FleetBoxPanel } from './panels/fleet-box-panel.tsx'
import { FleetDetailPanel } from './panels/fleet-detail-panel.tsx'
import { FleetHostForm } from './panels/fleet-host-form.tsx'
import { FleetOfRemote } from './fleet-of-remote.tsx'
import type { FleetSelection } from './selection.ts'

/**
 * An empty object opens a blank form, and undefined means that no form is open. The two must not
 * be mixed up.
 */
interface HostRequest {
  readonly initialLabel?: string
  readonly initialEndpoint?: string
}

/** All machines that this station works with, on one map. */
export function FleetOverlay({ onClose }: { onClose: () => void }) {
  // The two views are separate components, so a change of role while the overlay is open drops the
  // selection and any open panel.
  const isRemote = usePageState(({ settings }) => settings.station.role === 'remote')
  return isRemote ? <FleetOfRemote onClose={onClose} /> : <FleetOfCenter onClose={onClose} />
}

function FleetOfCenter({ onClose }: { onClose: () => void }) {
  const hosts = usePageState((state) => state.fleetHosts)
  const peers = usePageState((state) => state.fleetPeers)
  const probes = usePageState((state) => state.fleetProbe)
  const ccHostId = usePageState((state) => state.settings.station.hostId)
  const ditherLevel = usePageState((state) => state.settings.fleet.ditherLevel)
  // Holds the id of a map node, not of a host, because the Center, stations and discovered peers
  // share one selection. The empty string selects nothing.
  const [selectedId, setSelectedId] = useState('')
  const [hostRequest, setHostRequest] = useState<HostRequest>()
  const [boxOpen, setBoxOpen] = useState(false)
  // Derived instead of stored, so the details follow fresh host and peer records. When the
  // selected machine disappears they close by themselves, and they return if it does, as the id is
  // kept.
  const selection = resolveSelection(selectedId, hosts, peers)

  // The map is told that it is covered while the box panel or the host form is open; the details
  // panel does not count as cover. Only a station has a probe to show, looked up by host id and
  // not by node id.
  return (
    <FocusSurface label="Fleet manager" panelClassName={css.panel} onClose={onClose}>
      <FleetHeader onBox={() => setBoxOpen(true)} onAddHost={() => setHostRequest({})} onClose={onClose} />
      <div className={css.stage}>
        <FleetMap
          hosts={hosts}
          peers={peers}
          probes={probes}
          ccHostId={ccHostId}
          selectedId={selectedId}
          onSelect={setSelectedId}
          ditherLevel={ditherLevel}
          onDitherLevelChange={(level) => void patchSettings({ fleet: { ditherLevel: level } })}
          isCovered={boxOpen || hostRequest !== undefined}
        />
        {selection && (
          <div className={css.detail}>
            <FleetDetailPanel
              selection={selection}
              probe={selection.kind === 'station' ? probes[selection.host.id] : undefined}
              ccHostId={ccHostId}
              onClose={() => setSelectedId('')}
              onClaimPeer={(peer) =>
                setHostRequest({ initialLabel: peer.name, initialEndpoint: sshNameOf(peer) })
              }
            />
          </div>
        )}
      </div>
      {boxOpen && <FleetBoxPanel onClose={() => setBoxOpen(false)} onFleetChanged={refreshFleet} />}
      {hostRequest && <FleetHostForm {...hostRequest} onClose={() => setHostRequest(undefined)} />}
    </FocusSurface>
  )
}

function FleetHeader(on: { onBox: () => void; onAddHost: () => void; onClose: () => void }) {
  // While a refresh runs, its button is disabled, so a second one cannot be started from here.
  const loading = usePageState((state) => state.fleetLoading)
  const status = usePageState(fleetStatus)
  return (
    <OverlayHeader
      eyebrow="fleet"
      title="Ruvoded Fleet"
      status={status}
      actions={
        <>
          <Button variant="subtle" {...activateOnPointerUp(on.onBox)}>
            <Cloud aria-hidden="true" /> Box
          </Button>
          <Button
            variant="subtle"
            disabled={loading}
            className={loading ? css.refreshing : undefined}
            {...activateOnPointerUp(() => void refreshFleet())}
          >
            <RefreshCw aria-hidden="true" /> Refresh
          </Button>
          <Button {...activateOnPointerUp(on.onAddHost)}>
            <Plus aria-hidden="true" /> Add host
          </Button>
          <IconButton aria-label="Close fleet" {...activateOnPointerUp(on.onClose)}>
            ×
          </IconButton>
        </>
      }
    />
  )
}

/** "3 enrolled · 2/3 reachable · 1 discovered" */
export function fleetStatus(state: PageState): string {
  const { fleetPeers, fleetProbe, fleetLoading } = state
  const remotes = remotesOf(state)
  // A remote that was never probed has no entry and gives undefined, which counts neither as
  // reachable nor as tested.
  const states = remotes.map(({ id }) => fleetProbe[id]?.status)
  const reachable = states.filter((state) => state === 'reachable').length
  const tested = reachable + states.filter((state) => state === 'unreachable').length
  // A running scan hides the numbers, even if some results are in. Otherwise the count is out of
  // all remotes, not just the tested ones: with two reachable and one never probed it says "2/3
  // reachable". If none has a result it says "routes untested" instead of "0/3", which is left for
  // remotes that were tried and failed.
  const routes =
    fleetLoading || states.includes('probing')
      ? 'scanning routes'
      : tested === 0
        ? 'routes untested'
        : `${reachable}/${remotes.length} reachable`
  // Peers that share a name count once.
  const seen = firstOfEachName(fleetPeers).length
  // The part is left out at zero, so no separator is left hanging at the end.
  const discovered = seen > 0 ? [`${seen} discovered`] : []
  return [`${remotes.length} enrolled`, routes, ...discovered].join(' · ')
}

/** Macs have names such as “Ada’s MacBook Pro”, and phones are all “localhost”: neither leads anywhere. */
export const sshNameOf = ({ name, addresses }: DiscoveredPeer): string =>
  /^(?!localhost$)[\w.-]+$/i.test(name) ? name : (addresses[0] ?? name)

/**
 * Turns a node id back into what it stands for, by building the node id of each host and peer and
 * comparing. Peers are matched by name, so of several with one name the first is taken. An id that
 * fits nothing gives undefined, which closes the details.
 */
function resolveSelection(
  selectedId: string,
  hosts: readonly RemoteHost[],
  peers: PageState['fleetPeers'],
): FleetSelection | undefined {
  if (selectedId === COMMAND_CENTER_ID) return { kind: 'cc' }
  const host = hosts.find(({ id }) => stationNodeId(id) === selectedId)
  if (host) return { kind: 'station', host }
  const peer = peers.find(({ name }) => ghostNodeId(name) === selectedId)
  return peer && { kind: 'ghost', peer }
}
