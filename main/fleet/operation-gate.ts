import { allSettledBefore } from '../base/deadlines.ts'

const SHUTDOWN_DEADLINE_MS = 2000

export class HostOperationShutdownRefused extends Error {
  override readonly name = 'HostOperationShutdownRefused'
  readonly code = 'shutdown'

  constructor(label: string) {
    super(`host operation ${label} refused: application shutdown is active`)
  }
}

/** Lets operations in until the application quits, which waits a moment for those that are under way. */
export class HostOperationGate {
  readonly #flights = new Map<Promise<unknown>, string>()
  #isClosed = false

  async run<T>(label: string, operation: () => Promise<T>): Promise<T> {
    if (this.#isClosed) throw new HostOperationShutdownRefused(label)
    const flight = operation()
    this.#flights.set(flight, label)
    try {
      return await flight
    } finally {
      this.#flights.delete(flight)
    }
  }

  beginShutdown(): void {
    this.#isClosed = true
  }

  /** Answers what did not end in time. */
  async drain(timeoutMs = SHUTDOWN_DEADLINE_MS): Promise<readonly string[]> {
    this.beginShutdown()
    await allSettledBefore([...this.#flights.keys()], performance.now() + timeoutMs)
    return [...this.#flights.values()]
  }
}
