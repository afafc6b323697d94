import { isDeepStrictEqual } from 'node:util'
import { DEFAULT_STATION_HOST_ID } from '../../shared/canvas/station-hosts.ts'
import type { MachineLink, RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { Subscribers } from '../base/subscribers.ts'
import { isRefusedKey } from '../ssh/index.ts'
import { describeFleetFailure } from './failures.ts'
import type { FleetSupervisor } from './fleet-supervisor.ts'
import { stepAfter } from './host-check.ts'

/** How this machine gets on with the others that its canvases name, known without asking them. */
class MachineLinks {
  #current: readonly MachineLink[] = []
  readonly #subscribers = new Subscribers<readonly MachineLink[]>('[machine-links] listener failed:')

  get current(): readonly MachineLink[] {
    return this.#current
  }

  tell(links: readonly MachineLink[]): void {
    if (isDeepStrictEqual(links, this.#current)) return
    this.#current = links
    this.#subscribers.tell(links)
  }

  subscribe(listener: (links: readonly MachineLink[]) => void): () => void {
    return this.#subscribers.add(listener)
  }
}

/** Of this process. */
export const machineLinks = new MachineLinks()

/** As a Ruvoded Center sees its machines. */
export const linksToRemotes = (
  hosts: readonly RemoteHost[],
  supervisor: Pick<FleetSupervisor, 'statuses' | 'statusOf'>,
): readonly MachineLink[] => [
  ...hosts
    .filter(({ kind }) => kind === 'remote')
    .map(({ id, label }) => ({ hostId: id, label, ...linkOf(supervisor.statusOf(id)) })),
  // A rented machine is a host only while it runs.
  ...supervisor
    .statuses()
    .filter(({ hostId }) => !hosts.some(({ id }) => id === hostId))
    .map(({ hostId }) => ({ hostId, label: hostId, state: 'stopped' as const })),
]

function linkOf(status: ReturnType<FleetSupervisor['statusOf']>): Pick<MachineLink, 'state' | 'away'> {
  if (status === undefined) return { state: 'not-set-up' }
  if (status === 'lent') return { state: 'connecting' }
  const { phase, away } = status
  if (away) {
    const { since, failure } = away
    const step = stepAfter(failure)
    // The other steps lead to a station that runs.
    const isUnusable = isRefusedKey(failure) || (step !== undefined && step !== 'install' && step !== 'start')
    const reason = describeFleetFailure(failure)
    return { state: 'away', away: { since, reason, ...(isUnusable && { isUnusable }) } }
  }
  return { state: phase === 'ready' ? 'connected' : 'connecting' }
}

/** As a Remote sees the machine that it works for. */
export const linkToCenter = (isConnected: boolean): MachineLink => ({
  hostId: DEFAULT_STATION_HOST_ID,
  label: 'Ruvoded Center',
  state: isConnected ? 'connected' : 'connecting',
})
