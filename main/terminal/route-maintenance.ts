import { isDeepStrictEqual } from 'node:util'
import { inTime } from '../base/deadlines.ts'
import { findHostById } from '../hosts/index.ts'
import type { TermControlClient } from './control-client.ts'
import type { MaintenanceEvidence, MaintenanceRefusal } from './maintenance.ts'

/** The time for closing what leads to a machine, and for proving that nothing is installed there. */
export const ROUTER_MAINTENANCE_DEADLINE_MS = 20_000

/** While it is held, this station reaches no terminal of the machine. */
export interface RouteMaintenanceLease {
  /** True when it was still held. */
  readonly release: () => boolean
}

export type RouteMaintenance =
  | MaintenanceRefusal
  | {
      readonly acquired: true
      readonly evidence: MaintenanceEvidence
      readonly lease: RouteMaintenanceLease
    }

export interface MaintenanceTarget {
  readonly hostId: string
  readonly endpoint: string
}

/** Proves that a machine has no station yet. One that has could be asked itself. */
export interface BootstrapAbsenceAuthority {
  readonly prove: (target: MaintenanceTarget) => Promise<BootstrapAbsenceReceipt>
}

export interface BootstrapAbsenceReceipt extends MaintenanceTarget {
  readonly packageState: 'absent'
  readonly unitState: 'not-found'
}

/** The lines to other machines, for which nobody else is let in any more. */
interface Lines {
  readonly open: (hostId: string) => Promise<TermControlClient>
  /** Comes back when nothing leads to the machine any more. */
  readonly close: (hostId: string) => Promise<void>
}

interface Cut extends MaintenanceTarget {
  /** The machine is reached in another way since, or not at all. */
  isOutdated: boolean
}

/**
 * Keeps this station away from the terminals of a machine whose package is replaced. Cuts live in memory only: they
 * outlast every restart of the other machine, and none of this one.
 */
export class RouteMaintenanceCuts {
  readonly #cuts = new Map<string, Cut>()
  readonly #lines: Lines
  #isStopping = false

  constructor(lines: Lines) {
    this.#lines = lines
  }

  has(hostId: string): boolean {
    return this.#cuts.has(hostId)
  }

  /** For a machine with a station, which says itself whether it has open terminals. */
  async acquire(hostId: string): Promise<RouteMaintenance> {
    const cut = this.#reserve(hostId)
    let answer: Awaited<ReturnType<TermControlClient['acquireMaintenance']>>
    try {
      answer = await (await this.#lines.open(cut.hostId)).acquireMaintenance()
    } catch (error) {
      await this.#closeLines(cut)
      this.#release(cut)
      throw error
    }
    if (!answer.acquired) {
      this.#release(cut)
      return answer
    }
    // Without its line the other station opens terminals again, but none for us.
    await this.#closeLines(cut)
    return { acquired: true, evidence: answer.evidence, lease: this.#hold(cut) }
  }

  /** For a first installation. */
  async acquireBootstrap(
    hostId: string,
    { prove }: BootstrapAbsenceAuthority,
  ): Promise<RouteMaintenanceLease> {
    const cut = this.#reserve(hostId)
    const target = { hostId: cut.hostId, endpoint: cut.endpoint }
    try {
      await this.#closeLines(cut)
      this.#mustBeCurrent(cut)
      const denied = new Error('remote bootstrap absence proof was denied')
      const proof = inTime(prove(target), ROUTER_MAINTENANCE_DEADLINE_MS, () => denied)
      const receipt = await proof.catch(() => undefined)
      const expected = { ...target, packageState: 'absent', unitState: 'not-found' }
      if (!isDeepStrictEqual(receipt, expected)) throw denied
      return this.#hold(cut)
    } catch (error) {
      this.#release(cut)
      throw error
    }
  }

  routeChanged(hostId: string): void {
    const cut = this.#cuts.get(hostId)
    if (cut) cut.isOutdated = true
  }

  beginShutdown(): void {
    this.#isStopping = true
    this.#cuts.clear()
  }

  #reserve(givenId: string): Cut {
    const hostId = givenId.trim()
    if (this.#isStopping) throw new Error('terminal router is stopping')
    if (hostId === '' || this.has(hostId)) throw new Error('terminal route maintenance unavailable')
    const host = findHostById(hostId)
    if (host?.kind !== 'remote' || host.sshEndpoint === undefined) {
      throw new Error('terminal route maintenance requires a remote host')
    }
    const cut = { hostId, endpoint: host.sshEndpoint, isOutdated: false }
    this.#cuts.set(hostId, cut)
    return cut
  }

  /** What cannot be closed may still reach the machine: then its cut stays until the application ends. */
  #closeLines({ hostId }: Cut): Promise<void> {
    return inTime(
      this.#lines.close(hostId),
      ROUTER_MAINTENANCE_DEADLINE_MS,
      () => new Error('terminal remote route retirement timed out'),
    )
  }

  #hold(cut: Cut): RouteMaintenanceLease {
    try {
      this.#mustBeCurrent(cut)
    } catch (error) {
      this.#release(cut)
      throw error
    }
    return Object.freeze({ release: () => this.#release(cut) })
  }

  #mustBeCurrent(cut: Cut): void {
    if (this.#cuts.get(cut.hostId) !== cut) throw new Error('terminal route maintenance was revoked')
    if (cut.isOutdated) throw new Error('terminal route maintenance target changed')
  }

  #release(cut: Cut): boolean {
    return this.#cuts.get(cut.hostId) === cut && this.#cuts.delete(cut.hostId)
  }
}
