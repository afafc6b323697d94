/*
 * Draws one machine: its name and facts, the buttons for what can be asked of it, the last answer,
 * and the URLs that it serves. It decides only which buttons are there; each press goes to a
 * callback of the parent. A local host can be tested but not enrolled, deployed to, edited or
 * removed.
 */
import type { RemoteHost } from '../../../../shared/ipc/records/hosts.ts'
import { Button } from '../../../ui/button.tsx'
import css from './host-card.module.css'
import { HostServeCatalog } from './served-urls.tsx'

interface HostCardProps {
  host: RemoteHost
  /** What became of the last thing that was asked of this machine. */
  line?: string
  /**
   * Locks all the buttons of the card at once.
   */
  busy: boolean
  /**
   * Enrolling is offered only where this is true and the host is remote.
   */
  isCenter: boolean
  onTest: () => void
  onEnroll: () => void
  /** Missing where nothing can be deployed from here. */
  onDeploy?: () => void
  onEdit: () => void
  onRemove: () => void
}

/**
 * The callbacks are gathered in `actions`, which keeps them apart from the data that is drawn.
 */
export function HostCard({ host, line, busy, isCenter, ...actions }: HostCardProps) {
  const isRemote = host.kind === 'remote'
  // Whatever is empty is dropped before joining, so no stray separator appears. A remote host at
  // "studio" with terminal and hermes, and no hermes id, reads "studio · terminal, hermes".
  const facts = [
    isRemote ? host.sshEndpoint : 'local',
    host.capabilities.join(', '),
    host.hermesId && `hermes ${host.hermesId}`,
  ]
  return (
    <li className={css.card}>
      <div className={css.head}>
        <span>
          <strong>{host.label}</strong>
          <small>{facts.filter(Boolean).join(' · ')}</small>
        </span>
        <Button disabled={busy} onClick={actions.onTest}>
          test
        </Button>
        {isRemote && isCenter && (
          <Button
            disabled={busy}
            title="Set up a machine as a Remote once the package is installed — never overwrites an existing role"
            onClick={actions.onEnroll}
          >
            Enroll fresh Remote
          </Button>
        )}
        {isRemote && actions.onDeploy && (
          <Button disabled={busy} onClick={actions.onDeploy}>
            Deploy Orlend Remote
          </Button>
        )}
        {isRemote && (
          <>
            <Button disabled={busy} onClick={actions.onEdit}>
              edit
            </Button>
            <Button variant="danger" disabled={busy} onClick={actions.onRemove}>
              remove
            </Button>
          </>
        )}
      </div>
      {line && (
        <p role="status" className={css.line}>
          {line}
        </p>
      )}
      <HostServeCatalog hostId={host.id} hostLabel={host.label} />
    </li>
  )
}
