import type { QuitArbiter } from './arbiter.ts'
import type { QuitComponent } from '../../base/subsystem.ts'
import { createDrains } from './drains.ts'

interface Options {
  /** In the order in which they end. The first is the one with the local terminals. */
  readonly components: readonly QuitComponent[]
  readonly arbiter: Pick<QuitArbiter, 'signalPrecommit'>
  /** Stops deliveries to the page. */
  readonly onAdmissionClosed: () => void
  readonly onDetach?: () => void
  /** Ends the services, after every component has ended. */
  readonly disposeServices: () => Promise<void>
  readonly exit: (status: number) => void
  readonly onExitBlocked: () => void
}

export type Teardown = ReturnType<typeof createTeardown>

/** Every road out of the process ends here: close admission, end the components in order, dispose the services. */
export function createTeardown(options: Options) {
  const drains = createDrains(options.components)
  let admissionClosed = false
  let reason = 'app_quit'
  let detached = false
  let disposal: Promise<boolean> | undefined
  let disposed = false

  const beginShutdownAdmission = (why: string) => {
    reason = why
    if (admissionClosed) return
    admissionClosed = true
    options.onAdmissionClosed()
    drains.beginShutdown(why)
  }

  const detachRuntimeOnQuit = (why: string) => {
    if (detached) return
    if (options.arbiter.signalPrecommit()) {
      throw new Error('runtime detach blocked before signal durability commit')
    }
    detached = true
    options.onDetach?.()
    beginShutdownAdmission(why)
  }

  const requireCleanLocalTerminalShutdown = async (why: string) => {
    beginShutdownAdmission(why)
    await drains.drainOne(options.components[0]!.name, why)
  }

  const dispose = async () => {
    try {
      await drains.drainAll(reason)
      await options.disposeServices()
      return true
    } catch (error) {
      console.error('[runtime] dispose failed:', error)
      return false
    }
  }

  /** Never fails: a quit goes on over what could not be ended. Answers whether everything has ended. */
  const disposeRuntime = () => (disposal ??= dispose())

  return {
    shutdownAdmissionClosed: () => admissionClosed,
    /** From here on the quit cannot be given up. */
    detached: () => detached,
    /** The services are gone, and the next quit of the platform may pass. */
    disposed: () => disposed,
    markDisposed(): void {
      disposed = true
    },

    beginShutdownAdmission,
    requireCleanLocalTerminalShutdown,
    detachRuntimeOnQuit,
    drainRuntimeOnQuit: drains.drainAll,
    disposeRuntime,

    async exitAfterDetach(status: number, why: string): Promise<void> {
      try {
        await requireCleanLocalTerminalShutdown(why)
        detachRuntimeOnQuit(why)
      } catch (error) {
        options.onExitBlocked()
        console.error(`[term] direct exit blocked (${why}):`, error)
        return
      }
      await disposeRuntime()
      disposed = true
      options.exit(status)
    },
  }
}
