import { appProcessPlane } from './app-process-plane.ts'
import type { AppProcessIo, AppProcessLease, ChildSpec } from './leases.ts'
import { within } from '../base/deadlines.ts'

export const SERVICE_CHILD_PLANE_QUIESCING_ERROR = 'service process plane is shutting down'
export const SERVICE_CHILD_TEARDOWN_PENDING_ERROR = 'service process teardown is still pending'

const SERVICE_CHILD_TERM_GRACE_MS = 1000
const SERVICE_CHILD_CLOSE_DRAIN_MS = 250
const TERMINATION_REASON = 'service-operation-termination'

/** A child that serves one operation of a service. */
export interface ServiceChild {
  readonly generation: number
  readonly io: AppProcessIo
  /** Asks it to end, insists after a while, and does not wait for the outcome of that. */
  readonly requestTermination: () => Promise<void>
  /** True when it closed. */
  readonly terminateAndWaitForClose: () => Promise<boolean>
  /** Hears that the application ends, while the child has not closed. The latest handler counts. */
  readonly onQuiesce: (handler: () => void) => void
}

const onQuiesce = new Map<AppProcessLease, () => void>()

/** Whoever waits for a service child need not wait until it has been ended. */
export function quiesceServiceChildren(): void {
  for (const tell of onQuiesce.values()) tell()
}

/** Children on their way out, and who started them. */
const tearingDown = new Map<AppProcessLease, string>()

export function spawnServiceChild(
  spec: Omit<ChildSpec, 'purpose'> & Partial<Pick<ChildSpec, 'purpose'>>,
): ServiceChild {
  if (appProcessPlane.isQuiescing()) throw new Error(SERVICE_CHILD_PLANE_QUIESCING_ERROR)
  if ([...tearingDown.values()].includes(spec.source)) throw new Error(SERVICE_CHILD_TEARDOWN_PENDING_ERROR)
  // As a group: the command is often a small wrapper, and the real program must end with it.
  const lease = appProcessPlane.spawnGroup({ purpose: 'service operation', ...spec })
  const { io } = lease
  let ended: 'no' | 'exited' | 'closed' = 'no'
  let phase: Promise<void> | undefined
  io.onExit(() => {
    ended = 'exited'
  })
  io.onClose(() => {
    ended = 'closed'
    onQuiesce.delete(lease)
    tearingDown.delete(lease)
  })

  async function terminate(): Promise<void> {
    appProcessPlane.terminate(lease, TERMINATION_REASON)
    if (await within(io.exited, SERVICE_CHILD_TERM_GRACE_MS)) return
    appProcessPlane.forceTerminate(lease, TERMINATION_REASON)
  }

  async function requestTermination(): Promise<void> {
    if (ended !== 'closed') tearingDown.set(lease, spec.source)
    if (ended === 'no') await (phase ??= terminate())
  }

  return {
    generation: lease.generation,
    io,
    requestTermination,
    terminateAndWaitForClose: async () => {
      await requestTermination()
      return within(io.closed, SERVICE_CHILD_CLOSE_DRAIN_MS)
    },
    onQuiesce: (handler) => {
      if (ended !== 'closed') onQuiesce.set(lease, handler)
    },
  }
}
