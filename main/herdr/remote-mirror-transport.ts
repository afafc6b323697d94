/*
 * Passes requests and event subscriptions on to a `LocalMirrorTransport` at the near end of a
 * forward. The first call opens the forward and later calls share its promise, until the forward
 * closes, fails to open, loses its socket file or is disposed of. Disposal is final: calls that
 * come after it are rejected.
 */
import { existsSync } from 'node:fs'
import { LocalMirrorTransport } from './local-mirror-transport.ts'
import type { MirrorForward, MirrorTransport } from './types.ts'

interface Generation {
  readonly forward: MirrorForward
  readonly transport: MirrorTransport
}

/** Talks to the session socket of another machine, through a forward that is opened again whenever it has ended. */
export class RemoteMirrorTransport implements MirrorTransport {
  readonly #openForward: () => Promise<MirrorForward>
  #ready: Promise<Generation> | undefined
  #isDisposed = false

  constructor(openForward: () => Promise<MirrorForward>) {
    this.#openForward = openForward
  }

  readonly request: MirrorTransport['request'] = (method, params, timeoutMs) =>
    this.#withForward((transport) => transport.request(method, params, timeoutMs))

  readonly openEvents: MirrorTransport['openEvents'] = (subscriptions, onEvent, onClose) =>
    this.#withForward((transport) => transport.openEvents(subscriptions, onEvent, onClose))

  readonly dispose = () => {
    // Set before the drop, so that a call which fails because of the closing does not open a new
    // forward.
    this.#isDisposed = true
    this.#drop(this.#ready)
  }

  /** A socket file that is gone means a forward that is gone: one more try goes through a new one. */
  async #withForward<Answer>(use: (transport: MirrorTransport) => Promise<Answer>): Promise<Answer> {
    let ready = this.#forward()
    let { forward, transport } = await ready
    if (!existsSync(forward.localSocket)) {
      this.#drop(ready)
      ready = this.#forward()
      ;({ forward, transport } = await ready)
    }
    try {
      return await use(transport)
    } catch (error) {
      // Other errors are not tried again, since the request may already have reached the machine.
      // If the second try fails, the caller gets that error.
      if (this.#isDisposed || !isStaleSocket(error)) throw error
      this.#drop(ready)
      return use((await this.#forward()).transport)
    }
  }

  #forward(): Promise<Generation> {
    if (this.#isDisposed) return Promise.reject(new Error('transport disposed'))
    if (this.#ready) return this.#ready
    const ready = this.#startForward()
    // Stored before the opening has finished, so calls made meanwhile wait for the same forward
    // and do not open their own.
    this.#ready = ready
    ready.then(
      ({ forward }) => forward.closed.catch(() => {}).then(() => this.#drop(ready)),
      () => this.#drop(ready),
    )
    return ready
  }

  async #startForward(): Promise<Generation> {
    const forward = await this.#openForward()
    // Disposed while the forward was opening. The drop in `dispose` closes only what the promise
    // yields, and this promise is about to reject, so the forward has to be closed here.
    if (this.#isDisposed) {
      forward.close().catch(() => {})
      throw new Error('transport disposed')
    }
    return { forward, transport: new LocalMirrorTransport(forward.localSocket) }
  }

  /** Nothing when a newer forward has taken its place. */
  #drop(ready: Promise<Generation> | undefined): void {
    if (!ready || this.#ready !== ready) return
    this.#ready = undefined
    ready.then(({ forward }) => forward.close()).catch(() => {})
  }
}

function isStaleSocket(error: unknown): boolean {
  return (
    error instanceof Error && /\bENOENT\b/.test(`${(error as NodeJS.ErrnoException).code} ${error.message}`)
  )
}
