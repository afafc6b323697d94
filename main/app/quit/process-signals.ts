export const PROCESS_SIGNAL_EXIT_GRACE_MS = 5000

/** The last one comes when the terminal that the application was started in is closed. */
const SIGNALS = ['SIGTERM', 'SIGINT', 'SIGHUP'] as const
type Signal = (typeof SIGNALS)[number]

interface Options {
  readonly app: { quit(): void; exit(status: number): void }
  /** Makes everything durable; the process ends only after it succeeded. */
  readonly cleanup: (signal: Signal) => Promise<void>
  readonly allowForceExit?: () => boolean
  readonly exitGraceMs?: number
  readonly processTarget?: Pick<NodeJS.Process, 'on' | 'removeListener'>
}

/** Ends the process on a signal: clean up, quit, and exit by force when the quit hangs. */
export function installProcessSignalTermination(options: Options) {
  const { app, cleanup, allowForceExit = () => true, processTarget = process } = options
  const grace = options.exitGraceMs ?? PROCESS_SIGNAL_EXIT_GRACE_MS
  if (!Number.isSafeInteger(grace) || grace < 1 || grace > PROCESS_SIGNAL_EXIT_GRACE_MS) {
    throw new Error('process signal exit grace must be a bounded positive integer')
  }

  let disposed = false
  let generation = 0
  let active: number | undefined
  let exitTimer: NodeJS.Timeout | undefined

  const cancel = () => {
    if (active === undefined) return
    generation++
    active = undefined
    clearTimeout(exitTimer)
  }

  const armExit = (attempt: number) => {
    clearTimeout(exitTimer)
    exitTimer = setTimeout(() => {
      if (active !== attempt) return
      if (mayExit()) app.exit(0)
      else armExit(attempt)
    }, grace)
  }

  const mayExit = () => {
    try {
      return allowForceExit()
    } catch {
      return false
    }
  }

  const requestTermination = (signal: Signal) => {
    if (disposed || active !== undefined) return
    const attempt = ++generation
    active = attempt
    setImmediate(async () => {
      try {
        await cleanup(signal)
      } catch {
        // The clean-up has said why. The next signal tries again.
        if (active === attempt) cancel()
        return
      }
      if (active !== attempt) return
      armExit(attempt)
      try {
        app.quit()
      } catch {
        // The armed exit still ends the process.
      }
    })
  }

  const listeners = SIGNALS.map((signal) => [signal, () => requestTermination(signal)] as const)
  for (const [signal, listener] of listeners) processTarget.on(signal, listener)

  return {
    requested: () => active !== undefined,
    cancel,
    dispose(): void {
      if (disposed) return
      disposed = true
      cancel()
      for (const [signal, listener] of listeners) processTarget.removeListener(signal, listener)
    },
  }
}
