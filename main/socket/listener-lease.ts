/*
 * Grants one process at a time the right to a socket path, as an opaque object whose state sits in
 * a private map. Acquiring picks a holder by platform, and the other functions look the state up
 * and ask that holder whether the lock still stands.
 */
import { realpathSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { holdAbstractName } from './abstract-name-holder.ts'
import { lockFileBeside } from './lock-file-holder.ts'
import type { LeaseHolder } from './lock-file-holder.ts'

declare const leaseBrand: unique symbol

/** The right to listen on one socket path. The operating system takes it back when the process dies. */
export interface ControlListenerLease {
  readonly [leaseBrand]: true
}

interface ListenerLeaseState {
  readonly socketPath: string
  readonly holder: LeaseHolder
  released: boolean
  releaseFlight?: Promise<void>
}

/**
 * Membership here is what makes an object a lease. Weak keys let the state go with the lease.
 */
const leases = new WeakMap<ControlListenerLease, ListenerLeaseState>()

export async function acquireControlListenerLease(socketPath: string): Promise<ControlListenerLease> {
  // Only the directory is resolved, since the socket itself may not exist yet. If `/link` points
  // to `/data`, then `/link/s` becomes `/data/s`.
  const leaseKey = join(realpathSync(dirname(socketPath)), basename(socketPath))
  let holder: LeaseHolder
  try {
    holder = process.platform === 'linux' ? await holdAbstractName(leaseKey) : lockFileBeside(leaseKey)
  } catch (cause) {
    throw new Error('control listener lease unavailable: live listener or startup in progress', { cause })
  }
  const lease = Object.freeze({}) as ControlListenerLease
  leases.set(lease, { socketPath, holder, released: false })
  return lease
}

export function releaseControlListenerLease(lease: ControlListenerLease): Promise<void> {
  const state = leases.get(lease)
  if (!state) return Promise.reject(new Error('invalid control listener lease'))
  if (state.released) return Promise.resolve()
  // Callers that arrive during a release get the same promise, so the holder is released once.
  state.releaseFlight ??= state.holder.release().then(
    () => {
      state.released = true
    },
    (error: unknown) => {
      // Forgetting the failed attempt lets a later call try again.
      delete state.releaseFlight
      throw error
    },
  )
  return state.releaseFlight
}

export function controlListenerLeaseHeld(lease: ControlListenerLease): boolean {
  const state = leases.get(lease)
  return state !== undefined && !state.released && state.holder.held()
}

/** The socket path of a lease that is still held; anything else throws. */
export function requireListenerLease(lease: ControlListenerLease): string {
  const state = leases.get(lease)
  if (!state) throw new Error('invalid control listener lease')
  if (state.released || !state.holder.held()) throw new Error('control listener lease is not held')
  return state.socketPath
}
