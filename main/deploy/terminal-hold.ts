/*
 * Closes the terminal route of one machine for a package activation, or throws a conflict fault
 * that names the way to recover. A machine with a package is asked for maintenance, one without
 * has to prove that it is empty. Either way the caller gets an id and the function that gives the
 * route back.
 */
import type { DeployRecoveryAction } from '../../shared/ipc/records/hosts.ts'
import type { BootstrapAbsenceAuthority, RouteMaintenance } from '../terminal/index.ts'
import { DeployFault, orFault } from './deploy-result.ts'

/** What can close the terminals of a machine for everybody. */
export interface TerminalRoutes {
  readonly acquireRemoteHostMaintenance: (hostId: string) => Promise<RouteMaintenance>
  readonly acquireRemoteHostBootstrapMaintenance: (
    hostId: string,
    authority: BootstrapAbsenceAuthority,
  ) => Promise<{ readonly release: () => boolean }>
}

interface Machine {
  readonly hostId: string
  readonly endpoint: string
  readonly isInstalled: boolean
  /** Looks once more whether nothing is installed, when nobody gets there any more. */
  readonly proveAbsence: () => Promise<boolean>
  /** What the operator reads while terminals are open. */
  readonly busy: (activeTerminalSessions: number) => string
}

export interface TerminalHold {
  readonly observationId: string
  readonly release: () => void
}

const recoveryAction: DeployRecoveryAction = { kind: 'restore-terminal-live-work-observation' }

/** No terminal is ever ended for a new version: a machine with open ones is left alone. */
export async function holdTerminals(
  routes: TerminalRoutes,
  { hostId, endpoint, isInstalled, proveAbsence, busy }: Machine,
): Promise<TerminalHold> {
  // Both acquisitions share this handler for a rejected promise. A refusal that arrives as an
  // answer is dealt with at the end.
  const failed = orFault(
    'the Ruvoded Center could not hold the Remote terminal route closed for package activation',
    'conflict',
    { recoveryAction },
  )
  if (!isInstalled) {
    // Handed over, not called here. The endpoint is compared first, since proveAbsence speaks for
    // this machine alone and must not vouch for another target.
    const prove: BootstrapAbsenceAuthority['prove'] = async (target) => {
      if (target.endpoint !== endpoint) throw new Error('terminal bootstrap target changed')
      if (!(await proveAbsence())) throw new Error('remote bootstrap absence proof was denied')
      return { ...target, packageState: 'absent', unitState: 'not-found' }
    }
    const { release } = await routes.acquireRemoteHostBootstrapMaintenance(hostId, { prove }).catch(failed)
    // No observation comes with this route, so the id is made from the host: "studio" gives
    // "bootstrap-studio", the same on each attempt.
    return { observationId: `bootstrap-${hostId}`, release }
  }

  const answer = await routes.acquireRemoteHostMaintenance(hostId).catch(failed)
  if (answer.acquired) return { observationId: answer.evidence.observationId, release: answer.lease.release }
  const { activeTerminalSessions } = answer.evidence
  // Only open sessions can be closed by the operator, so this reason alone carries their number
  // and its own recovery action.
  if (answer.reason === 'active_sessions') {
    throw new DeployFault(busy(activeTerminalSessions), 'conflict', {
      recoveryAction: { kind: 'close-active-orlend-terminals', activeTerminalSessions },
    })
  }
  const message =
    answer.reason === 'maintenance_held'
      ? 'another package activation holds the Remote terminal route cut'
      : 'the Remote terminal plane is shutting down'
  throw new DeployFault(message, 'conflict', { recoveryAction })
}
