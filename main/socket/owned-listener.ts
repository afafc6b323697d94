/*
 * Opens a server on a Unix socket under an exclusive lease and closes it without deleting a file
 * that someone else put there. Opening prepares the directory, takes the lease, clears a stale
 * socket, listens, and records the identity of the new file. Readiness and closing compare the
 * path with that identity. The lease is held from before the cleanup until the server has closed,
 * so instances that respect it cannot interleave.
 */
import { chmodSync, lstatSync } from 'node:fs'
import { once } from 'node:events'
import type { Server } from 'node:net'
import { dirname } from 'node:path'
import { Data } from 'effect'
import {
  acquireControlListenerLease,
  controlListenerLeaseHeld,
  releaseControlListenerLease,
} from './listener-lease.ts'
import type { ControlListenerLease } from './listener-lease.ts'
import { CONTROL_FILE_MODE } from './modes.ts'
import {
  captureControlSocketPathIdentity,
  controlSocketPathOwnedByLease,
  prepareControlDirectory,
  removeObservedSocket,
  removeOwnedControlSocketPath,
  socketPathHasIdentity,
} from './socket-path.ts'
import type { SocketPathIdentity } from './socket-path.ts'

/** What a socket address holds, without its last zero byte. */
const LONGEST_SOCKET_PATH = process.platform === 'darwin' ? 103 : 107

/** Why a control socket cannot be served, in words for the operator. */
class ControlSocketError extends Data.TaggedError('ControlSocketError')<{
  readonly message: string
  readonly cause?: unknown
}> {}

export interface OwnedListenerOptions {
  /** Names the server in its refusals, as in "canvas control". */
  readonly label: string
  /** Runs under the lease: the moment for a new token. */
  readonly beforeListen?: () => void
}

/** A server on a control socket that no one else may listen on, and that removes no one else's file. */
export class OwnedListener {
  readonly socketPath: string
  readonly #server: Server
  readonly #lease: ControlListenerLease
  readonly #identity: SocketPathIdentity
  readonly #label: string
  /**
   * Set while a close is under way, so that concurrent callers share it.
   */
  #closing: Promise<void> | undefined
  /**
   * Set when a close was refused because of a replacement, and cleared by a later close that
   * succeeds.
   */
  #replaced = false

  private constructor(
    server: Server,
    socketPath: string,
    lease: ControlListenerLease,
    identity: SocketPathIdentity,
    label: string,
  ) {
    this.#server = server
    this.socketPath = socketPath
    this.#lease = lease
    this.#identity = identity
    this.#label = label
  }

  static async open(
    server: Server,
    socketPath: string,
    options: OwnedListenerOptions,
  ): Promise<OwnedListener> {
    // The limit counts bytes, not characters: an `é` takes two in UTF-8.
    if (Buffer.byteLength(socketPath) > LONGEST_SOCKET_PATH) {
      throw new ControlSocketError({
        message: `${socketPath} is too long for the path of a socket; start with a HOME that has a shorter one`,
      })
    }
    try {
      return await OwnedListener.#open(server, socketPath, options)
    } catch (cause) {
      throw new ControlSocketError({
        message: `${(cause as Error).message}; quit the application that uses ${socketPath}, or remove what stands there if none does, and start again`,
        cause,
      })
    }
  }

  static async #open(
    server: Server,
    socketPath: string,
    { label, beforeListen }: OwnedListenerOptions,
  ): Promise<OwnedListener> {
    // The directory must exist before the lease, which resolves its real path.
    prepareControlDirectory(dirname(socketPath))
    const lease = await acquireControlListenerLease(socketPath)
    try {
      // Under the lease, a start that loses to a running instance fails before this point and
      // leaves that instance's token alone.
      beforeListen?.()
      await removeObservedSocket(lease)
      server.listen(socketPath)
      // `once` rejects if the server emits `error` first, so a failed listen ends in the catch
      // below.
      await once(server, 'listening')
      // Taken before the mode change, which alters neither the inode nor the birth time, so the
      // check below can detect a swap in between.
      const identity = captureControlSocketPathIdentity(lease)
      chmodSync(socketPath, CONTROL_FILE_MODE)
      if (!isOwnerOnly(socketPath) || !controlSocketPathOwnedByLease(lease, identity)) {
        throw new Error(`${label} socket could not be hardened owner-only`)
      }
      return new OwnedListener(server, socketPath, lease, identity, label)
    } catch (error) {
      // The server closes before the lease goes, so the next holder does not meet a socket that is
      // still listening.
      if (server.listening) await new Promise((resolve) => server.close(resolve))
      await releaseControlListenerLease(lease)
      throw error
    }
  }

  get ready(): boolean {
    // The order matters: the path check throws without a held lease, so the lease is tested first.
    return (
      this.#server.listening &&
      controlListenerLeaseHeld(this.#lease) &&
      controlSocketPathOwnedByLease(this.#lease, this.#identity)
    )
  }

  /** What a close has left behind so far. */
  get retained(): { readonly listener: boolean; readonly socketPath: boolean } {
    return {
      listener:
        this.#server.listening || this.#closing !== undefined || controlListenerLeaseHeld(this.#lease),
      socketPath: this.#replaced || socketPathHasIdentity(this.socketPath, this.#identity),
    }
  }

  /** Settles when every connection has ended. Refuses, and may be tried again, while the path is another's. */
  close(): Promise<void> {
    // Once the server has stopped and the lease is gone, further calls have nothing to do.
    if (!this.#server.listening && !controlListenerLeaseHeld(this.#lease)) return Promise.resolve()
    // Clearing the field after success or failure makes a refused close repeatable.
    this.#closing ??= this.#close().finally(() => {
      this.#closing = undefined
    })
    return this.#closing
  }

  async #close(): Promise<void> {
    // A missing path is no obstacle; only a different file there is.
    const present = lstatSync(this.socketPath, { throwIfNoEntry: false })
    if (present && !socketPathHasIdentity(this.socketPath, this.#identity)) {
      // Closing would delete whatever stands at the path now.
      this.#replaced = true
      // The server goes on listening and keeps its lease, but no longer keeps the process alive by
      // itself.
      this.#server.unref()
      throw new Error(`refusing to close ${this.#label} listener over a replacement path`)
    }
    try {
      // For a server that is not running the callback gets an error, which `resolve` accepts, so
      // it counts as closed.
      await new Promise((resolve) => this.#server.close(resolve))
      // Node.js normally removes the socket file on close; this removes it if it is still there
      // and still ours.
      if (controlListenerLeaseHeld(this.#lease)) removeOwnedControlSocketPath(this.#lease, this.#identity)
      this.#replaced = false
    } finally {
      // Runs even if removing the path threw, so the lease does not outlive the closed server.
      await releaseControlListenerLease(this.#lease)
    }
  }
}

function isOwnerOnly(path: string): boolean {
  const stat = lstatSync(path)
  return stat.isSocket() && stat.uid === process.getuid!() && (stat.mode & 0o777) === CONTROL_FILE_MODE
}
