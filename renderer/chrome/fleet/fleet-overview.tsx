/*
 * Shows the known hosts in an overlay, with what a probe has found about them. The list and its
 * loading flag come from the page state, and nothing here starts a load or a probe. FleetOverview
 * maps the hosts to rows; a row looks up its own probe by host id and passes it to Reach, which
 * turns the status into a coloured dot and a word.
 */
import { Monitor, Server } from 'lucide-react'
import type { RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import { usePageState } from '../../app/state.ts'
import type { HostProbe } from '../../app/state.ts'
import { IconButton } from '../../ui/button.tsx'
import { StatusDot } from '../../ui/captions.tsx'
import { FocusSurface } from '../../ui/focus-surface.tsx'
import { OverlayHeader } from '../../ui/overlay-header.tsx'
import css from './fleet-overview.module.css'

/** The machines that this station knows, in plain rows. */
export function FleetOverview({ onClose }: { onClose: () => void }) {
  const hosts = usePageState((state) => state.fleetHosts)
  const loading = usePageState((state) => state.fleetLoading)
  return (
    <FocusSurface label="Fleet manager" measure="form" height="fit" onClose={onClose}>
      <OverlayHeader
        title="Ruvoded Fleet"
        actions={
          <IconButton aria-label="Close fleet" onClick={onClose}>
            ×
          </IconButton>
        }
      />
      <ul className={css.machines} aria-busy={loading}>
        {hosts.map((host) => (
          <Machine key={host.id} host={host} />
        ))}
      </ul>
      <p className={css.missing}>
        The map of the fleet and rented machines are not part of this version yet.
      </p>
    </FocusSurface>
  )
}

function Machine({ host }: { host: RemoteHost }) {
  // Without a probe for this host the row leaves out Reach.
  const probe = usePageState((state) => state.fleetProbe[host.id])
  const isLocal = host.kind === 'local'
  return (
    <li>
      {isLocal ? <Monitor aria-hidden="true" /> : <Server aria-hidden="true" />}
      <strong>{host.label}</strong>
      <small>{isLocal ? 'this machine' : host.sshEndpoint}</small>
      {probe && <Reach probe={probe} />}
    </li>
  )
}

/**
 * The keys have to match the statuses of HostProbe, and as const keeps the tones as literal types
 * for StatusDot.
 */
const TONE = { probing: 'amber', reachable: 'green', unreachable: 'crimson' } as const

function Reach({ probe }: { probe: HostProbe }) {
  // A running probe has no result to tell yet, so the title is left out.
  const detail = probe.status === 'probing' ? undefined : probe.detail
  return (
    <span role="status" title={detail}>
      <StatusDot tone={TONE[probe.status]} pulse={probe.status === 'probing'} />
      {probe.status}
    </span>
  )
}
