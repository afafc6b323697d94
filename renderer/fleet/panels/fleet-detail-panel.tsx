/*
 * Shows the side panel for the machine selected on the fleet map: the command center, an enrolled
 * station or a discovered ghost. The outer component only gives the inner one a key from the
 * selection's identity. The inner one takes picture, colour and texts for the header from one
 * function, then renders the body that fits the selection's kind. Nothing is stored here: closing
 * and claiming go to the owner through callbacks, and the probe comes in as a prop.
 */
import { useEffect, useRef } from 'react'
import type { KeyboardEvent } from 'react'
import type { DiscoveredPeer } from '../../../shared/ipc/records/hosts.ts'
import type { FleetProbe } from '../../app/state.ts'
import { IconButton } from '../../ui/button.tsx'
import { Eyebrow } from '../../ui/captions.tsx'
import { useFocusReturn } from '../../ui/focus-return.ts'
import { HUE } from '../../ui/palette.ts'
import { activateOnPointerUp } from '../activate.ts'
import {
  fleetMachineColor,
  hostColor,
  resolveFleetMachineModel,
  resolvePeerMachineModel,
} from '../catalog.ts'
import { MachinePicture } from '../machines/machine-picture.tsx'
import { reachabilityLine } from '../probe-text.ts'
import type { FleetSelection } from '../selection.ts'
import { DetailNote, DetailSection, Facts } from './detail-parts.tsx'
import css from './fleet-detail-panel.module.css'
import { GhostDetail } from './ghost-detail.tsx'
import { StationDetail } from './station/station-detail.tsx'

interface FleetDetailPanelProps {
  selection: FleetSelection
  /** Of an enrolled machine that was tested. */
  probe: FleetProbe | undefined
  /** Empty while the settings are not read. */
  ccHostId: string
  onClose: () => void
  onClaimPeer: (peer: DiscoveredPeer) => void
}

export function FleetDetailPanel(props: FleetDetailPanelProps) {
  // The key makes React mount a fresh panel when another machine is selected, say from
  // station:mac-mini to station:attic. Without it the focus effect would not run again, and state
  // held by the body, such as a removal question, would carry over to the next machine.
  return <Detail key={identityOf(props.selection)} {...props} />
}

function Detail({ selection, probe, ccHostId, onClose, onClaimPeer }: FleetDetailPanelProps) {
  const panel = useRef<HTMLElement>(null)
  useFocusReturn()
  // Runs once per mount, which thanks to the key means once per selected machine. A new probe
  // result therefore does not pull the focus back to the panel.
  useEffect(() => {
    // Opened by keyboard, the panel takes the focus: Tab would first go through all other machines.
    if (document.activeElement?.matches(':focus-visible')) panel.current!.focus({ preventScroll: true })
  }, [])
  const { picture, color, kind, title, sub } = headOf(selection, probe, ccHostId)
  return (
    <aside
      ref={panel}
      tabIndex={-1}
      aria-label="Fleet node detail"
      className={css.panel}
      onKeyDown={(event: KeyboardEvent) => {
        // Key presses in any child bubble up to here, so Escape closes the panel wherever the
        // focus is inside it.
        if (event.key !== 'Escape') return
        event.preventDefault()
        onClose()
      }}
    >
      <header className={css.head}>
        <span className={css.mark} style={{ color }}>
          <MachinePicture model={picture} color={color} />
        </span>
        <div>
          <Eyebrow>{kind}</Eyebrow>
          <h2>{title}</h2>
          <p data-tone={sub.tone}>{sub.text}</p>
        </div>
        <IconButton aria-label="Close fleet detail" title="close detail" {...activateOnPointerUp(onClose)}>
          ×
        </IconButton>
      </header>
      <div className={css.body}>
        {selection.kind === 'cc' && <CommandCenterDetail hostId={ccHostId} />}
        {selection.kind === 'station' && <StationDetail host={selection.host} probe={probe} />}
        {selection.kind === 'ghost' && (
          <GhostDetail peer={selection.peer} onClaim={() => onClaimPeer(selection.peer)} />
        )}
      </div>
    </aside>
  )
}

function CommandCenterDetail({ hostId }: { hostId: string }) {
  return (
    <DetailSection title="Authority">
      <Facts
        facts={[
          ['role', 'command-center'],
          ['host id', hostId || 'local'],
        ]}
      />
      <DetailNote>Work is authored here and handed to the machines enrolled in the fleet.</DetailNote>
    </DetailSection>
  )
}

/**
 * The prefix keeps a station apart from a ghost whose name equals the station's id. Stations go by
 * id and not by label, so a changed label does not remount the panel.
 */
function identityOf(selection: FleetSelection): string {
  if (selection.kind === 'station') return `station:${selection.host.id}`
  return selection.kind === 'ghost' ? `ghost:${selection.peer.name}` : selection.kind
}

function headOf(selection: FleetSelection, probe: FleetProbe | undefined, ccHostId: string) {
  switch (selection.kind) {
    case 'cc':
      return {
        picture: 'command-core',
        color: HUE.amber,
        kind: 'This machine',
        title: 'Ruvoded Center',
        sub: { text: ccHostId || 'local', tone: 'dim' },
      } as const
    case 'station': {
      const { host } = selection
      // The picture is resolved first because the colour handed to hostColor beside the host is
      // derived from it.
      const picture = resolveFleetMachineModel(host)
      const color = hostColor(host, fleetMachineColor(picture))
      return { picture, color, kind: 'Enrolled machine', title: host.label, sub: reachabilityLine(probe) }
    }
    case 'ghost': {
      const { peer } = selection
      // An empty os on a peer that is away gives "unknown device · offline".
      const text = `${peer.os || 'unknown device'} · ${peer.online ? 'online' : 'offline'}`
      return {
        picture: resolvePeerMachineModel(peer),
        color: HUE.steel,
        kind: 'Discovered machine',
        title: peer.name,
        sub: { text, tone: 'dim' },
      } as const
    }
  }
}
