import type { Socket } from 'node:net'
import type { IPty } from '@lydell/node-pty'

/** What the library has beyond its types. */
export interface Pty extends IPty {
  /** Errors of the terminal's socket; without a listener the library throws them at nobody. */
  readonly on: (event: 'error', listener: (error: Error) => void) => void
  readonly fd: number
  readonly _socket: Socket
}
